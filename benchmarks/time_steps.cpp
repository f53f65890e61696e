// How much more 8 threads solve than one: 512 steps of a meshed grid of 2,000 buses.

#include <iostream>

#include "common.hpp"
#include "engine/core/format.hpp"
#include "engine/simulations/power_flow/multi_island_pf.hpp"
#include "utils/memory.hpp"

int main() {
  using namespace zelk;
  keep_freed_memory();  // as the Python module does when it is loaded
  const MultiCircuit grid = meshed_grid(2000, 512);

  double one_thread = 0.0;
  for (const int threads : {1, 2, 4, 8}) {
    const auto start = std::chrono::steady_clock::now();
    const PowerFlowResults results = multi_island_pf(grid, {}, threads);
    const double seconds = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    if (threads == 1) one_thread = seconds;
    std::cout << zelk::format("\n{} threads: {:.3f} s, {:.1f} times the throughput of one, converged: {}\n", threads,
                              seconds, one_thread / seconds, results.converged());
  }
}

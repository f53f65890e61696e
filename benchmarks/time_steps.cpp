// How much more 8 threads solve than one: 64 steps of a meshed grid of 2,000 buses.

#include <chrono>
#include <format>
#include <iostream>

#include "../tests/grids.hpp"
#include "engine/simulations/power_flow/multi_island_pf.hpp"
#include "utils/memory.hpp"

int main() {
  using namespace zelk;
  keep_freed_memory();  // as the Python module does when it is loaded
  constexpr int buses = 2000;
  constexpr std::size_t steps = 64;
  MultiCircuit grid = test::empty_grid(steps);
  for (int i = 0; i < buses; ++i) test::add_bus(grid, {.name = std::format("Bus {}", i), .is_slack = i == 0});
  for (int i = 0; i < buses; ++i) {
    for (const int next : {(i + 1) % buses, (i + 2 + i * 7 % 19) % buses}) {
      test::add_line(grid, {.bus_from = grid.buses[i], .bus_to = grid.buses[next], .r = 0.001, .x = 0.01});
    }
    const auto load = test::add_load(grid, {.bus = grid.buses[i], .Q = 0.2});
    for (std::size_t t = 0; t < steps; ++t) load->P.set(t, 0.5 + 0.01 * static_cast<double>(t));
    if (i % 10 == 0) test::add_generator(grid, {.bus = grid.buses[i], .P = 8.0});
  }

  double one_thread = 0.0;
  for (const int threads : {1, 2, 4, 8}) {
    const auto start = std::chrono::steady_clock::now();
    const PowerFlowResults results = multi_island_pf(grid, {}, threads);
    const double seconds = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    if (threads == 1) one_thread = seconds;
    std::cout << std::format("\n{} threads: {:.3f} s, {:.1f} times the throughput of one, converged: {}\n", threads,
                             seconds, one_thread / seconds, results.converged());
  }
}

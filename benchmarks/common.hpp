/*
 * Times a callable and builds the synthetic grid that benchmarks share. The grid comes from fixed
 * arithmetic instead of random draws, so its shape is the same on each run. A callable runs at
 * least five times, so it must bear being repeated.
 */
#pragma once

#include <algorithm>
#include <chrono>
#include <vector>

#include "../tests/grids.hpp"
#include "engine/core/format.hpp"

namespace zelk {

/// Milliseconds of the middle one of many runs.
template <typename F>
double middle_time(F&& f) {
  std::vector<double> times;
  const auto begin = std::chrono::steady_clock::now();
  // Short work repeats for a second, while work of 10 s still runs five times.
  while (times.size() < 5 || std::chrono::steady_clock::now() - begin < std::chrono::seconds(1)) {
    const auto start = std::chrono::steady_clock::now();
    f();
    times.push_back(std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count());
  }
  std::ranges::sort(times);
  return times[times.size() / 2];
}

/// Two lines and a load at every bus, a generator at every tenth.
inline MultiCircuit meshed_grid(int buses, std::size_t steps = 1) {
  MultiCircuit grid = test::empty_grid(steps);
  for (int i = 0; i < buses; ++i) test::add_bus(grid, {.name = zelk::format("Bus {}", i), .is_slack = i == 0});
  for (int i = 0; i < buses; ++i) {
    // The second line reaches 2 to 20 buses ahead, from bus 3 to bus 7 for instance, so only a
    // grid of more than 20 buses keeps it from ending where it starts.
    for (const int next : {(i + 1) % buses, (i + 2 + i * 7 % 19) % buses}) {
      test::add_line(grid, {.bus_from = grid.buses[i], .bus_to = grid.buses[next], .r = 0.001, .x = 0.01});
    }
    const auto load = test::add_load(grid, {.bus = grid.buses[i], .Q = 0.2});
    for (std::size_t t = 0; t < steps; ++t) load->P.set(t, 0.5 + 0.01 * static_cast<double>(t % 64));
    if (i % 10 == 0) test::add_generator(grid, {.bus = grid.buses[i], .P = 8.0});
  }
  return grid;
}

}  // namespace zelk

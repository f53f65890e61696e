// The cheapest week of a public grid whose 30 batteries tie all hours together, against its hours planned alone. Take a
// case whose lines have ratings: it is these that take time.
//
//     benchmark_storage CASE.m [DAYS]

#include <cmath>
#include <iostream>
#include <numbers>

#include "common.hpp"
#include "engine/core/format.hpp"
#include "engine/io/read_file.hpp"
#include "engine/simulations/opf/optimal_power_flow.hpp"
#include "utils/memory.hpp"

namespace {

using namespace zelk;

constexpr std::size_t batteries = 30;
constexpr std::size_t parks = 20;

/// From 0 to 1 and back within so many hours.
double wave(std::size_t hour, double period, double first) {
  // 0 at the hour `first` and 1 half a period later: with a period of 24 and a first hour of 6,
  // the top is at 18.
  return 0.5 - 0.5 * std::cos(2.0 * std::numbers::pi * (static_cast<double>(hour) - first) / period);
}

/// Loads peak in the evening. Half of the parks have the sun of the day, the others wind that changes within days.
void add_course(MultiCircuit& grid, std::size_t hours) {
  grid.nt = hours;
  grid.time_array = arma::regspace(0, static_cast<double>(hours) - 1.0) * 3600.0;
  const auto course = [&](double most, auto&& share) {
    std::vector<double> values(hours);
    for (std::size_t t = 0; t < hours; ++t) values[t] = most * share(t);
    return values;
  };
  double peak = 0.0;
  for (const auto& load : grid.loads) {
    // Read before init_dense() replaces the profile. The sum is the peak of all loads, from which
    // parks and batteries get their size below. A load of 100 then runs between 60 at hour 6 and
    // 100 at hour 18.
    const double P = load->P.get(0);
    peak += P;
    load->Q.fill(0.0);
    load->P.init_dense(course(P, [](std::size_t t) { return 0.6 + 0.4 * wave(t, 24.0, 6.0); }));
  }
  // This comes before the parks are added, so their cost of 0 is not overwritten.
  for (std::size_t i = 0; i < grid.generators.size(); ++i) {
    for (Profile<double>* unused : {&grid.generators[i]->P, &grid.generators[i]->Q}) unused->fill(0.0);
    grid.generators[i]->Pmin.fill(0.0);
    // 37 and 61 have no common divisor, so the first 61 generators all get different costs, from
    // 20 to 80. The third gets 20 + 74 % 61 = 33.
    grid.generators[i]->cost.fill(20.0 + static_cast<double>(i * 37 % 61));
  }
  // Spreads the elements evenly over the list of buses: 20 parks among 300 buses take every 15th.
  // With fewer buses than elements, some share one.
  const auto bus = [&](std::size_t i, std::size_t count) { return grid.buses[i * grid.buses.size() / count]; };
  for (std::size_t i = 0; i < parks; ++i) {
    const auto park = test::add_generator(grid, {.bus = bus(i, parks), .Cost = 0.0});
    park->Pmax.init_dense(course(peak / parks, [&](std::size_t t) {
      // Above zero only between hours 6 and 18, with 1 at noon.
      const double sun = std::max(0.0, 2.0 * wave(t, 24.0, 0.0) - 1.0);
      // Odd parks have periods from 51 to 69 hours and shifted starts, so no two of them move
      // together.
      return i % 2 == 0 ? sun : wave(t, 50.0 + static_cast<double>(i), static_cast<double>(7 * i));
    }));
  }
  // All batteries together can give a fifth of the peak, each for five hours from full. A peak of
  // 3000 makes 20 of power and 100 of energy.
  const double power = 0.2 * peak / batteries;
  for (std::size_t i = 0; i < batteries; ++i) {
    test::add(grid, grid.batteries,
              BatteryArgs{.bus = bus(i, batteries), .Enom = 5.0 * power, .Pmin = -power, .Pmax = power, .Cost = 1.0});
  }
}

double seconds(const MultiCircuit& grid, TimeGrouping grouping) {
  const auto start = std::chrono::steady_clock::now();
  const auto results = optimal_power_flow(grid, {.time_grouping = grouping}, 1);
  const double seconds = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
  std::cout << zelk::format("\n{:.2f} s, cost {:.3f}, converged: {}\n", seconds,
                            arma::accu(results.system_total_energy_cost), results.converged.min() == 1);
  return seconds;
}

}  // namespace

int main(int argc, char** argv) {
  if (argc < 2) {
    std::cerr << "usage: benchmark_storage CASE.m [DAYS]\n";
    return 2;
  }
  keep_freed_memory();
  Logger logger;
  const auto read = read_file(argv[1], logger);
  if (!read) {
    logger.print();
    return 1;
  }
  MultiCircuit grid = read->deep_copy();
  const std::size_t days = argc > 2 ? std::stoul(argv[2]) : 7;
  add_course(grid, 24 * days);
  const double alone = seconds(grid, TimeGrouping::Hourly);
  std::cout << zelk::format("{} days with stores take {:.0f} times as long as their hours alone\n", days,
                            seconds(grid, TimeGrouping::NoGrouping) / alone);
}

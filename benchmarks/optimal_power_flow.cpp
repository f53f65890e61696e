// What building a linear optimal power flow costs beside solving it, what unit commitment costs beside a dispatch, and
// how much more 8 threads solve than one. The first model is that of days whose hours batteries tie together; the year
// has hours that stand alone.

#include <fcntl.h>
#include <unistd.h>

#include <iostream>
#include <sstream>

#include "common.hpp"
#include "engine/core/format.hpp"
#include "engine/simulations/opf/optimal_power_flow.hpp"
#include "utils/memory.hpp"

namespace {

using namespace zelk;

/// Units of all prices, and lines of which some are too weak for the cheapest dispatch.
MultiCircuit priced_grid(int buses, std::size_t steps, bool has_batteries) {
  MultiCircuit grid = meshed_grid(buses, steps);
  for (std::size_t i = 0; i < grid.generators.size(); ++i) {
    grid.generators[i]->Pmax.fill(12.0);
    grid.generators[i]->cost.fill(10.0 + static_cast<double>(i * 37 % 101));
  }
  for (const auto& line : grid.lines) line->rate().fill(4.0);
  for (int i = 5; has_batteries && i < buses; i += 50) {
    BatteryArgs battery{.bus = grid.buses[i]};
    battery.nt = steps;
    battery.Pmin = -5.0;
    battery.Pmax = 5.0;
    battery.Enom = 10.0;
    test::add(grid.batteries, battery);
  }
  return grid;
}

/// What a study prints, without what its solver says.
std::string printed_by(const MultiCircuit& grid) {
  std::ostringstream text;
  std::streambuf* before = std::cout.rdbuf(text.rdbuf());
  std::fflush(stdout);
  const int console = dup(STDOUT_FILENO);
  const int nowhere = open("/dev/null", O_WRONLY);
  dup2(nowhere, STDOUT_FILENO);
  optimal_power_flow(grid, {.verbose = 1}, 1);
  std::fflush(stdout);
  dup2(console, STDOUT_FILENO);
  close(console);
  close(nowhere);
  std::cout.rdbuf(before);
  return text.str();
}

double seconds_after(const std::string& text, const std::string& name) {
  return std::stod(text.substr(text.find(name) + name.size()));
}

void measure_building(int buses, std::size_t hours) {
  const std::string text = printed_by(priced_grid(buses, hours, true));
  const double solving = seconds_after(text, "solve_s=");
  const double total = seconds_after(text, " total_s=");
  std::cout << zelk::format("{} hours of {} buses: {:.3f} s, {:.0f} % of it in the solver\n", hours, buses, total,
                            100.0 * solving / total);
}

/// A day whose units may stop, beside one in which all run: both with ramps.
void measure_commitment() {
  MultiCircuit day = priced_grid(118, 24, false);
  for (const auto& unit : day.generators) unit->ramp_up = unit->ramp_down = 4.0;
  const auto seconds = [&](OpfDispatchMode mode) {
    const auto start = std::chrono::steady_clock::now();
    optimal_power_flow(day, {.dispatch_mode = mode, .ramp_constraints = true}, 1);
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
  };
  const double dispatch = seconds(OpfDispatchMode::Normal);
  for (const auto& unit : day.generators) {
    unit->Pmin.fill(4.0);
    unit->Cost0.fill(40.0);
    unit->startup_cost = 100.0;
  }
  const double commitment = seconds(OpfDispatchMode::UnitCommitment);
  std::cout << zelk::format("24 hours of 118 buses with unit commitment: {:.2f} s, {:.0f} times the dispatch alone\n",
                            commitment, commitment / dispatch);
}

void measure_threads() {
  const MultiCircuit year = priced_grid(118, 8760, false);
  double one_thread = 0.0;
  for (const int threads : {1, 8}) {
    const auto start = std::chrono::steady_clock::now();
    const auto results = optimal_power_flow(year, {.time_grouping = TimeGrouping::Hourly}, threads);
    const double seconds = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    if (threads == 1) one_thread = seconds;
    std::cout << zelk::format("\na year of 118 buses, {} threads: {:.2f} s, {:.1f} times the throughput of one\n",
                              threads, seconds, one_thread / seconds);
  }
}

}  // namespace

int main() {
  keep_freed_memory();
  measure_building(118, 24);
  measure_building(1354, 24);
  measure_building(9241, 1);
  measure_commitment();
  measure_threads();
}

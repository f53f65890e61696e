// Steps have a model each as long as nothing between them is broken, unless all of them make a small one. A battery
// that can do nothing puts them into one model, which has to cost as much.

#include <doctest/doctest.h>

#include <algorithm>
#include <random>

#include "engine/lp/model.hpp"
#include "engine/simulations/opf/optimal_power_flow.hpp"
#include "tests/grids.hpp"

using namespace zelk;
using namespace zelk::test;

namespace {

/// Units of all kinds feed a load that rises once: their ramps bind always, never, or then alone.
MultiCircuit random_grid(unsigned seed, OpfDispatchMode mode) {
  std::mt19937 random(seed);
  const auto between = [&](double low, double high) {
    return low + (high - low) * static_cast<double>(random()) / static_cast<double>(std::mt19937::max());
  };
  const auto chance = [&](double probability) { return between(0.0, 1.0) < probability; };
  MultiCircuit grid = two_buses(14);
  while (grid.buses.size() < 300) add_bus(grid, {});  // enough for steps to be worth a model each
  grid.lines[0]->rate().fill(between(60.0, 150.0));
  const auto load = add_load(grid, {.bus = grid.buses[1], .Cost = 300.0});
  for (std::size_t t = 0; t < grid.nt; ++t) load->P.set(t, (t < 7 ? 80.0 : 140.0) * between(0.95, 1.0));
  const double ramp = between(0.1, 1.2);
  const bool is_committed = mode == OpfDispatchMode::UnitCommitment;
  if (!is_committed) grid.time_array.tail(5) -= 2700.0;  // a step of a quarter-hour
  for (std::size_t i = 0; i < 5; ++i) {
    const bool is_in_kW = i % 2 == 1;
    const double Pmax = between(20.0, 70.0) * (is_in_kW ? 1000.0 : 1.0);
    const auto unit = add_generator(grid, {.bus = grid.buses[i % 2],
                                           .Pmin = is_committed ? 0.4 * Pmax : 0.0,
                                           .Pmax = Pmax,
                                           .Cost = between(10.0, 90.0),
                                           .Cost0 = is_committed ? between(0.0, 200.0) : 0.0,
                                           .startup_cost = chance(0.2) ? between(0.0, 500.0) : 0.0,
                                           .shutdown_cost = chance(0.2) ? between(0.0, 100.0) : 0.0,
                                           .ramp_up = ramp * Pmax,
                                           .ramp_down = chance(0.5) ? ramp * Pmax : lp_infinity});
    unit->use_kw = is_in_kW;
    unit->capex = between(0.0, 20.0);
    if (chance(0.5)) unit->build_status = BuildStatus::Candidate;
    for (std::size_t t = 0; t < grid.nt; ++t) {
      unit->active.set(t, chance(0.99));
      unit->cost.set(t, unit->cost.get(0) * between(0.99, 1.01));
    }
  }
  return grid;
}

struct Outcome {
  double cost;
  std::size_t models;
};

Outcome solve(const MultiCircuit& grid, const OptimalPowerFlowOptions& options) {
  const OptimalPowerFlowResults results = optimal_power_flow(grid, options, 1);
  Outcome outcome{0.0, 0};
  for (const LogEntry& entry : results.logger.entries) {
    if (entry.msg == "Objective function") outcome = {outcome.cost + std::stod(entry.value), outcome.models + 1};
  }
  CHECK(results.converged.min() == 1);
  return outcome;
}

}  // namespace

TEST_CASE("Steps that are planned apart cost as much as together") {
  using enum OpfDispatchMode;
  std::array<int, 3> count{};  // of those all in one model, with some joined, and all apart
  for (const auto mode : {Normal, UnitCommitment, GenerationExpansionPlanning}) {
    for (unsigned seed = 0; seed < 15; ++seed) {
      CAPTURE(seed);
      MultiCircuit grid = random_grid(seed, mode);
      const OptimalPowerFlowOptions options{.dispatch_mode = mode, .ramp_constraints = true};
      const Outcome apart = solve(grid, options);
      add(grid, grid.batteries, BatteryArgs{.bus = grid.buses[0], .Pmin = 0.0, .Pmax = 0.0, .Cost = 0.0});
      const Outcome together = solve(grid, options);
      CHECK(together.models == 1);
      CHECK(apart.cost == doctest::Approx(together.cost).epsilon(mode == Normal ? 1e-6 : 2e-4));  // twice the gap
      ++count[apart.models == 1 ? 0 : apart.models == grid.nt ? 2 : 1];
    }
  }
  CHECK(std::ranges::min(count) > 0);
}

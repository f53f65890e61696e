// The model says what units may do in the way that is solved the soonest. Here it is said in the plainest way.

#include <doctest/doctest.h>

#include <algorithm>
#include <cstdlib>
#include <random>

#include "engine/lp/model.hpp"
#include "engine/lp/run_highs.hpp"
#include "engine/simulations/opf/optimal_power_flow.hpp"
#include "tests/folder.hpp"
#include "tests/grids.hpp"

using namespace zelk;
using namespace zelk::test;

namespace {

/// Units of different size and slowness feed a load behind a line that may be too weak.
MultiCircuit random_grid(unsigned seed) {
  std::mt19937 random(seed);
  // Draws are rounded to whole numbers, so costs, limits and ramps are round values that are easy
  // to follow when a seed fails.
  const auto between = [&](double low, double high) {
    return std::round(low + (high - low) * static_cast<double>(random()) / static_cast<double>(std::mt19937::max()));
  };
  MultiCircuit grid = two_buses(5);
  grid.lines[0]->rate().fill(between(40.0, 120.0));
  const auto load = add_load(grid, {.bus = grid.buses[1], .Cost = 300.0});
  for (std::size_t t = 0; t < grid.nt; ++t) load->P.set(t, between(20.0, 160.0));
  for (std::size_t i = 0; i < 4; ++i) {
    const double Pmax = between(40.0, 100.0);
    const auto unit = add_generator(grid, {.bus = grid.buses[i % 2],
                                           .Pmin = between(0.1, 0.7) * Pmax,
                                           .Pmax = Pmax,
                                           .Cost = between(10.0, 60.0),
                                           .Cost0 = between(0.0, 500.0),
                                           .startup_cost = between(0.0, 900.0),
                                           .shutdown_cost = between(0.0, 100.0),
                                           .ramp_up = between(10.0, 60.0),
                                           .ramp_down = between(10.0, 60.0)});
    for (std::size_t t = 0; t < grid.nt; ++t) {
      // Both limits change from step to step, yet Pmin stays below Pmax: for a unit of 40 MW the
      // first is at most 24 and the second at least 28.
      unit->Pmin.set(t, between(5.0, 0.6 * Pmax));
      unit->Pmax.set(t, between(0.7 * Pmax, Pmax));
      // Only the first unit is ever forced to run: in even steps where seed % 3 is 0, in odd ones
      // where it is 1, and in none where it is 2. A minimum above the load is left out, since the
      // surplus would have nowhere to go.
      unit->must_run.set(t, i == 0 && t % 2 == seed % 3 && unit->Pmin.get(t) <= load->P.get(t));
    }
    // For seed % 5 = 0 every unit is tied to its neighbouring steps, for 4 none is, and in between
    // there is a mixture.
    if (i < seed % 5) {  // nothing ties its steps
      unit->startup_cost = unit->shutdown_cost = 0.0;
      unit->ramp_up = unit->ramp_down = lp_infinity;
    }
  }
  return grid;
}

// Puts all steps into one model with a binary for running, starting and stopping of each unit, and
// returns its least cost. Units on even indices feed in before the line, the others beside the
// load.
double least_cost(const MultiCircuit& grid) {
  LpModel model;
  LpExp cost;
  std::vector<LpExp> last(grid.generators.size());
  // Units count as running before the first step, so stopping at once costs money and going on
  // does not.
  std::vector<LpExp> ran(grid.generators.size(), LpExp(1.0));
  for (std::size_t t = 0; t < grid.nt; ++t) {
    const double demand = grid.loads[0]->P.get(t);
    const LpVarPtr shed = model.add_var("", 0.0, demand);
    // Overload has a price but no upper bound, and the load may be shed in full, so neither a weak
    // line nor a lack of units makes the model infeasible.
    const LpVarPtr overload = model.add_var("", 0.0);
    cost += grid.loads[0]->cost.get(t) * shed + grid.lines[0]->cost.get(t) * overload;
    LpExp at_load = LpExp(shed);
    LpExp over_line;
    for (std::size_t i = 0; i < grid.generators.size(); ++i) {
      const Generator& unit = *grid.generators[i];
      const double pmin = unit.Pmin.get(t);
      const LpVarPtr p = model.add_var("", 0.0, unit.Pmax.get(t));
      const LpVarPtr runs = model.add_bin("");
      if (unit.must_run.get(t)) model.set_var_bounds(*runs, 1.0, 1.0);
      const LpVarPtr starts = model.add_bin("");
      const LpVarPtr stops = model.add_bin("");
      // Together these two keep the power at zero while the unit is off, and between its limits
      // while it runs.
      model.add_cst(p - pmin * runs >= 0.0);
      model.add_cst(p - unit.Pmax.get(t) * runs <= 0.0);
      model.add_cst(starts - stops == runs - ran[i]);
      // Without this a unit that runs on could start and stop in the same step, which would loosen
      // both ramps below.
      model.add_cst(starts + stops <= 1.0);
      if (t > 0) {
        // A start may reach the minimum even where the ramp is shorter: with pmin 30 and ramp_up
        // 20 the limit is 20 + 10 = 30. The same holds for a stop, with the minimum of the step in
        // which the unit is off. Infinite ramps add nothing.
        model.add_cst(p - last[i] <= unit.ramp_up + std::max(pmin - unit.ramp_up, 0.0) * starts);
        model.add_cst(last[i] - p <= unit.ramp_down + std::max(pmin - unit.ramp_down, 0.0) * stops);
      }
      cost += unit.cost.get(t) * p + unit.Cost0.get(t) * runs + unit.startup_cost * starts + unit.shutdown_cost * stops;
      (i % 2 == 0 ? over_line : at_load) += LpExp(p);
      last[i] = LpExp(p);
      ran[i] = LpExp(runs);
    }
    model.add_cst(over_line - overload <= grid.lines[0]->rate().get(t));
    model.add_cst(at_load + over_line == demand);
  }
  model.minimize(cost);
  const LpResult result = model.solve(MIPSolvers::HIGHS, false, 1);
  REQUIRE(result.optimal);
  return result.objective;
}

}  // namespace

TEST_CASE("Units start, stop and ramp at the least cost") {
  const OptimalPowerFlowOptions options{.dispatch_mode = OpfDispatchMode::UnitCommitment, .ramp_constraints = true};
  for (unsigned seed = 0; seed < 60; ++seed) {
    CAPTURE(seed);
    const MultiCircuit grid = random_grid(seed);
    const OptimalPowerFlowResults results = optimal_power_flow(grid, options, 1);
    REQUIRE(results.converged.min() == 1);
    CHECK(arma::accu(results.system_total_energy_cost) + arma::accu(results.overloads_cost) ==
          doctest::Approx(least_cost(grid)).epsilon(1.5e-4));
    // No unit may deliver power while it is reported as off.
    for (const arma::uword k : arma::uvec(arma::find(results.generator_power > 1e-6))) {
      CHECK(results.generator_producing[k] == 1);
    }
    arma::ivec ran(grid.generators.size(), arma::fill::ones);
    for (std::size_t t = 0; t < grid.nt; ++t) {
      // The states are unsigned, so they are converted before the subtraction, where a stop has to
      // give -1.
      const auto at = [&](const arma::umat& states) { return arma::conv_to<arma::ivec>::from(states.col(t)); };
      CHECK(arma::all(at(results.generator_starting_up) - at(results.generator_shutting_down) ==
                      at(results.generator_producing) - ran));
      ran = at(results.generator_producing);
    }
  }
}

TEST_CASE("Each start and stop is paid for, whichever steps are planned together") {
  const OptimalPowerFlowOptions options{.dispatch_mode = OpfDispatchMode::UnitCommitment,
                                        .time_grouping = TimeGrouping::Hourly};
  for (unsigned seed = 0; seed < 30; ++seed) {
    CAPTURE(seed);
    const MultiCircuit grid = random_grid(seed);
    const OptimalPowerFlowResults results = optimal_power_flow(grid, options, 1);
    REQUIRE(results.converged.min() == 1);
    for (std::size_t i = 0; i < grid.generators.size(); ++i) {
      const Generator& unit = *grid.generators[i];
      double cost = 0.0;
      // The state before the first step is the same as in least_cost. From then on it is carried
      // over from step to step, so a change is charged once even between steps of different
      // models.
      bool ran = true;
      for (std::size_t t = 0; t < grid.nt; ++t) {
        const bool runs = results.generator_producing(i, t) == 1;
        cost += unit.cost.get(t) * results.generator_power(i, t) + (runs ? unit.Cost0.get(t) : 0.0);
        if (runs != ran) cost += runs ? unit.startup_cost : unit.shutdown_cost;
        ran = runs;
      }
      CHECK(arma::accu(results.generator_cost.row(i)) == doctest::Approx(cost));
    }
  }
}

TEST_CASE("Solving begins close to the plan of units that ramp slowly") {
  const std::vector<double> demand{50.0, 100.0, 150.0, 200.0, 150.0, 100.0};
  MultiCircuit grid = empty_grid(demand.size());
  const auto bus = add_bus(grid, {.is_slack = true});
  const auto load = add_load(grid, {.bus = bus, .Cost = 1200.0});
  for (std::size_t t = 0; t < demand.size(); ++t) load->P.set(t, demand[t]);
  for (const double cost : {10.0, 20.0, 40.0}) {
    // Demand moves by 50 MW from step to step while each unit can follow by 5, so starts and stops
    // have to do much of the work.
    add_generator(grid, {.bus = bus, .Pmin = 20.0, .Pmax = 100.0, .Cost = cost, .ramp_up = 5.0, .ramp_down = 5.0});
  }
  const Folder folder;
  std::filesystem::create_directory(folder.path);
  const std::string file = folder.file("model.lp");
  // The variable is set only around this one call, so that no other test writes its model to the
  // file.
  setenv("ZELK_DUMP_OPF_LP", file.c_str(), 1);
  const OptimalPowerFlowOptions options{.dispatch_mode = OpfDispatchMode::UnitCommitment, .ramp_constraints = true};
  const OptimalPowerFlowResults results = optimal_power_flow(grid, options);
  unsetenv("ZELK_DUMP_OPF_LP");
  REQUIRE(results.converged.min() == 1);
  Highs parts;  // of units
  parts.setOptionValue("output_flag", false);
  // Units may now run in fractions, which gives a lower bound on the cost. The nearer it is to the
  // final cost, the less is left to search; here it has to exceed 60 percent.
  parts.setOptionValue("solve_relaxation", true);
  REQUIRE(parts.readModel(file) == HighsStatus::kOk);
  parts.run();
  CHECK(grid.Sbase * parts.getInfo().objective_function_value > 0.6 * arma::accu(results.system_total_energy_cost));
}

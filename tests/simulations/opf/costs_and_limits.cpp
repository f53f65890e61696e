// Whatever a dispatch plans for, its objective is what the devices ask for the powers in the results, and no device
// does more than it can. Both are read from the devices here, not from the model.

#include <doctest/doctest.h>

#include <algorithm>
#include <cmath>
#include <random>

#include "engine/devices/fluid.hpp"
#include "engine/simulations/opf/optimal_power_flow.hpp"
#include "tests/grids.hpp"

using namespace zelk;
using namespace zelk::test;

namespace {

constexpr double hours = 0.5;  // of a step
// Serves twice: as the breach in MW that is forgiven, and as the power below which a battery
// counts as standing still.
constexpr double noise = 1e-4;

/// Each device has a price of its own for all that it may be paid for, and limits that bind now and then.
MultiCircuit random_grid(unsigned seed) {
  std::mt19937 random(seed);
  const auto between = [&](double low, double high) {
    return std::round(low + (high - low) * static_cast<double>(random()) / static_cast<double>(std::mt19937::max()));
  };
  MultiCircuit grid = two_buses(4);
  // Squeezes the time axis, so what is paid or stored by the hour counts `hours` times in a step.
  grid.time_array *= hours;
  grid.lines[0]->rate().fill(between(20.0, 60.0));
  const auto area = add(grid.areas, "south", "", "", between(10.0, 60.0));
  for (const auto& bus : grid.buses) bus->area = area;
  const auto load = add_load(grid, {.bus = grid.buses[1], .Cost = 300.0});
  const auto sun = add(grid, grid.static_generators, StaticGeneratorArgs{.bus = grid.buses[1]});
  for (std::size_t t = 0; t < grid.nt; ++t) {
    load->P.set(t, between(20.0, 160.0));
    sun->P.set(t, between(0.0, 40.0));
  }
  // Units 0, 2 and 4 stand at the first bus, 1 and 3 at the second. Unit 3 follows its given
  // power, and unit 4 is a candidate that may go down to zero.
  for (std::size_t i = 0; i < 5; ++i) {
    const double Pmax = between(30.0, 90.0);
    const auto unit = add_generator(grid, {.bus = grid.buses[i % 2],
                                           .P = between(5.0, 20.0),
                                           .Pmin = i == 4 ? 0.0 : between(0.0, 10.0),
                                           .Pmax = Pmax,
                                           .Cost = between(10.0, 60.0),
                                           .Cost0 = between(0.0, 200.0),
                                           .enabled_dispatch = i != 3,
                                           .capex = between(1.0, 20.0),
                                           .build_status = i == 4 ? BuildStatus::Candidate : BuildStatus::Commissioned,
                                           .startup_cost = between(0.0, 500.0),
                                           .shutdown_cost = between(0.0, 100.0)});
    unit->shift_key.fill(between(1.0, 9.0));
    if (i == 4) unit->Pmax.set(2, 2.0 * Pmax);  // the size of a candidate is the highest that it has
  }
  // The first battery is dispatched, the second follows its `P`, which may charge or discharge.
  for (std::size_t i = 0; i < 2; ++i) {
    const auto battery = add(grid, grid.batteries,
                             BatteryArgs{.bus = grid.buses[i],
                                         .P = between(-9.0, 9.0),
                                         .Enom = 40.0,
                                         .Pmin = -30.0,
                                         .Pmax = between(10.0, 40.0),
                                         .Cost = between(1.0, 20.0),
                                         .enabled_dispatch = i == 0});
    battery->Cost0.fill(between(1.0, 50.0));
    battery->startup_cost = between(0.0, 90.0);
    battery->ramp_up = between(10.0, 60.0);
    battery->ramp_down = between(10.0, 60.0);
  }
  // The node is full and has no river, so its inflow has to spill. That brings the cost of
  // spillage into the objective.
  add(grid, grid.fluid_nodes,
      FluidNodeArgs{.max_level = 1.0, .current_level = 1.0, .spillage_cost = between(1.0, 9.0), .inflow = 3.0});
  return grid;
}

/// What a battery pays besides its energy: with commitment it stands still where that is cheapest. It ran before.
double standing_cost(const Battery& battery, const arma::rowvec& P, bool is_committed) {
  const std::size_t nt = P.n_elem;
  // A plan is a number with a bit for each step. Without a choice the loop starts at the last
  // plan, in which the battery runs throughout: 15 for four steps. With commitment it tries all
  // sixteen.
  const std::size_t first = is_committed && battery.enabled_dispatch.get(0) ? 0 : (1u << nt) - 1;
  double least = std::numeric_limits<double>::infinity();
  for (std::size_t plan = first; plan < (1u << nt); ++plan) {  // a bit for each step
    double cost = 0.0;
    bool ran = true;
    for (std::size_t t = 0; t < nt; ++t) {
      const bool runs = plan >> t & 1;
      // Rules out a plan that stands still where the results have power: nothing added later
      // brings the cost back from infinity.
      if (!runs && std::abs(P[t]) > noise) cost = std::numeric_limits<double>::infinity();
      // Standing costs follow the length of a step, a start doesn't. Take a `Cost0` of 20, a start
      // at 50 and power in the first and last of four steps: running through costs 4 * 10 = 40,
      // pausing 2 * 10 + 50 = 70, so 40 counts.
      cost += runs ? hours * battery.Cost0.get(t) + (ran ? 0.0 : battery.startup_cost) : 0.0;
      ran = runs;
    }
    least = std::min(least, cost);
  }
  return least;
}

/// The cost of the whole study.
double cost_of(const MultiCircuit& grid, const OptimalPowerFlowOptions& options, const OptimalPowerFlowResults& r) {
  const bool is_committed = options.dispatch_mode == OpfDispatchMode::UnitCommitment;
  const bool builds = options.dispatch_mode == OpfDispatchMode::GenerationExpansionPlanning;
  // A MWh of losses costs 1. Overloads carry a sign, so their size is taken.
  double cost = hours * (arma::accu(r.losses) + grid.lines[0]->cost.get(0) * arma::accu(arma::abs(r.overloads)));
  for (std::size_t t = 0; t < grid.nt; ++t) {
    // Loads and static generators share the rows of `load_shedding`, loads first: row 0 is the
    // load, row 1 the static generator.
    cost += hours * grid.loads[0]->cost.get(t) * r.load_shedding(0, t);
    cost += hours * grid.static_generators[0]->cost.get(t) * r.load_shedding(1, t);
    cost += hours * grid.fluid_nodes[0]->spillage_cost.get(t) * r.fluid_node_spillage(0, t);
    for (std::size_t i = 0; i < grid.generators.size(); ++i) {
      const Generator& unit = *grid.generators[i];
      const bool is_candidate = builds && unit.build_status == BuildStatus::Candidate;
      // A candidate counts from the step that invests in it, a committed unit while it produces,
      // and any other unit throughout.
      const bool runs = is_candidate   ? r.generator_invested(i, t) == 1
                        : is_committed ? r.generator_producing(i, t) == 1
                                       : true;
      const double price = options.use_glsk_as_cost ? unit.shift_key.get(t) : unit.cost.get(t);
      // Power that a unit is held back from giving costs as much as power that it gives.
      cost += hours * price * (r.generator_power(i, t) + r.generator_shedding(i, t));
      // Shift keys replace the price per MWh in any mode. `Cost0` falls away with them where the
      // unit has no curve: if it follows its given power, or in the modes for expansion and
      // redispatch.
      const bool has_curve =
          unit.enabled_dispatch.get(t) && (is_committed || options.dispatch_mode == OpfDispatchMode::Normal);
      if (runs && (has_curve || !options.use_glsk_as_cost)) cost += hours * unit.Cost0.get(t);
      // Paid for the size of the unit, not for what it can give at the step. With a capex of 10
      // and a `Pmax` of 50 that is 100 at one step, each step after building costs 0.5 * 10 * 100
      // = 500.
      if (is_candidate && runs) cost += hours * unit.capex * std::ranges::max(unit.Pmax.to_list());
      cost += unit.startup_cost * static_cast<double>(r.generator_starting_up(i, t)) +
              unit.shutdown_cost * static_cast<double>(r.generator_shutting_down(i, t));
    }
  }
  for (std::size_t i = 0; i < grid.batteries.size(); ++i) {
    const Battery& battery = *grid.batteries[i];
    const arma::rowvec P = r.battery_power.row(i);
    // Clamping drops the steps that charge: the price is asked for discharging alone.
    cost += hours * battery.cost.get(0) * arma::accu(arma::clamp(P, 0.0, arma::datum::inf));
    cost += standing_cost(battery, P, is_committed);
    // A battery that isn't dispatched pays for the distance to its given power. Drawing less than
    // told is priced at 1200: -5 MW instead of -8 costs 0.5 * 1200 * 3 = 1800 in a step.
    const bool draws_less = !battery.enabled_dispatch.get(0) && battery.P.get(0) < 0.0;
    if (!battery.enabled_dispatch.get(0)) {
      const double price = draws_less ? 1200.0 : battery.cost.get(0);
      cost += hours * price * arma::accu(arma::abs(battery.P.get(0) - P));
    }
  }
  return cost;
}

/// How far the results lie beyond what the devices can do, in MW.
double worst_breach(const MultiCircuit& grid, const OptimalPowerFlowOptions& options,
                    const OptimalPowerFlowResults& r) {
  double worst = 0.0;
  // Keeps the largest breach so far. A value within its limits gives no positive distance, so the
  // zero at the start stands; equal limits turn this into a check for equality.
  const auto within = [&](double value, double low, double high) {
    worst = std::max({worst, low - value, value - high});
  };
  const bool is_committed = options.dispatch_mode == OpfDispatchMode::UnitCommitment;
  const bool builds = options.dispatch_mode == OpfDispatchMode::GenerationExpansionPlanning;
  for (std::size_t t = 0; t < grid.nt; ++t) {
    double reserve = 0.0;
    for (std::size_t i = 0; i < grid.generators.size(); ++i) {
      const Generator& unit = *grid.generators[i];
      const double p = r.generator_power(i, t);
      const bool is_dispatched = unit.enabled_dispatch.get(t);
      const bool runs = (!builds || r.generator_invested(i, t)) && (!is_committed || r.generator_producing(i, t));
      const double given = unit.P.get(t);
      // A unit that stands still may give nothing, and one that isn't dispatched may give less
      // than its `P` but not more.
      const double least = runs && is_dispatched ? unit.Pmin.get(t) : 0.0;
      const double most = !runs ? 0.0 : is_dispatched ? unit.Pmax.get(t) : given;
      // A redispatch raises the dispatched units at the first bus and lowers those at the second.
      // The lower limit yields where a unit was given less than its `Pmin`: 5 MW with a `Pmin` of
      // 8 may stay at 5.
      if (options.dispatch_mode != OpfDispatchMode::InterAreaRedispatch || !is_dispatched) {
        within(p, least, most);
      } else if (unit.bus == grid.buses[0]) {
        within(p, given, most);
      } else {
        within(p, std::min(least, given), given);
      }
      // Reserve is the room above the present power: at 65 of 80 MW no more than 15.
      within(r.generator_reserve(i, t), 0.0, is_dispatched ? most - p : 0.0);
      if (builds && t > 0) within(r.generator_invested(i, t), r.generator_invested(i, t - 1), 1.0);
      reserve += r.generator_reserve(i, t);
    }
    if (options.area_spinning_reserve) within(reserve, grid.areas[0]->spinning_reserve_requirement, 1e9);
    for (std::size_t i = 0; i < grid.batteries.size(); ++i) {
      const Battery& battery = *grid.batteries[i];
      const double p = r.battery_power(i, t);
      const double given = battery.P.get(t);
      const bool is_dispatched = battery.enabled_dispatch.get(t);
      // A battery that isn't dispatched may do a part of what it is told, but not turn round.
      within(p, is_dispatched ? battery.Pmin.get(t) : std::min(given, 0.0),
             is_dispatched ? battery.Pmax.get(t) : std::max(given, 0.0));
      if (!is_dispatched) continue;
      within(r.battery_energy(i, t), battery.min_soc * battery.Enom, battery.max_soc * battery.Enom);
      const double before = t > 0 ? r.battery_energy(i, t - 1) : battery.soc_0 * battery.Enom;
      // Losses fall on both ways. With efficiencies of 0.9 and 0.8, charging at 20 MW stores 18 MW
      // and discharging at 20 MW takes 25 out of the store.
      const double stored = p < 0.0 ? -p * battery.charge_efficiency : -p / battery.discharge_efficiency;
      within(r.battery_energy(i, t), before + hours * stored, before + hours * stored);
      if (options.ramp_constraints && t > 0) {
        // Ramps are given per hour, so half of one fits between two steps here.
        within(p - r.battery_power(i, t - 1), -hours * battery.ramp_down, hours * battery.ramp_up);
      }
    }
  }
  return worst;
}

}  // namespace

TEST_CASE("A dispatch costs what its devices ask for it and keeps to what they can do") {
  using enum OpfDispatchMode;
  for (const auto mode : {Normal, UnitCommitment, GenerationExpansionPlanning, InterAreaRedispatch}) {
    CAPTURE(mode);
    int solved = 0;
    for (unsigned seed = 0; seed < 32; ++seed) {
      CAPTURE(seed);
      const MultiCircuit grid = random_grid(seed);
      // The options change with the seed at periods of 2, 4 and 8. Eight seeds in a row meet ramps
      // and reserve in all four pairs; shift keys join them where both are on, as at seed 7.
      const OptimalPowerFlowOptions options{.dispatch_mode = mode,
                                            .ramp_constraints = seed % 2 == 1,
                                            .area_spinning_reserve = seed % 4 > 1,
                                            .inter_aggregation_info = InterAggregationInfo({0}, {1}),
                                            .use_glsk_as_cost = seed % 8 == 7};
      const OptimalPowerFlowResults results = optimal_power_flow(grid, options, 1);
      if (results.converged.min() == 0) continue;
      ++solved;
      double objective = 0.0;
      // Adds up the entries of however many solves the study took, and turns per unit into money
      // with `Sbase`.
      for (const LogEntry& entry : results.logger.entries) {
        if (entry.msg == "Objective function") objective += grid.Sbase * std::stod(entry.value);
      }
      CHECK(cost_of(grid, options, results) == doctest::Approx(objective).epsilon(1e-5));
      CHECK(worst_breach(grid, options, results) < noise);
    }
    CHECK(solved > 28);  // not all can be redispatched
  }
}

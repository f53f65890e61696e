/*
 * Checks the nonlinear optimal power flow on random grids against an ordinary power flow.
 * GivenOperation turns an optimum, or a disturbed copy of it, into a circuit of fixed injections
 * and solves that; cost_within_limits then prices the solved state or rejects it. The three cases
 * compare voltages and flows, look for a cheaper neighbour of the optimum, and go the other way
 * round by pricing a solved power flow that the optimum must match or beat. Seeds that don't fit
 * are skipped, so each case ends with a lower bound on how many were compared.
 */
#include <doctest/doctest.h>

#include <algorithm>
#include <cmath>
#include <optional>

#include "engine/compiler/compile.hpp"
#include "engine/simulations/opf/nonlinear_optimal_power_flow.hpp"
#include "engine/simulations/power_flow/power_flow.hpp"
#include "tests/simulations/opf/random_operation.hpp"

using namespace zelk;
using namespace zelk::test;

namespace {

/// The reactive power that a unit has to deliver. Nothing where it is free to choose, or holds a voltage that is.
std::optional<double> given_reactive_power(const Generator& unit, bool is_dispatched) {
  switch (unit.control_mode) {
    case GeneratorControlMode::Q:
      // A dispatched unit in Q mode leaves the switch and returns nothing, since its reactive
      // power is then chosen along with its active power.
      if (!is_dispatched) return unit.Q.get(0);
      break;
    case GeneratorControlMode::V:
    case GeneratorControlMode::QVDroop:
      break;
  }
  return std::nullopt;
}

/// The grid with nothing left but given power: what its units, links and converters do enters at the buses.
class GivenOperation {
 public:
  GivenOperation(const MultiCircuit& grid, const OptimalPowerFlowResults& results) {
    Logger log;
    nc_ = compile(grid, log);
    // Batteries are handled through their GeneratorData base. With control switched off in both,
    // no unit regulates a voltage by itself; the bus types set below decide alone where voltages
    // are held.
    for (GeneratorData* units : {&nc_.generator_data, static_cast<GeneratorData*>(&nc_.battery_data)}) {
      units->controllable.zeros();
      units->control_mode.assign(units->nelm, GeneratorControlMode::Q);
    }
    nc_.generator_data.p = results.generator_power.col(0);
    nc_.generator_data.q = results.generator_reactive_power.col(0);
    nc_.active_branch_data.tap_module = results.tap_module.col(0);
    nc_.active_branch_data.tap_angle = results.tap_angle.col(0);
    // With the modes fixed, the power flow keeps the taps copied above instead of moving them to
    // reach targets of its own.
    nc_.active_branch_data.tap_module_control_mode.assign(nc_.active_branch_data.nelm, TapModuleControl::fixed);
    nc_.active_branch_data.tap_phase_control_mode.assign(nc_.active_branch_data.nelm, TapPhaseControl::fixed);
    nc_.active_branch_data.any_pf_control = false;
    // Links and converters are switched off because their power is added to S_ further down. Left
    // active, they would count twice.
    nc_.hvdc_data.active.zeros();
    nc_.vsc_data.active.zeros();
    nc_.shunt_data.control_mode.assign(nc_.shunt_data.nelm, ShuntControlMode::Locked);
    for (BusMode& type : nc_.bus_data.bus_types) {
      if (type != BusMode::Slack) type = BusMode::PQ;
    }
    // Batteries and HVDC lines deliver what the voltages of their buses take.
    const auto hold = [&](arma::sword bus) {
      // A slack bus stays one even where a link ends, otherwise its area would lose its reference.
      BusMode& type = nc_.bus_data.bus_types[bus];
      if (type != BusMode::Slack) type = BusMode::PV;
    };
    for (const arma::ivec& stations : {nc_.hvdc_data.F, nc_.hvdc_data.T}) std::ranges::for_each(stations, hold);
    for (std::size_t k = 0; k < grid.batteries.size(); ++k) {
      // A battery without a given reactive power holds its bus, which becomes PV; its reactive
      // power then follows from the solution, and S_ gets 0 for it below.
      if (!given_reactive_power(*grid.batteries[k], false)) hold(nc_.battery_data.bus_idx[k]);
    }
    // Each area of its own needs a slack bus.
    const arma::uvec marked = arma::find(nc_.bus_data.is_dc);
    // With the converters off, nothing ties the DC buses to the AC side. add_dc_grid joins them in
    // a chain, so one slack bus serves them all.
    if (!marked.is_empty()) nc_.bus_data.set_type(marked[0], BusMode::Slack);
    // solve() passes these voltages on as its start, so a changed voltage at the slack bus, as in
    // the second case, makes a different operation.
    nc_.bus_data.Vbus = results.voltage.col(0);

    S_ = -nc_.load_data.get_injections_per_bus();
    const auto add = [&](arma::sword bus, std::complex<double> S) { S_(static_cast<arma::uword>(bus)) += S; };
    for (std::size_t k = 0; k < nc_.generator_data.nelm; ++k) {
      const Generator& unit = *grid.generators[k];
      const double chosen = results.generator_reactive_power(k, 0);
      // A unit that must deliver a given reactive power gets that value, whatever the results say;
      // the others get what the optimum chose.
      const double Q = given_reactive_power(unit, unit.enabled_dispatch.get(0)).value_or(chosen);
      add(nc_.generator_data.bus_idx[k], {results.generator_power(k, 0), Q});
    }
    for (std::size_t k = 0; k < nc_.battery_data.nelm; ++k) {
      const double Q = given_reactive_power(*grid.batteries[k], false).value_or(0.0);
      add(nc_.battery_data.bus_idx[k], {results.battery_power(k, 0), Q});
    }
    for (std::size_t k = 0; k < nc_.shunt_data.nelm; ++k) {
      if (!nc_.shunt_data.controllable[k]) continue;
      const auto bus = nc_.shunt_data.bus_idx[k];
      // The results hold reactive power at the solved voltage, while Y holds it at 1 p.u., and
      // std::norm is the squared magnitude. So 20 Mvar at 1.05 p.u. becomes 20 / 1.1025 = 18.14.
      nc_.shunt_data.Y[k].imag(results.shunt_like_reactive_power(k, 0) / std::norm(results.voltage(bus, 0)));
      nc_.shunt_data.controllable[k] = 0;
    }
    for (std::size_t k = 0; k < nc_.hvdc_data.nelm; ++k) {
      // What leaves the from bus arrives at the to bus undiminished. No reactive power is added,
      // because both ends are held as PV or slack.
      add(nc_.hvdc_data.F[k], -results.hvdc_Pf(k, 0));
      add(nc_.hvdc_data.T[k], results.hvdc_Pf(k, 0));
    }
    for (std::size_t k = 0; k < nc_.vsc_data.nelm; ++k) {
      add(nc_.vsc_data.F[k], -results.vsc_Pf(k, 0));
      // Pt and Qt count from the bus into the converter, hence both signs. The from end is the DC
      // side and has active power only.
      add(nc_.vsc_data.T[k], {-results.vsc_Pt(k, 0), -results.vsc_Qt(k, 0)});
    }
  }

  NumericPowerFlowResults solve() const {
    PowerFlowOptions options;
    // Far tighter than the 1e-6 by which the first case compares voltages, so that a difference
    // found there doesn't stem from this solver.
    options.tolerance = 1e-10;
    return multi_island_pf_nc(nc_, options, nc_.bus_data.Vbus, arma::cx_vec(S_ / nc_.Sbase));
  }

 private:
  NumericalCircuit nc_;
  arma::cx_vec S_;  // MVA into each bus
};

/// What the units of a grid cost, if a power flow keeps to all limits.
std::optional<double> cost_within_limits(const MultiCircuit& grid, const NumericPowerFlowResults& power_flow) {
  const arma::vec Vm = arma::abs(power_flow.V);
  for (std::size_t i = 0; i < grid.buses.size(); ++i) {
    if (Vm[i] < grid.buses[i]->vmin || Vm[i] > grid.buses[i]->vmax) return {};
  }
  Logger log;
  const NumericalCircuit nc = compile(grid, log);
  // Losses and charging make the two ends of a branch differ, so the larger apparent power of each
  // branch is held against its rating.
  const arma::vec flows = arma::max(arma::abs(power_flow.Sf), arma::abs(power_flow.St));
  if (arma::any(flows > nc.passive_branch_data.rates)) return {};
  const GeneratorData& units = nc.generator_data;
  double cost = 0.0;
  for (std::size_t k = 0; k < units.nelm; ++k) {
    const double P = power_flow.gen_p[k];
    const double Q = power_flow.gen_q[k];
    // The limits are compared without tolerance. A state that rounding puts a hair outside is
    // dropped, which costs the callers a comparison but doesn't fail them.
    if (P < units.pmin[k] || P > units.pmax[k] || Q < units.qmin[k] || Q > units.qmax[k]) return {};
    // Cost0 + Cost * P + Cost2 * P², factored: with 0, 20 and 0.1 at 50 MW it is (20 + 5) * 50 =
    // 1250.
    cost += units.cost_0[k] + (units.cost_1[k] + units.cost_2[k] * P) * P;
  }
  return cost;
}

// The order matters: the second case takes the first two kinds by seed % 2, the third case the
// first three by seed % 3. Converters thus occur in the first case alone.
const RandomGridKinds kinds[] = {{}, {.taps = true}, {.links = true}, {.converters = true}, {true, true, true}};

}  // namespace

TEST_CASE("the power flow of a cheapest operation has its voltages and flows") {
  int solved = 0;
  for (unsigned seed = 0; seed < 200; ++seed) {
    RandomOperation random(seed, kinds[seed % std::size(kinds)]);
    for (const auto& unit : random.grid.generators) {
      // The first unit is left as it is, and about 70 % of the others are dispatched. The rest
      // keep their given active power.
      if (unit != random.grid.generators[0]) unit->enabled_dispatch.fill(random.between(0.0, 1.0) < 0.7);
    }
    const OptimalPowerFlowResults results = nonlinear_optimal_power_flow(random.grid, {.ips_tolerance = 1e-8});
    if (!results.converged[0]) continue;
    ++solved;
    CAPTURE(seed);
    const NumericPowerFlowResults power_flow = GivenOperation(random.grid, results).solve();
    REQUIRE(power_flow.converged);
    CHECK(arma::abs(power_flow.V - results.voltage.col(0)).max() < 1e-6);
    CHECK(arma::abs(power_flow.Sf - results.Sf.col(0)).max() < 1e-3);
  }
  CHECK(solved > 150);
}

TEST_CASE("no other operation that keeps to the limits is cheaper") {
  int compared = 0;
  for (unsigned seed = 0; seed < 120; ++seed) {
    RandomOperation random(seed, kinds[seed % 2]);
    const MultiCircuit& grid = random.grid;
    // The first unit makes up for whatever the others do, so it has to stand alone.
    const auto stands_there = [&](const auto& unit) { return unit->bus == grid.buses[0]; };
    if (std::ranges::count_if(grid.generators, stands_there) > 1 || std::ranges::any_of(grid.batteries, stands_there) ||
        std::ranges::any_of(grid.controllable_shunts, stands_there)) {
      continue;
    }
    const OptimalPowerFlowResults best = nonlinear_optimal_power_flow(grid, {.ips_tolerance = 1e-8});
    if (!best.converged[0]) continue;
    CAPTURE(seed);
    const double least = best.system_total_energy_cost[0];
    for (int trial = 0; trial < 80; ++trial) {
      // Distances spread evenly over the powers of ten from 1 down to 0.0001, so both close and
      // far neighbours of the optimum are tried.
      const double distance = std::pow(10.0, -random.between(0.0, 4.0));
      const auto change = [&](double& value, double range) { value += distance * range * random.between(-1.0, 1.0); };
      OptimalPowerFlowResults other = best;
      // Starts at 1 because the first unit's power comes out of the power flow. At a distance of
      // 0.01, a unit with a Pmax of 100 moves by at most 1 MW.
      for (std::size_t k = 1; k < grid.generators.size(); ++k) {
        change(other.generator_power(k, 0), grid.generators[k]->Pmax.get(0));
        change(other.generator_reactive_power(k, 0), grid.generators[k]->Pmax.get(0));
      }
      // Branch rows list the lines first, then the transformers, hence the offset. Only taps that
      // the optimum could choose are moved, and they stay within the 0.9 to 1.1 that
      // RandomOperation allows.
      for (std::size_t k = grid.lines.size(); k < other.tap_module.n_rows; ++k) {
        double& tap = other.tap_module(k, 0);
        const auto mode = grid.transformers[k - grid.lines.size()]->tap_module_control_mode.get(0);
        if (mode != TapModuleControl::fixed) tap = std::clamp(tap + distance * random.between(-0.1, 0.1), 0.9, 1.1);
      }
      other.voltage(0, 0) *= 1.0 + distance * random.between(-0.1, 0.1);
      const NumericPowerFlowResults power_flow = GivenOperation(grid, other).solve();
      if (!power_flow.converged) continue;
      const std::optional<double> cost = cost_within_limits(grid, power_flow);
      if (!cost) continue;
      ++compared;
      // The margin covers what the solver's tolerance may leave: a millionth of the cost plus
      // 0.001.
      CHECK(*cost > least * (1.0 - 1e-6) - 1e-3);
    }
  }
  CHECK(compared > 100);
}

TEST_CASE("what a power flow solves within all limits is neither refused nor made dearer") {
  int compared = 0;
  for (unsigned seed = 0; seed < 300; ++seed) {
    CAPTURE(seed);
    RandomOperation random(seed, kinds[seed % 3]);
    const MultiCircuit& grid = random.grid;
    // Whoever stands at the slack bus balances the grid: there are dispatched units alone.
    for (const auto& battery : grid.batteries) battery->active.fill(battery->bus != grid.buses[0]);
    for (const auto& unit : grid.generators) {
      unit->P.fill(random.between(unit->Pmin.get(0), 0.5 * unit->Pmax.get(0)));
      if (unit->bus != grid.buses[0]) unit->enabled_dispatch.fill(random.between(0.0, 1.0) < 0.5);
    }
    Logger log;
    PowerFlowOptions options;
    // Makes the power flow respect the reactive limits of the units, which cost_within_limits
    // checks afterwards.
    options.control_q = true;
    const NumericPowerFlowResults power_flow = multi_island_pf_nc(compile(grid, log), options);
    const std::optional<double> cost = cost_within_limits(grid, power_flow);
    if (!power_flow.converged || !cost) continue;
    ++compared;
    const OptimalPowerFlowResults best = nonlinear_optimal_power_flow(grid, {.ips_tolerance = 1e-8});
    // The power flow has just shown an operation within all limits, so failing to find one is an
    // error here and no reason to skip the seed.
    REQUIRE(best.converged[0]);
    CHECK(best.system_total_energy_cost[0] < *cost * (1.0 + 1e-6) + 1e-3);
  }
  CHECK(compared > 50);
}

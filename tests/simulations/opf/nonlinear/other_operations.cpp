/*
 * Tests an optimal power flow by trying to beat it. Its result is turned into set points of an
 * ordinary power flow, these are changed at random, and each changed operation that solves and
 * keeps the limits must not be noticeably cheaper. The grid is given its control modes before the
 * optimisation, and its shunts are locked afterwards, before it is compiled for the trials.
 */
#include <doctest/doctest.h>

#include "engine/compiler/compile.hpp"
#include "engine/compiler/positions.hpp"
#include "engine/simulations/opf/nonlinear_optimal_power_flow.hpp"
#include "engine/simulations/power_flow/power_flow.hpp"
#include "tests/simulations/opf/random_operation.hpp"

using namespace zelk;
using namespace zelk::test;

namespace {

const OptimalPowerFlowOptions options{.ips_tolerance = 1e-8, .ips_control_q_limits = true};

/// Converters and batteries that do in a power flow what they are told, while the first converter holds the DC voltage.
void give_set_points(MultiCircuit& grid) {
  // Only modes are set here. The values that converters have to hold are filled in by the
  // constructor of Settings, once a result is there.
  for (const auto& battery : grid.batteries) battery->control_mode = GeneratorControlMode::Q;
  for (const auto& converter : grid.vscs) {
    const bool is_first = converter == grid.vscs[0];
    converter->control1.fill(is_first ? ConverterControlType::Vm_dc : ConverterControlType::P_ac);
    converter->control2.fill(ConverterControlType::Q_ac);
  }
}

/// Lets controllable shunts stand where an optimal power flow has put them.
void lock_shunts(MultiCircuit& grid, const OptimalPowerFlowResults& found) {
  const Positions bus_positions(grid.buses);
  for (std::size_t k = 0; k < grid.controllable_shunts.size(); ++k) {
    ControllableShunt& shunt = *grid.controllable_shunts[k];
    // Every controllable shunt ends up locked, but only those that were continuous get a new B.
    // The others keep what they have.
    const bool has_moved = std::exchange(shunt.control_mode, ShuntControlMode::Locked) == ShuntControlMode::Continuous;
    if (!has_moved) continue;
    const double Vm = std::abs(found.voltage(bus_positions[shunt.bus], 0));
    // Reactive power goes with the square of the voltage: 18.05 at 0.95 per unit gives B = 18.05 /
    // 0.9025 = 20. In the results the plain shunts come first, hence the offset.
    shunt.B.fill(found.shunt_like_reactive_power(grid.shunts.size() + k, 0) / (Vm * Vm));
  }
}

/// What one can set beside them: the powers and voltages of units, taps and converters.
class Settings {
 public:
  // Works on its own copy of the circuit, so each trial starts again from the optimum and not from
  // the trial before.
  Settings(NumericalCircuit circuit, const OptimalPowerFlowResults& found) : nc_(std::move(circuit)) {
    nc_.generator_data.p = found.generator_power.col(0);
    nc_.bus_data.Vbus = found.voltage.col(0);
    nc_.active_branch_data.tap_module = found.tap_module.col(0);
    nc_.active_branch_data.tap_angle = found.tap_angle.col(0);
    for (std::size_t k = 0; k < nc_.vsc_data.nelm; ++k) {
      // Has to agree with give_set_points: the first converter's value is a voltage, taken at its
      // DC end, and that of the others an AC power.
      nc_.vsc_data.control1_val[k] = k == 0 ? std::abs(nc_.bus_data.Vbus(nc_.vsc_data.F[0])) : found.vsc_Pt(k, 0);
      nc_.vsc_data.control2_val[k] = found.vsc_Qt(k, 0);
    }
  }

  /// Moves each of them with a chance of one half, within its limits and up to `part` of a wide range.
  void change(RandomOperation& random, double part) {
    const auto move = [&](double& value, double range, double low, double high) {
      if (random.between(0.0, 1.0) < 0.5) return;
      // With part = 0.5 and a range of 100 the value moves by up to 50 either way and is then
      // clamped. The bounds must be in order, low first.
      value = std::clamp(value + part * range * random.between(-1.0, 1.0), low, high);
    };
    GeneratorData& units = nc_.generator_data;
    for (std::size_t k = 0; k < units.nelm; ++k) {
      move(units.p[k], 100.0, units.pmin[k], units.pmax[k]);
      std::complex<double>& V = nc_.bus_data.Vbus(units.bus_idx[k]);
      double Vm = std::abs(V);
      move(Vm, 0.1, nc_.bus_data.Vmin(units.bus_idx[k]), nc_.bus_data.Vmax(units.bus_idx[k]));
      // Changes the magnitude and keeps the angle. Where several units share a bus, each may move
      // the voltage again.
      V *= Vm / std::abs(V);
    }
    ActiveBranchData& taps = nc_.active_branch_data;
    for (std::size_t k = 0; k < taps.nelm; ++k) {
      // Taps that are fixed were no choice of the optimisation, so changing them would compare
      // different grids.
      if (taps.tap_module_control_mode[k] != TapModuleControl::fixed) move(taps.tap_module[k], 0.2, 0.9, 1.1);
      if (taps.tap_phase_control_mode[k] != TapPhaseControl::fixed) move(taps.tap_angle[k], 0.5, -0.3, 0.3);
    }
    for (std::size_t k = 0; k < nc_.vsc_data.nelm; ++k) {
      // The first converter is left out because its value is a voltage, to which a range of powers
      // does not apply.
      if (k > 0) move(nc_.vsc_data.control1_val[k], 50.0, -200.0, 200.0);
      move(nc_.vsc_data.control2_val[k], 50.0, -200.0, 200.0);
    }
  }

  /// What the units cost per hour. Nothing where the power flow has no solution or leaves a limit.
  std::optional<double> cost() const {
    constexpr double noise = 1e-6;
    PowerFlowOptions power_flow;
    power_flow.tolerance = 1e-9;
    // Otherwise the power flow could turn the taps itself, and the trial would no longer be the
    // operation that was set.
    power_flow.control_taps_modules = power_flow.control_taps_phase = false;
    const NumericPowerFlowResults state = multi_island_pf_nc(nc_, power_flow);
    const arma::vec Vm = arma::abs(state.V);
    const GeneratorData& units = nc_.generator_data;
    const arma::vec rated = arma::max(arma::abs(state.Sf), arma::abs(state.St)) - nc_.passive_branch_data.rates;
    const arma::vec I = arma::abs(state.It_vsc) * nc_.Sbase - nc_.vsc_data.rates;
    const arma::vec S2 = arma::square(state.gen_p) + arma::square(state.gen_q);
    // Apparent power may reach snom times the voltage at the unit's bus, compared in squares.
    const arma::vec capability = arma::square(units.snom % Vm.elem(to_positions(units.bus_idx)));
    const BatteryData& batteries = nc_.battery_data;
    // A battery that leaves its set point would supply energy that the cost below does not count,
    // so such a state is ruled out.
    const arma::vec moved = arma::abs(state.battery_p - batteries.p) + arma::abs(state.battery_q - batteries.q);
    const bool is_allowed =
        arma::all(moved <= noise) && state.converged && arma::all(Vm <= nc_.bus_data.Vmax + noise) &&
        arma::all(Vm >= nc_.bus_data.Vmin - noise) && arma::all(rated <= noise) && arma::all(I <= noise) &&
        arma::all(state.gen_p <= units.pmax + noise) && arma::all(state.gen_p >= units.pmin - noise) &&
        arma::all(state.gen_q <= units.qmax + noise) && arma::all(state.gen_q >= units.qmin - noise) &&
        arma::all(S2 <= capability + noise);
    if (!is_allowed) return std::nullopt;
    // Uses the power that the power flow found, as the unit that balances the grid need not keep
    // its set point. With costs 0, 20 and 0.1, a power of 10 costs (20 + 0.1 * 10) * 10 = 210.
    return arma::accu(units.cost_0 + (units.cost_1 + units.cost_2 % state.gen_p) % state.gen_p);
  }

 private:
  NumericalCircuit nc_;
};

}  // namespace

TEST_CASE("no other operation is cheaper") {
  const RandomGridKinds kinds[] = {{}, {.taps = true}, {.converters = true}, {.taps = true, .converters = true}};
  int n_allowed = 0;
  for (unsigned seed = 0; seed < 100; ++seed) {
    CAPTURE(seed);
    RandomOperation random(seed, kinds[seed % std::size(kinds)]);
    give_set_points(random.grid);
    const OptimalPowerFlowResults found = nonlinear_optimal_power_flow(random.grid, options);
    if (!found.converged[0]) continue;
    lock_shunts(random.grid, found);
    Logger log;
    const NumericalCircuit circuit = compile(random.grid, log);
    for (int trial = 0; trial < 40; ++trial) {
      Settings settings(circuit, found);
      // The exponent is drawn evenly, so parts range from about 0.5 down to 0.0003 and small steps
      // around the optimum are tried as often as wide ones.
      settings.change(random, std::pow(10.0, -random.between(0.3, 3.5)));
      const std::optional<double> cost = settings.cost();
      if (!cost) continue;
      ++n_allowed;
      // Leaves room for tolerances: if the optimum costs 1000, a trial has to cost more than
      // 999.89.
      CHECK(*cost > arma::accu(found.generator_cost) * (1.0 - 1e-4) - 0.01);
    }
  }
  // Many trials break a limit and are dropped. At most 4000 are possible, and over 1000 must count
  // for the test to mean something.
  CHECK(n_allowed > 1000);
}

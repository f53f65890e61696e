// What the machines of a bus deliver together:
//
//     S_machines = S into branches, converters and HVDC lines + S of the loads + S of the fixed shunts
//
// At a slack bus all machines take the same fraction of their ranges. Elsewhere the active power is the set point, and
// the devices that hold a voltage, continuous shunts among them, share the reactive power that the others leave, by
// their ranges as well. Nothing runs at a bus without voltage.

#include "engine/simulations/power_flow/injection_results.hpp"

#include <algorithm>

#include "engine/simulations/power_flow/formulations/controls.hpp"

namespace zelk {

namespace {

template <typename Values>
void add_at(arma::cx_vec& sums, const arma::ivec& buses, const Values& values) {
  for (std::size_t i = 0; i < buses.n_elem; ++i) {
    if (buses[i] >= 0) sums(static_cast<arma::uword>(buses[i])) += values[i];
  }
}

/// Which devices of a family are under voltage, and which of them at a slack bus.
struct Places {
  Flags live;
  Flags at_slack;

  template <typename Devices>
  Places(const Devices& devices, const arma::vec& Vm, const Flags& is_slack)
      : live(devices.nelm), at_slack(devices.nelm) {
    for (std::size_t i = 0; i < devices.nelm; ++i) {
      if (!devices.active[i] || devices.bus_idx[i] < 0) continue;
      const auto bus = static_cast<arma::uword>(devices.bus_idx[i]);
      live[i] = Vm(bus) > 0.0;
      at_slack[i] = live[i] && is_slack(bus);
    }
  }

  /// Those elsewhere that hold a voltage.
  Flags holders(const Flags& holds_voltage) const { return live % (1 - at_slack) % holds_voltage; }
};

arma::cx_vec power_of_machines(const NumericalCircuit& circuit, const arma::cx_vec& fixed_shunts,
                               const NumericPowerFlowResults& results) {
  arma::cx_vec S(circuit.bus_data.nbus, arma::fill::zeros);
  add_at(S, circuit.passive_branch_data.F, results.Sf);
  add_at(S, circuit.passive_branch_data.T, results.St);
  add_at(S, circuit.hvdc_data.F, results.Sf_hvdc);
  add_at(S, circuit.hvdc_data.T, results.St_hvdc);
  add_at(S, circuit.vsc_data.F, results.Pf_vsc);
  add_at(S, circuit.vsc_data.T, results.St_vsc);

  // Loads draw S + Vm conj(I) + Vm² conj(Y), shunts Vm² conj(Y).
  const arma::vec Vm = arma::abs(results.V);
  const arma::vec Vm2 = arma::square(Vm);
  arma::cx_vec bus_shunts(Vm.n_elem, arma::fill::zeros);
  add_at(bus_shunts, circuit.shunt_data.bus_idx, fixed_shunts);
  return S + circuit.load_data.get_injections_per_bus() +
         Vm % arma::conj(circuit.load_data.get_current_injections_per_bus()) +
         Vm2 % arma::conj(circuit.load_data.get_admittance_injections_per_bus()) + Vm2 % arma::conj(bus_shunts);
}

/// Devices that take their parts of a quantity, active or reactive power.
struct Sharers {
  Flags take_part;
  const arma::ivec& buses;
  const arma::vec& lower;
  const arma::vec& upper;
  arma::vec& output;
};

/// Shares each bus's total among the devices that take part, every one at the same fraction of its range.
void share_out(const arma::vec& total, const std::vector<Sharers>& families, bool within_limits) {
  constexpr double no_range = 1e-12;
  arma::vec lower(total.n_elem, arma::fill::zeros);
  arma::vec range(total.n_elem, arma::fill::zeros);
  const auto for_each_part = [&](auto&& f) {
    for (const Sharers& family : families) {
      for (std::size_t i = 0; i < family.take_part.n_elem; ++i) {
        if (family.take_part[i]) f(family, i, static_cast<arma::uword>(family.buses[i]));
      }
    }
  };
  for_each_part([&](const Sharers& family, std::size_t i, arma::uword bus) {
    lower(bus) += family.lower[i];
    range(bus) += family.upper[i] - family.lower[i];
  });
  for_each_part([&](const Sharers& family, std::size_t i, arma::uword bus) {
    double fraction = range(bus) > no_range ? (total(bus) - lower(bus)) / range(bus) : 0.0;
    if (within_limits) fraction = std::clamp(fraction, 0.0, 1.0);
    family.output[i] = family.lower[i] + fraction * (family.upper[i] - family.lower[i]);
  });
}

Flags in_voltage_mode(const GeneratorData& g) {
  Flags mode(g.nelm);
  for (std::size_t i = 0; i < g.nelm; ++i) mode[i] = g.control_mode[i] == GeneratorControlMode::V;
  return mode;
}

/// The reactive power of the machines that hold no voltage.
arma::vec reactive_set_points(const GeneratorData& g, const Places& places, const arma::vec& Vm) {
  arma::vec q(g.nelm, arma::fill::zeros);
  for (std::size_t i = 0; i < g.nelm; ++i) {
    if (!places.live[i] || g.control_mode[i] == GeneratorControlMode::V) continue;
    const double error = g.v[i] - Vm(static_cast<arma::uword>(g.bus_idx[i]));
    q[i] = g.control_mode[i] == GeneratorControlMode::QVDroop
               ? droop_reactive_power(error, g.k_droop[i], g.dead_band[i], g.qmin[i], g.qmax[i])
               : g.q[i];
  }
  return q;
}

}  // namespace

void compute_injection_results(const NumericalCircuit& circuit, const std::vector<arma::uword>& vd,
                               const arma::cx_vec& shunt_Y, NumericPowerFlowResults& results) {
  const GeneratorData& generators = circuit.generator_data;
  const BatteryData& batteries = circuit.battery_data;
  const ShuntData& shunts = circuit.shunt_data;
  const arma::vec Vm = arma::abs(results.V);
  Flags is_slack(circuit.bus_data.nbus);
  for (const auto bus : vd) is_slack(bus) = 1;
  const Places at_generators(generators, Vm, is_slack);
  const Places at_batteries(batteries, Vm, is_slack);
  const Places at_shunts(shunts, Vm, is_slack);

  results.gen_p = generators.p % at_generators.live;
  results.battery_p = batteries.p % at_batteries.live;
  results.gen_q = reactive_set_points(generators, at_generators, Vm);
  results.battery_q = reactive_set_points(batteries, at_batteries, Vm);

  const Flags compensators = at_shunts.holders(shunts.controllable);
  const arma::cx_vec fixed_shunts = mask_by_active(shunt_Y, at_shunts.live - compensators);
  const arma::cx_vec S = power_of_machines(circuit, fixed_shunts, results);
  arma::vec shunt_q(shunts.nelm, arma::fill::zeros);
  for (std::size_t i = 0; i < shunts.nelm; ++i) {
    if (fixed_shunts[i] != 0.0) {
      const double V = Vm(static_cast<arma::uword>(shunts.bus_idx[i]));
      shunt_q[i] = V * V * fixed_shunts[i].imag();
    }
  }

  arma::cx_vec fixed(S.n_elem, arma::fill::zeros);
  add_at(fixed, generators.bus_idx, results.gen_q);
  add_at(fixed, batteries.bus_idx, results.battery_q);
  const auto reactive = [&](Flags of_generators, Flags of_batteries) {
    return std::vector<Sharers>{
        {std::move(of_generators), generators.bus_idx, generators.qmin, generators.qmax, results.gen_q},
        {std::move(of_batteries), batteries.bus_idx, batteries.qmin, batteries.qmax, results.battery_q}};
  };
  std::vector<Sharers> holders =
      reactive(at_generators.holders(in_voltage_mode(generators)), at_batteries.holders(in_voltage_mode(batteries)));
  holders.push_back({compensators, shunts.bus_idx, shunts.qmin, shunts.qmax, shunt_q});
  share_out(arma::imag(S) - arma::real(fixed), holders, true);
  share_out(arma::imag(S), reactive(at_generators.at_slack, at_batteries.at_slack), false);
  share_out(arma::real(S),
            {{at_generators.at_slack, generators.bus_idx, generators.pmin, generators.pmax, results.gen_p},
             {at_batteries.at_slack, batteries.bus_idx, batteries.pmin, batteries.pmax, results.battery_p}},
            false);
  results.shunt_q = -shunt_q;
}

}  // namespace zelk

// What the machines of a bus deliver together:
//
//     S_machines = S into branches, converters and HVDC lines + S of the loads + S of the shunts
//
// At a slack bus all machines take the same fraction of their ranges. Elsewhere the active power is the set point, and
// the machines that hold a voltage share the reactive power that the others leave, by their ranges as well.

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

arma::cx_vec power_of_machines(const NumericalCircuit& circuit, const arma::cx_vec& shunt_Y,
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
  add_at(bus_shunts, circuit.shunt_data.bus_idx,
         shunt_Y % arma::conv_to<arma::cx_vec>::from(circuit.shunt_data.active));
  return S + circuit.load_data.get_injections_per_bus() +
         Vm % arma::conj(circuit.load_data.get_current_injections_per_bus()) +
         Vm2 % arma::conj(circuit.load_data.get_admittance_injections_per_bus()) + Vm2 % arma::conj(bus_shunts);
}

/// A family of machines with the quantity that is shared out: active or reactive power.
struct Machines {
  const GeneratorData& data;
  const arma::vec& lower;
  const arma::vec& upper;
  arma::vec& output;
};

/// Shares each bus's total among the machines that take part, every one at the same fraction of its range.
template <typename TakesPart>
void share_out(const arma::vec& total, std::array<Machines, 2> families, bool within_limits, TakesPart takes_part) {
  constexpr double no_range = 1e-12;
  arma::vec lower(total.n_elem, arma::fill::zeros);
  arma::vec range(total.n_elem, arma::fill::zeros);
  const auto for_each_part = [&](auto&& f) {
    for (const Machines& m : families) {
      for (std::size_t i = 0; i < m.data.nelm; ++i) {
        if (m.data.active[i] && m.data.bus_idx[i] >= 0 && takes_part(m.data, i)) {
          f(m, i, static_cast<arma::uword>(m.data.bus_idx[i]));
        }
      }
    }
  };
  for_each_part([&](const Machines& m, std::size_t i, arma::uword bus) {
    lower(bus) += m.lower[i];
    range(bus) += m.upper[i] - m.lower[i];
  });
  for_each_part([&](const Machines& m, std::size_t i, arma::uword bus) {
    double fraction = range(bus) > no_range ? (total(bus) - lower(bus)) / range(bus) : 0.0;
    if (within_limits) fraction = std::clamp(fraction, 0.0, 1.0);
    m.output[i] = m.lower[i] + fraction * (m.upper[i] - m.lower[i]);
  });
}

bool holds_voltage(const GeneratorData& g, std::size_t i) { return g.control_mode[i] == GeneratorControlMode::V; }

arma::vec active_set_points(const GeneratorData& g) { return g.p % arma::conv_to<arma::vec>::from(g.active); }

/// The reactive power of the machines that hold no voltage.
arma::vec reactive_set_points(const GeneratorData& g, const arma::vec& Vm) {
  arma::vec q(g.nelm, arma::fill::zeros);
  for (std::size_t i = 0; i < g.nelm; ++i) {
    if (!g.active[i] || g.bus_idx[i] < 0 || holds_voltage(g, i)) continue;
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
  const arma::vec Vm = arma::abs(results.V);
  const arma::cx_vec S = power_of_machines(circuit, shunt_Y, results);

  results.gen_p = active_set_points(generators);
  results.battery_p = active_set_points(batteries);
  results.gen_q = reactive_set_points(generators, Vm);
  results.battery_q = reactive_set_points(batteries, Vm);

  std::vector<bool> is_slack(circuit.bus_data.nbus, false);
  for (const auto bus : vd) is_slack.at(bus) = true;
  const auto at_slack = [&](const GeneratorData& g, std::size_t i) {
    return is_slack[static_cast<std::size_t>(g.bus_idx[i])];
  };
  const std::array<Machines, 2> reactive{Machines{generators, generators.qmin, generators.qmax, results.gen_q},
                                         Machines{batteries, batteries.qmin, batteries.qmax, results.battery_q}};
  const std::array<Machines, 2> active{Machines{generators, generators.pmin, generators.pmax, results.gen_p},
                                       Machines{batteries, batteries.pmin, batteries.pmax, results.battery_p}};

  arma::cx_vec fixed(S.n_elem, arma::fill::zeros);
  add_at(fixed, generators.bus_idx, results.gen_q);
  add_at(fixed, batteries.bus_idx, results.battery_q);
  share_out(arma::imag(S) - arma::real(fixed), reactive, true,
            [&](const GeneratorData& g, std::size_t i) { return holds_voltage(g, i) && !at_slack(g, i); });
  share_out(arma::imag(S), reactive, false, at_slack);
  share_out(arma::real(S), active, false, at_slack);

  const ShuntData& shunts = circuit.shunt_data;
  results.shunt_q.zeros(shunts.nelm);
  for (std::size_t i = 0; i < shunts.nelm; ++i) {
    if (!shunts.active[i] || shunts.bus_idx[i] < 0) continue;
    const double V = Vm(static_cast<arma::uword>(shunts.bus_idx[i]));
    results.shunt_q[i] = -V * V * shunt_Y[i].imag();
  }
}

}  // namespace zelk

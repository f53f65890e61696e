#pragma once

#include "engine/compiler/numerical_circuit.hpp"
#include "engine/simulations/power_flow/numeric_power_flow_results.hpp"

namespace zelk::test {

/// What each bus has left, in MVA, when the outputs of its devices and all that leaves it are added up: nothing at a
/// solution.
inline arma::cx_vec power_left(const NumericalCircuit& nc, const NumericPowerFlowResults& results) {
  const arma::vec Vm = arma::abs(results.V);
  arma::cx_vec left(Vm.n_elem, arma::fill::zeros);
  const auto add = [&](arma::sword bus, std::complex<double> S) {
    if (bus >= 0) left[bus] += S;
  };
  std::vector<bool> has_machine(Vm.n_elem);
  const auto add_machines = [&](const GeneratorData& machines, const arma::vec& p, const arma::vec& q) {
    for (std::size_t i = 0; i < machines.nelm; ++i) {
      add(machines.bus_idx[i], {p[i], q[i]});
      if (machines.active[i]) has_machine[machines.bus_idx[i]] = true;
    }
  };
  add_machines(nc.generator_data, results.gen_p, results.gen_q);
  add_machines(nc.battery_data, results.battery_p, results.battery_q);
  for (std::size_t i = 0; i < nc.shunt_data.nelm; ++i) {
    const auto bus = nc.shunt_data.bus_idx[i];
    add(bus, {-nc.shunt_data.Y[i].real() * Vm[bus] * Vm[bus], -results.shunt_q[i]});
  }
  const LoadData& loads = nc.load_data;
  for (std::size_t i = 0; i < loads.nelm; ++i) {
    const double V = Vm[loads.bus_idx[i]];
    add(loads.bus_idx[i], -(loads.S[i] + V * std::conj(loads.I[i]) + V * V * std::conj(loads.Y[i])));
  }
  const auto subtract = [&](const BranchParentData& elements, const auto& at_F, const auto& at_T) {
    for (std::size_t k = 0; k < elements.nelm; ++k) {
      add(elements.F[k], -at_F[k]);
      add(elements.T[k], -at_T[k]);
    }
  };
  subtract(nc.passive_branch_data, results.Sf, results.St);
  subtract(nc.hvdc_data, results.Sf_hvdc, results.St_hvdc);
  subtract(nc.vsc_data, results.Pfp_vsc, results.St_vsc);
  for (std::size_t k = 0; k < nc.vsc_data.nelm; ++k) add(nc.vsc_data.F_dcn[k], -results.Pfn_vsc[k]);

  // A neighbouring grid that holds a voltage feeds whatever is needed, and so does a slack bus without machines.
  for (std::size_t i = 0; i < loads.nelm; ++i) {
    if (loads.controllable[i]) left[loads.bus_idx[i]].imag(0.0);
  }
  for (std::size_t i = 0; i < left.n_elem; ++i) {
    const bool feeds_itself = nc.bus_data.bus_types[i] == BusMode::Slack && !has_machine[i];
    if (feeds_itself || !nc.bus_data.active[i] || Vm[i] == 0.0) left[i] = 0.0;
    if (nc.bus_data.is_dc[i]) left[i].imag(0.0);
  }
  return left;
}

}  // namespace zelk::test

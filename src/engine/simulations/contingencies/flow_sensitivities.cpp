// At a solution with the Jacobian J of the bus powers, see PfBasicFormulation, a little more power dP at the buses
// turns the voltages x, and with them the power S on a branch, by
//
//     J dx = dP,   dS = (dS/dx) dx = (J⁻ᵀ (dS/dx)ᵀ)ᵀ dP
//
// so that a factorisation of Jᵀ serves all buses, and each branch takes a solve. Taps, converters and HVDC lines stay
// where they are. The DC power flow has the same equations, with branches that lose nothing between voltages of 1.

#include "engine/simulations/contingencies/flow_sensitivities.hpp"

#include <cmath>

#include "engine/simulations/power_flow/formulations/power_derivatives.hpp"

namespace zelk {

namespace {

/// The types at the end of the power flow. Voltages that do not follow from the powers at the buses count as given:
/// those of dead buses, and beside converters those of DC grids and of buses whose angle a converter holds.
std::vector<BusMode> types_at(const NumericalCircuit& circuit, const NumericPowerFlowResults& solved, bool is_linear) {
  const BusData& buses = circuit.bus_data;
  const bool has_converters = arma::any(circuit.vsc_data.active);
  std::vector<BusMode> types = solved.settled.last_types;
  for (arma::uword bus = 0; bus < types.size(); ++bus) {
    const bool is_dead = !buses.active[bus] || solved.V[bus] == 0.0;
    if (is_dead || (has_converters && buses.is_va_controlled[bus])) {
      types[bus] = BusMode::Slack;
    } else if (is_linear && types[bus] != BusMode::Slack) {
      types[bus] = BusMode::PV;
    }
  }
  return types;
}

AdmittanceMatrices linear_admittances(const NumericalCircuit& circuit) {
  PassiveBranchData branches = circuit.passive_branch_data;
  branches.X = 1.0 / compute_linear_susceptances(branches, circuit.active_branch_data.tap_module);
  for (arma::vec* lost : {&branches.R, &branches.G, &branches.B}) lost->zeros();
  const arma::vec no_taps(branches.nelm, arma::fill::ones);
  branches.virtual_tap_f = branches.virtual_tap_t = no_taps;
  return compute_admittances(branches, circuit.get_conducting_branches(), no_taps, arma::zeros(branches.nelm),
                             arma::cx_vec(circuit.bus_data.nbus, arma::fill::zeros));
}

AdmittanceMatrices admittances_at(const NumericalCircuit& circuit, const NumericPowerFlowResults& solved) {
  AdmittanceMatrices y = circuit.get_admittance_matrices();
  const ActiveBranchData& given = circuit.active_branch_data;
  const arma::uvec moved = arma::find(solved.tap_module != 0.0 &&
                                      (solved.tap_module != given.tap_module || solved.tap_angle != given.tap_angle));
  y.modify_taps(moved, solved.tap_module(moved), solved.tap_angle(moved));
  return y;
}

/// What the formulation reads. The specified powers have no part in its derivatives.
IslandProblem problem_at(const NumericalCircuit& circuit, const NumericPowerFlowResults& solved, bool is_linear) {
  AdmittanceMatrices y = is_linear ? linear_admittances(circuit) : admittances_at(circuit, solved);
  y.Ybus.clean(0.0);  // a branch out of service joins no areas
  return {.circuit = circuit,
          .admittances = std::make_shared<const AdmittanceMatrices>(std::move(y)),
          .indices = SimulationIndices(types_at(circuit, solved, is_linear)),
          .S = {},
          .I = circuit.get_current_injections_pu(),
          .Y = circuit.get_admittance_injections_pu()};
}

/// Whether the branch is a phase shifter that holds its flow, and not at the end of its range.
bool is_shifting(const ActiveBranchData& taps, double angle, arma::uword k) {
  constexpr double reached = 1e-6;  // rad
  return taps.tap_phase_control_mode[k] != TapPhaseControl::fixed && angle > taps.tap_angle_min[k] + reached &&
         angle < taps.tap_angle_max[k] - reached;
}

}  // namespace

FlowSensitivities::FlowSensitivities(const NumericalCircuit& circuit, const NumericPowerFlowResults& solved,
                                     const PowerFlowOptions& options)
    : solved_(solved),
      shifts_phases_(options.control_taps_phase && options.solver_type != SolverType::DC),
      problem_(problem_at(circuit, solved, options.solver_type == SolverType::DC)),
      formulation_(problem_,
                   options.solver_type == SolverType::DC ? arma::cx_vec(solved.V.n_elem, arma::fill::ones) : solved.V),
      is_regular_(lu_.factorise(formulation_.compute_J().t())) {
  if (options.distributed_slack) slack_.emplace(problem_);
}

arma::mat FlowSensitivities::of(arma::uword branch) {
  const arma::uword n_buses = problem_.circuit.bus_data.nbus;
  arma::mat sensitivity(n_buses, 2, arma::fill::zeros);
  const ActiveBranchData& taps = problem_.circuit.active_branch_data;
  const bool holds_its_flow = shifts_phases_ && is_shifting(taps, solved_.tap_angle[branch], branch);
  if (!is_regular_ || holds_its_flow) return sensitivity;

  const AdmittanceMatrices& y = *problem_.admittances;
  const BranchPowerState state{y.F, y.T, y.yff, y.yft, y.ytf, y.ytt, taps.tap_module, formulation_.V()};
  const BranchEndPower power = branch_end_power(state, branch, BranchEnd::from);
  const std::complex<double> flow = solved_.Sf[branch];
  const std::complex<double> turn = std::conj(flow) / std::copysign(std::abs(flow), flow.real());
  arma::mat by_angle(n_buses, 2, arma::fill::zeros);
  arma::mat by_magnitude = by_angle;
  const auto add = [&](arma::mat& slopes, arma::uword bus, std::complex<double> slope) {
    slope *= turn;
    slopes.row(bus) += arma::rowvec{slope.real(), slope.imag()};
  };
  add(by_angle, power.here, power.by_angle_here);
  add(by_angle, power.there, -power.by_angle_here);
  add(by_magnitude, power.here, power.by_magnitude_here);
  add(by_magnitude, power.there, power.by_magnitude_there);

  const PowerFlowRows& rows = formulation_.rows();
  const arma::mat by_power = lu_.solve(arma::join_cols(by_angle.rows(rows.dVa), by_magnitude.rows(rows.dVm)));
  sensitivity.rows(rows.dVa) = by_power.head_rows(rows.dVa.n_elem);
  if (slack_) slack_->balance(sensitivity);
  return sensitivity;
}

}  // namespace zelk

// At a solution with the Jacobian J of the bus powers, see PfBasicFormulation, a little more power dP at the buses
// turns the voltages x, and with them the power S on a branch, by
//
//     J dx = dP,   dS = (dS/dx) dx = (J⁻ᵀ (dS/dx)ᵀ)ᵀ dP
//
// so that a factorisation of Jᵀ serves all buses, and each branch takes a solve. The DC power flow has the same
// equations, with branches that lose nothing between voltages of 1.
//
// Phase shifters that hold a flow and HVDC lines that follow the angles answer with angles or powers u, which add B u
// to the powers of the buses and keep C x + D u as it is:
//
//     J dx + B du = dP,   C dx + D du = 0   give   du = (C J⁻¹ B - D)⁻¹ C J⁻¹ dP
//
// Other taps and converters stay where they are.
// Usual term: adjoint sensitivities.

#include "engine/simulations/contingencies/flow_sensitivities.hpp"

#include <algorithm>
#include <cmath>

#include "engine/core/units.hpp"
#include "engine/simulations/power_flow/branch_flow.hpp"
#include "engine/simulations/power_flow/power_flow.hpp"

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

}  // namespace

FlowSensitivities::FlowSensitivities(const NumericalCircuit& circuit, const NumericPowerFlowResults& solved,
                                     const PowerFlowOptions& options)
    : solved_(solved),
      problem_(problem_at(circuit, solved, options.solver_type == SolverType::DC)),
      formulation_(problem_,
                   options.solver_type == SolverType::DC ? arma::cx_vec(solved.V.n_elem, arma::fill::ones) : solved.V),
      is_regular_(lu_.factorise(formulation_.compute_J().t())) {
  if (options.distributed_slack) slack_.emplace(problem_);
  if (!is_regular_ || !moves_devices(options)) return;
  if (options.control_taps_phase && options.solver_type != SolverType::DC) add_phase_shifters();
  add_lines();
  if (!devices_.empty()) C_ = lu_.solve(C_);
}

void FlowSensitivities::add_phase_shifters() {
  const ActiveBranchData& taps = problem_.circuit.active_branch_data;
  for (arma::uword k = 0; k < taps.nelm; ++k) {
    const TapPhaseControl mode = taps.tap_phase_control_mode[k];
    if (mode == TapPhaseControl::fixed || solved_.Sf[k] == 0.0) continue;
    const BranchEndPower from = power_at(k, BranchEnd::from);
    const BranchEndPower to = power_at(k, BranchEnd::to);
    const BranchEndPower& held = mode == TapPhaseControl::Pf ? from : to;
    if (!is_reached(held.S.real() - taps.Pset[k])) continue;  // it stands at the end of its range
    add({.branch = k, .D = held.by_tap_angle.real()}, {{from.here, from.by_tap_angle}, {to.here, to.by_tap_angle}},
        slopes_of(held, 1.0).col(0));
  }
}

void FlowSensitivities::add_lines() {
  const HvdcData& lines = problem_.circuit.hvdc_data;
  for (arma::uword k = 0; k < lines.nelm; ++k) {
    const double sent = std::max(solved_.Sf_hvdc[k].real(), solved_.St_hvdc[k].real());
    if (!follows_angles(lines, k) || sent == 0.0 || is_reached(1.0 - sent / lines.rates[k])) continue;
    const auto [F, T] = std::pair<arma::uword, arma::uword>(lines.F[k], lines.T[k]);
    const double droop = lines.angle_droop[k] / degree / problem_.circuit.Sbase;
    add({.branch = {}, .D = 1.0}, {{F, 1.0}, {T, -1.0}}, in_unknowns({{F, -droop}, {T, droop}}, {}).col(0));
  }
}

void FlowSensitivities::add(const Device& device, const Terms& powers, const arma::vec& held) {
  arma::cx_vec S(problem_.circuit.bus_data.nbus, arma::fill::zeros);
  for (const auto& [bus, power] : powers) S[bus] += power;
  const PowerFlowRows& rows = formulation_.rows();
  devices_.push_back(device);
  B_ = arma::join_rows(B_, arma::join_cols(arma::real(S.elem(rows.dVa)), arma::imag(S.elem(rows.dQ))));
  C_ = arma::join_rows(C_, held);
}

BranchEndPower FlowSensitivities::power_at(arma::uword branch, BranchEnd end) const {
  const AdmittanceMatrices& y = *problem_.admittances;
  const arma::vec& taps = problem_.circuit.active_branch_data.tap_module;
  return branch_end_power({y.F, y.T, y.yff, y.yft, y.ytf, y.ytt, taps, formulation_.V()}, branch, end);
}

/// Slopes by the voltages at buses, in the order of the Jacobian's columns: of the real and of the imaginary part.
arma::mat FlowSensitivities::in_unknowns(const Terms& by_angle, const Terms& by_magnitude) const {
  const PowerFlowRows& rows = formulation_.rows();
  arma::mat slopes(rows.dVa.n_elem + rows.dVm.n_elem, 2, arma::fill::zeros);
  const auto add = [&](const Terms& terms, const arma::uvec& buses, arma::uword first) {
    for (const auto& [bus, slope] : terms) {
      const auto place = static_cast<arma::uword>(std::ranges::find(buses, bus) - buses.begin());
      if (place < buses.n_elem) slopes.row(first + place) += arma::rowvec{slope.real(), slope.imag()};
    }
  };
  add(by_angle, rows.dVa, 0);
  add(by_magnitude, rows.dVm, rows.dVa.n_elem);
  return slopes;
}

arma::mat FlowSensitivities::slopes_of(const BranchEndPower& power, std::complex<double> turn) const {
  return in_unknowns({{power.here, turn * power.by_angle_here}, {power.there, -turn * power.by_angle_here}},
                     {{power.here, turn * power.by_magnitude_here}, {power.there, turn * power.by_magnitude_there}});
}

arma::mat FlowSensitivities::of(arma::uword branch) {
  arma::mat sensitivity(problem_.circuit.bus_data.nbus, 2, arma::fill::zeros);
  if (!is_regular_) return sensitivity;
  const std::complex<double> flow = flow_at_stronger_end(solved_, branch);
  const bool is_at_from = flow == solved_.Sf[branch];
  const std::complex<double> along = std::conj(flow) / std::copysign(std::abs(flow), flow.real());
  const std::complex<double> turn = is_at_from ? along : -along;  // what enters at the other end leaves there
  const BranchEndPower power = power_at(branch, is_at_from ? BranchEnd::from : BranchEnd::to);
  arma::mat by_power = lu_.solve(slopes_of(power, turn));
  if (!devices_.empty()) {
    arma::mat D(devices_.size(), devices_.size(), arma::fill::zeros);
    arma::mat own(devices_.size(), 2, arma::fill::zeros);  // what the answer of the branch itself does to its flow
    for (std::size_t i = 0; i < devices_.size(); ++i) {
      D(i, i) = devices_[i].D;
      const std::complex<double> slope = turn * power.by_tap_angle;
      if (devices_[i].branch == branch) own.row(i) = arma::rowvec{slope.real(), slope.imag()};
    }
    arma::mat answer;
    if (!arma::solve(answer, B_.t() * C_ - D, own - B_.t() * by_power, arma::solve_opts::no_approx)) return sensitivity;
    by_power += C_ * answer;
  }
  const arma::uvec& buses = formulation_.rows().dVa;
  sensitivity.rows(buses) = by_power.head_rows(buses.n_elem);
  if (slack_) slack_->balance(sensitivity);
  return sensitivity;
}

// One linear step. Of 370,000 remedial actions in grids of 3 to 1,951 buses all that it found to be so close had a
// solution; three times as far off, the first had none.
bool FlowSensitivities::stay_close(const arma::vec& shed) {
  constexpr double nearby_magnitude = 0.01;  // pu
  constexpr double nearby_angle = 0.7;       // rad
  if (!is_regular_ || !devices_.empty()) return false;
  if (!of_steps_ && !of_steps_.emplace().factorise(formulation_.compute_J())) return false;
  const PowerFlowRows& rows = formulation_.rows();
  const arma::vec dP = -shed / problem_.circuit.Sbase;
  const arma::vec dx = of_steps_->solve(arma::join_cols(dP.elem(rows.dVa), arma::zeros(rows.dQ.n_elem)));
  return arma::all(arma::abs(dx.head(rows.dVa.n_elem)) < nearby_angle) &&
         arma::all(arma::abs(dx.tail(rows.dVm.n_elem)) < nearby_magnitude);
}

}  // namespace zelk

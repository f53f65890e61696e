// At a solution with the Jacobian J of the bus powers, see PfBasicFormulation, a little more power dP at the buses
// turns the voltages x, and with them the power S on a branch, by
//
//     J dx = dP,   dS = (dS/dx) dx = (J⁻ᵀ (dS/dx)ᵀ)ᵀ dP
//
// so that a solve with Jᵀ serves all buses, and each branch takes one. The DC power flow has the same equations, with
// branches that lose nothing between voltages of 1.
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

#include "engine/simulations/contingencies/angle_followers.hpp"
#include "engine/simulations/power_flow/branch_flow.hpp"
#include "engine/simulations/power_flow/power_flow.hpp"

namespace zelk {

namespace {

/// The types at the end of the power flow. Voltages that do not follow from the powers at the buses count as given:
/// those of dead buses, and beside converters those of DC grids and of buses whose angle a converter holds.
std::vector<BusMode> types_at(const NumericalCircuit& circuit, const NumericPowerFlowResults& solved, bool is_linear) {
  const BusData& buses = circuit.bus_data;
  const bool has_converters = arma::any(circuit.vsc_data.active);
  std::vector<BusMode> types;
  for (arma::uword bus = 0; bus < solved.settled.size(); ++bus) {
    types.push_back(solved.settled[bus].last_type);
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
  const PassiveBranchData& branches = circuit.passive_branch_data;
  const Flags conducting = circuit.get_conducting_branches();
  const arma::vec b = compute_linear_susceptances(branches, circuit.active_branch_data.tap_module);
  std::vector<PiModel> lossless(branches.nelm);
  for (arma::uword k = 0; k < branches.nelm; ++k) {
    if (conducting[k]) lossless[k].ys = {0.0, -b[k]};
  }
  return {{.F = to_positions(branches.F), .T = to_positions(branches.T)},
          std::move(lossless),
          arma::cx_vec(circuit.bus_data.nbus, arma::fill::zeros)};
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
  IslandProblem problem{.circuit = circuit,
                        .admittances = std::make_shared<const AdmittanceMatrices>(std::move(y)),
                        .indices = SimulationIndices(types_at(circuit, solved, is_linear)),
                        .S = {},
                        .I = circuit.get_current_injections_pu(),
                        .Y = circuit.get_admittance_injections_pu()};
  for (const DeviceChange& change : solved.changes) {
    problem.I[change.bus] += change.I;
    problem.Y[change.bus] += change.Y;
  }
  return problem;
}

/// Where each bus stands in a selection that begins at a place.
arma::uvec find_places(const arma::uvec& selected, arma::uword nbus, arma::uword first) {
  arma::uvec places(nbus, arma::fill::value(no_position));
  for (arma::uword i = 0; i < selected.n_elem; ++i) places[selected[i]] = first + i;
  return places;
}

/// The real columns, and then the imaginary ones.
arma::mat split(const arma::cx_mat& columns) { return arma::join_rows(arma::real(columns), arma::imag(columns)); }

}  // namespace

FlowSensitivities::FlowSensitivities(const NumericalCircuit& circuit, const NumericPowerFlowResults& solved,
                                     const PowerFlowOptions& options)
    : solved_(solved),
      problem_(problem_at(circuit, solved, options.solver_type == SolverType::DC)),
      formulation_(problem_,
                   options.solver_type == SolverType::DC ? arma::cx_vec(solved.V.n_elem, arma::fill::ones) : solved.V),
      angle_at_(find_places(formulation_.rows().dVa, solved.V.n_elem, 0)),
      magnitude_at_(find_places(formulation_.rows().dVm, solved.V.n_elem, formulation_.rows().dVa.n_elem)),
      is_regular_(lu_.factorise(formulation_.compute_J())) {
  if (options.distributed_slack) slack_.emplace(problem_);
  if (!is_regular_ || !moves_devices(options)) return;
  if (options.control_taps_phase && options.solver_type != SolverType::DC) add_phase_shifters();
  add_lines();
  if (!devices_.empty()) C_ = lu_.solve_transposed(C_);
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
        arma::real(slopes_of(held, 1.0)));
  }
}

void FlowSensitivities::add_lines() {
  const HvdcData& lines = problem_.circuit.hvdc_data;
  for (arma::uword k = 0; k < lines.nelm; ++k) {
    const auto angle = followed_angle(lines, k, solved_);
    if (!angle) continue;
    const HvdcPassage line = lines.passage(k);
    const double P = line.power(*angle);
    if (std::abs(P) == line.reach) continue;
    const auto [F, T] = std::pair<arma::uword, arma::uword>(lines.F[k], lines.T[k]);
    const HvdcDraw draw = line.draw(P);
    const double droop = line.droop / problem_.circuit.Sbase;
    add({.branch = {}, .D = 1.0}, {{F, draw.slope_f}, {T, draw.slope_t}},
        arma::real(in_unknowns({{F, -droop}, {T, droop}}, {})));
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

/// Slopes by the voltages at buses, in the order of the Jacobian's columns.
arma::cx_vec FlowSensitivities::in_unknowns(const Terms& by_angle, const Terms& by_magnitude) const {
  const PowerFlowRows& rows = formulation_.rows();
  arma::cx_vec slopes(rows.dVa.n_elem + rows.dVm.n_elem, arma::fill::zeros);
  const auto add = [&](const Terms& terms, const arma::uvec& places) {
    for (const auto& [bus, slope] : terms) {
      if (places[bus] != no_position) slopes[places[bus]] += slope;
    }
  };
  add(by_angle, angle_at_);
  add(by_magnitude, magnitude_at_);
  return slopes;
}

arma::cx_vec FlowSensitivities::slopes_of(const BranchEndPower& power, std::complex<double> turn) const {
  return in_unknowns({{power.here, turn * power.by_angle_here}, {power.there, -turn * power.by_angle_here}},
                     {{power.here, turn * power.by_magnitude_here}, {power.there, turn * power.by_magnitude_there}});
}

arma::mat FlowSensitivities::of(const arma::uvec& branches) {
  const PowerFlowRows& rows = formulation_.rows();
  arma::mat sensitivity(problem_.circuit.bus_data.nbus, 2 * branches.n_elem, arma::fill::zeros);
  if (!is_regular_) return sensitivity;
  arma::cx_mat slopes(rows.dVa.n_elem + rows.dVm.n_elem, branches.n_elem);
  arma::cx_mat own(devices_.size(), branches.n_elem, arma::fill::zeros);  // what a branch's answer does to its flow
  for (arma::uword i = 0; i < branches.n_elem; ++i) {
    const std::complex<double> flow = flow_at_stronger_end(solved_, branches[i]);
    const bool is_at_from = flow == solved_.Sf[branches[i]];
    const std::complex<double> along = std::conj(flow) / std::copysign(std::abs(flow), flow.real());
    const std::complex<double> turn = is_at_from ? along : -along;  // what enters at the other end leaves there
    const BranchEndPower power = power_at(branches[i], is_at_from ? BranchEnd::from : BranchEnd::to);
    slopes.col(i) = slopes_of(power, turn);
    for (std::size_t k = 0; k < devices_.size(); ++k) {
      if (devices_[k].branch == branches[i]) own(k, i) = turn * power.by_tap_angle;
    }
  }
  arma::mat by_power = lu_.solve_transposed(split(slopes));
  if (!devices_.empty()) {
    arma::mat system = B_.t() * C_;
    for (std::size_t k = 0; k < devices_.size(); ++k) system(k, k) -= devices_[k].D;
    arma::mat answer;
    if (!arma::solve(answer, system, split(own) - B_.t() * by_power, arma::solve_opts::no_approx)) return sensitivity;
    by_power += C_ * answer;
  }
  sensitivity.rows(rows.dVa) = by_power.head_rows(rows.dVa.n_elem);
  if (slack_) slack_->balance(sensitivity);
  return sensitivity;
}

// One linear step: so close by, random grids always have another solution. Devices that answer may reach a limit.
std::vector<bool> FlowSensitivities::stay_close(const arma::mat& shed) {
  constexpr double nearby_magnitude = 0.01;  // pu
  constexpr double nearby_angle = 0.7;       // rad
  std::vector<bool> are_close(shed.n_cols, false);
  if (!is_regular_ || !devices_.empty()) return are_close;
  const PowerFlowRows& rows = formulation_.rows();
  arma::mat powers(rows.dVa.n_elem + rows.dQ.n_elem, shed.n_cols, arma::fill::zeros);
  powers.head_rows(rows.dVa.n_elem) = -shed.rows(rows.dVa) / problem_.circuit.Sbase;
  const arma::mat steps = arma::abs(lu_.solve(std::move(powers)));
  for (arma::uword i = 0; i < shed.n_cols; ++i) {
    are_close[i] = arma::all(steps.col(i).head(rows.dVa.n_elem) < nearby_angle) &&
                   arma::all(steps.col(i).tail(rows.dVm.n_elem) < nearby_magnitude);
  }
  return are_close;
}

}  // namespace zelk

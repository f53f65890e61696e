#include "engine/simulations/power_flow/formulations/pf_basic_formulation.hpp"

#include <algorithm>
#include <cstdio>

#include "engine/simulations/power_flow/formulations/power.hpp"
#include "engine/simulations/power_flow/formulations/power_derivatives.hpp"
#include "engine/simulations/power_flow/results_completion.hpp"

namespace zelk {

PfBasicFormulation::PfBasicFormulation(arma::cx_vec V0, Injections injections, const NumericalCircuit& circuit,
                                       const AdmittanceMatrices& admittances, SimulationIndices indices,
                                       const PowerFlowOptions& options)
    : PfFormulationTemplate(std::move(V0), options),
      circuit_(circuit),
      admittances_(admittances),
      indices_(std::move(indices)),
      S0_(std::move(injections.S0)),
      I0_(std::move(injections.I0)),
      Y0_(std::move(injections.Y0)),
      depends_on_voltage_(arma::any(I0_) || arma::any(Y0_)),
      shunt_control_(circuit),
      generator_control_(S0_, circuit) {
  if (options.control_q) limits_ = bus_reactive_limits(circuit, S0_);
  choose_unknowns();
}

void PfBasicFormulation::choose_unknowns() {
  idx_dVa_ = arma::join_cols(indices_.pv, indices_.pq, indices_.pqv, indices_.p);
  idx_dVm_ = arma::join_cols(indices_.pq, indices_.p);
  idx_dQ_ = arma::join_cols(indices_.pq, indices_.pqv);
  J_source_.clear();
}

void PfBasicFormulation::set_x(const arma::vec& x) {
  Va(idx_dVa_) = x.head(idx_dVa_.n_elem);
  Vm(idx_dVm_) = x.tail(idx_dVm_.n_elem);
}

arma::vec PfBasicFormulation::get_x() const { return arma::join_cols(Va(idx_dVa_), Vm(idx_dVm_)); }

arma::cx_vec PfBasicFormulation::specified_power(const arma::vec& at_Vm) const {
  return depends_on_voltage_ ? injections_at(S0_, I0_, Y0_, at_Vm) : S0_;
}

double PfBasicFormulation::error_at_x(const arma::vec& x) const {
  arma::vec trial_Va = Va;
  arma::vec trial_Vm = Vm;
  trial_Va(idx_dVa_) = x.head(idx_dVa_.n_elem);
  trial_Vm(idx_dVm_) = x.tail(idx_dVm_.n_elem);
  const arma::cx_vec power = compute_power(admittances().Ybus, polar_voltage(trial_Vm, trial_Va));
  return infinity_norm(compute_mismatch(power, specified_power(trial_Vm), idx_dVa_, idx_dQ_));
}

arma::vec PfBasicFormulation::compute_fx() {
  Scalc = compute_power(admittances().Ybus, V);
  fx = compute_mismatch(Scalc, specified_power(Vm), idx_dVa_, idx_dQ_);
  return fx;
}

PfFormulationTemplate::Update PfBasicFormulation::update_x(const arma::vec& x, double control_tolerance) {
  set_x(x);
  V = polar_voltage(Vm, Va);
  error = infinity_norm(compute_fx());
  arma::vec unknowns = x;
  if (error < 100.0 * control_tolerance && error < options.controls_start_tolerance && run_controls()) {
    unknowns = get_x();
    error = infinity_norm(compute_fx());
  }
  converged = error < options.tolerance;
  return {fx, std::move(unknowns), converged, error};
}

bool PfBasicFormulation::run_controls() {
  bool changed = false;
  if (limits_ && !indices_.pv.is_empty()) {
    // The limits speak of constant powers; what depends on the voltage is taken off the calculated power.
    const arma::cx_vec constant_part = depends_on_voltage_ ? Scalc - (specified_power(Vm) - S0_) : Scalc;
    if (apply_q_limits(indices_, constant_part, S0_, limits_->Qmin, limits_->Qmax)) {
      generator_control_.q_base = arma::imag(S0_);
      choose_unknowns();
      changed = true;
    }
  }
  if (!shunt_control_.is_empty()) {
    if (!stepped_admittances_) stepped_admittances_ = admittances_;
    changed = update_controlled_shunts(shunt_control_, Vm, *stepped_admittances_) || changed;
  }
  changed = generator_control_.apply_q_droop_control(S0_, Vm) || changed;
  // Once: each further run would hand out the slack's whole power again.
  if (options.distributed_slack && !slack_is_distributed_) {
    slack_is_distributed_ = distribute_slack_power(Scalc, S0_, indices_.vd, circuit_.bus_data.installed_power);
    changed = changed || slack_is_distributed_;
  }
  return changed;
}

// The derivatives of the bus powers have the pattern of Ybus. An entry of J is the real part (P rows) or the imaginary
// part (Q rows) of one of them, so that J is found once as a list of numbers to pick, and an iteration only picks.
void PfBasicFormulation::find_jacobian_pattern() {
  const arma::sp_cx_mat& Ybus = admittances().Ybus;
  constexpr std::int64_t none = -1;
  std::vector<std::int64_t> p_row(Ybus.n_rows, none);
  std::vector<std::int64_t> q_row(Ybus.n_rows, none);
  for (std::size_t i = 0; i < idx_dVa_.n_elem; ++i) p_row[idx_dVa_[i]] = static_cast<std::int64_t>(i);
  for (std::size_t i = 0; i < idx_dQ_.n_elem; ++i) q_row[idx_dQ_[i]] = static_cast<std::int64_t>(idx_dVa_.n_elem + i);

  struct Entry {
    arma::uword row;
    std::uint32_t source;
  };
  std::vector<Entry> column;
  std::vector<arma::uword> rows;
  arma::uvec column_ends(n_unknowns() + 1, arma::fill::zeros);
  rows.reserve(4 * Ybus.n_nonzero);
  J_source_.reserve(4 * Ybus.n_nonzero);
  std::size_t j = 0;
  const auto add_columns = [&](const arma::uvec& buses, std::size_t first_source) {
    for (const auto bus : buses) {
      column.clear();
      for (auto k = Ybus.col_ptrs[bus]; k < Ybus.col_ptrs[bus + 1]; ++k) {
        const auto source = static_cast<std::uint32_t>(first_source + 2 * k);
        const auto row = Ybus.row_indices[k];
        if (p_row[row] != none) column.push_back({static_cast<arma::uword>(p_row[row]), source});
        if (q_row[row] != none) column.push_back({static_cast<arma::uword>(q_row[row]), source + 1});
      }
      std::ranges::sort(column, {}, &Entry::row);
      for (const Entry& entry : column) {
        rows.push_back(entry.row);
        J_source_.push_back(entry.source);
      }
      column_ends[++j] = rows.size();
    }
  };
  add_columns(idx_dVa_, 0);
  add_columns(idx_dVm_, 2 * Ybus.n_nonzero);
  J_ = arma::sp_mat(arma::uvec(rows), column_ends, arma::vec(rows.size(), arma::fill::zeros),
                    idx_dVa_.n_elem + idx_dQ_.n_elem, n_unknowns(), false);
}

const arma::sp_mat& PfBasicFormulation::compute_J() {
  const arma::sp_cx_mat& Ybus = admittances().Ybus;
  if (options.verbose >= 2) arma::cx_mat(Ybus).print("Ybus:");
  if (J_source_.empty()) find_jacobian_pattern();

  const auto [dS_dVa, dS_dVm] = bus_power_voltage_derivatives(Ybus, V, Vm);
  const auto* by_angle = reinterpret_cast<const double*>(dS_dVa.memptr());
  const auto* by_magnitude = reinterpret_cast<const double*>(dS_dVm.memptr());
  const std::size_t angles = 2 * dS_dVa.n_elem;
  double* values = arma::access::rwp(J_.values);
  for (std::size_t k = 0; k < J_source_.size(); ++k) {
    const std::size_t source = J_source_[k];
    values[k] = source < angles ? by_angle[source] : by_magnitude[source - angles];
  }
  return J_;
}

NumericPowerFlowResults PfBasicFormulation::make_results(std::int64_t iterations, double elapsed) const {
  NumericPowerFlowResults results(circuit_.bus_data.nbus, circuit_.passive_branch_data.nelm, circuit_.hvdc_data.nelm,
                                  circuit_.vsc_data.nelm);
  results.tap_module = circuit_.active_branch_data.tap_module;
  results.tap_angle = circuit_.active_branch_data.tap_angle;
  finish_power_flow_results(results, circuit_, admittances(), V);
  if (stepped_admittances_) results.switched_shunts = shunt_control_.switched();
  results.norm_f = error;
  results.converged = converged;
  results.iterations = iterations;
  results.elapsed = elapsed;
  return results;
}

namespace {

std::vector<std::string> bus_names(const char* first_prefix, const arma::uvec& first, const char* second_prefix,
                                   const arma::uvec& second) {
  std::vector<std::string> names;
  for (const auto bus : first) names.push_back(first_prefix + std::to_string(bus));
  for (const auto bus : second) names.push_back(second_prefix + std::to_string(bus));
  return names;
}

}  // namespace

std::vector<std::string> PfBasicFormulation::x_names() const { return bus_names("dVa_", idx_dVa_, "dVm_", idx_dVm_); }

std::vector<std::string> PfBasicFormulation::fx_names() const { return bus_names("dP_", idx_dVa_, "dQ_", idx_dQ_); }

}  // namespace zelk

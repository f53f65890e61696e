#include "engine/simulations/power_flow/formulations/pf_basic_formulation.hpp"

#include <algorithm>

#include "engine/simulations/power_flow/formulations/power.hpp"
#include "engine/simulations/power_flow/formulations/power_derivatives.hpp"

namespace zelk {

PfBasicFormulation::PfBasicFormulation(const IslandProblem& problem, const arma::cx_vec& V0) : problem_(problem) {
  restart(V0);
}

void PfBasicFormulation::restart(const arma::cx_vec& V0) {
  V_ = V0;
  Vm_ = arma::abs(V0);
  Va_ = arma::arg(V0);
  depends_on_voltage_ = arma::any(problem_.I) || arma::any(problem_.Y);
  if (types_ != problem_.indices.types) choose_unknowns();
}

void PfBasicFormulation::choose_unknowns() {
  const SimulationIndices& buses = problem_.indices;
  idx_dVa_ = arma::join_cols(buses.pv, buses.pq, buses.pqv, buses.p);
  idx_dVm_ = arma::join_cols(buses.pq, buses.p);
  idx_dQ_ = arma::join_cols(buses.pq, buses.pqv);
  types_ = buses.types;
  J_source_.clear();
}

void PfBasicFormulation::take(const arma::vec& x, arma::vec& Va, arma::vec& Vm) const {
  Va(idx_dVa_) = x.head(idx_dVa_.n_elem);
  Vm(idx_dVm_) = x.tail(idx_dVm_.n_elem);
}

arma::vec PfBasicFormulation::get_x() const { return arma::join_cols(Va_(idx_dVa_), Vm_(idx_dVm_)); }

void PfBasicFormulation::set_x(const arma::vec& x) {
  take(x, Va_, Vm_);
  V_ = polar_voltage(Vm_, Va_);
}

arma::vec PfBasicFormulation::compute_fx(const arma::vec& x) const {
  arma::vec Va = Va_;
  arma::vec Vm = Vm_;
  take(x, Va, Vm);
  const arma::cx_vec Scalc = compute_power(problem_.admittances.Ybus, polar_voltage(Vm, Va));
  return depends_on_voltage_
             ? compute_mismatch(Scalc, injections_at(problem_.S, problem_.I, problem_.Y, Vm), idx_dVa_, idx_dQ_)
             : compute_mismatch(Scalc, problem_.S, idx_dVa_, idx_dQ_);
}

// The derivatives of the bus powers have the pattern of Ybus. An entry of J is the real part (P rows) or the imaginary
// part (Q rows) of one of them, so that J is found once as a list of numbers to pick, and an iteration only picks.
void PfBasicFormulation::find_jacobian_pattern() {
  const arma::sp_cx_mat& Ybus = problem_.admittances.Ybus;
  const std::size_t n_unknowns = idx_dVa_.n_elem + idx_dVm_.n_elem;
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
  arma::uvec column_ends(n_unknowns + 1, arma::fill::zeros);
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
                    idx_dVa_.n_elem + idx_dQ_.n_elem, n_unknowns, false);
}

// Constant currents and admittances grow with the voltage: dSbus / dVm = conj(I) + 2 conj(Y) Vm.
void PfBasicFormulation::add_injection_derivatives(arma::cx_vec& dS_dVm) const {
  for (std::size_t i = 0; i < Vm_.n_elem; ++i) {
    if (problem_.I[i] == 0.0 && problem_.Y[i] == 0.0) continue;
    const arma::uword entry = find_entry(problem_.admittances.Ybus, i, i);
    if (entry != no_position) dS_dVm[entry] -= std::conj(problem_.I[i] + 2.0 * problem_.Y[i] * Vm_[i]);
  }
}

const arma::sp_mat& PfBasicFormulation::compute_J() {
  if (J_source_.empty()) find_jacobian_pattern();

  auto [dS_dVa, dS_dVm] = bus_power_voltage_derivatives(problem_.admittances.Ybus, V_, Vm_);
  if (depends_on_voltage_) add_injection_derivatives(dS_dVm);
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

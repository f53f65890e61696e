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
  Scalc_.reset();
  evaluated_ = {};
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
  if (std::ranges::equal(x, evaluated_.x)) {
    V_ = evaluated_.V;
    Scalc_ = evaluated_.Scalc;
  } else {
    V_ = polar_voltage(Vm_, Va_);
    Scalc_.reset();
  }
}

arma::vec PfBasicFormulation::compute_fx(const arma::vec& x) const {
  arma::vec Va = Va_;
  arma::vec Vm = Vm_;
  take(x, Va, Vm);
  evaluated_ = {x, polar_voltage(Vm, Va), {}};
  evaluated_.Scalc = compute_power(problem_.admittances.Ybus, evaluated_.V);
  const arma::cx_vec& Scalc = evaluated_.Scalc;
  return depends_on_voltage_
             ? compute_mismatch(Scalc, injections_at(problem_.S, problem_.I, problem_.Y, Vm), idx_dVa_, idx_dQ_)
             : compute_mismatch(Scalc, problem_.S, idx_dVa_, idx_dQ_);
}

// The derivatives of the bus powers have the pattern of Ybus. An entry of J is the real part (P rows) or the imaginary
// part (Q rows) of one of them, so that J is found once as a list of numbers to pick, and an iteration only picks.
//
// J is filled row by row, which leaves the rows of each column ascending. Ybus is stored by columns, but its pattern is
// symmetric: the buses of row i are those of column i.
void PfBasicFormulation::find_jacobian_pattern() {
  const arma::sp_cx_mat& Ybus = problem_.admittances.Ybus;
  const arma::uword n_buses = Ybus.n_cols;
  const auto for_each_entry = [&](arma::uword column, auto&& f) {
    for (arma::uword k = Ybus.col_ptrs[column]; k < Ybus.col_ptrs[column + 1]; ++k) f(k, Ybus.row_indices[k]);
  };
  std::vector<std::uint32_t> mirrored(Ybus.n_nonzero);  // for entry (j, i) the place of entry (i, j)
  std::vector<std::uint32_t> next(Ybus.col_ptrs, Ybus.col_ptrs + n_buses);
  for (arma::uword i = 0; i < n_buses; ++i)
    for_each_entry(i, [&](arma::uword k, arma::uword j) { mirrored[k] = next[j]++; });

  std::vector<int> n_rows(n_buses);  // of J at each bus
  for (const arma::uvec* buses : {&idx_dVa_, &idx_dQ_}) {
    for (const arma::uword bus : *buses) ++n_rows[bus];
  }
  constexpr arma::uword none = no_position;
  arma::uvec starts(idx_dVa_.n_elem + idx_dVm_.n_elem + 1, arma::fill::zeros);
  arma::uword column = 0;
  const auto place_columns = [&](const arma::uvec& buses) {
    std::vector<arma::uword> place(n_buses, none);
    for (const arma::uword bus : buses) {
      place[bus] = starts[column];
      arma::uword& end = starts[++column] = place[bus];
      for_each_entry(bus, [&](arma::uword, arma::uword neighbour) { end += n_rows[neighbour]; });
    }
    return place;
  };
  std::vector<arma::uword> by_angle = place_columns(idx_dVa_);
  std::vector<arma::uword> by_magnitude = place_columns(idx_dVm_);

  arma::uvec rows(starts.back(), arma::fill::none);
  J_source_.resize(rows.n_elem);
  arma::uword row = 0;
  const auto add_rows = [&](const arma::uvec& buses, std::uint32_t part) {
    for (const arma::uword bus : buses) {
      const auto add = [&](arma::uword& place, std::size_t source) {
        if (place == none) return;
        rows[place] = row;
        J_source_[place++] = static_cast<std::uint32_t>(source);
      };
      for_each_entry(bus, [&](arma::uword k, arma::uword neighbour) {
        add(by_angle[neighbour], 2 * mirrored[k] + part);
        add(by_magnitude[neighbour], 2 * (Ybus.n_nonzero + mirrored[k]) + part);
      });
      ++row;
    }
  };
  add_rows(idx_dVa_, 0);
  add_rows(idx_dQ_, 1);
  J_ = arma::sp_mat(rows, starts, arma::vec(rows.n_elem, arma::fill::zeros), row, column, false);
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

  if (Scalc_.is_empty()) Scalc_ = compute_power(problem_.admittances.Ybus, V_);
  auto [dS_dVa, dS_dVm] = bus_power_voltage_derivatives(problem_.admittances.Ybus, V_, Vm_, Scalc_);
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

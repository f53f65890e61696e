/*
 * Sets up the AC power flow whose unknowns are the angles and magnitudes that the bus types leave
 * open. A solver tries points with compute_fx, accepts one with set_x and then asks compute_J for
 * the slopes there; the powers of the last trial are kept, so an accepted point is not computed
 * twice. The pattern of J is looked up or built at the first Jacobian after the bus types change,
 * and later calls only fill in values.
 */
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
  // Powers and injections of the problem may differ now, so nothing computed before may be reused.
  Scalc_.reset();
  evaluated_ = {};
  depends_on_voltage_ = arma::any(problem_.I) || arma::any(problem_.Y);
  if (types_ != problem_.indices.types) choose_unknowns();
}

void PfBasicFormulation::choose_unknowns() {
  const SimulationIndices& buses = problem_.indices;
  // A P bus has an unknown magnitude but no Q equation, a PQV bus the reverse. J is therefore
  // square only with as many of the one as of the other.
  rows_ = {.dVa = arma::join_cols(buses.pv, buses.pq, buses.pqv, buses.p),
           .dVm = arma::join_cols(buses.pq, buses.p),
           .dQ = arma::join_cols(buses.pq, buses.pqv)};
  types_ = buses.types;
  // Makes the next compute_J look for a pattern that fits the new rows.
  pattern_.reset();
}

void PfBasicFormulation::take(const arma::vec& x, arma::vec& Va, arma::vec& Vm) const {
  Va(rows_.dVa) = x.head(rows_.dVa.n_elem);
  Vm(rows_.dVm) = x.tail(rows_.dVm.n_elem);
}

arma::vec PfBasicFormulation::get_x() const { return arma::join_cols(Va_(rows_.dVa), Vm_(rows_.dVm)); }

void PfBasicFormulation::set_x(const arma::vec& x) {
  take(x, Va_, Vm_);
  // The comparison is exact, so a step that differs in a single digit is computed anew. Buses
  // outside x need no check: their values change only in restart, which clears the trial.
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
  // The trial is remembered although the method is const; V_ and Scalc_ stay at the accepted point
  // until set_x.
  evaluated_ = {x, polar_voltage(Vm, Va), {}};
  evaluated_.Scalc = compute_power(problem_.admittances->Ybus, evaluated_.V);
  const arma::cx_vec& Scalc = evaluated_.Scalc;
  return depends_on_voltage_
             ? compute_mismatch(Scalc, injections_at(problem_.S, problem_.I, problem_.Y, Vm), rows_.dVa, rows_.dQ)
             : compute_mismatch(Scalc, problem_.S, rows_.dVa, rows_.dQ);
}

/// Power flows of the same island share a pattern.
void PfBasicFormulation::find_pattern() {
  const arma::sp_cx_mat& Ybus = problem_.admittances->Ybus;
  IslandStructure* shared = problem_.circuit.structure();
  if (shared) pattern_ = shared->jacobian.load();
  // The shared pattern may come from a power flow with other bus types or another Ybus, so it is
  // compared before use.
  if (!pattern_ || !pattern_->fits(Ybus, rows_)) {
    const bool is_first = !pattern_;
    pattern_ = std::make_shared<const JacobianPattern>(Ybus, rows_);
    // Only an empty place is filled. A pattern that did not fit here is left for those it serves.
    if (shared && is_first) shared->jacobian.store(pattern_);
  }
  J_ = pattern_->J;
}

// Constant currents and admittances grow with the voltage: dSbus / dVm = conj(I) + 2 conj(Y) Vm.
void PfBasicFormulation::add_injection_derivatives(arma::cx_vec& dS_dVm) const {
  for (std::size_t i = 0; i < Vm_.n_elem; ++i) {
    // Skips the search for the diagonal entry where the injection does not depend on the voltage.
    if (problem_.I[i] == 0.0 && problem_.Y[i] == 0.0) continue;
    const arma::uword entry = find_entry(problem_.admittances->Ybus, i, i);
    if (entry != no_position) dS_dVm[entry] -= std::conj(problem_.I[i] + 2.0 * problem_.Y[i] * Vm_[i]);
  }
}

const arma::sp_mat& PfBasicFormulation::compute_J() {
  if (!pattern_) find_pattern();

  // Empty after restart, or after set_x with a point that was not the last trial.
  if (Scalc_.is_empty()) Scalc_ = compute_power(problem_.admittances->Ybus, V_);
  auto [dS_dVa, dS_dVm] = bus_power_voltage_derivatives(problem_.admittances->Ybus, V_, Vm_, Scalc_);
  if (depends_on_voltage_) add_injection_derivatives(dS_dVm);
  // std::complex guarantees that an array of it can be read as doubles, real part first. Entry 3
  // thus has its imaginary part at number 7.
  const auto* by_angle = reinterpret_cast<const double*>(dS_dVa.memptr());
  const auto* by_magnitude = reinterpret_cast<const double*>(dS_dVm.memptr());
  const std::size_t angles = 2 * dS_dVa.n_elem;
  double* values = arma::access::rwp(J_.values);
  const std::vector<std::uint32_t>& sources = pattern_->source;
  for (std::size_t k = 0; k < sources.size(); ++k) {
    const std::size_t source = sources[k];
    // With 7 entries in Ybus angles is 14, so source 21 takes by_magnitude[7], the imaginary part
    // of entry 3.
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

std::vector<std::string> PfBasicFormulation::x_names() const { return bus_names("dVa_", rows_.dVa, "dVm_", rows_.dVm); }

std::vector<std::string> PfBasicFormulation::fx_names() const { return bus_names("dP_", rows_.dVa, "dQ_", rows_.dQ); }

}  // namespace zelk

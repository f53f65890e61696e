/*
 * Turns branch models and bus shunts into the bus admittance matrix and keeps its values current.
 * The constructor computes the two-port of each branch, assembles Ybus from them and then notes
 * where each term landed. With these positions update() refills the values for another step, and
 * modify_taps() adds only differences; both leave the pattern of entries as it is. This works only
 * as long as yff to ytt, the positions and Ybus describe the same state.
 */
#include "engine/compiler/admittance.hpp"

#include <cmath>
#include <stdexcept>

#include "engine/devices/branch.hpp"

namespace zelk {

TwoPort PiModel::two_port(double m, double tau) const {
  // The parameters hide the members of the same name, so other taps can be tried without changing
  // the model. With ys = 1, no shunts, vf = vt = 1, m = 2 and tau = 0, ff is 0.25, ft and tf are
  // -0.5 and tt is 1.
  const std::complex<double> tap(m * std::cos(tau), m * std::sin(tau));
  const double across = m * m * vf * vt;
  return {.ff = (ys + ysh_f) / (m * m * vf * vf),
          .ft = -ys * tap / across,
          .tf = -ys * std::conj(tap) / across,
          .tt = (ys + ysh_t) / (vt * vt)};
}

PiModel pi_model(const PassiveBranchData& branches, const ActiveBranchData& taps, arma::uword k) {
  const std::complex<double> half_shunt = std::complex(branches.G(k), branches.B(k)) / 2.0;
  // The tiny reactance keeps the division finite for a branch with neither R nor X.
  return {.ys = 1.0 / std::complex(branches.R(k), branches.X(k) + tiny_impedance),
          .ysh_f = half_shunt,
          .ysh_t = half_shunt,
          .vf = branches.virtual_tap_f(k),
          .vt = branches.virtual_tap_t(k),
          .m = taps.tap_module(k),
          .tau = taps.tap_angle(k)};
}

AdmittanceMatrices::AdmittanceMatrices(BranchEnds ends, std::vector<PiModel> branches, arma::cx_vec Yshunt)
    : Yshunt_bus(std::move(Yshunt)), F(std::move(ends.F)), T(std::move(ends.T)) {
  // The order matters: the matrix is built from the two-ports set here, and find_places() searches
  // the finished matrix.
  take_branches(std::move(branches));
  Ybus = build_bus_matrix(Yshunt_bus.n_elem, {F, T}, yff, yft, ytf, ytt, Yshunt_bus);
  find_places();
}

void AdmittanceMatrices::find_places() {
  const arma::uword n = std::min(F.n_elem, T.n_elem);
  for (auto* positions : {&ybus_ff_pos, &ybus_ft_pos, &ybus_tf_pos, &ybus_tt_pos}) {
    positions->set_size(n);
  }
  for (arma::uword k = 0; k < n; ++k) {
    ybus_ff_pos[k] = find_entry(Ybus, F[k], F[k]);
    ybus_ft_pos[k] = find_entry(Ybus, F[k], T[k]);
    ybus_tf_pos[k] = find_entry(Ybus, T[k], F[k]);
    ybus_tt_pos[k] = find_entry(Ybus, T[k], T[k]);
  }
  ybus_diagonal_pos.set_size(Ybus.n_cols);
  for (arma::uword bus = 0; bus < Ybus.n_cols; ++bus) ybus_diagonal_pos[bus] = find_entry(Ybus, bus, bus);
}

void AdmittanceMatrices::take_branches(std::vector<PiModel> models) {
  branches = std::move(models);
  for (auto* values : {&yff, &yft, &ytf, &ytt}) values->set_size(branches.size());
  for (arma::uword k = 0; k < branches.size(); ++k) set_two_port(k, branches[k].two_port());
}

void AdmittanceMatrices::set_two_port(arma::uword k, const TwoPort& y) {
  yff[k] = y.ff;
  yft[k] = y.ft;
  ytf[k] = y.tf;
  ytt[k] = y.tt;
}

// Uses the two-ports as they stand now, so call it after the last change of values.
void AdmittanceMatrices::add_branch_matrices() {
  Yf = build_branch_matrix(Ybus.n_cols, {F, T}, yff, yft);
  Yt = build_branch_matrix(Ybus.n_cols, {F, T}, ytf, ytt);
}

bool AdmittanceMatrices::fit(const BranchEnds& ends, const std::vector<PiModel>& models,
                             const arma::cx_vec& Yshunt) const {
  // Compares exactly: a model that differs in its last digit already counts as another.
  return std::ranges::equal(F, ends.F) && std::ranges::equal(T, ends.T) && branches == models &&
         std::ranges::equal(Yshunt_bus, Yshunt);
}

bool AdmittanceMatrices::update(const BranchEnds& ends, std::vector<PiModel> models, const arma::cx_vec& Yshunt) {
  if (Yshunt.n_elem != Ybus.n_cols || !std::ranges::equal(F, ends.F) || !std::ranges::equal(T, ends.T)) return false;
  // A shunt at a bus without a diagonal entry would need a new place in the pattern. This is
  // tested before anything is written, so false leaves the matrices as they were.
  for (arma::uword bus = 0; bus < Yshunt.n_elem; ++bus) {
    if (ybus_diagonal_pos[bus] == no_position && Yshunt[bus] != 0.0) return false;
  }

  take_branches(std::move(models));
  std::complex<double>* bus = arma::access::rwp(Ybus.values);
  // Cleared first because the loop adds: parallel branches share the same entries.
  std::fill_n(bus, Ybus.n_nonzero, 0.0);
  for (arma::uword k = 0; k < branches.size(); ++k) {
    if (ybus_ff_pos[k] == no_position || ybus_tt_pos[k] == no_position) continue;  // an end without a bus
    bus[ybus_ff_pos[k]] += yff[k];
    bus[ybus_ft_pos[k]] += yft[k];
    bus[ybus_tf_pos[k]] += ytf[k];
    bus[ybus_tt_pos[k]] += ytt[k];
  }
  for (arma::uword i = 0; i < Yshunt.n_elem; ++i) {
    if (Yshunt[i] != 0.0) bus[ybus_diagonal_pos[i]] += Yshunt[i];
  }
  Yshunt_bus = Yshunt;
  return true;
}

void AdmittanceMatrices::modify_taps(const arma::uvec& idx, const arma::vec& m, const arma::vec& tau) {
  if (m.n_elem != idx.n_elem || tau.n_elem != idx.n_elem) {
    throw std::invalid_argument("Each branch needs one tap module and one tap angle");
  }
  // All branches are checked before the first is changed, so this exception leaves no half-patched
  // matrix.
  for (const arma::uword k : idx) {
    for (const auto* positions : {&ybus_ff_pos, &ybus_ft_pos, &ybus_tf_pos, &ybus_tt_pos}) {
      if ((*positions)(k) == no_position) throw std::out_of_range("The branch has no place in the admittance matrices");
    }
  }
  std::complex<double>* bus = arma::access::rwp(Ybus.values);
  for (arma::uword i = 0; i < idx.n_elem; ++i) {
    const arma::uword k = idx[i];
    branches[k].m = m[i];
    branches[k].tau = tau[i];
    const TwoPort y = branches[k].two_port();
    // Other branches may add to the same entries of the bus matrix.
    bus[ybus_ff_pos[k]] += y.ff - yff[k];
    bus[ybus_ft_pos[k]] += y.ft - yft[k];
    bus[ybus_tf_pos[k]] += y.tf - ytf[k];
    bus[ybus_tt_pos[k]] += y.tt - ytt[k];
    // Comes after the four differences, which need the old values. A branch listed twice thus ends
    // at its last taps.
    set_two_port(k, y);
  }
}

}  // namespace zelk

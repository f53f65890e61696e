#include "engine/compiler/admittance.hpp"

#include <cmath>
#include <stdexcept>

namespace zelk {

TwoPort branch_two_port(std::complex<double> ys, std::complex<double> ysh2, double m, double tau, double vf,
                        double vt) {
  const std::complex<double> tap(m * std::cos(tau), m * std::sin(tau));
  const double across = m * m * vf * vt;
  return {.ff = (ys + ysh2) / (m * m * vf * vf),
          .ft = -ys * tap / across,
          .tf = -ys * std::conj(tap) / across,
          .tt = (ys + ysh2) / (vt * vt)};
}

std::complex<double> branch_series_admittance(double R, double X) {
  return 1.0 / std::complex(R, X + 1e-20);  // finite without impedance too
}

arma::cx_vec compute_branch_series_admittance(const PassiveBranchData& branches) {
  arma::cx_vec ys(branches.nelm);
  for (arma::uword k = 0; k < branches.nelm; ++k) ys[k] = branch_series_admittance(branches.R(k), branches.X(k));
  return ys;
}

AdmittanceMatrices compute_admittances(const PassiveBranchData& branches, const Flags& conducting,
                                       const arma::vec& tap_module, const arma::vec& tap_angle,
                                       const arma::cx_vec& Yshunt_bus) {
  AdmittanceMatrices y;
  y.take_branches(branches, conducting, tap_module, tap_angle);
  y.F = to_positions(branches.F);
  y.T = to_positions(branches.T);
  y.Yshunt_bus = Yshunt_bus;
  y.Ybus = build_bus_matrix(Yshunt_bus.n_elem, {y.F, y.T}, y.yff, y.yft, y.ytf, y.ytt, Yshunt_bus);
  y.find_places();
  return y;
}

AdmittanceMatrices::AdmittanceMatrices(arma::sp_cx_mat Ybus, arma::sp_cx_mat Yf, arma::sp_cx_mat Yt,
                                       arma::cx_vec Yshunt_bus, arma::cx_vec ys, arma::cx_vec ysh2, arma::vec vtap_f,
                                       arma::vec vtap_t, arma::cx_vec yff, arma::cx_vec yft, arma::cx_vec ytf,
                                       arma::cx_vec ytt, arma::uvec F, arma::uvec T)
    : Ybus(std::move(Ybus)),
      Yf(std::move(Yf)),
      Yt(std::move(Yt)),
      Yshunt_bus(std::move(Yshunt_bus)),
      ys(std::move(ys)),
      ysh2(std::move(ysh2)),
      yff(std::move(yff)),
      yft(std::move(yft)),
      ytf(std::move(ytf)),
      ytt(std::move(ytt)),
      vtap_f(std::move(vtap_f)),
      vtap_t(std::move(vtap_t)),
      F(std::move(F)),
      T(std::move(T)) {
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

void AdmittanceMatrices::take_branches(const PassiveBranchData& branches, const Flags& conducting,
                                       const arma::vec& tap_module, const arma::vec& tap_angle) {
  vtap_f = branches.virtual_tap_f;
  vtap_t = branches.virtual_tap_t;
  for (auto* values : {&ys, &ysh2, &yff, &yft, &ytf, &ytt}) values->zeros(branches.nelm);
  for (arma::uword k = 0; k < branches.nelm; ++k) {
    if (!conducting(k)) continue;
    ys[k] = branch_series_admittance(branches.R(k), branches.X(k));
    ysh2[k] = std::complex(branches.G(k), branches.B(k)) / 2.0;
    set_two_port(k, branch_two_port(ys[k], ysh2[k], tap_module(k), tap_angle(k), vtap_f(k), vtap_t(k)));
  }
}

void AdmittanceMatrices::set_two_port(arma::uword k, const TwoPort& y) {
  yff[k] = y.ff;
  yft[k] = y.ft;
  ytf[k] = y.tf;
  ytt[k] = y.tt;
}

void AdmittanceMatrices::add_branch_matrices() {
  Yf = build_branch_matrix(Ybus.n_cols, {F, T}, yff, yft);
  Yt = build_branch_matrix(Ybus.n_cols, {F, T}, ytf, ytt);
}

bool AdmittanceMatrices::update(const PassiveBranchData& branches, const Flags& conducting, const arma::vec& tap_module,
                                const arma::vec& tap_angle, const arma::cx_vec& Yshunt) {
  const auto ends_at = [](const arma::uvec& positions, const arma::ivec& buses) {
    return std::ranges::equal(positions, buses, {}, {}, [](arma::sword bus) { return static_cast<arma::uword>(bus); });
  };
  if (Yshunt.n_elem != Ybus.n_cols || !ends_at(F, branches.F) || !ends_at(T, branches.T)) return false;
  for (arma::uword bus = 0; bus < Yshunt.n_elem; ++bus) {
    if (ybus_diagonal_pos[bus] == no_position && Yshunt[bus] != 0.0) return false;
  }

  take_branches(branches, conducting, tap_module, tap_angle);
  std::complex<double>* bus = arma::access::rwp(Ybus.values);
  std::fill_n(bus, Ybus.n_nonzero, 0.0);
  for (arma::uword k = 0; k < branches.nelm; ++k) {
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
  for (const arma::uword k : idx) {
    for (const auto* positions : {&ybus_ff_pos, &ybus_ft_pos, &ybus_tf_pos, &ybus_tt_pos}) {
      if ((*positions)(k) == no_position) throw std::out_of_range("The branch has no place in the admittance matrices");
    }
  }
  std::complex<double>* bus = arma::access::rwp(Ybus.values);
  for (arma::uword i = 0; i < idx.n_elem; ++i) {
    const arma::uword k = idx[i];
    const TwoPort y = branch_two_port(ys[k], ysh2[k], m[i], tau[i], vtap_f[k], vtap_t[k]);
    // Other branches may add to the same entries of the bus matrix.
    bus[ybus_ff_pos[k]] += y.ff - yff[k];
    bus[ybus_ft_pos[k]] += y.ft - yft[k];
    bus[ybus_tf_pos[k]] += y.tf - ytf[k];
    bus[ybus_tt_pos[k]] += y.tt - ytt[k];
    set_two_port(k, y);
  }
}

}  // namespace zelk

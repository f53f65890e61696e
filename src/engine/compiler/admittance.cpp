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

arma::cx_vec compute_branch_series_admittance(const PassiveBranchData& branches) {
  // The guard keeps a branch without impedance finite.
  return 1.0 / arma::cx_vec(branches.R, branches.X + 1e-20);
}

AdmittanceMatrices compute_admittances(const PassiveBranchData& branches, const Flags& conducting,
                                       const arma::vec& tap_module, const arma::vec& tap_angle,
                                       const arma::cx_vec& Yshunt_bus) {
  const arma::uword n = branches.nelm;
  const arma::cx_vec conducts = arma::conv_to<arma::cx_vec>::from(conducting);
  const arma::cx_vec ys = compute_branch_series_admittance(branches) % conducts;
  const arma::cx_vec ysh2 = arma::cx_vec(branches.G, branches.B) / 2.0 % conducts;
  arma::cx_vec yff(n), yft(n), ytf(n), ytt(n);
  for (arma::uword k = 0; k < n; ++k) {
    const TwoPort y = branch_two_port(ys(k), ysh2(k), tap_module(k), tap_angle(k), branches.virtual_tap_f(k),
                                      branches.virtual_tap_t(k));
    yff[k] = y.ff;
    yft[k] = y.ft;
    ytf[k] = y.tf;
    ytt[k] = y.tt;
  }
  const BranchEnds ends{to_positions(branches.F), to_positions(branches.T)};
  const arma::uword nbus = Yshunt_bus.n_elem;
  return {build_bus_matrix(nbus, ends, yff, yft, ytf, ytt, Yshunt_bus),
          build_branch_matrix(nbus, ends, yff, yft),
          build_branch_matrix(nbus, ends, ytf, ytt),
          Yshunt_bus,
          ys,
          ysh2,
          branches.virtual_tap_f,
          branches.virtual_tap_t,
          yff,
          yft,
          ytf,
          ytt,
          ends.F,
          ends.T};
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
  const arma::uword n = std::min(this->F.n_elem, this->T.n_elem);
  for (auto* positions : {&yf_f_pos, &yf_t_pos, &ybus_ff_pos, &ybus_ft_pos, &ybus_tf_pos, &ybus_tt_pos}) {
    positions->set_size(n);
  }
  for (arma::uword k = 0; k < n; ++k) {
    const arma::uword f = this->F[k];
    const arma::uword t = this->T[k];
    yf_f_pos[k] = find_entry(this->Yf, k, f);
    yf_t_pos[k] = find_entry(this->Yf, k, t);
    ybus_ff_pos[k] = find_entry(this->Ybus, f, f);
    ybus_ft_pos[k] = find_entry(this->Ybus, f, t);
    ybus_tf_pos[k] = find_entry(this->Ybus, t, f);
    ybus_tt_pos[k] = find_entry(this->Ybus, t, t);
  }
}

void AdmittanceMatrices::modify_taps(const arma::uvec& idx, const arma::vec& m, const arma::vec& tau) {
  if (m.n_elem != idx.n_elem || tau.n_elem != idx.n_elem) {
    throw std::invalid_argument("Each branch needs one tap module and one tap angle");
  }
  for (const arma::uword k : idx) {
    for (const auto* positions : {&yf_f_pos, &yf_t_pos, &ybus_ff_pos, &ybus_ft_pos, &ybus_tf_pos, &ybus_tt_pos}) {
      if ((*positions)(k) == no_position) throw std::out_of_range("The branch has no place in the admittance matrices");
    }
  }
  std::complex<double>* bus = arma::access::rwp(Ybus.values);
  std::complex<double>* from = arma::access::rwp(Yf.values);
  std::complex<double>* to = arma::access::rwp(Yt.values);
  for (arma::uword i = 0; i < idx.n_elem; ++i) {
    const arma::uword k = idx[i];
    const TwoPort y = branch_two_port(ys[k], ysh2[k], m[i], tau[i], vtap_f[k], vtap_t[k]);
    // Other branches may add to the same entries of the bus matrix.
    bus[ybus_ff_pos[k]] += y.ff - yff[k];
    bus[ybus_ft_pos[k]] += y.ft - yft[k];
    bus[ybus_tf_pos[k]] += y.tf - ytf[k];
    bus[ybus_tt_pos[k]] += y.tt - ytt[k];
    from[yf_f_pos[k]] = yff[k] = y.ff;
    from[yf_t_pos[k]] = yft[k] = y.ft;
    to[yf_f_pos[k]] = ytf[k] = y.tf;
    to[yf_t_pos[k]] = ytt[k] = y.tt;
  }
}

}  // namespace zelk

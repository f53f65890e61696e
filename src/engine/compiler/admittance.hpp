#pragma once

// Branch model: a series admittance ys between two halves ysh2 of the shunt admittance, behind an ideal transformer of
// ratio m∠tau at the from end. The virtual taps vf and vt follow from the nominal voltages of the two buses.
//
//   ys  = 1 / (R + j X)          ysh2 = (G + j B) / 2          tap = m (cos tau + j sin tau)
//   yff = (ys + ysh2) / (m² vf²)        yft = -ys / (conj(tap) vf vt) = -ys tap / (m² vf vt)
//   ytt = (ys + ysh2) / vt²             ytf = -ys / (tap vt vf) = -ys conj(tap) / (m² vt vf)
//
// Usual term: pi model.

#include <complex>

#include "engine/compiler/branch_data.hpp"
#include "engine/compiler/two_ports.hpp"

namespace zelk {

/// What a branch is to the rest of the grid, see two_ports.hpp.
struct TwoPort {
  std::complex<double> ff;
  std::complex<double> ft;
  std::complex<double> tf;
  std::complex<double> tt;
};
TwoPort branch_two_port(std::complex<double> ys, std::complex<double> ysh2, double m, double tau, double vf, double vt);

/// Ybus and the two-ports that it is made of, all per unit.
struct AdmittanceMatrices {
  arma::sp_cx_mat Ybus;
  arma::sp_cx_mat Yf;  // If = Yf V, It = Yt V: no entries until `add_branch_matrices`
  arma::sp_cx_mat Yt;
  arma::cx_vec Yshunt_bus;
  arma::cx_vec ys;
  arma::cx_vec ysh2;
  arma::cx_vec yff;
  arma::cx_vec yft;
  arma::cx_vec ytf;
  arma::cx_vec ytt;
  arma::vec vtap_f;
  arma::vec vtap_t;
  arma::uvec F;
  arma::uvec T;

  // Where the two-port of each branch stands in the values of Ybus.
  arma::uvec ybus_ff_pos;
  arma::uvec ybus_ft_pos;
  arma::uvec ybus_tf_pos;
  arma::uvec ybus_tt_pos;
  arma::uvec ybus_diagonal_pos;  // of each bus

  AdmittanceMatrices() = default;
  AdmittanceMatrices(arma::sp_cx_mat Ybus, arma::sp_cx_mat Yf, arma::sp_cx_mat Yt, arma::cx_vec Yshunt_bus,
                     arma::cx_vec ys, arma::cx_vec ysh2, arma::vec vtap_f, arma::vec vtap_t, arma::cx_vec yff,
                     arma::cx_vec yft, arma::cx_vec ytf, arma::cx_vec ytt, arma::uvec F, arma::uvec T);

  /// Takes what the branches are at the given taps. One that is not `conducting` admits nothing.
  void take_branches(const PassiveBranchData& branches, const Flags& conducting, const arma::vec& tap_module,
                     const arma::vec& tap_angle);

  /// No study reads the matrices of the branch ends, whose two-ports say the same.
  void add_branch_matrices();

  /// Takes the values of the same branches at another step. False, with nothing done, where they end at other buses.
  bool update(const PassiveBranchData& branches, const Flags& conducting, const arma::vec& tap_module,
              const arma::vec& tap_angle, const arma::cx_vec& Yshunt_bus);

  /// Gives the branches `idx` new taps and patches Ybus in place: nothing is allocated.
  void modify_taps(const arma::uvec& idx, const arma::vec& m, const arma::vec& tau);

  /// Finds where the branches and buses stand in Ybus.
  void find_places();

 private:
  void set_two_port(arma::uword k, const TwoPort& y);
};

/// The matrices at the given taps. A branch that is not `conducting` admits nothing, but keeps its place in them.
AdmittanceMatrices compute_admittances(const PassiveBranchData& branches, const Flags& conducting,
                                       const arma::vec& tap_module, const arma::vec& tap_angle,
                                       const arma::cx_vec& Yshunt_bus);

std::complex<double> branch_series_admittance(double R, double X);
arma::cx_vec compute_branch_series_admittance(const PassiveBranchData& branches);

}  // namespace zelk

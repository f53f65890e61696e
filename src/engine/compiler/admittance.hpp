#pragma once

// Branch model: a series admittance ys between the shunt admittances ysh_f and ysh_t, behind an ideal transformer of
// ratio m∠tau at the from end. The virtual taps vf and vt follow from the nominal voltages of the two buses.
//
//   ys  = 1 / (R + j X)          ysh_f = ysh_t = (G + j B) / 2          tap = m (cos tau + j sin tau)
//   yff = (ys + ysh_f) / (m² vf²)       yft = -ys / (conj(tap) vf vt) = -ys tap / (m² vf vt)
//   ytt = (ys + ysh_t) / vt²            ytf = -ys / (tap vt vf) = -ys conj(tap) / (m² vt vf)
//
// Usual term: pi model.

#include <complex>
#include <vector>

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

/// All that the two-port of a branch follows from. Without admittances it admits nothing.
struct PiModel {
  std::complex<double> ys;
  std::complex<double> ysh_f;
  std::complex<double> ysh_t;
  double vf = 1.0;
  double vt = 1.0;
  double m = 1.0;
  double tau = 0.0;

  /// The magnitude at the from end over that at the to end, without load.
  double ratio() const { return m * vf / vt; }

  TwoPort two_port() const { return two_port(m, tau); }
  /// At other taps.
  TwoPort two_port(double m, double tau) const;

  bool operator==(const PiModel&) const = default;
};

/// What branch k of the records is: nobody else reads its shunts from there.
PiModel pi_model(const PassiveBranchData& branches, const ActiveBranchData& taps, arma::uword k);

/// Ybus and the two-ports that it is made of, all per unit.
struct AdmittanceMatrices {
  arma::sp_cx_mat Ybus;
  arma::sp_cx_mat Yf;  // If = Yf V, It = Yt V: no entries until `add_branch_matrices`
  arma::sp_cx_mat Yt;
  arma::cx_vec Yshunt_bus;
  std::vector<PiModel> branches;
  arma::cx_vec yff;
  arma::cx_vec yft;
  arma::cx_vec ytf;
  arma::cx_vec ytt;
  arma::uvec F;
  arma::uvec T;

  // Where the two-port of each branch stands in the values of Ybus.
  arma::uvec ybus_ff_pos;
  arma::uvec ybus_ft_pos;
  arma::uvec ybus_tf_pos;
  arma::uvec ybus_tt_pos;
  arma::uvec ybus_diagonal_pos;  // of each bus

  AdmittanceMatrices() = default;
  /// A branch that admits nothing keeps its place in the matrices.
  AdmittanceMatrices(BranchEnds ends, std::vector<PiModel> branches, arma::cx_vec Yshunt_bus);

  /// No study reads the matrices of the branch ends, whose two-ports say the same.
  void add_branch_matrices();

  /// Whether these are the matrices of such branches and shunts.
  bool fit(const BranchEnds& ends, const std::vector<PiModel>& branches, const arma::cx_vec& Yshunt_bus) const;

  /// Takes the values of the same branches at another step. False, with nothing done, where they end at other buses.
  bool update(const BranchEnds& ends, std::vector<PiModel> branches, const arma::cx_vec& Yshunt_bus);

  /// Gives the branches `idx` new taps and patches Ybus in place: nothing is allocated.
  void modify_taps(const arma::uvec& idx, const arma::vec& m, const arma::vec& tau);

 private:
  void take_branches(std::vector<PiModel> models);
  void set_two_port(arma::uword k, const TwoPort& y);
  void find_places();
};

}  // namespace zelk

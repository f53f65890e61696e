#pragma once

#include <armadillo>
#include <cstdint>
#include <vector>

namespace zelk {

/// The unknowns and equations of an AC power flow, as positions of buses.
struct PowerFlowRows {
  arma::uvec dVa;  // unknown angles; their buses balance P
  arma::uvec dVm;  // unknown magnitudes
  arma::uvec dQ;   // buses that balance Q
};

/// The Jacobian of an AC power flow without its values.
///
/// The derivatives of the bus powers have the pattern of Ybus. An entry of J is the real part (P rows) or the imaginary
/// part (Q rows) of one of them, so that J is found once as a list of numbers to pick, and an iteration only picks.
struct JacobianPattern {
  PowerFlowRows rows;
  arma::sp_mat J;
  /// For each entry of J the number in the derivatives that it takes: first those by angles, then those by magnitudes,
  /// both in the order of Ybus, as pairs of real and imaginary part.
  std::vector<std::uint32_t> source;

  JacobianPattern(const arma::sp_cx_mat& Ybus, PowerFlowRows rows);

  bool fits(const arma::sp_cx_mat& Ybus, const PowerFlowRows& rows) const;

 private:
  arma::uvec columns_of_Ybus_;
  arma::uvec rows_of_Ybus_;
};

}  // namespace zelk

/*
 * Derivatives of complex power by voltage, tap module and tap angle, built by scaling and turning
 * a few shared products. Branch ends are worked out one at a time from two terms. Bus powers are
 * done for the whole admittance matrix at once, into two arrays that run parallel to its stored
 * entries.
 */
#include "engine/simulations/power_flow/formulations/power_derivatives.hpp"

namespace zelk {

namespace {

using Complex = std::complex<double>;

}  // namespace

// Both voltages and the tap module must be nonzero, because they are divisors here.
BranchEndPower branch_end_power(const BranchPowerState& s, std::size_t k, BranchEnd end) {
  const bool is_from = end == BranchEnd::from;
  const arma::uword here = is_from ? s.F(k) : s.T(k);
  const arma::uword there = is_from ? s.T(k) : s.F(k);
  const Complex V = s.V(here);
  const Complex own = std::norm(V) * std::conj(is_from ? s.yff(k) : s.ytt(k));
  const Complex mutual = V * std::conj(s.V(there)) * std::conj(is_from ? s.yft(k) : s.ytf(k));
  return {.here = here,
          .there = there,
          .S = own + mutual,
          .by_angle_here = j * mutual,
          .by_magnitude_here = (2.0 * own + mutual) / std::abs(V),
          .by_magnitude_there = mutual / std::abs(s.V(there)),
          .by_tap_module = -(is_from ? 2.0 * own + mutual : mutual) / s.tap_module(k),
          .by_tap_angle = is_from ? -j * mutual : j * mutual};
}

// dS/dVm = diag(V) conj(Ybus diag(V/Vm)) + conj(diag(Ibus)) diag(V/Vm)
// dS/dVa = j diag(V) conj(diag(Ibus) - Ybus diag(V))
//
// Both are made of the powers V_i conj(Y_ij V_j) and V_i conj(I_i).
std::pair<arma::cx_vec, arma::cx_vec> bus_power_voltage_derivatives(const arma::sp_cx_mat& Ybus, const arma::cx_vec& V,
                                                                    const arma::vec& Vm, const arma::cx_vec& S) {
  arma::cx_vec dS_dVa(Ybus.n_nonzero, arma::fill::none);
  arma::cx_vec dS_dVm(Ybus.n_nonzero, arma::fill::none);
  const auto turned = [](Complex s) { return Complex(-s.imag(), s.real()); };  // j s
  for (arma::uword column = 0; column < Ybus.n_cols; ++column) {
    // A factor of 1 keeps the values finite at a bus whose magnitude is zero.
    const double per_Vm = Vm[column] > 0.0 ? 1.0 / Vm[column] : 1.0;
    for (arma::uword k = Ybus.col_ptrs[column]; k < Ybus.col_ptrs[column + 1]; ++k) {
      const arma::uword row = Ybus.row_indices[k];
      Complex by_magnitude = plain_product(V[row], std::conj(plain_product(Ybus.values[k], V[column])));
      Complex by_angle = -turned(by_magnitude);
      // S must belong to these same voltages, and each diagonal entry must be stored in Ybus, or
      // its S term is never added. With a product of 3 and S of 1, by_magnitude becomes 4 and
      // by_angle -3j + j = -2j.
      if (row == column) {
        by_magnitude += S[row];
        by_angle += turned(S[row]);
      }
      dS_dVm[k] = by_magnitude * per_Vm;
      dS_dVa[k] = by_angle;
    }
  }
  return {std::move(dS_dVa), std::move(dS_dVm)};
}

}  // namespace zelk

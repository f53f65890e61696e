#pragma once

// First derivatives of the powers at buses and branch ends.
//
// A branch k between f and t with the primitives yff, yft, ytf, ytt, tap module m and tap angle tau, and
// d = Va_f - Va_t, carries
//
//     Sf = a + b,   a = Vm_f² conj(yff),   b = Vm_f Vm_t conj(yft) e^(j d)
//     St = c + e,   c = Vm_t² conj(ytt),   e = Vm_f Vm_t conj(ytf) e^(-j d)
//
// and every first derivative is a term times a factor:
//
//          Va_f   Va_t   Vm_f     Vm_t     m       tau
//     a    0      0      2/Vm_f   0        -2/m    0
//     b    j      -j     1/Vm_f   1/Vm_t   -1/m    -j
//     c    0      0      0        2/Vm_t   0       0
//     e    -j     j      1/Vm_f   1/Vm_t   -1/m    j
//
// The taps stand at the from end, so that yff goes with 1/m², yft with 1/(m e^(-j tau)) and ytf with 1/(m e^(j tau)).

#include <armadillo>
#include <complex>
#include <utility>

#include "engine/simulations/power_flow/formulations/power.hpp"

namespace zelk {

/// dS/dVa and dS/dVm of the bus powers S = V conj(Ybus V): one value for each stored entry of Ybus, in its order.
std::pair<arma::cx_vec, arma::cx_vec> bus_power_voltage_derivatives(const arma::sp_cx_mat& Ybus, const arma::cx_vec& V,
                                                                    const arma::vec& Vm, const arma::cx_vec& S);
inline auto bus_power_voltage_derivatives(const arma::sp_cx_mat& Ybus, const arma::cx_vec& V, const arma::vec& Vm) {
  return bus_power_voltage_derivatives(Ybus, V, Vm, compute_power(Ybus, V));
}

/// What the branch derivatives read: a state of the grid and its branches' primitives.
struct BranchPowerState {
  const arma::uvec& F;
  const arma::uvec& T;
  const arma::cx_vec& yff;
  const arma::cx_vec& yft;
  const arma::cx_vec& ytf;
  const arma::cx_vec& ytt;
  const arma::vec& tap_module;
  const arma::cx_vec& V;
};

enum class BranchEnd { from, to };

/// The power into one end of a branch with its first derivatives.
struct BranchEndPower {
  arma::uword here;
  arma::uword there;
  std::complex<double> S;
  std::complex<double> by_angle_here;  // the other angle has the opposite effect
  std::complex<double> by_magnitude_here;
  std::complex<double> by_magnitude_there;
  std::complex<double> by_tap_module;
  std::complex<double> by_tap_angle;
};
BranchEndPower branch_end_power(const BranchPowerState& state, std::size_t k, BranchEnd end);

}  // namespace zelk

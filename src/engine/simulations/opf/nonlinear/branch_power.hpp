#pragma once

// The powers into the ends of a branch with their first and second derivatives. As power_derivatives.hpp tells, they
// are sums of four terms,
//
//     Sf = a + b,   a = Vm_f² conj(yff),   b = V_f conj(V_t) conj(yft)
//     St = c + e,   c = Vm_t² conj(ytt),   e = V_t conj(V_f) conj(ytf)
//
// each of which is a product of powers of the magnitudes and the tap gain u = 1 / tap module, and of e^(±j angle). In
// u the powers are polynomials, so that a solver may pass zero on its way, as it may not with the tap module. So
//
//     d term / du     = term · factor(u)
//     d² term / du dv = term · factor(u) factor(v)
//     d² term / du²   = term · curvature(u)
//
//          Va_f   Va_t   Vm_f      Vm_t      u         tau
//     a    0      0      2/Vm_f    0         2/u       0         factor
//                        2/Vm_f²             2/u²                curvature
//     b    j      -j     1/Vm_f    1/Vm_t    1/u       -j
//          -1     -1     0         0         0         -1
//     c    0      0      0         2/Vm_t    0         0
//                                  2/Vm_t²
//     e    -j     j      1/Vm_f    1/Vm_t    1/u       j
//          -1     -1     0         0         0         -1

#include <array>
#include <complex>

#include "engine/compiler/admittance.hpp"

namespace zelk {

/// The variables of a branch, in the order of the table above.
inline constexpr std::size_t n_branch_variables = 6;
template <typename T>
using PerBranchVariable = std::array<T, n_branch_variables>;

struct BranchPower {
  std::complex<double> a;
  std::complex<double> b;
  std::complex<double> c;
  std::complex<double> e;
  PerBranchVariable<double> per_unit_of;  // 1, 1, 1/Vm_f, 1/Vm_t, 1/u, 1

  BranchPower() = default;
  BranchPower(const TwoPort& y, std::complex<double> V_f, std::complex<double> V_t, double Vm_f, double Vm_t, double u);

  std::complex<double> Sf() const { return a + b; }
  std::complex<double> St() const { return c + e; }
};

struct BranchSlopes {
  PerBranchVariable<std::complex<double>> Sf;
  PerBranchVariable<std::complex<double>> St;
};
BranchSlopes branch_slopes(const BranchPower& power);

/// The second derivatives of Re(conj(w_f) Sf + conj(w_t) St). Only the upper triangle is filled.
PerBranchVariable<PerBranchVariable<double>> branch_curvature(const BranchPower& power, std::complex<double> w_f,
                                                              std::complex<double> w_t);

}  // namespace zelk

#pragma once

// Power computations that the formulations and the solvers share. All values per unit.

#include <armadillo>
#include <complex>

namespace zelk {

inline constexpr std::complex<double> j{0.0, 1.0};

/// a b. The operator looks for infinities that a plain product would miss, which takes longer than the product itself.
constexpr std::complex<double> plain_product(std::complex<double> a, std::complex<double> b) {
  return {a.real() * b.real() - a.imag() * b.imag(), a.real() * b.imag() + a.imag() * b.real()};
}

/// I = Ybus V
arma::cx_vec compute_currents(const arma::sp_cx_mat& Ybus, const arma::cx_vec& V);

/// S = V · conj(Ybus V)
arma::cx_vec compute_power(const arma::sp_cx_mat& Ybus, const arma::cx_vec& V);

/// V = Vm e^(j Va)
arma::cx_vec polar_voltage(const arma::vec& Vm, const arma::vec& Va);

/// What a bus injects at voltage magnitude Vm: constant power, current and admittance,
/// S + conj(I + Y Vm) Vm.
arma::cx_vec injections_at(const arma::cx_vec& S, const arma::cx_vec& I, const arma::cx_vec& Y, const arma::vec& Vm);

/// Re(Scalc - Sbus) at the buses of idx_p, then Im(Scalc - Sbus) at those of idx_q.
arma::vec compute_mismatch(const arma::cx_vec& Scalc, const arma::cx_vec& Sbus, const arma::uvec& idx_p,
                           const arma::uvec& idx_q);

/// Every voltage is finite and below a million per unit.
bool is_voltage_sane(const arma::cx_vec& V);

/// Largest absolute value; NaN when there is one (a plain maximum would skip it and report success).
double infinity_norm(const arma::vec& values);

}  // namespace zelk

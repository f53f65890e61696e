#pragma once

// Power computations that the formulations and the solvers share. All values per unit.

#include <armadillo>
#include <complex>
#include <optional>

namespace zelk {

/// a b. The operator looks for infinities that a plain product would miss, which takes longer than the product itself.
constexpr std::complex<double> plain_product(std::complex<double> a, std::complex<double> b) {
  return {a.real() * b.real() - a.imag() * b.imag(), a.real() * b.imag() + a.imag() * b.real()};
}

/// I = Ybus V
arma::cx_vec compute_currents(const arma::sp_cx_mat& Ybus, const arma::cx_vec& V);

/// S = V · conj(Ybus V)
arma::cx_vec compute_power(const arma::sp_cx_mat& Ybus, const arma::cx_vec& V);

/// The voltages at which nothing is fed into the `free` buses while all others keep theirs. Nothing where Y leaves them
/// open.
std::optional<arma::cx_vec> unloaded_voltages(const arma::sp_cx_mat& Y, const arma::uvec& free, const arma::cx_vec& V);

/// V = Vm e^(j Va)
arma::cx_vec polar_voltage(const arma::vec& Vm, const arma::vec& Va);

/// What a bus injects at voltage magnitude Vm: constant power, current and admittance,
/// S + conj(I + Y Vm) Vm.
arma::cx_vec injections_at(const arma::cx_vec& S, const arma::cx_vec& I, const arma::cx_vec& Y, const arma::vec& Vm);

/// Re(Scalc - Sbus) at the buses of idx_p, then Im(Scalc - Sbus) at those of idx_q.
arma::vec compute_mismatch(const arma::cx_vec& Scalc, const arma::cx_vec& Sbus, const arma::uvec& idx_p,
                           const arma::uvec& idx_q);

/// The bus at which such a mismatch is largest; 0 when there is none.
arma::uword find_worst_bus(const arma::vec& mismatch, const arma::uvec& idx_p, const arma::uvec& idx_q);

/// Power into branch k at its from end: Vm_f² conj(yff) + conj(yft) V_f conj(V_t).
std::complex<double> compute_branch_sf_at(std::size_t k, const arma::vec& Vm, const arma::cx_vec& V,
                                          const arma::cx_vec& yff, const arma::cx_vec& yft, const arma::uvec& F,
                                          const arma::uvec& T);

/// Power into branch k at its to end: Vm_t² conj(ytt) + conj(ytf) V_t conj(V_f).
std::complex<double> compute_branch_st_at(std::size_t k, const arma::vec& Vm, const arma::cx_vec& V,
                                          const arma::cx_vec& ytf, const arma::cx_vec& ytt, const arma::uvec& F,
                                          const arma::uvec& T);

/// Every voltage is finite and below a million per unit.
bool is_voltage_sane(const arma::cx_vec& V);

/// No grid runs at a lower voltage (per unit), though its equations have such solutions too.
inline constexpr double lowest_ordinary_voltage = 0.5;

/// The bus with the lowest voltage.
arma::uword lowest_voltage(const arma::cx_vec& V);

/// values[idx], and 0 where the index is negative.
arma::vec gather_or_zero(const arma::vec& values, const arma::Col<arma::sword>& idx);

/// Largest absolute value; NaN when there is one (a plain maximum would skip it and report success).
double infinity_norm(const arma::vec& values);

}  // namespace zelk

/*
 * Basic arithmetic of the power flow equations on complex bus vectors: currents and powers from
 * voltages, specified injections, their mismatch, and checks on the outcome. The functions keep no
 * state.
 */
#include "engine/simulations/power_flow/formulations/power.hpp"

#include <algorithm>
#include <cmath>
#include <stdexcept>

namespace zelk {

arma::cx_vec compute_currents(const arma::sp_cx_mat& Ybus, const arma::cx_vec& V) {
  if (V.n_elem != Ybus.n_cols) throw std::invalid_argument("Each bus needs one voltage");
  arma::cx_vec I(Ybus.n_rows, arma::fill::zeros);
  for (arma::uword column = 0; column < Ybus.n_cols; ++column) {
    const std::complex<double> Vj = V[column];
    for (arma::uword k = Ybus.col_ptrs[column]; k < Ybus.col_ptrs[column + 1]; ++k) {
      I[Ybus.row_indices[k]] += plain_product(Ybus.values[k], Vj);
    }
  }
  return I;
}

arma::cx_vec compute_power(const arma::sp_cx_mat& Ybus, const arma::cx_vec& V) {
  arma::cx_vec S = compute_currents(Ybus, V);
  // S still holds the currents here and is overwritten one by one, which works because each power
  // needs only the current of its own bus.
  for (arma::uword i = 0; i < S.n_elem; ++i) S[i] = plain_product(V[i], std::conj(S[i]));
  return S;
}

arma::cx_vec polar_voltage(const arma::vec& Vm, const arma::vec& Va) {
  arma::cx_vec V(Vm.n_elem, arma::fill::none);
  for (std::size_t i = 0; i < Vm.n_elem; ++i) V[i] = {Vm[i] * std::cos(Va[i]), Vm[i] * std::sin(Va[i])};
  return V;
}

arma::cx_vec injections_at(const arma::cx_vec& S, const arma::cx_vec& I, const arma::cx_vec& Y, const arma::vec& Vm) {
  // Currents and admittances scale with the size of the voltage, not its angle: S = 0, I = 1, Y =
  // 0.1 and Vm = 0.9 give 1.09 · 0.9 = 0.981.
  return S + arma::conj(I + Y % Vm) % Vm;
}

arma::vec compute_mismatch(const arma::cx_vec& Scalc, const arma::cx_vec& Sbus, const arma::uvec& idx_p,
                           const arma::uvec& idx_q) {
  arma::vec mismatch(idx_p.n_elem + idx_q.n_elem, arma::fill::none);
  std::size_t i = 0;
  for (const auto bus : idx_p) mismatch[i++] = Scalc(bus).real() - Sbus(bus).real();
  for (const auto bus : idx_q) mismatch[i++] = Scalc(bus).imag() - Sbus(bus).imag();
  return mismatch;
}

bool is_voltage_sane(const arma::cx_vec& V) {
  // std::norm is the squared size, so the limit is |V| < 1e6. NaN fails the comparison too.
  return std::ranges::all_of(V, [](const auto& v) { return std::norm(v) < 1e12; });
}

double infinity_norm(const arma::vec& values) {
  double largest = 0.0;
  for (const double value : values) {
    // std::max would keep `largest` and lose the NaN, since comparisons with NaN are false.
    if (std::isnan(value)) return value;
    largest = std::max(largest, std::abs(value));
  }
  return largest;
}

}  // namespace zelk

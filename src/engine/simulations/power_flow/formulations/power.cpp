#include "engine/simulations/power_flow/formulations/power.hpp"

#include <algorithm>
#include <cmath>
#include <stdexcept>

#include "utils/sparse_lu.hpp"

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
  for (arma::uword i = 0; i < S.n_elem; ++i) S[i] = plain_product(V[i], std::conj(S[i]));
  return S;
}

// With Y V = 0 in the rows of the free buses and V = V in the others.
std::optional<arma::cx_vec> unloaded_voltages(const arma::sp_cx_mat& Y, const arma::uvec& free, const arma::cx_vec& V) {
  std::vector<bool> is_free(V.n_elem);
  for (const auto bus : free) is_free[bus] = true;
  std::vector<arma::uword> places;
  std::vector<std::complex<double>> values;
  const auto add = [&](arma::uword row, arma::uword column, std::complex<double> value) {
    places.insert(places.end(), {row, column});
    values.push_back(value);
  };
  arma::cx_vec rhs = V;
  rhs(free).zeros();
  for (auto entry = Y.begin(); entry != Y.end(); ++entry) {
    if (is_free[entry.row()]) add(entry.row(), entry.col(), *entry);
  }
  for (arma::uword bus = 0; bus < V.n_elem; ++bus) {
    if (!is_free[bus]) add(bus, bus, 1.0);
  }
  const arma::sp_cx_mat A(arma::umat(places.data(), 2, values.size()), arma::cx_vec(values), V.n_elem, V.n_elem);
  return solve(A, rhs);
}

arma::cx_vec polar_voltage(const arma::vec& Vm, const arma::vec& Va) {
  arma::cx_vec V(Vm.n_elem, arma::fill::none);
  for (std::size_t i = 0; i < Vm.n_elem; ++i) V[i] = {Vm[i] * std::cos(Va[i]), Vm[i] * std::sin(Va[i])};
  return V;
}

arma::cx_vec injections_at(const arma::cx_vec& S, const arma::cx_vec& I, const arma::cx_vec& Y, const arma::vec& Vm) {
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

arma::uword find_worst_bus(const arma::vec& mismatch, const arma::uvec& idx_p, const arma::uvec& idx_q) {
  if (mismatch.is_empty()) return 0;
  const arma::uword row = arma::abs(mismatch).index_max();
  return row < idx_p.n_elem ? idx_p(row) : idx_q(row - idx_p.n_elem);
}

std::complex<double> compute_branch_sf_at(std::size_t k, const arma::vec& Vm, const arma::cx_vec& V,
                                          const arma::cx_vec& yff, const arma::cx_vec& yft, const arma::uvec& F,
                                          const arma::uvec& T) {
  const auto f = F(k);
  return Vm(f) * Vm(f) * std::conj(yff(k)) + std::conj(yft(k)) * V(f) * std::conj(V(T(k)));
}

std::complex<double> compute_branch_st_at(std::size_t k, const arma::vec& Vm, const arma::cx_vec& V,
                                          const arma::cx_vec& ytf, const arma::cx_vec& ytt, const arma::uvec& F,
                                          const arma::uvec& T) {
  const auto t = T(k);
  return Vm(t) * Vm(t) * std::conj(ytt(k)) + std::conj(ytf(k)) * V(t) * std::conj(V(F(k)));
}

bool is_voltage_sane(const arma::cx_vec& V) {
  constexpr double limit = 1e6;
  return std::ranges::all_of(V, [](const auto& v) { return std::norm(v) < limit * limit; });
}

// Squares are found in a fraction of the time that magnitudes take.
arma::uword lowest_voltage(const arma::cx_vec& V) {
  arma::uword lowest = 0;
  double least = std::norm(V(0));
  for (arma::uword i = 1; i < V.n_elem; ++i) {
    const double square = std::norm(V[i]);
    if (square < least) std::tie(lowest, least) = std::pair(i, square);
  }
  return lowest;
}

arma::vec gather_or_zero(const arma::vec& values, const arma::Col<arma::sword>& idx) {
  arma::vec gathered(idx.n_elem);
  for (std::size_t i = 0; i < idx.n_elem; ++i) {
    gathered[i] = idx[i] < 0 ? 0.0 : values(static_cast<arma::uword>(idx[i]));
  }
  return gathered;
}

double infinity_norm(const arma::vec& values) {
  double largest = 0.0;
  for (const double value : values) {
    if (std::isnan(value)) return value;
    largest = std::max(largest, std::abs(value));
  }
  return largest;
}

}  // namespace zelk

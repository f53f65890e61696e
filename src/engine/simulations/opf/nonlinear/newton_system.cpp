#include "engine/simulations/opf/nonlinear/newton_system.hpp"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace zelk {

namespace {

// Always added to the diagonal of H. Far from all limits, a unit with a constant price would leave almost nothing
// there, and pivots elsewhere fill the factors.
constexpr double least_curvature = 1e-8;

constexpr double small = 1e-8;  // enough to hold apart equalities that depend on each other

}  // namespace

NewtonSystem::NewtonSystem(const NlpDerivatives& at) : x_row_(at.Jg.n_cols), lambda_row_(at.Jg.n_rows) {
  std::iota(x_row_.begin(), x_row_.end(), 0);
  std::iota(lambda_row_.begin(), lambda_row_.end(), at.Jg.n_cols);
  pair_equalities(at.Jg);
  K_.restart(at.Jg.n_cols + at.Jg.n_rows, at.Jg.n_cols + at.Jg.n_rows);
}

/// The largest entries choose first.
void NewtonSystem::pair_equalities(const arma::sp_mat& Jg) {
  struct Entry {
    arma::uword equality;
    arma::uword variable;
    double size;
  };
  std::vector<Entry> entries;
  entries.reserve(Jg.n_nonzero);
  for_each_entry(Jg, [&](arma::uword equality, arma::uword variable, double value) {
    if (value != 0.0) entries.push_back({equality, variable, std::abs(value)});
  });
  std::ranges::stable_sort(entries, std::ranges::greater(), &Entry::size);
  for (const auto& [equality, variable, size] : entries) {
    const bool are_free = lambda_row_(equality) >= Jg.n_cols && x_row_(variable) < Jg.n_cols;
    if (are_free) std::swap(lambda_row_(equality), x_row_(variable));
  }
}

bool NewtonSystem::factorise(const NlpDerivatives& at, const arma::vec& W, double curvature) {
  return fill(at, W, 1.0, curvature + least_curvature, 0.0) || fill(at, W, 1.0, curvature + least_curvature, small);
}

bool NewtonSystem::factorise_projection(const NlpDerivatives& at) {
  return fill(at, arma::vec(at.Jh.n_rows, arma::fill::zeros), 0.0, 1.0, small);
}

/// Takes H so many times, adds to its diagonal and takes away from that of the zero block.
bool NewtonSystem::fill(const NlpDerivatives& at, const arma::vec& W, double curvature, double more, double less) {
  const arma::uword n = x_row_.n_elem;
  K_.begin();
  for_each_entry(at.H, [&](arma::uword i, arma::uword j, double H) { K_.add(x_row_(i), j, curvature * H); });
  for_each_entry(at.Jg, [&](arma::uword equality, arma::uword x, double g) {
    K_.add(lambda_row_(equality), x, g);
    K_.add(x_row_(x), n + equality, g);
  });
  const arma::sp_mat limits = at.Jh.t();
  for (arma::uword limit = 0; limit < limits.n_cols; ++limit) {
    const arma::uword end = limits.col_ptrs[limit + 1];
    for (arma::uword i = limits.col_ptrs[limit]; i < end; ++i) {
      const arma::uword row = x_row_(limits.row_indices[i]);
      const double weighted = W(limit) * limits.values[i];
      for (arma::uword j = limits.col_ptrs[limit]; j < end; ++j) {
        K_.add(row, limits.row_indices[j], weighted * limits.values[j]);
      }
    }
  }
  for (arma::uword x = 0; x < n; ++x) K_.add(x_row_(x), x, more);
  for (arma::uword k = 0; k < lambda_row_.n_elem; ++k) K_.add(lambda_row_(k), n + k, -less);
  return lu_.factorise(K_.end(), Pivots::Uneven);
}

NewtonSystem::Step NewtonSystem::solve(const arma::vec& a, const arma::vec& b) {
  arma::vec right(a.n_elem + b.n_elem);
  right.elem(x_row_) = a;
  right.elem(lambda_row_) = b;
  const arma::vec solution = lu_.solve(std::move(right));
  return {solution.head(a.n_elem), solution.tail(b.n_elem)};
}

}  // namespace zelk

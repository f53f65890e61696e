#pragma once

// Every matrix of the circuit is a sum over its branches, and a branch is a two-port between its buses F and T:
//
//   | I_f |   | ff  ft |   | V_f |
//   | I_t | = | tf  tt | · | V_t |
//
// The bus matrix adds ff at (F, F), ft at (F, T), tf at (T, F) and tt at (T, T). A branch matrix has a row for each
// branch: what enters it at one end.

#include <algorithm>
#include <armadillo>
#include <cstdint>
#include <limits>

namespace zelk {

inline constexpr arma::uword no_position = std::numeric_limits<arma::uword>::max();

/// References to elements as unsigned numbers: a missing one, -1, is `no_position`.
inline arma::uvec to_positions(const arma::ivec& references) {
  arma::uvec positions(references.n_elem);
  std::copy(references.begin(), references.end(), positions.begin());
  return positions;
}

/// The buses of every branch, `no_position` for an end without a bus.
struct BranchEnds {
  arma::uvec F;
  arma::uvec T;

  bool connected(arma::uword k) const { return F(k) != no_position && T(k) != no_position; }
};

/// Every position that a branch touches is stored, also when its values cancel out: the pattern follows from the ends
/// alone, and values can be patched in place. `diagonal` is added to the buses; it may be empty.
template <typename T>
arma::SpMat<T> build_bus_matrix(arma::uword nbus, const BranchEnds& ends, const arma::Col<T>& ff,
                                const arma::Col<T>& ft, const arma::Col<T>& tf, const arma::Col<T>& tt,
                                const arma::Col<T>& diagonal = {});

/// Row k has `at_f[k]` at F[k] and `at_t[k]` at T[k].
template <typename T>
arma::SpMat<T> build_branch_matrix(arma::uword nbus, const BranchEnds& ends, const arma::Col<T>& at_f,
                                   const arma::Col<T>& at_t);

/// Row k has 1 at bus[k] where `joining[k]`, else nothing.
arma::SpMat<std::int32_t> build_incidence(arma::uword nbus, const arma::ivec& bus,
                                          const arma::Col<std::int32_t>& joining);

/// Where in `A.values` the entry (row, column) stands, `no_position` if nowhere. The rows of a column are ascending.
template <typename T>
arma::uword find_entry(const arma::SpMat<T>& A, arma::uword row, arma::uword column) {
  if (column >= A.n_cols) return no_position;
  const arma::uword* begin = A.row_indices + A.col_ptrs[column];
  const arma::uword* end = A.row_indices + A.col_ptrs[column + 1];
  const arma::uword* entry = std::lower_bound(begin, end, row);
  return entry != end && *entry == row ? entry - A.row_indices : no_position;
}

}  // namespace zelk

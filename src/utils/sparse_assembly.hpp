#pragma once

#include <armadillo>
#include <vector>

namespace zelk {

/// Calls `visit(row, column, value)` for each entry that is stored, column by column. Zeros count.
template <typename Visit>
void for_each_entry(const arma::sp_mat& A, Visit&& visit) {
  A.sync();
  for (arma::uword column = 0; column < A.n_cols; ++column) {
    for (arma::uword k = A.col_ptrs[column]; k < A.col_ptrs[column + 1]; ++k) {
      visit(A.row_indices[k], column, A.values[k]);
    }
  }
}

/// A sparse matrix that is filled again and again by the same walk over its entries:
///
///     matrix.begin();
///     ... matrix.add(row, column, value) ...
///     const arma::sp_mat& J = matrix.end();
///
/// The first walk finds the pattern, which keeps its zeros; those after it only write values. Entries at one place add
/// up, and those with a negative row or column are left out.
class SparseAssembly {
 public:
  /// The walk changes from here on.
  void restart(arma::uword n_rows, arma::uword n_columns);

  void begin();

  void add(arma::sword row, arma::sword column, double value) {
    if (row < 0 || column < 0) return;
    if (has_pattern_) {
      values_[places_[next_++]] += value;
    } else {
      entries_.push_back({static_cast<arma::uword>(row), static_cast<arma::uword>(column), value});
    }
  }

  const arma::sp_mat& end();

 private:
  struct Entry {
    arma::uword row;
    arma::uword column;
    double value;
  };

  std::vector<std::uint32_t> order_by(arma::uword Entry::* key, arma::uword n,
                                      const std::vector<std::uint32_t>& order) const;
  void find_pattern();

  arma::sp_mat matrix_;
  std::vector<Entry> entries_;       // of the first walk
  std::vector<arma::uword> places_;  // where in the matrix each entry of a walk stands
  bool has_pattern_ = false;
  double* values_ = nullptr;
  std::size_t next_ = 0;
};

}  // namespace zelk

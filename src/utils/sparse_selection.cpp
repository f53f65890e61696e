#include "utils/sparse_selection.hpp"

#include <algorithm>
#include <cmath>
#include <stdexcept>
#include <utility>
#include <vector>

namespace zelk {

namespace {

void check_indices(const arma::uvec& indices, arma::uword size) {
  for (const arma::uword i : indices) {
    if (i >= size) throw std::out_of_range("Mat::operator(): index out of bounds");
  }
}

/// A sparse matrix that is written column by column.
class ColumnWriter {
 public:
  void add(arma::uword row, double value) { column_.emplace_back(row, value); }

  void end_column() {
    const auto by_row = [](const auto& a, const auto& b) { return a.first < b.first; };
    if (!std::ranges::is_sorted(column_, by_row)) std::ranges::sort(column_, by_row);
    for (const auto& [row, value] : column_) {
      rows_.push_back(row);
      values_.push_back(value);
    }
    column_.clear();
    ends_.push_back(rows_.size());
  }

  arma::sp_mat matrix(arma::uword n_rows) const {
    return {arma::uvec(rows_), arma::uvec(ends_), arma::vec(values_), n_rows, ends_.size() - 1, false};
  }

 private:
  std::vector<std::pair<arma::uword, double>> column_;
  std::vector<arma::uword> rows_;
  std::vector<double> values_;
  std::vector<arma::uword> ends_{0};
};

}  // namespace

arma::sp_mat sp_submatrix(const arma::sp_mat& A, const arma::uvec& rows, const arma::uvec& cols) {
  check_indices(rows, A.n_rows);
  check_indices(cols, A.n_cols);
  constexpr auto unlisted = static_cast<arma::uword>(-1);
  std::vector<arma::uword> new_row(A.n_rows, unlisted);
  for (arma::uword i = 0; i < rows.n_elem; ++i) new_row[rows[i]] = i;

  ColumnWriter selection;
  for (const arma::uword column : cols) {
    for (arma::uword i = A.col_ptrs[column]; i < A.col_ptrs[column + 1]; ++i) {
      const arma::uword row = new_row[A.row_indices[i]];
      if (row != unlisted) selection.add(row, A.values[i]);
    }
    selection.end_column();
  }
  return selection.matrix(rows.n_elem);
}

arma::sp_mat dense_to_sparse_selection(const arma::mat& A, const arma::uvec& cols, const arma::uvec& rows,
                                       double threshold) {
  check_indices(rows, A.n_rows);
  check_indices(cols, A.n_cols);
  ColumnWriter selection;
  for (const arma::uword column : cols) {
    const double* values = A.colptr(column);
    for (arma::uword i = 0; i < rows.n_elem; ++i) {
      if (std::abs(values[rows[i]]) > threshold) selection.add(i, values[rows[i]]);
    }
    selection.end_column();
  }
  return selection.matrix(rows.n_elem);
}

}  // namespace zelk

/*
 * Cuts chosen rows and columns out of a sparse matrix through a map from old rows to new ones. The
 * map holds one place for each old row, so rows have to be distinct, while a column may be listed
 * twice.
 */
#include "utils/sparse_selection.hpp"

#include <algorithm>
#include <stdexcept>
#include <utility>
#include <vector>

namespace zelk {

arma::sp_mat sp_submatrix(const arma::sp_mat& A, const arma::uvec& rows, const arma::uvec& cols) {
  // `max` fails on an empty vector, so an empty selection is let through first.
  if ((!rows.empty() && rows.max() >= A.n_rows) || (!cols.empty() && cols.max() >= A.n_cols)) {
    throw std::out_of_range("Mat::operator(): index out of bounds");  // Promise: this text
  }
  constexpr auto unlisted = static_cast<arma::uword>(-1);
  std::vector<arma::uword> new_row(A.n_rows, unlisted);
  for (arma::uword i = 0; i < rows.n_elem; ++i) new_row[rows[i]] = i;

  std::vector<arma::uword> new_rows;
  std::vector<double> values;
  std::vector<arma::uword> column_ends{0};
  std::vector<std::pair<arma::uword, double>> entries;  // of a column
  for (const arma::uword column : cols) {
    entries.clear();
    for (arma::uword i = A.col_ptrs[column]; i < A.col_ptrs[column + 1]; ++i) {
      const arma::uword row = new_row[A.row_indices[i]];
      if (row != unlisted) entries.emplace_back(row, A.values[i]);
    }
    // The new numbers follow the order of `rows`: with rows {3, 1}, old rows 1 and 3 become 1 and
    // 0. Compressed columns need them ascending.
    std::ranges::sort(entries, {}, &std::pair<arma::uword, double>::first);
    for (const auto& [row, value] : entries) {
      new_rows.push_back(row);
      values.push_back(value);
    }
    column_ends.push_back(new_rows.size());
  }
  return {arma::uvec(new_rows), arma::uvec(column_ends), arma::vec(values), rows.n_elem, cols.n_elem, false};
}

}  // namespace zelk

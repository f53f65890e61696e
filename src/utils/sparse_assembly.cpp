#include "utils/sparse_assembly.hpp"

#include <algorithm>
#include <numeric>

namespace zelk {

void SparseAssembly::restart(arma::uword n_rows, arma::uword n_columns) {
  matrix_.zeros(n_rows, n_columns);
  entries_.clear();
  places_.clear();
  has_pattern_ = false;
}

void SparseAssembly::begin() {
  next_ = 0;
  if (!has_pattern_) return;
  values_ = arma::access::rwp(matrix_.values);
  std::fill_n(values_, matrix_.n_nonzero, 0.0);
}

const arma::sp_mat& SparseAssembly::end() {
  if (!has_pattern_) find_pattern();
  return matrix_;
}

void SparseAssembly::find_pattern() {
  std::vector<std::uint32_t> order(entries_.size());
  std::iota(order.begin(), order.end(), 0);
  std::ranges::sort(order, {}, [&](std::uint32_t k) { return std::pair(entries_[k].column, entries_[k].row); });

  std::vector<arma::uword> rows;
  std::vector<double> values;
  arma::uvec column_ends(matrix_.n_cols + 1, arma::fill::zeros);
  places_.resize(entries_.size());
  const Entry* last = nullptr;
  for (const std::uint32_t k : order) {
    const Entry& entry = entries_[k];
    if (!last || entry.row != last->row || entry.column != last->column) {
      rows.push_back(entry.row);
      values.push_back(0.0);
      ++column_ends(entry.column + 1);
    }
    last = &entry;
    values.back() += entry.value;
    places_[k] = rows.size() - 1;
  }
  std::partial_sum(column_ends.begin(), column_ends.end(), column_ends.begin());
  matrix_ = arma::sp_mat(arma::uvec(rows), column_ends, arma::vec(values), matrix_.n_rows, matrix_.n_cols, false);
  entries_.clear();
  has_pattern_ = true;
}

}  // namespace zelk

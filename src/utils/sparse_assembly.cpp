/*
 * Builds a compressed column matrix from a walk of `add` calls. `end` turns the first walk into a
 * pattern and notes the place of each call's value; later walks add straight to those values. They
 * find them by count alone, so every walk must make the same calls in the same order until
 * `restart`.
 */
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

/// Orders the entries by a row or column below n. Those with the same one stay in their order.
std::vector<std::uint32_t> SparseAssembly::order_by(arma::uword Entry::* key, arma::uword n,
                                                    const std::vector<std::uint32_t>& order) const {
  // A counting sort: key k is counted at k + 1, so the sums give where each key starts. Keys 2, 0,
  // 2 with n = 3 give 0, 1, 1, 3: key 0 starts at 0, key 2 at 1. `at` throws for a key beyond n.
  std::vector<std::uint32_t> next(n + 1);
  for (const Entry& entry : entries_) ++next.at(entry.*key + 1);
  std::partial_sum(next.begin(), next.end(), next.begin());
  std::vector<std::uint32_t> ordered(order.size());
  for (const std::uint32_t k : order) ordered[next[entries_[k].*key]++] = k;
  return ordered;
}

void SparseAssembly::find_pattern() {
  std::vector<std::uint32_t> order(entries_.size());
  std::iota(order.begin(), order.end(), 0);
  // Rows go first: the stable sort by column then leaves them ascending within each column.
  order = order_by(&Entry::row, matrix_.n_rows, order);
  order = order_by(&Entry::column, matrix_.n_cols, order);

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
  // `false` keeps stored zeros; dropping them would shift the values that `places_` points to.
  matrix_ = arma::sp_mat(arma::uvec(rows), column_ends, arma::vec(values), matrix_.n_rows, matrix_.n_cols, false);
  entries_.clear();
  has_pattern_ = true;
}

}  // namespace zelk

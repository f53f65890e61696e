// With an integer x that has no bounds, another integer z and any integer m,
//
//     a x + b z = a y + (b - m a) z,   y = x + m z
//
// where y is an integer without bounds, too. Euclid's algorithm chooses each m, until the row is left with one such
// integer: it has bounds as soon as the row has. The next row does likewise with the others.
// See A. Schrijver, "Theory of Linear and Integer Programming", 1986, on the Hermite normal form.

#include "engine/lp/untangled_integers.hpp"

#include <algorithm>
#include <cmath>
#include <map>
#include <numeric>
#include <utility>
#include <vector>

namespace zelk {
namespace {

constexpr HighsInt objective = -1;  // counts as a row

struct Column {
  std::map<HighsInt, double> terms;  // by their rows

  double in(HighsInt row) const {
    const auto term = terms.find(row);
    return term == terms.end() ? 0.0 : term->second;
  }

  void subtract(double times, const Column& other) {
    constexpr double rounding = 1e-9;
    for (const auto& [row, term] : other.terms) {
      double& rest = terms[row];
      const double before = rest;
      rest -= times * term;
      if (std::abs(rest) <= rounding * std::abs(before)) terms.erase(row);
    }
  }
};

std::vector<Column> read_columns(const HighsLp& lp) {
  std::vector<Column> columns(lp.num_col_);
  const HighsSparseMatrix& matrix = lp.a_matrix_;
  for (HighsInt j = 0; j < lp.num_col_; ++j) {
    if (lp.col_cost_[j] != 0.0) columns[j].terms[objective] = lp.col_cost_[j];
    for (HighsInt e = matrix.start_[j]; e < matrix.start_[j + 1]; ++e) {
      columns[j].terms[matrix.index_[e]] = matrix.value_[e];
    }
  }
  return columns;
}

void write_columns(const std::vector<Column>& columns, HighsLp& lp) {
  HighsSparseMatrix& matrix = lp.a_matrix_;
  matrix.num_row_ = lp.num_row_;
  matrix.index_.clear();
  matrix.value_.clear();
  for (HighsInt j = 0; j < lp.num_col_; ++j) {
    lp.col_cost_[j] = columns[j].in(objective);
    for (const auto& [row, term] : columns[j].terms) {
      if (row == objective) continue;
      matrix.index_.push_back(row);
      matrix.value_.push_back(term);
    }
    matrix.start_[j + 1] = static_cast<HighsInt>(matrix.index_.size());
  }
}

/// Rows with two bounds come first, as they alone hold integers in a strip without end. So does the objective once an
/// answer is known.
std::vector<HighsInt> in_turn(const HighsLp& lp, HighsInt count) {
  std::vector<HighsInt> rows(count);
  std::ranges::iota(rows, 0);
  const auto others = std::ranges::stable_partition(
      rows, [&](HighsInt row) { return std::isfinite(lp.row_lower_[row]) && std::isfinite(lp.row_upper_[row]); });
  rows.insert(others.begin(), objective);
  return rows;
}

/// Leaves a row with one of the integers that are `left`, and takes it out of them.
void settle(HighsInt row, const std::vector<HighsInt>& all, std::vector<HighsInt>& left, std::vector<Column>& columns) {
  constexpr double least_measure = 1e-4;  // of the terms, as a share of the greatest
  const auto size = [&](HighsInt j) { return std::abs(columns[j].in(row)); };
  while (!left.empty()) {
    const double noise = least_measure * size(std::ranges::max(left, {}, size));
    const HighsInt x = std::ranges::min(left, {}, [&](HighsInt j) { return size(j) > noise ? size(j) : kHighsInf; });
    if (size(x) <= noise) return;
    bool has_changed = false;
    for (const HighsInt other : all) {
      const double times = other == x ? 0.0 : std::rint(columns[other].in(row) / columns[x].in(row));
      if (times == 0.0) continue;
      columns[other].subtract(times, columns[x]);
      has_changed = true;
    }
    if (has_changed) continue;
    std::erase(left, x);
    return;
  }
}

}  // namespace

bool is_endless_integer(const HighsLp& lp, HighsInt column) {
  const bool is_endless = std::isinf(lp.col_lower_[column]) || std::isinf(lp.col_upper_[column]);
  return is_endless && lp.integrality_[column] == HighsVarType::kInteger;
}

HighsLp untangle_integers(HighsLp lp) {
  std::vector<Column> columns = read_columns(lp);
  const HighsInt rows = lp.num_row_;
  std::vector<HighsInt> all;
  for (HighsInt j = 0; j < lp.num_col_; ++j) {
    if (!is_endless_integer(lp, j)) continue;
    all.push_back(j);
    columns[j].terms[lp.num_row_++] = 1.0;
    lp.row_lower_.push_back(std::exchange(lp.col_lower_[j], -kHighsInf));
    lp.row_upper_.push_back(std::exchange(lp.col_upper_[j], kHighsInf));
  }
  std::vector<HighsInt> left = all;
  for (const HighsInt row : in_turn(lp, rows)) settle(row, all, left, columns);
  write_columns(columns, lp);
  return lp;
}

}  // namespace zelk

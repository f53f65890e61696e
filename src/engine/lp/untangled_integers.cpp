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
#include <optional>
#include <ranges>
#include <utility>

namespace zelk {
namespace {

constexpr HighsInt objective = -1;  // counts as a row

using Terms = std::map<HighsInt, double>;  // of a column, by their rows

std::vector<Terms> read_terms(const HighsLp& lp) {
  std::vector<Terms> columns(lp.num_col_);
  const HighsSparseMatrix& matrix = lp.a_matrix_;
  for (HighsInt j = 0; j < lp.num_col_; ++j) {
    if (lp.col_cost_[j] != 0.0) columns[j][objective] = lp.col_cost_[j];
    for (HighsInt e = matrix.start_[j]; e < matrix.start_[j + 1]; ++e) columns[j][matrix.index_[e]] = matrix.value_[e];
  }
  return columns;
}

void write_terms(const std::vector<Terms>& columns, HighsLp& lp) {
  HighsSparseMatrix& matrix = lp.a_matrix_;
  matrix.num_row_ = lp.num_row_;
  matrix.index_.clear();
  matrix.value_.clear();
  for (HighsInt j = 0; j < lp.num_col_; ++j) {
    lp.col_cost_[j] = 0.0;
    for (const auto& [row, term] : columns[j]) {
      if (row == objective) {
        lp.col_cost_[j] = term;
      } else {
        matrix.index_.push_back(row);
        matrix.value_.push_back(term);
      }
    }
    matrix.start_[j + 1] = static_cast<HighsInt>(matrix.index_.size());
  }
}

double term_of(const Terms& column, HighsInt row) {
  const auto term = column.find(row);
  return term == column.end() ? 0.0 : term->second;
}

/// The column with the least term in a row, if there is any.
std::optional<HighsInt> least_in(HighsInt row, const std::vector<HighsInt>& free, const std::vector<Terms>& columns) {
  std::optional<HighsInt> least;
  double size = kHighsInf;
  for (const HighsInt j : free) {
    const double term = std::abs(term_of(columns[j], row));
    if (term == 0.0 || term >= size) continue;
    size = term;
    least = j;
  }
  return least;
}

void subtract(double times, const Terms& from, Terms& column) {
  constexpr double rounding = 1e-9;
  for (const auto& [row, term] : from) {
    double& rest = column[row];
    const double before = rest;
    rest -= times * term;
    if (std::abs(rest) <= rounding * std::abs(before)) column.erase(row);
  }
}

/// Rows with two bounds come first, as they alone hold integers in a strip without end. So does the objective once an
/// answer is known.
std::vector<HighsInt> in_turn(const HighsLp& lp) {
  std::vector<HighsInt> rows(lp.num_row_);
  std::ranges::iota(rows, 0);
  const auto others = std::ranges::stable_partition(
      rows, [&](HighsInt row) { return std::isfinite(lp.row_lower_[row]) && std::isfinite(lp.row_upper_[row]); });
  rows.insert(others.begin(), objective);
  return rows;
}

/// Hands the bounds of integers that have only one to rows of their own. Gives the integers that have none then.
std::vector<HighsInt> free_integers(HighsLp& lp, std::vector<Terms>& columns) {
  std::vector<HighsInt> free;
  for (HighsInt j = 0; j < lp.num_col_; ++j) {
    double& lower = lp.col_lower_[j];
    double& upper = lp.col_upper_[j];
    if (lp.integrality_[j] != HighsVarType::kInteger || (std::isfinite(lower) && std::isfinite(upper))) continue;
    free.push_back(j);
    if (std::isinf(lower) && std::isinf(upper)) continue;
    columns[j][lp.num_row_++] = 1.0;
    lp.row_lower_.push_back(std::exchange(lower, -kHighsInf));
    lp.row_upper_.push_back(std::exchange(upper, kHighsInf));
  }
  return free;
}

}  // namespace

std::optional<std::vector<IntegerChange>> untangle_integers(HighsLp& lp) {
  constexpr double least_measure = 1e-4;  // of the terms in a row, as a share of the greatest
  std::vector<Terms> columns = read_terms(lp);
  const std::vector<HighsInt> all = free_integers(lp, columns);
  std::vector<HighsInt> left = all;
  std::vector<IntegerChange> changes;
  for (const HighsInt row : in_turn(lp)) {
    double greatest = 0.0;
    for (const HighsInt j : left) greatest = std::max(greatest, std::abs(term_of(columns[j], row)));
    while (const auto x = least_in(row, left, columns)) {
      if (std::abs(columns[*x][row]) < least_measure * greatest) return {};
      const std::size_t before = changes.size();
      for (const HighsInt other : all) {
        const double times = other == *x ? 0.0 : std::rint(term_of(columns[other], row) / columns[*x][row]);
        if (times == 0.0) continue;
        subtract(times, columns[*x], columns[other]);
        changes.push_back({*x, other, times});
      }
      if (changes.size() > before) continue;
      std::erase(left, *x);
      break;
    }
  }
  write_terms(columns, lp);
  return changes;
}

void take_back(const std::vector<IntegerChange>& changes, std::vector<double>& values) {
  for (const auto& [x, other, times] : changes | std::views::reverse) values[x] -= times * values[other];
}

}  // namespace zelk

/*
 * Reads the answer of a solved model by the positions of its columns and rows. The getters choose
 * a vector and pass their own name for the error text, while two helpers check the range. Only the
 * number in a variable or constraint counts, not the model it came from.
 */
#include "engine/lp/result.hpp"

#include <stdexcept>

#include "engine/core/format.hpp"

namespace zelk {
namespace {

// A column added after solving has a number past the end, and is refused.
double column_value(const std::vector<double>& values, std::uint64_t column, const char* operation) {
  if (column < values.size()) return values[column];
  throw std::out_of_range(zelk::format("LpResult::{}: the solved model has no column {}, only {} columns", operation,
                                       static_cast<std::int64_t>(column), values.size()));
}

double row_value(const std::vector<double>& values, const LpCst& constraint, const char* operation) {
  // Comes first because the idx of a constraint outside a model says nothing about a row, even if
  // it is in range.
  if (!constraint.is_in_model) {
    throw std::out_of_range(zelk::format("LpResult::{}: the constraint is in no model", operation));
  }
  if (constraint.idx < values.size()) return values[constraint.idx];
  throw std::out_of_range(zelk::format("LpResult::{}: the solved model has no row {}, only {} rows", operation,
                                       constraint.idx, values.size()));
}

// An idx of -1 turns into 2^64 - 1, which fails the range check; the error text casts it back to
// -1.
std::uint64_t column_of(const LpVar& var) { return static_cast<std::uint64_t>(var.idx); }

}  // namespace

double LpResult::getPrimal(const LpVar& var) const { return column_value(col_primal, column_of(var), "getPrimal"); }

double LpResult::getDual(const LpVar& var) const { return column_value(col_dual, column_of(var), "getDual"); }

double LpResult::getCstPrimal(const LpCst& constraint) const {
  return row_value(row_primal, constraint, "getCstPrimal");
}

double LpResult::getCstDual(const LpCst& constraint) const { return row_value(row_dual, constraint, "getCstDual"); }

double LpResult::getExpValue(const LpExp& expression) const {
  // For 2x + 3 with x = 4 the sum starts at 3 and ends at 11.
  double value = expression.offset;
  for (const auto& [column, coefficient] : expression.coefficients) {
    value += coefficient * column_value(col_primal, column, "getExpValue");
  }
  return value;
}

}  // namespace zelk

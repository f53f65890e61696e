/*
 * Does the arithmetic of linear expressions: a coefficient for each column position, and one
 * constant. Sums and differences, of expressions or single columns, go through addTerm, which
 * merges terms of the same column. The free operators take their first operand by value, change
 * that copy with the compound operators and move it out. Divisions multiply by the inverse.
 */
#include "engine/lp/expression.hpp"

#include <cmath>
#include <stdexcept>

#include "engine/lp/lp_text.hpp"

namespace zelk {
namespace {

const LpVar& existing(const LpVarPtr& var) {
  if (!var) throw std::invalid_argument("LpExp: there is no variable");
  return *var;
}

/// A division names its operation.
double inverse(double divisor, const char* operation) {
  if (divisor == 0.0) throw std::invalid_argument(std::string("Division by zero in ") + operation);
  return 1.0 / divisor;
}

}  // namespace

LpVar::LpVar(std::int32_t idx, std::string name, double lb, double ub, bool is_int)
    : idx(idx), name(name.empty() ? "x" + std::to_string(idx) : std::move(name)), lb(lb), ub(ub), is_int(is_int) {}

LpExp::LpExp(const LpVarPtr& var) { addTerm(existing(var), 1.0); }

LpExp LpExp::fromVar(const LpVar& var, double offset) {
  // An idx of -1 would turn into 2^64 - 1 here, a column that terms_text refuses.
  return fromTerm(static_cast<std::uint64_t>(var.idx), 1.0, offset);
}

LpExp LpExp::fromTerm(std::uint64_t column, double coefficient, double offset) {
  LpExp expression(offset);
  expression.coefficients.try_emplace(column, coefficient);
  return expression;
}

void LpExp::addTerm(std::uint64_t column, double coefficient) {
  const auto [term, is_new] = coefficients.try_emplace(column, coefficient);
  // A new term stays even with a coefficient of 0; only a sum that meets 0 is erased.
  if (is_new) return;
  term->second += coefficient;
  // The test is exact: 2 and -2 cancel, but 0.1, 0.2 and -0.3 leave about 5.6e-17, which is left
  // to prune_zeros.
  if (term->second == 0.0) coefficients.erase(term);
}

void LpExp::addExp(const LpExp& other, double factor) {
  if (&other == this) return addExp(LpExp(other), factor);  // adding terms moves those that are walked
  for (const auto& [column, coefficient] : other.coefficients) addTerm(column, factor * coefficient);
  offset += factor * other.offset;
}

LpExp& LpExp::operator+=(const LpExp& other) {
  addExp(other);
  return *this;
}

LpExp& LpExp::operator-=(const LpExp& other) {
  addExp(other, -1.0);
  return *this;
}

LpExp& LpExp::operator+=(const LpVarPtr& var) {
  addTerm(existing(var), 1.0);
  return *this;
}

LpExp& LpExp::operator-=(const LpVarPtr& var) {
  addTerm(existing(var), -1.0);
  return *this;
}

LpExp& LpExp::operator+=(double number) {
  offset += number;
  return *this;
}

LpExp& LpExp::operator-=(double number) {
  offset -= number;
  return *this;
}

LpExp& LpExp::operator*=(double factor) {
  // A factor of 0 keeps the terms, with coefficients of 0.
  for (auto& [column, coefficient] : coefficients) coefficient *= factor;
  if (offset != 0.0) offset *= factor;  // no constant stays none, whatever the factor
  return *this;
}

LpExp& LpExp::operator/=(double divisor) { return *this *= inverse(divisor, "LpExp /="); }

void LpExp::prune_zeros(double eps) {
  // Walks from the back, since erasing may move the terms behind the gap, and those have been
  // looked at already.
  for (auto* term = coefficients.end(); term != coefficients.begin();) {
    if (std::abs((--term)->second) <= eps) coefficients.erase(term);
  }
}

std::string LpExp::toString(const std::vector<LpVarPtr>& vars, bool sorted) const {
  return terms_text(*this, stored_names(vars), sorted);
}

// += returns a reference, which a plain return would copy.
LpExp operator+(LpExp left, const LpExp& right) { return std::move(left += right); }
LpExp operator-(LpExp left, const LpExp& right) { return std::move(left -= right); }
LpExp operator-(LpExp expression) { return std::move(expression *= -1.0); }
LpExp operator*(LpExp expression, double factor) { return std::move(expression *= factor); }
LpExp operator*(double factor, LpExp expression) { return std::move(expression *= factor); }
LpExp operator/(LpExp expression, double divisor) { return std::move(expression *= inverse(divisor, "LpExp /")); }
LpExp operator/(const LpVarPtr& var, double divisor) { return LpExp(var) * inverse(divisor, "Var /"); }

}  // namespace zelk

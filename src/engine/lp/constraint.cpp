/*
 * Builds rows from comparisons and refuses NaN in them. The operators bring both sides into the
 * form of an expression against a number, and the constructor checks the result, so a comparison
 * with NaN throws std::invalid_argument. Offsets stay in the expression until val_total() moves
 * them.
 */
#include "engine/lp/constraint.hpp"

#include <cmath>
#include <stdexcept>

#include "engine/lp/lp_text.hpp"

namespace zelk {

LpCst::LpCst(LpExp expr, LpConstraintType sense, double val) : expr(std::move(expr)), sense(sense), val(val) {
  if (std::isnan(val)) throw std::invalid_argument("NaN in constraint RHS");
  // The member, as the parameter of the same name has been moved from.
  validate(this->expr);
}

// Infinite numbers pass.
void LpCst::validate(const LpExp& expr) {
  for (const auto& [column, coefficient] : expr.coefficients) {
    if (std::isnan(coefficient)) throw std::invalid_argument("NaN coefficient in constraint expression");
  }
  if (std::isnan(expr.offset)) throw std::invalid_argument("NaN offset in constraint expression");
}

std::string LpCst::toString(const std::vector<LpVarPtr>& vars) const {
  return row_text(*this, name, terms_text(expr, stored_names(vars), true));
}

// x + 2 <= y + 5 becomes x - y - 3 <= 0, whose val_total() is 3.
LpCst operator<=(LpExp left, const LpExp& right) { return {std::move(left -= right), LpConstraintType::LEQ, 0.0}; }
LpCst operator>=(LpExp left, const LpExp& right) { return {std::move(left -= right), LpConstraintType::GEQ, 0.0}; }
LpCst operator==(LpExp left, const LpExp& right) { return {std::move(left -= right), LpConstraintType::EQ, 0.0}; }
LpCst operator<=(LpExp left, double right) { return {std::move(left), LpConstraintType::LEQ, right}; }
LpCst operator>=(LpExp left, double right) { return {std::move(left), LpConstraintType::GEQ, right}; }
LpCst operator==(LpExp left, double right) { return {std::move(left), LpConstraintType::EQ, right}; }
// The expression has to stand on the left, so the sense turns round: 3 <= x becomes x >= 3.
LpCst operator<=(double left, LpExp right) { return {std::move(right), LpConstraintType::GEQ, left}; }
LpCst operator>=(double left, LpExp right) { return {std::move(right), LpConstraintType::LEQ, left}; }
LpCst operator==(double left, LpExp right) { return {std::move(right), LpConstraintType::EQ, left}; }
// Each variable becomes an expression first, so x <= y ends as x - y <= 0.
LpCst operator<=(const LpVarPtr& left, const LpVarPtr& right) { return LpExp(left) <= LpExp(right); }
LpCst operator>=(const LpVarPtr& left, const LpVarPtr& right) { return LpExp(left) >= LpExp(right); }
LpCst operator==(const LpVarPtr& left, const LpVarPtr& right) { return LpExp(left) == LpExp(right); }

}  // namespace zelk

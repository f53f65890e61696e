/*
 * Rebuilds an expression from the leaves up, computing nodes whose operands are numbers and
 * dropping operands that change nothing. A node sees operands that are already simplified, so one
 * pass carries a result upwards: (x * 0) + 3 becomes 0 + 3 and then 3. The original stays as it
 * is.
 */
#include "engine/symbolic/fold.hpp"

namespace zelk {

ExprPtr Const::simplified(const ExprPtr&, const ExprPtr&) const { return std::make_shared<Const>(*this); }
// The copy keeps the uid, so bindings made for the original variable also fit the simplified
// expression.
ExprPtr Var::simplified(const ExprPtr&, const ExprPtr&) const { return std::make_shared<Var>(*this); }
ExprPtr UnOp::simplified(const ExprPtr& operand, const ExprPtr&) const { return -operand; }
ExprPtr Func::simplified(const ExprPtr& arg, const ExprPtr&) const { return std::make_shared<Func>(name, fn, arg); }

ExprPtr BinOp::simplified(const ExprPtr& lhs, const ExprPtr& rhs) const {
  const auto is = [](const ExprPtr& operand, double value) {
    const double* number = number_in(operand);
    return number && *number == value;
  };
  switch (op) {
    case BinaryOperation::Add:
      if (is(rhs, 0)) return lhs;
      if (is(lhs, 0)) return rhs;
      break;
    case BinaryOperation::Multiply:
      // Applies whatever the other operand is, even where that would evaluate to infinity or NaN.
      if (is(lhs, 0) || is(rhs, 0)) return make_const(0);
      if (is(rhs, 1)) return lhs;
      if (is(lhs, 1)) return rhs;
      break;
    case BinaryOperation::Power:
      if (is(rhs, 0)) return make_const(1);
      if (is(rhs, 1)) return lhs;
      break;
    // Differences and quotients keep their form, so x - 0 stays as it is.
    default:
      break;
  }
  return std::make_shared<BinOp>(op, lhs, rhs);
}

ExprPtr Expr::simplify() const {
  return fold<ExprPtr>(*this, [](const Expr& node, const ExprPtr& lhs, const ExprPtr& rhs) {
    const double *a = number_in(lhs), *b = number_in(rhs);
    // A leaf has no `a` and goes to `simplified`; a negation or function has no rhs and needs `a`
    // alone.
    const bool has_numbers_alone = a && (b || !rhs);
    return has_numbers_alone ? make_const(node.apply(*a, b ? *b : 0)) : node.simplified(lhs, rhs);
  });
}

}  // namespace zelk

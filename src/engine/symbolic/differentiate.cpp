// With df and dg for the derivatives of f and g:
//
//     (f + g)' = df + dg
//     (f - g)' = df - dg
//     (f g)'   = df g + f dg
//     (f / g)' = (df g - f dg) / g^2
//     (f^c)'   = c f^(c - 1) df                  for a number c
//     (f^g)'   = exp(g log f) (dg log f + g df / f)
//
// and the chain rule h(u)' = h'(u) du for the functions in the table below.

#include <cmath>
#include <stdexcept>
#include <string_view>

#include "engine/symbolic/fold.hpp"

namespace zelk {

namespace {

ExprPtr square(const ExprPtr& u) { return pow(u, make_const(2)); }

ExprPtr sec(const ExprPtr& u) {
  return std::make_shared<Func>("sec", [](double x) { return 1 / std::cos(x); }, u);
}

struct ChainRule {
  std::string_view function;
  ExprPtr (*derivative)(const ExprPtr& u, const ExprPtr& du);
};

constexpr ChainRule chain_rules[] = {
    {"sin", [](auto& u, auto& du) { return cos(u) * du; }},
    {"cos", [](auto& u, auto& du) { return -sin(u) * du; }},
    {"tan", [](auto& u, auto& du) { return square(sec(u)) * du; }},
    {"sec", [](auto& u, auto& du) { return sec(u) * tan(u) * du; }},
    {"asin", [](auto& u, auto& du) { return du / sqrt(make_const(1) - square(u)); }},
    {"acos", [](auto& u, auto& du) { return make_const(-1) * (du / sqrt(make_const(1) - square(u))); }},
    {"atan", [](auto& u, auto& du) { return du / (make_const(1) + square(u)); }},
    {"sinh", [](auto& u, auto& du) { return cosh(u) * du; }},
    {"cosh", [](auto& u, auto& du) { return sinh(u) * du; }},
    {"exp", [](auto& u, auto& du) { return exp(u) * du; }},
    {"log", [](auto& u, auto& du) { return du / u; }},
    {"sqrt", [](auto& u, auto& du) { return du / (make_const(2) * sqrt(u)); }},
};

ExprPtr power_derivative(const ExprPtr& f, const ExprPtr& g, const ExprPtr& df, const ExprPtr& dg) {
  if (const double* c = number_in(g)) {
    if (*c == 0) return make_const(0);  // at f = 0 the rule would give 0 times infinity
    return make_const(*c) * pow(f, make_const(*c - 1)) * df;
  }
  return exp(g * log(f)) * (dg * log(f) + g * (df / f));
}

/// Operations and functions refuse orders below 1; variables and numbers take them for 1.
void check_order(const Expr& expr, int order) {
  if (order >= 1) return;
  const Expr* node = &expr;
  while (const auto* negation = dynamic_cast<const UnOp*>(node)) node = negation->operand.get();
  if (dynamic_cast<const BinOp*>(node)) throw std::invalid_argument("order must be >= 1");
  if (dynamic_cast<const Func*>(node)) throw std::invalid_argument("order>=1");
}

}  // namespace

ExprPtr Const::derivative(const std::string&, const ExprPtr&, const ExprPtr&) const { return make_const(0); }

ExprPtr Var::derivative(const std::string& var, const ExprPtr&, const ExprPtr&) const {
  return make_const(name == var ? 1 : 0);
}

ExprPtr BinOp::derivative(const std::string&, const ExprPtr& df, const ExprPtr& dg) const {
  const ExprPtr &f = lhs, &g = rhs;
  switch (op) {
    case BinaryOperation::Add:
      return df + dg;
    case BinaryOperation::Subtract:
      return df - dg;
    case BinaryOperation::Multiply:
      return df * g + f * dg;
    case BinaryOperation::Divide:
      return (df * g - f * dg) / square(g);
    case BinaryOperation::Power:
      return power_derivative(f, g, df, dg);
  }
  throw std::logic_error("diff: unknown operation");
}

ExprPtr UnOp::derivative(const std::string&, const ExprPtr& du, const ExprPtr&) const { return -du; }

ExprPtr Func::derivative(const std::string&, const ExprPtr& du, const ExprPtr&) const {
  for (const ChainRule& rule : chain_rules) {
    if (rule.function == name) return rule.derivative(arg, du);
  }
  throw std::invalid_argument("diff: the derivative of '" + name + "' is not known");
}

ExprPtr Expr::diff(const std::string& var, int order) const {
  check_order(*this, order);
  // Every order has several times the nodes of the one before: too high an order would take all memory.
  constexpr std::size_t most_nodes = 5'000'000;
  std::size_t nodes = 0;
  const auto first_derivative = [&](const Expr& expr) {
    return fold<ExprPtr>(expr, [&](const Expr& node, const ExprPtr& dlhs, const ExprPtr& drhs) {
      if (++nodes > most_nodes && order > 1) throw std::length_error("diff: the order is too high for this expression");
      return node.derivative(var, dlhs, drhs);
    });
  };
  const auto is_zero = [](const ExprPtr& expr) { return number_in(expr) && *number_in(expr) == 0; };
  ExprPtr result = first_derivative(*this);
  for (int i = 1; i < order && !is_zero(result); ++i) result = first_derivative(*result);
  return result;
}

ExprPtr sym_diff(const ExprPtr& expr, const ExprPtr& var, int order) {
  const auto* variable = dynamic_cast<const Var*>(var.get());
  if (!variable) throw std::invalid_argument("diff: second argument must be a Var expression pointer");
  return expr->diff(variable->name, order);
}

}  // namespace zelk

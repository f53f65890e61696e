/*
 * Computes the number that an expression stands for. Both forms of eval share one bottom-up fold
 * and differ only in how they look up a variable, by name or by uid; sym_eval turns a map keyed by
 * expressions into one keyed by uids and takes the second form.
 */
#include <cmath>
#include <limits>
#include <stdexcept>

#include "engine/symbolic/fold.hpp"

namespace zelk {

namespace {

/// `value_of` gives the number of a variable.
template <typename ValueOf>
double evaluate(const Expr& expr, ValueOf&& value_of) {
  // For a node with one operand or none, the fold passes 0 for what is missing, and `apply`
  // ignores it.
  return fold<double>(expr, [&](const Expr& node, double lhs, double rhs) {
    // Variables have to be caught before `apply`: they inherit the base version, which gives NaN.
    const auto* variable = dynamic_cast<const Var*>(&node);
    return variable ? value_of(*variable) : node.apply(lhs, rhs);
  });
}

}  // namespace

double Expr::apply(double, double) const { return std::numeric_limits<double>::quiet_NaN(); }

double BinOp::apply(double lhs, double rhs) const {
  switch (op) {
    case BinaryOperation::Add:
      return lhs + rhs;
    case BinaryOperation::Subtract:
      return lhs - rhs;
    case BinaryOperation::Multiply:
      return lhs * rhs;
    case BinaryOperation::Divide:
      return lhs / rhs;
    case BinaryOperation::Power:
      return std::pow(lhs, rhs);
  }
  // Reached only if `op` holds none of the enumerators; the result is then NaN.
  return Expr::apply(lhs, rhs);
}

double Expr::eval(const std::unordered_map<std::string, double>& values) const {
  return evaluate(*this, [&](const Var& var) {
    const auto value = values.find(var.name);
    if (value == values.end()) throw std::runtime_error("No value for variable '" + var.name + "'.");
    return value->second;
  });
}

double Expr::eval(const std::unordered_map<std::size_t, double>& values) const {
  return evaluate(*this, [&](const Var& var) {
    const auto value = values.find(var.uid);
    if (value == values.end()) throw std::runtime_error("No value for uid '" + std::to_string(var.uid) + "'.");
    return value->second;
  });
}

double sym_eval(const ExprPtr& expr, const ExprValues& bindings) {
  std::unordered_map<std::size_t, double> values;
  values.reserve(bindings.size());
  for (const auto& [key, value] : bindings) {
    // The hash and equality of ExprValues accept a null key, so a map can hold one.
    if (!key) throw std::invalid_argument("sym_eval: a key of the bindings is no expression");
    values[key->uid] = value;
  }
  return expr->eval(values);
}

}  // namespace zelk

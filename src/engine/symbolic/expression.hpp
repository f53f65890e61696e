#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <unordered_map>

namespace zelk {

class Expr;
/// Nodes never change once they are made, so that expressions share their parts.
using ExprPtr = std::shared_ptr<const Expr>;

/// A symbolic expression: the node on top, with its operands below.
///
/// It can be a chain of 300,000 terms, or hold one part in very many places: no operation recurses, and all but the
/// text work on a shared part once.
class Expr {
 public:
  virtual ~Expr() = default;

  /// The value, with a number for each variable's name. Throws when one is missing.
  double eval(const std::unordered_map<std::string, double>& values) const;
  /// The value, with a number for each variable's uid.
  double eval(const std::unordered_map<std::size_t, double>& values) const;
  /// The derivative with respect to all variables of that name. It is not simplified.
  ExprPtr diff(const std::string& var, int order = 1) const;
  /// The expression with its constant parts computed, and without terms of 0, factors of 1, and powers of 0 and 1.
  ExprPtr simplify() const;
  /// The text, with parentheses around every operand.
  std::string to_string() const;

  /// Tells variables of equal names apart. A copy is the same variable and keeps it.
  std::uint64_t uid;

  // What each kind of node adds to the operations above. A function and a negation have a left operand alone.

  struct Operands {
    const ExprPtr* lhs = nullptr;
    const ExprPtr* rhs = nullptr;
  };
  struct Texts {
    std::string before, between, after;
  };

  virtual Operands operands() const { return {}; }
  /// The node's value, given its operands'. A variable has none by itself.
  virtual double apply(double lhs, double rhs) const;
  /// The node's first derivative, given its operands'.
  virtual ExprPtr derivative(const std::string& var, const ExprPtr& dlhs, const ExprPtr& drhs) const = 0;
  /// The node over simplified operands, not all of them constants.
  virtual ExprPtr simplified(const ExprPtr& lhs, const ExprPtr& rhs) const = 0;
  /// What is written around the operands.
  virtual Texts texts() const = 0;

 protected:
  Expr();
  Expr(const Expr&) = default;
};

/// A number.
class Const final : public Expr {
 public:
  explicit Const(double value) : value(value) {}
  double apply(double, double) const override { return value; }
  ExprPtr derivative(const std::string& var, const ExprPtr&, const ExprPtr&) const override;
  ExprPtr simplified(const ExprPtr&, const ExprPtr&) const override;
  Texts texts() const override;

  double value;
};

/// A variable.
class Var final : public Expr {
 public:
  explicit Var(std::string name) : name(std::move(name)) {}
  ExprPtr derivative(const std::string& var, const ExprPtr&, const ExprPtr&) const override;
  ExprPtr simplified(const ExprPtr&, const ExprPtr&) const override;
  Texts texts() const override;

  std::string name;
};

enum class BinaryOperation { Add, Subtract, Multiply, Divide, Power };

/// An operation on two operands.
class BinOp final : public Expr {
 public:
  BinOp(BinaryOperation op, ExprPtr lhs, ExprPtr rhs);
  ~BinOp() override;
  Operands operands() const override { return {&lhs, &rhs}; }
  double apply(double lhs, double rhs) const override;
  ExprPtr derivative(const std::string& var, const ExprPtr& dlhs, const ExprPtr& drhs) const override;
  ExprPtr simplified(const ExprPtr& lhs, const ExprPtr& rhs) const override;
  Texts texts() const override;

  BinaryOperation op;
  ExprPtr lhs, rhs;
};

/// The operand with its sign changed.
class UnOp final : public Expr {
 public:
  explicit UnOp(ExprPtr operand);
  ~UnOp() override;
  Operands operands() const override { return {&operand}; }
  double apply(double value, double) const override { return -value; }
  ExprPtr derivative(const std::string& var, const ExprPtr& doperand, const ExprPtr&) const override;
  ExprPtr simplified(const ExprPtr& operand, const ExprPtr&) const override;
  Texts texts() const override;

  ExprPtr operand;
};

/// A function of one argument. Its derivative is found by its name.
class Func final : public Expr {
 public:
  Func(std::string name, std::function<double(double)> fn, ExprPtr arg);
  ~Func() override;
  Operands operands() const override { return {&arg}; }
  double apply(double value, double) const override { return fn(value); }
  ExprPtr derivative(const std::string& var, const ExprPtr& darg, const ExprPtr&) const override;
  ExprPtr simplified(const ExprPtr& arg, const ExprPtr&) const override;
  Texts texts() const override;

  std::string name;
  std::function<double(double)> fn;
  ExprPtr arg;
};

ExprPtr make_const(double value);
ExprPtr make_var(const std::string& name);
/// The number that the expression is; null where it is anything else.
const double* number_in(const ExprPtr& expr);

ExprPtr operator+(ExprPtr lhs, ExprPtr rhs);
ExprPtr operator-(ExprPtr lhs, ExprPtr rhs);
ExprPtr operator*(ExprPtr lhs, ExprPtr rhs);
ExprPtr operator/(ExprPtr lhs, ExprPtr rhs);
ExprPtr operator-(ExprPtr operand);
ExprPtr pow(ExprPtr base, ExprPtr exponent);

ExprPtr sin(ExprPtr arg);
ExprPtr cos(ExprPtr arg);
ExprPtr tan(ExprPtr arg);
ExprPtr asin(ExprPtr arg);
ExprPtr acos(ExprPtr arg);
ExprPtr atan(ExprPtr arg);
ExprPtr sinh(ExprPtr arg);
ExprPtr cosh(ExprPtr arg);
ExprPtr exp(ExprPtr arg);
/// The natural logarithm.
ExprPtr log(ExprPtr arg);
ExprPtr sqrt(ExprPtr arg);

/// Expressions as keys: a variable and its copies are one.
struct ExprPtrHash {
  std::size_t operator()(const ExprPtr& key) const { return key ? key->uid : 0; }
};
struct ExprPtrEq {
  bool operator()(const ExprPtr& a, const ExprPtr& b) const { return a && b ? a->uid == b->uid : a == b; }
};
using ExprValues = std::unordered_map<ExprPtr, double, ExprPtrHash, ExprPtrEq>;

/// The value, with a number for each variable itself: two variables of one name have values of their own.
double sym_eval(const ExprPtr& expr, const ExprValues& bindings);
/// The derivative with respect to the name of `var`, which must be a variable.
ExprPtr sym_diff(const ExprPtr& expr, const ExprPtr& var, int order = 1);

}  // namespace zelk

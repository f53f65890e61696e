/*
 * Builds the nodes of expressions and takes them apart again. Operators and functions wrap their
 * operands in a new shared node and compute nothing; values come out only when the tree is folded.
 * Nodes with operands hand these over on destruction to one list per thread, so that the depth of
 * a tree doesn't matter to the stack.
 */
#include "engine/symbolic/expression.hpp"

#include <atomic>
#include <cmath>
#include <vector>

namespace zelk {

namespace {

// Counts from 1, so that no node has the 0 that ExprPtrHash gives a null key. The counter is
// atomic because threads can build expressions at the same time.
std::uint64_t new_uid() {
  static std::atomic<std::uint64_t> last = 0;
  return ++last;
}

/// Lets go of an operand. Were each node to release its own operands, a long chain would overflow the stack: the
/// first one to be destroyed releases all that follow.
void release(ExprPtr operand) {
  // Points to the list of the outermost call on this thread, null when none runs. Nested calls
  // come from the destructors run below and only add to that list.
  thread_local std::vector<ExprPtr>* waiting = nullptr;
  if (waiting) {
    waiting->push_back(std::move(operand));
    return;
  }
  std::vector<ExprPtr> chain;
  chain.push_back(std::move(operand));
  waiting = &chain;
  while (!chain.empty()) {
    // Moved out before the pop: the node can die with `next` at the end of the turn, and its
    // destructor then pushes its own operands onto the list. Releasing (a + b) + c pushes a + b
    // and c; c goes first, then a + b, which pushes a and b.
    const ExprPtr next = std::move(chain.back());
    chain.pop_back();
  }
  // Has to be reset before `chain` goes out of scope, or the next release would push onto a dead
  // list.
  waiting = nullptr;
}

// The references are to the operators' own by-value parameters, so moving from them saves a
// reference count and leaves the caller's pointers alone.
ExprPtr make_operation(BinaryOperation op, ExprPtr& lhs, ExprPtr& rhs) {
  return std::make_shared<BinOp>(op, std::move(lhs), std::move(rhs));
}

ExprPtr make_function(const char* name, double (*fn)(double), ExprPtr& arg) {
  return std::make_shared<Func>(name, fn, std::move(arg));
}

}  // namespace

Expr::Expr() : uid(new_uid()) {}

BinOp::BinOp(BinaryOperation op, ExprPtr lhs, ExprPtr rhs) : op(op), lhs(std::move(lhs)), rhs(std::move(rhs)) {}
BinOp::~BinOp() {
  release(std::move(lhs));
  release(std::move(rhs));
}

UnOp::UnOp(ExprPtr operand) : operand(std::move(operand)) {}
UnOp::~UnOp() { release(std::move(operand)); }

Func::Func(std::string name, std::function<double(double)> fn, ExprPtr arg)
    : name(std::move(name)), fn(std::move(fn)), arg(std::move(arg)) {}
Func::~Func() { release(std::move(arg)); }

ExprPtr make_const(double value) { return std::make_shared<Const>(value); }
ExprPtr make_var(const std::string& name) { return std::make_shared<Var>(name); }

// The pointer leads into the node and lasts only as long as that. A negated number is a UnOp, so
// -make_const(3) gives null here until simplify has folded it.
const double* number_in(const ExprPtr& expr) {
  const auto* constant = dynamic_cast<const Const*>(expr.get());
  return constant ? &constant->value : nullptr;
}

ExprPtr operator+(ExprPtr lhs, ExprPtr rhs) { return make_operation(BinaryOperation::Add, lhs, rhs); }
ExprPtr operator-(ExprPtr lhs, ExprPtr rhs) { return make_operation(BinaryOperation::Subtract, lhs, rhs); }
ExprPtr operator*(ExprPtr lhs, ExprPtr rhs) { return make_operation(BinaryOperation::Multiply, lhs, rhs); }
ExprPtr operator/(ExprPtr lhs, ExprPtr rhs) { return make_operation(BinaryOperation::Divide, lhs, rhs); }
ExprPtr operator-(ExprPtr operand) { return std::make_shared<UnOp>(std::move(operand)); }
ExprPtr pow(ExprPtr base, ExprPtr exponent) { return make_operation(BinaryOperation::Power, base, exponent); }

// The name has to match an entry of the chain rules for diff to work. The parameter type of
// make_function picks the double overload of the std function.
ExprPtr sin(ExprPtr arg) { return make_function("sin", std::sin, arg); }
ExprPtr cos(ExprPtr arg) { return make_function("cos", std::cos, arg); }
ExprPtr tan(ExprPtr arg) { return make_function("tan", std::tan, arg); }
ExprPtr asin(ExprPtr arg) { return make_function("asin", std::asin, arg); }
ExprPtr acos(ExprPtr arg) { return make_function("acos", std::acos, arg); }
ExprPtr atan(ExprPtr arg) { return make_function("atan", std::atan, arg); }
ExprPtr sinh(ExprPtr arg) { return make_function("sinh", std::sinh, arg); }
ExprPtr cosh(ExprPtr arg) { return make_function("cosh", std::cosh, arg); }
ExprPtr exp(ExprPtr arg) { return make_function("exp", std::exp, arg); }
ExprPtr log(ExprPtr arg) { return make_function("log", std::log, arg); }
ExprPtr sqrt(ExprPtr arg) { return make_function("sqrt", std::sqrt, arg); }

}  // namespace zelk

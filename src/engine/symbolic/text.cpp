/*
 * Writes expressions as text in two passes: a fold adds up the length, then a loop with its own
 * stack writes the pieces from left to right. Both take from `texts` what goes around a node's
 * operands, so the sum of a and b reads (a) + (b).
 */
#include <stdexcept>
#include <vector>

#include "engine/core/format.hpp"
#include "engine/symbolic/fold.hpp"

namespace zelk {

Expr::Texts Const::texts() const { return {zelk::format("{:g}", value)}; }
Expr::Texts Var::texts() const { return {name}; }
Expr::Texts UnOp::texts() const { return {"-(", "", ")"}; }
Expr::Texts Func::texts() const { return {name + "(", "", ")"}; }

Expr::Texts BinOp::texts() const {
  // Indexed by BinaryOperation, so the order has to be that of the enumerators.
  constexpr const char* signs[] = {"+", "-", "*", "/", "**"};
  return {"(", zelk::format(") {} (", signs[static_cast<int>(op)]), ")"};
}

std::string Expr::to_string() const {
  // A part is written in every place where it stands, so that a small expression can have an endless text.
  constexpr double longest = 1e8;  // characters
  // Counted in double, since shared parts can double the length at every level and would overflow
  // an integer.
  const double length = fold<double>(*this, [](const Expr& node, double lhs, double rhs) {
    const auto [before, between, after] = node.texts();
    return before.size() + lhs + between.size() + rhs + after.size();
  });
  if (length > longest) throw std::length_error("to_string: the text of this expression is too long");

  struct Piece {
    std::string text;
    const Expr* node = nullptr;  // follows the text
  };
  std::vector<Piece> rest{{"", this}};  // the next piece last
  std::string text;
  text.reserve(length);
  while (!rest.empty()) {
    const Piece piece = std::move(rest.back());
    rest.pop_back();
    text += piece.text;
    if (!piece.node) continue;
    auto [before, between, after] = piece.node->texts();
    const auto [lhs, rhs] = piece.node->operands();
    text += before;
    // Pushed in reverse, as the last piece is written first: for a + b the text grows by "(", a,
    // ") + (", b and ")".
    rest.push_back({std::move(after)});
    if (rhs) rest.push_back({std::move(between), rhs->get()});
    if (lhs) rest.push_back({"", lhs->get()});
  }
  return text;
}

}  // namespace zelk

/*
 * Turns atoms into expressions and into numbers. addAtomToExp is the common path of toExp, += and
 * -=: a number goes to the offset, a variable becomes a term, and an expression is added with all
 * its parts times the factor. A constraint has no place in an expression, so these ways end in a
 * std::logic_error for it, while eval accepts it. LpMat keeps its atoms in one vector and builds
 * on the same additions for its rows.
 */
#include "engine/lp/atom.hpp"

#include <stdexcept>

namespace zelk {
namespace {

[[noreturn]] void refuse_constraint(const char* operation) {
  throw std::logic_error(std::string(operation) + ": constraint cannot be converted to expression");
}

}  // namespace

const LpVarPtr& LpAtom::asVar() const {
  if (const auto* var = std::get_if<LpVarPtr>(&value)) return *var;
  throw std::logic_error("LpAtom::asVar(): atom does not contain an LpVarPtr");
}

LpExp LpAtom::toExp() const {
  if (std::holds_alternative<LpCstPtr>(value)) refuse_constraint("LpAtom::toExp");
  LpExp expression;
  addAtomToExp(expression, *this, 1.0);
  return expression;
}

LpExp& LpAtom::ensureMutableExp() {
  if (std::holds_alternative<LpCstPtr>(value)) refuse_constraint("LpAtom::ensureMutableExp");
  // A number or variable is replaced by a new expression of the same value: 3 becomes an
  // expression with offset 3. Copies made before keep what they held.
  if (!std::holds_alternative<LpExpPtr>(value)) value = std::make_shared<LpExp>(toExp());
  return *std::get<LpExpPtr>(value);
}

LpAtom& LpAtom::operator+=(const LpExp& other) {
  ensureMutableExp() += other;
  return *this;
}

void LpAtom::addAtomToExp(LpExp& expression, const LpAtom& atom, double factor) {
  if (const auto* number = std::get_if<double>(&atom.value)) {
    expression.offset += factor * *number;
  } else if (const auto* var = std::get_if<LpVarPtr>(&atom.value)) {
    expression.addTerm(**var, factor);
  } else if (const auto* other = std::get_if<LpExpPtr>(&atom.value)) {
    expression.addExp(**other, factor);
  } else {
    refuse_constraint("LpAtom::addAtomToExp");
  }
}

double LpAtom::eval(const LpResult& result, bool dual) const {
  // A number stands for itself, also when the dual is asked for.
  if (const auto* number = std::get_if<double>(&value)) return *number;
  if (const auto* var = std::get_if<LpVarPtr>(&value)) return dual ? result.getDual(**var) : result.getPrimal(**var);
  if (const auto* constraint = std::get_if<LpCstPtr>(&value)) {
    return dual ? result.getCstDual(**constraint) : result.getCstPrimal(**constraint);
  }
  if (dual) throw std::logic_error("LpAtom::eval: cannot evaluate expression dual!");
  return result.getExpValue(*std::get<LpExpPtr>(value));
}

LpExp& operator+=(LpExp& expression, const LpAtom& atom) {
  if (std::holds_alternative<LpCstPtr>(atom.value)) refuse_constraint("LpAtom::toExp");
  LpAtom::addAtomToExp(expression, atom, 1.0);
  return expression;
}

LpExp& operator-=(LpExp& expression, const LpAtom& atom) {
  LpAtom::addAtomToExp(expression, atom, -1.0);
  return expression;
}

std::uint64_t LpMat::position(std::uint64_t row, std::uint64_t column) const {
  // A row that is too large could still land inside the cells, in a later column, so both are
  // checked.
  if (row >= n_rows || column >= n_cols) throw std::out_of_range("LpMat: index out of range");
  // With 3 rows, row 1 of column 2 is at 2 * 3 + 1 = 7.
  return column * n_rows + row;
}

LpExp LpMat::rowSum(std::uint64_t row) const {
  // at() checks the row as well, but the loop doesn't reach it in a table without columns.
  if (row >= n_rows) throw std::out_of_range("LpMat::rowSum: row out of range");
  LpExp sum;
  for (std::uint64_t column = 0; column < n_cols; ++column) sum += at(row, column);
  return sum;
}

std::vector<LpExp> LpMat::rowExps(std::uint64_t row) const {
  std::vector<LpExp> expressions;
  expressions.reserve(n_cols);
  for (std::uint64_t column = 0; column < n_cols; ++column) expressions.push_back(at(row, column).toExp());
  return expressions;
}

}  // namespace zelk

#pragma once

#include <variant>
#include <vector>

#include "engine/lp/constraint.hpp"
#include "engine/lp/result.hpp"

namespace zelk {

/// A number, a variable, an expression or a constraint: what a quantity of a study is to its model, fixed or free.
///
/// Copies share the expression that they hold.
struct LpAtom {
  std::variant<double, LpVarPtr, LpExpPtr, LpCstPtr> value = 0.0;

  LpAtom() = default;
  LpAtom(double number) : value(number) {}
  LpAtom(LpVarPtr var) : value(std::move(var)) {}
  LpAtom(LpExp expression) : value(std::make_shared<LpExp>(std::move(expression))) {}
  LpAtom(LpExpPtr expression) : value(std::move(expression)) {}
  LpAtom(LpCstPtr constraint) : value(std::move(constraint)) {}

  const LpVarPtr& asVar() const;

  /// A copy of it as an expression; the operators of expressions take atoms through this.
  LpExp toExp() const;
  operator LpExp() const { return toExp(); }

  /// The expression that it holds, or holds from now on. All copies of an atom that held one already see it change.
  LpExp& ensureMutableExp();
  LpAtom& operator+=(const LpExp& other);

  /// Adds factor * atom to the expression.
  static void addAtomToExp(LpExp& expression, const LpAtom& atom, double factor);

  /// Its value in a solution, or the dual of the variable or constraint that it holds.
  double eval(const LpResult& result, bool dual = false) const;
};

LpExp& operator+=(LpExp& expression, const LpAtom& atom);
LpExp& operator-=(LpExp& expression, const LpAtom& atom);

/// A table of atoms; all are the number 0 at first.
struct LpMat {
  std::uint64_t n_rows = 0;
  std::uint64_t n_cols = 0;
  std::vector<LpAtom> cells;  // column by column

  LpMat() = default;
  LpMat(std::uint64_t n_rows, std::uint64_t n_cols) : n_rows(n_rows), n_cols(n_cols), cells(n_rows * n_cols) {}

  LpAtom& at(std::uint64_t row, std::uint64_t column) { return cells[position(row, column)]; }
  const LpAtom& at(std::uint64_t row, std::uint64_t column) const { return cells[position(row, column)]; }

  LpExp rowSum(std::uint64_t row) const;
  std::vector<LpExp> rowExps(std::uint64_t row) const;

 private:
  std::uint64_t position(std::uint64_t row, std::uint64_t column) const;
};

}  // namespace zelk

/*
 * Checks the arithmetic of linear expressions, the form that comparisons bring constraints into,
 * and the errors for operands that make no sense. Variables, numbers and expressions combine into
 * an LpExp of coefficients by column plus an offset; a comparison turns two sides into an LpCst.
 * Atoms wrap any of these for the cells of a matrix, where copies can share one expression, so a
 * change through one copy shows in the other.
 */
#include <doctest/doctest.h>

#include <limits>

#include "engine/lp/atom.hpp"

using namespace zelk;

namespace {

LpVarPtr variable(int idx) { return std::make_shared<LpVar>(idx, "", 0.0, 10.0, false); }

/// The coefficient of a column, 0 where it has no term.
double coefficient(const LpExp& expression, const LpVarPtr& var) {
  const auto term = expression.coefficients.find(static_cast<std::uint64_t>(var->idx));
  return term == expression.coefficients.end() ? 0.0 : term->second;
}

}  // namespace

TEST_CASE("operators return new expressions, and terms that cancel out leave them") {
  const LpVarPtr x = variable(0);
  const LpVarPtr y = variable(1);
  const LpExp e = 3.0 * x + y / 2.0 - 1.0;
  CHECK(coefficient(e, x) == 3.0);
  CHECK(coefficient(e, y) == 0.5);
  CHECK(e.offset == -1.0);

  // e + x is 4 x + 0.5 y - 1; doubled and taken from 5 it leaves -8 x - y + 7, and e itself must
  // stay as it was.
  const LpExp f = 5.0 - (e + x) * 2.0;
  CHECK(coefficient(f, x) == -8.0);
  CHECK(coefficient(f, y) == -1.0);
  CHECK(f.offset == 7.0);
  CHECK(coefficient(e, x) == 3.0);

  CHECK((x - x).coefficients.empty());
  CHECK((e - e).coefficients.empty());
  LpExp g = e;
  // Source and target are the same map here, so the terms must survive being read while they
  // change; the subtraction below even removes them meanwhile.
  g += g;
  CHECK(coefficient(g, x) == 6.0);
  g -= g;
  CHECK(g.coefficients.empty());
  CHECK(g.offset == 0.0);

  LpExp zero = x * 0.0;
  // Scaling by 0 keeps the term, unlike cancelling; it takes prune_zeros to remove it.
  CHECK(zero.coefficients.size() == 1);
  zero.prune_zeros(0.0);
  CHECK(zero.coefficients.empty());
}

TEST_CASE("comparisons move everything but a number to the left") {
  const LpVarPtr x = variable(0);
  const LpVarPtr y = variable(1);
  struct Case {
    LpCst constraint;
    LpConstraintType sense;
    double of_x, of_y, offset, val;
  };
  // A number on the left mirrors the sense, so 2 <= x becomes x >= 2. Constants inside expressions
  // stay in the offset: x <= y + 3 is kept as x - y - 3 <= 0, and val_total gives 0 - (-3) = 3.
  for (const Case& c : {
           Case{3.0 * x + 4.0 <= 10.0, LpConstraintType::LEQ, 3, 0, 4, 10},
           Case{2.0 <= x, LpConstraintType::GEQ, 1, 0, 0, 2},
           Case{2.0 >= x + y, LpConstraintType::LEQ, 1, 1, 0, 2},
           Case{x == y, LpConstraintType::EQ, 1, -1, 0, 0},
           Case{x >= y, LpConstraintType::GEQ, 1, -1, 0, 0},
           Case{x <= y + 3.0, LpConstraintType::LEQ, 1, -1, -3, 0},
           Case{LpAtom(x) <= LpAtom(2.0 * y), LpConstraintType::LEQ, 1, -2, 0, 0},
       }) {
    CHECK(c.constraint.sense == c.sense);
    CHECK(coefficient(c.constraint.expr, x) == c.of_x);
    CHECK(coefficient(c.constraint.expr, y) == c.of_y);
    CHECK(c.constraint.expr.offset == c.offset);
    CHECK(c.constraint.val == c.val);
    CHECK(c.constraint.val_total() == c.val - c.offset);
  }
}

TEST_CASE("what is no number and what is no variable is refused") {
  const double nan = std::numeric_limits<double>::quiet_NaN();
  const LpVarPtr x = variable(0);
  LpExp e = x + 1.0;
  CHECK_THROWS_WITH_AS(x / 0.0, "Division by zero in Var /", std::invalid_argument);
  // Negative zero equals zero and is refused as well.
  CHECK_THROWS_WITH_AS(e / -0.0, "Division by zero in LpExp /", std::invalid_argument);
  CHECK_THROWS_WITH_AS(e /= 0.0, "Division by zero in LpExp /=", std::invalid_argument);
  // The refused division must leave e unchanged.
  CHECK(coefficient(e, x) == 1.0);
  // Both sides are NaN here, and the message shows that the right one is examined first.
  CHECK_THROWS_WITH_AS(x * nan <= nan, "NaN in constraint RHS", std::invalid_argument);
  CHECK_THROWS_WITH_AS(x * nan <= 1.0, "NaN coefficient in constraint expression", std::invalid_argument);
  CHECK_THROWS_WITH_AS(x + nan <= 1.0, "NaN offset in constraint expression", std::invalid_argument);
  CHECK_THROWS_AS(LpVarPtr() * 2.0, std::invalid_argument);
  CHECK_THROWS_AS(e += LpVarPtr(), std::invalid_argument);
}

TEST_CASE("copies of an atom share its expression") {
  const LpVarPtr x = variable(0);
  LpMat power(2, 3);
  power.at(0, 0) = 4.0;
  power.at(0, 1) = x;
  power.at(0, 2) = 2.0 * x + 1.0;
  // Cells lie column by column: row 0 + column 2 * 2 rows = 4.
  CHECK(&power.at(0, 2) == &power.cells[4]);

  LpAtom copy = power.at(0, 2);
  // The cell now reads 3 x + 2 too, so the row sums to 4 + x + 3 x + 2 = 4 x + 6.
  copy += x + 1.0;
  const LpExp sum = power.rowSum(0);
  CHECK(coefficient(sum, x) == 4.0);
  CHECK(sum.offset == 6.0);

  // A variable is not changed in place: the copy becomes an expression of its own, and the cell
  // still holds x.
  LpAtom of_variable = power.at(0, 1);
  of_variable += 1.0;
  CHECK(power.at(0, 1).asVar().get() == x.get());
  CHECK(coefficient(power.at(0, 0) - power.at(0, 2), x) == -3.0);
  // Nothing was put into row 1, and its cells count as 0.
  CHECK(power.rowExps(1)[2].offset == 0.0);

  LpExp e;
  // -2 * (3 x + 2) = -6 x - 4.
  LpAtom::addAtomToExp(e, power.at(0, 2), -2.0);
  CHECK(coefficient(e, x) == -6.0);
  CHECK(e.offset == -4.0);

  CHECK_THROWS_WITH_AS(power.at(2, 0), "LpMat: index out of range", std::out_of_range);
  CHECK_THROWS_WITH_AS(power.rowSum(2), "LpMat::rowSum: row out of range", std::out_of_range);
  CHECK_THROWS_WITH_AS(power.at(0, 0).asVar(), "LpAtom::asVar(): atom does not contain an LpVarPtr", std::logic_error);
}

TEST_CASE("a constraint is no expression") {
  LpAtom atom = std::make_shared<LpCst>(variable(0) <= 1.0);
  LpExp e;
  const std::string rest = ": constraint cannot be converted to expression";
  CHECK_THROWS_WITH_AS(atom.toExp(), ("LpAtom::toExp" + rest).c_str(), std::logic_error);
  // The message names toExp, since += converts the atom through it.
  CHECK_THROWS_WITH_AS(e += atom, ("LpAtom::toExp" + rest).c_str(), std::logic_error);
  CHECK_THROWS_WITH_AS(atom.ensureMutableExp(), ("LpAtom::ensureMutableExp" + rest).c_str(), std::logic_error);
  CHECK_THROWS_WITH_AS(LpAtom::addAtomToExp(e, atom, 1.0), ("LpAtom::addAtomToExp" + rest).c_str(), std::logic_error);
}

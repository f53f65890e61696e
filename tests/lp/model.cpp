/*
 * Checks LpModel from building to solving: known optima and prices, the status of models without a
 * solution, odd input, copies and printing. Tests add variables and constraints, set an objective
 * and solve; the LpResult then answers by the index of a variable or constraint, so it fits the
 * model as it was at that solve. Where random models leave no known answer, check_optimum proves
 * an optimum from primal values and duals alone. The solver's own claim is thus not taken on
 * trust.
 */
#include "engine/lp/model.hpp"

#include <doctest/doctest.h>

#include <cmath>
#include <limits>
#include <random>

#include "engine/core/parallel.hpp"
#include "engine/lp/atom.hpp"
#include "tests/console.hpp"

using namespace zelk;

namespace {

constexpr double infinity = std::numeric_limits<double>::infinity();

/// Holds an answer against the conditions of an optimum:
///
///     the bounds of rows and columns hold, and integers are integers
///     cost = sum of coefficient * row dual + reduced cost, for each column
///     a dual is 0 where its bound does not bind, and else has the sign of a price that is worth paying
///
/// The reduced cost of an integer column is that of a fixed one, which may have either sign.
void check_optimum(const LpModel& model, const LpResult& result) {
  constexpr double tolerance = 1e-6;
  // Duals come in the sense of the objective, so maximizing turns their signs; the sign here
  // brings both cases to that of minimizing.
  const double sign = model.sense() == LpSense::MAXIMIZE ? -1.0 : 1.0;
  const auto check_price = [&](double price, double value, double lower, double upper) {
    CHECK(value >= lower - tolerance);
    CHECK(value <= upper + tolerance);
    // When minimizing, a positive price says that raising the value costs money, so the value must
    // rest on its lower bound. Near zero, the price says nothing about where the value lies.
    if (sign * price > tolerance) CHECK(value == doctest::Approx(lower));
    if (sign * price < -tolerance) CHECK(value == doctest::Approx(upper));
  };

  // Columns that the objective does not mention keep a cost of 0.
  std::vector<double> cost(model.vars().size());
  for (const auto& [column, coefficient] : model.objective().coefficients) cost[column] = coefficient;
  for (const LpCstPtr& row : model.constraints()) {
    const double price = result.getCstDual(*row);
    // What is left after all rows is the reduced cost. For the doors of the factory below: 3 - 1 *
    // 0 - 3 * 1 = 0.
    for (const auto& [column, coefficient] : row->expr.coefficients) cost[column] -= coefficient * price;
    // getCstValue includes the offset of the expression, getCstPrimal does not; bounds from
    // val_total fit the latter.
    CHECK(result.getCstPrimal(*row) == doctest::Approx(result.getCstValue(*row) - row->expr.offset));
    // The open side of an inequality is infinite, so a price with the wrong sign compares the
    // value with infinity and fails.
    check_price(price, result.getCstPrimal(*row), row->sense == LpConstraintType::LEQ ? -infinity : row->val_total(),
                row->sense == LpConstraintType::GEQ ? infinity : row->val_total());
  }
  for (const LpVarPtr& var : model.vars()) {
    const double value = result.getPrimal(*var);
    CHECK(result.getDual(*var) == doctest::Approx(cost[var->idx]));
    if (var->is_int) {
      CHECK(value == doctest::Approx(std::round(value)));
      // A price of 0 skips the test of signs and leaves the test of the bounds.
      check_price(0.0, value, var->lb, var->ub);
    } else {
      check_price(result.getDual(*var), value, var->lb, var->ub);
    }
  }
  // The reported objective includes the constant of the expression.
  CHECK(result.objective == doctest::Approx(result.getExpValue(model.objective())));
}

}  // namespace

TEST_CASE("a factory sells doors and windows for the known profit and hours at the known prices") {
  LpModel model("factory");
  const LpVarPtr doors = model.add_var("doors", 0.0);
  const LpVarPtr windows = model.add_var("windows", 0.0);
  const LpCstPtr plant_1 = model.add_cst(doors <= 4.0, "plant 1");
  const LpCstPtr plant_2 = model.add_cst(2.0 * windows <= 12.0);
  const LpCstPtr plant_3 = model.add_cst(3.0 * doors + 2.0 * windows <= 18.0);
  model.maximize(3.0 * doors + 5.0 * windows + 100.0);
  const LpResult result = model.solve();
  CHECK(result.status == LpStatus::OPTIMAL);
  CHECK(result.status_name == "Optimal");
  CHECK(result.acceptable);
  CHECK(result.optimal);
  // 3 * 2 + 5 * 6 + 100 = 136.
  CHECK(result.objective == doctest::Approx(136));
  CHECK(result.getPrimal(*doors) == doctest::Approx(2));
  CHECK(result.getPrimal(*windows) == doctest::Approx(6));
  CHECK(result.getCstDual(*plant_1) == doctest::Approx(0));
  // The prices pay for each product exactly: a window earns 5 = 2 * 1.5 + 2 * 1, a door 3 = 3 * 1.
  // Plant 1 has hours to spare, so its price is 0.
  CHECK(result.getCstDual(*plant_2) == doctest::Approx(1.5));
  CHECK(result.getCstDual(*plant_3) == doctest::Approx(1));
  check_optimum(model, result);

  CHECK(LpAtom(windows).eval(result) == doctest::Approx(6));
  // A constraint evaluates to its left side, 2 * 6, and with the second argument to its dual.
  CHECK(LpAtom(plant_2).eval(result) == doctest::Approx(12));
  CHECK(LpAtom(plant_2).eval(result, true) == doctest::Approx(1.5));
  CHECK(LpAtom(doors + 1.0).eval(result) == doctest::Approx(3));
  CHECK_THROWS_WITH_AS(LpAtom(doors + 1.0).eval(result, true), "LpAtom::eval: cannot evaluate expression dual!",
                       std::logic_error);
}

TEST_CASE("the price of power is that of the unit that runs, though starting the cheap one costs 5,000") {
  LpModel model;
  const LpVarPtr cheap = model.add_var("cheap", 0.0);
  const LpVarPtr dear = model.add_var("dear", 0.0);
  const LpVarPtr runs = model.add_bin("runs");
  const LpCstPtr balance = model.add_cst(cheap + dear == 80.0);
  // Without a start the cheap unit is held at 0; with one it may give up to 100.
  model.add_cst(cheap <= 100.0 * runs);
  model.minimize(10.0 * cheap + 20.0 * dear + 5000.0 * runs);
  const LpResult result = model.solve();
  // The dear unit alone costs 80 * 20 = 1600, the cheap one 80 * 10 + 5000 = 5800. With the start
  // fixed at 0, one more unit of load costs 20.
  CHECK(result.objective == doctest::Approx(1600));
  CHECK(result.getCstDual(*balance) == doctest::Approx(20));
}

TEST_CASE("a model without a solution says why") {
  LpModel model;
  const LpVarPtr x = model.add_var("x", 0.0);
  model.maximize(x);
  // Nothing limits x yet; the two rows added next contradict each other.
  CHECK(model.solve().status == LpStatus::UNBOUNDED);
  model.add_cst(x <= 3.0);
  model.add_cst(x >= 4.0);
  const LpResult result = model.solve();
  CHECK(result.status == LpStatus::INFEASIBLE);
  CHECK(result.status_name == "Infeasible");
  CHECK_FALSE(result.acceptable);
  // Without a solution the vectors still have one zero for each column and row, so reading them by
  // index works.
  CHECK(result.col_primal == std::vector{0.0});
  CHECK(result.row_dual == std::vector{0.0, 0.0});
  CHECK(LpModel().solve().status_name == "Model empty");
}

TEST_CASE("a model with integers too is either unbounded or infeasible") {
  LpModel model;
  const LpVarPtr a = model.add_int("a", -2.0, 4.0);
  const LpVarPtr b = model.add_int("b", -3.0);
  model.add_cst(4.0 * a + 3.0 * b >= 3.0);
  model.maximize(b - 2.0 * a);
  // b can grow without end, and the row only gets easier to meet. Once 2 a = 1 is added, no
  // integer a remains, and infeasible must win over unbounded.
  CHECK(model.solve().status == LpStatus::UNBOUNDED);
  model.add_cst(2.0 * a == 1.0);
  CHECK(model.solve().status == LpStatus::INFEASIBLE);
}

TEST_CASE("integers without bounds that fit nowhere are infeasible") {
  for (const double lower : {-lp_infinity, 0.0}) {
    CAPTURE(lower);
    LpModel model;
    const LpVarPtr a = model.add_int("a", lower);
    const LpVarPtr b = model.add_int("b");
    // The left side is even for any integers, so it cannot be 1. Without integrality a = 0.5 would
    // do, and bounds alone never reveal the contradiction.
    model.add_cst(2.0 * a + 2.0 * b == 1.0);
    if (lower == 0.0) model.minimize(a);
    CHECK(model.solve().status == LpStatus::INFEASIBLE);
  }
}

TEST_CASE("a model is unbounded though its integers have bounds") {
  LpModel model;
  const LpVarPtr a = model.add_bin("a");
  const LpVarPtr x = model.add_var("x");
  const LpVarPtr y = model.add_var("y", 0.0, 10.0);
  const LpVarPtr z = model.add_var("z", -lp_infinity, 10.0);
  model.add_cst(x - a <= 1.0);
  model.add_cst(a + z >= 1.0);
  model.add_cst(2.0 * y - z >= 1.0);
  // x has no lower bound, and its one row limits it from above, so the cost falls for ever
  // whatever a is.
  model.minimize(x - a - y - z);
  CHECK(model.solve().status == LpStatus::UNBOUNDED);
}

TEST_CASE("random models are answered with an optimum and its prices, wherever solving begins") {
  std::mt19937 random(16);
  const auto pick = [&](int from, int to) { return std::uniform_int_distribution<int>(from, to)(random); };
  int solved = 0;
  for (int attempt = 0; attempt < 600; ++attempt) {
    CAPTURE(attempt);
    LpModel model;
    LpExp cost = pick(-3, 3);
    // Small whole numbers make ties, redundant rows and contradictions frequent.
    for (int column = pick(1, 6); column > 0; --column) {
      const double lower = pick(-3, 0);
      // One column in four has no upper bound, so some models are unbounded.
      const double upper = pick(0, 3) > 0 ? pick(0, 4) : lp_infinity;
      cost += (pick(0, 1) ? pick(-5, 5) : 0) *
              (pick(0, 1) ? model.add_int("", lower, upper) : model.add_var("", lower, upper));
    }
    for (int row = pick(0, 5); row > 0; --row) {
      LpExp left = pick(-2, 2);
      for (const LpVarPtr& var : model.vars()) left += pick(-4, 4) * var;
      const double right = pick(-4, 8);
      const int sense = pick(0, 5);
      // One row in six is an equation, three are upper limits and two are lower limits.
      model.add_cst(sense == 0 ? left == right : sense <= 3 ? left <= right : left >= right);
    }
    pick(0, 1) ? model.minimize(cost) : model.maximize(cost);
    const LpResult result = model.solve(MIPSolvers::HIGHS, false, 1);
    if (result.optimal) {
      check_optimum(model, result);
      ++solved;
    }
    // Marking continuous columns as dependent changes where solving begins, not the model. Status
    // and objective must stay the same. Values and duals may differ where several optima exist, so
    // they are checked again instead of compared.
    for (const LpVarPtr& var : model.vars()) var->is_dependent = !var->is_int && pick(0, 1);
    const LpResult from_start = model.solve(MIPSolvers::HIGHS, false, 1);
    CHECK(from_start.status == result.status);
    CHECK(from_start.objective == doctest::Approx(result.objective));
    if (from_start.optimal) check_optimum(model, from_start);
  }
  // Without this, a run in which nearly all models had no optimum would pass unnoticed.
  CHECK(solved > 200);
}

// The overload of each limit is unbounded above and no cost is negative, so an optimum exists in
// each attempt and any other status is wrong.
TEST_CASE("limits that cost a million times what keeps them are kept as far as can be") {
  std::mt19937 random(4);
  const auto pick = [&](double from, double to) { return std::uniform_real_distribution(from, to)(random); };
  for (int attempt = 0; attempt < 500; ++attempt) {
    CAPTURE(attempt);
    LpModel model;
    std::vector<LpVarPtr> units(10);
    for (LpVarPtr& unit : units) unit = model.add_var("lowered", 0.0, pick(1.0, 500.0));
    LpExp cost;
    for (const LpVarPtr& unit : units) cost += unit;
    for (int limit = 0; limit < 20; ++limit) {
      const LpVarPtr overload = model.add_var("overload", 0.0);
      LpExp relief = overload;
      // Factors spread from 1e-9 to 1 around the point where a unit pays. Relieving a limit by 1
      // through a factor of 1e-3 costs 1000, less than the 1e6 of overload, but through 1e-8 it
      // costs 1e8.
      for (const LpVarPtr& unit : units) relief += pick(-1.0, 1.0) * std::pow(10.0, pick(-9.0, 0.0)) * unit;
      model.add_cst(relief >= pick(1.0, 50.0));
      cost += 1e6 * overload;
    }
    model.minimize(cost);
    CHECK(model.solve(MIPSolvers::HIGHS, false, 1).optimal);
  }
}

TEST_CASE("separate threads solve separate models") {
  std::vector<double> objectives(200);
  ParallelFor(0, 200, [&](int i) {
    LpModel model;
    const LpVarPtr units = model.add_int("units", 0.0);
    model.add_cst(2.0 * units >= i);
    model.minimize(units + 0.5);
    // Each call writes its own element of a vector that is sized beforehand, so no lock is needed.
    // The checks wait until the loop has ended.
    objectives[i] = model.solve(MIPSolvers::HIGHS, false, i % 3).objective;
  });
  // Half of i is rounded up by integer division: for i = 3 it takes 2 units, and the objective is
  // 2.5.
  for (int i = 0; i < 200; ++i) CHECK(objectives[i] == doctest::Approx((i + 1) / 2 + 0.5));
}

TEST_CASE("what can be written and not solved ends in a status") {
  // Starts from a model that has an optimum, so a different status can come only from what add
  // changes.
  const auto status = [](auto&& add) {
    LpModel model;
    const LpVarPtr x = model.add_var("x", 0.0, 5.0);
    const LpVarPtr n = model.add_int("n", 0.0, 5.0);
    model.maximize(x + n);
    model.add_cst(x + 2.0 * n <= 8.0);
    add(model, x);
    const Captured output(std::cout);  // HiGHS's bridge names rows with enormous coefficients
    return model.solve().status;
  };
  using Model = LpModel&;
  using Var = const LpVarPtr&;
  // A value cannot equal infinity, so this is an error, whereas x <= infinity below merely sets no
  // limit.
  CHECK(status([](Model model, Var x) { model.add_cst(x == infinity); }) == LpStatus::MODEL_ERROR);
  CHECK(status([](Model model, Var x) { model.add_cst(x * infinity <= 1.0); }) == LpStatus::MODEL_ERROR);
  CHECK(status([](Model model, Var x) { model.minimize(x * infinity); }) == LpStatus::MODEL_ERROR);
  CHECK(status([](Model model, Var x) { model.minimize(x + infinity); }) == LpStatus::MODEL_ERROR);
  // Crossed bounds are accepted when set and show up as infeasible when solving.
  CHECK(status([](Model model, Var x) { model.set_var_bounds(*x, 2.0, 1.0); }) == LpStatus::INFEASIBLE);
  CHECK(status([](Model model, Var x) { model.add_cst(x <= infinity); }) == LpStatus::OPTIMAL);
  CHECK(status([](Model model, Var x) { model.add_cst(x + 1.0 >= -lp_infinity); }) == LpStatus::OPTIMAL);
  // The row has no terms and reads 1 <= 0, which no values can mend.
  CHECK(status([](Model model, Var) { model.add_cst(LpExp(1.0) <= 0.0); }) == LpStatus::INFEASIBLE);
}

TEST_CASE("a model whose integers have no end gets an answer") {
  // n has no upper bound and free none at all. The cases differ in whether rows or costs keep them
  // in reach.
  const auto status = [](auto&& add) {
    LpModel model;
    const LpVarPtr n = model.add_int("n", 0.0);
    const LpVarPtr free = model.add_int("free");
    const LpVarPtr x = model.add_var("x", 0.0, 3.0);
    model.minimize(n - x);
    add(model, n, free, x);
    return model.solve(MIPSolvers::HIGHS, false, 1).status;
  };
  using Model = LpModel&;
  using Var = const LpVarPtr&;
  // The terms cancel out, so the row is empty and says nothing about n.
  CHECK(status([](Model model, Var n, Var, Var) { model.add_cst(n - n >= 0.0); }) == LpStatus::OPTIMAL);
  CHECK(status([](Model model, Var n, Var, Var) { model.add_cst(n <= lp_infinity); }) == LpStatus::OPTIMAL);
  // No row mentions free, so its cost falls without end although n and x are limited.
  CHECK(status([](Model model, Var n, Var free, Var x) {
          model.add_cst(2.0 * n + x <= 7.0);
          model.minimize(LpExp(free));
        }) == LpStatus::UNBOUNDED);
  // n and x are at least 0, so the row cannot hold; that must be found although free alone would
  // make the cost endless.
  CHECK(status([](Model model, Var n, Var free, Var x) {
          model.add_cst(n + 0.5 * x <= -1.0);
          model.minimize(LpExp(free));
        }) == LpStatus::INFEASIBLE);
  CHECK(status([](Model model, Var n, Var, Var x) {  // rounding errors of such bounds end HiGHS's process
          model.set_var_bounds(*n, 0.0, 1e15);
          model.add_cst(n + 0.7 * x >= 2.5);
        }) == LpStatus::OPTIMAL);
}

TEST_CASE("what a model does not have is refused by name") {
  const double nan = std::numeric_limits<double>::quiet_NaN();
  LpModel model;
  const LpVarPtr x = model.add_var("x", 0.0);
  const LpCstPtr row = model.add_cst(x >= 1.0);
  // The result is taken before the next variable and row exist, so their indices lie beyond its
  // vectors.
  const LpResult result = model.solve();
  const LpVarPtr late = model.add_var("late");
  const LpCstPtr late_row = model.add_cst(late >= 1.0);
  CHECK_THROWS_AS(result.getPrimal(*late), std::out_of_range);
  CHECK_THROWS_AS(result.getDual(LpVar(-1, "", 0.0, 1.0, false)), std::out_of_range);
  CHECK_THROWS_AS(result.getExpValue(x + late), std::out_of_range);
  CHECK_THROWS_AS(result.getCstDual(*late_row), std::out_of_range);
  // This constraint was made on the spot and never added to the model.
  CHECK_THROWS_AS(result.getCstPrimal(x >= 1.0), std::out_of_range);

  const LpVar stranger(7, "stranger", 0.0, 1.0, false);
  CHECK_THROWS_AS(model.set_var_bounds(stranger, 0.0, 1.0), std::out_of_range);
  CHECK_THROWS_AS(model.set_var_bounds(*x, nan, 1.0), std::invalid_argument);
  CHECK_THROWS_AS(model.add_var("y", 0.0, nan), std::invalid_argument);
  CHECK_THROWS_AS(model.minimize(x * nan), std::invalid_argument);

  // The first argument serves only to name the type of the error. The change is applied to a copy
  // and outside the check, so it has to succeed itself, and just solve may throw.
  const auto solving_fails = [&]<typename Error>(Error, auto&& change) {
    LpModel copy = model.copy();
    change(copy);
    CHECK_THROWS_AS(copy.solve(), Error);
  };
  solving_fails(std::out_of_range(""), [&](LpModel& m) { m.add_cst(LpExp::fromVar(stranger) <= 1.0); });
  solving_fails(std::out_of_range(""), [&](LpModel& m) { m.minimize(LpExp::fromVar(stranger)); });
  // Setting the objective this way accepts NaN, unlike minimize above, and solve has to notice it.
  solving_fails(std::invalid_argument(""), [&](LpModel& m) { m.objective(x * nan); });
  // Writing to the variable directly bypasses the check in set_var_bounds.
  solving_fails(std::invalid_argument(""), [&](LpModel& m) { m.vars()[0]->lb = nan; });
  // Moving the offset to the right gives infinity - infinity, which is NaN.
  solving_fails(std::invalid_argument(""), [&](LpModel& m) { m.add_cst(x + infinity <= infinity); });
  // The model itself has kept none of these changes.
  CHECK(model.solve().optimal);
}

TEST_CASE("copies share nothing, and replaced rows are numbered anew") {
  LpModel model("m");
  const LpVarPtr x = model.add_bin("");
  CHECK(x->name == "x0");
  for (const double bound : {1.0, 2.0, 3.0}) model.add_cst(x <= bound, std::to_string(bound));
  LpModel copy = model.copy();
  // The variable belongs to the first model; the copy finds its own one by the index.
  copy.set_var_bounds(*x, 5.0, 6.0);
  // Rows 2 and 0 become rows 0 and 1 of the copy. Results are read by index, so the numbers must
  // follow the new order, while the first model keeps its own.
  copy.set_constraints({copy.constraints()[2], copy.constraints()[0]});
  CHECK(x->ub == 1.0);
  CHECK(model.constraints().size() == 3);
  CHECK(copy.constraints()[0]->val == 3.0);
  CHECK(copy.constraints()[0]->idx == 0);
  CHECK(copy.constraints()[1]->idx == 1);
  CHECK(model.constraints()[2]->idx == 2);
}

TEST_CASE("only a talkative solve prints, and every solver is HiGHS") {
  LpModel model;
  model.minimize(model.add_var("x", 2.0));
  const Captured output(std::cout);
  model.solve();
  // The default solve must not write anything, not even a banner of the solver.
  CHECK(output.text() == "");
  CHECK(model.solve(MIPSolvers::CPLEX).objective == doctest::Approx(2));
  CHECK(output.text() == "Unrecognized solver, running with Highs...\n");
}

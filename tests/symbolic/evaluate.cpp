/*
 * Pins what evaluating an expression gives and what it refuses. Values are handed over by name, by
 * uid or by the variable itself, and the choice decides whether two variables of one name are the
 * same. The last case builds expressions so deep, or so often shared, that walking them by plain
 * recursion would run out of stack or time.
 */
#include <doctest/doctest.h>

#include <cmath>
#include <limits>

#include "engine/symbolic/expression.hpp"

using namespace zelk;

namespace {

using ByName = std::unordered_map<std::string, double>;
const ExprPtr x = make_var("x"), y = make_var("y");

}  // namespace

TEST_CASE("an expression has the value of its arithmetic") {
  struct Case {
    ExprPtr expr;
    double value;
  };
  const double infinity = std::numeric_limits<double>::infinity();
  // The values are compared exactly. The minus binds before the product: with x = 2 and y = 3, -(x
  // + x) * y is -4 * 3 = -12. Dividing by zero gives infinity and doesn't throw.
  for (const auto& [expr, value] : {
           Case{make_const(2.5), 2.5},
           Case{x + y, 5},
           Case{x - y, -1},
           Case{x * y, 6},
           Case{x / y, 2.0 / 3},
           Case{pow(x, y), 8},
           Case{-(x + x) * y, -12},
           Case{x / make_const(0), infinity},
           Case{log(make_const(0)), -infinity},
       }) {
    CAPTURE(expr->to_string());
    CHECK(expr->eval(ByName{{"x", 2}, {"y", 3}}) == value);
  }
  // Nan equals nothing and -0 equals 0, so neither could be checked by comparison in the table
  // above.
  CHECK(std::isnan(sqrt(make_const(-1))->eval(ByName{})));
  CHECK(std::signbit((-make_const(0))->eval(ByName{})));
}

TEST_CASE("a variable is known by its name or by itself") {
  const ExprPtr other_x = make_var("x");
  const ExprPtr sum = x + other_x * make_const(2);
  // By name both variables get 3, so 3 + 3 * 2 = 9. By themselves they get 1 and 10, so 1 + 10 * 2
  // = 21.
  CHECK(sum->eval(ByName{{"x", 3}}) == 9);
  CHECK(sym_eval(sum, {{x, 1}, {other_x, 10}}) == 21);
  // A simplified variable keeps its uid and so still stands for the one in the sum.
  CHECK(sym_eval(sum, {{x->simplify(), 1}, {other_x, 10}}) == 21);
  CHECK(sum->eval(std::unordered_map<std::size_t, double>{{x->uid, 1}, {other_x->uid, 10}}) == 21);
}

TEST_CASE("no new variable takes the place of one that is gone") {
  ExprPtr gone = make_var("gone");
  const ExprPtr copy = gone->simplify();
  gone.reset();
  // The uid lives on in the copy, so it must not be handed out again after the first variable is
  // gone, as a memory address could be.
  for (int i = 0; i < 100; ++i) CHECK(make_var("new")->uid != copy->uid);
}

TEST_CASE("a missing value names the variable, the right operand's first") {
  CHECK_THROWS_WITH_AS((x + y)->eval(ByName{}), "No value for variable 'y'.", std::runtime_error);
  CHECK_THROWS_WITH_AS((x + y)->eval(ByName{{"y", 1}}), "No value for variable 'x'.", std::runtime_error);
  const std::string message = "No value for uid '" + std::to_string(y->uid) + "'.";
  // A new variable named y has another uid, so its value doesn't count for the y in the sum.
  CHECK_THROWS_WITH_AS(sym_eval(x + y, {{x, 1}, {make_var("y"), 1}}), message.c_str(), std::runtime_error);
  CHECK_THROWS_AS(sym_eval(x, {{nullptr, 1}}), std::invalid_argument);
}

TEST_CASE("long chains and parts that repeat themselves are no burden") {
  constexpr int terms = 300'000;
  const ExprPtr one = make_const(1);
  ExprPtr to_the_left = x, to_the_right = x, nested = x, doubled = x;
  for (int i = 0; i < terms; ++i) {
    to_the_left = to_the_left + x;
    to_the_right = x + to_the_right;
    // The count of minus signs is even, so the value comes out as that of x.
    nested = -nested;
  }
  // Each round uses the part before it twice, so a walk without memory of shared parts would visit
  // about 2 to the power of 1000 of them. The value stays that of x, and the slope stays 1.
  for (int i = 0; i < 1000; ++i) doubled = (doubled + doubled) / make_const(2);
  for (const ExprPtr& expr : {to_the_left, to_the_right}) {
    CHECK(expr->eval(ByName{{"x", 2}}) == 2 * (terms + 1));
    CHECK(expr->diff("x")->eval(ByName{}) == terms + 1);
    CHECK(expr->diff("x")->simplify()->to_string() == "300001");
    // Each term adds eight characters around the text so far, which starts as the single x.
    CHECK(expr->to_string().size() == terms * std::string("() + (x)").size() + 1);
  }
  CHECK(nested->eval(ByName{{"x", 2}}) == 2);
  CHECK(doubled->simplify()->eval(ByName{{"x", 2}}) == 2);
  CHECK(doubled->diff("x")->eval(ByName{{"x", 2}}) == 1);
  CHECK_THROWS_AS(doubled->to_string(), std::length_error);
}

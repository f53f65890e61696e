/*
 * Checks symbolic derivatives against slopes measured from values, so that no rule is tested by a
 * copy of itself. Fixed lists of functions and operations come first, then random expressions, all
 * going through the same comparison. The later cases pin what numbers around a point can't show:
 * powers at zero, the written form of a rule, variables matched by name, and the orders and
 * functions that are refused.
 */
#include <doctest/doctest.h>

#include <cmath>
#include <random>

#include "engine/symbolic/expression.hpp"

using namespace zelk;

namespace {

using Function = ExprPtr (*)(ExprPtr);

const ExprPtr x = make_var("x"), y = make_var("y");

ExprPtr number(double value) { return make_const(value); }

// Expressions without y ignore its value. The default of 0.7 is positive, so that y can also be
// the base of a power, whose derivative takes its logarithm.
double value(const ExprPtr& expr, double at_x, double at_y = 0.7) {
  return expr->eval(std::unordered_map<std::string, double>{{"x", at_x}, {"y", at_y}});
}

/// The slope at a point from values around it, with an error of the fourth power of the step.
double slope(const ExprPtr& expr, double at) {
  const double h = 1e-3;
  const auto difference = [&](double step) { return (value(expr, at + step) - value(expr, at - step)) / (2 * step); };
  // A central difference is off by a multiple of the step squared, so doubling the step makes that
  // error four times as large. Four times the small step's result less the large one's cancels it,
  // and three parts of the slope remain.
  return (4 * difference(h) - difference(2 * h)) / 3;
}

/// Holds each order, simplified or not, against the slope of the one before.
void check_derivatives(const ExprPtr& expr, double at, int orders, double tolerance) {
  CAPTURE(expr->to_string());
  CAPTURE(at);
  ExprPtr before = expr;
  for (int order = 1; order <= orders; ++order) {
    CAPTURE(order);
    // Each order is taken afresh from the original expression, while the expected value comes from
    // the order before it. Asking for order 3 at once must therefore agree with going there step
    // by step.
    const ExprPtr derivative = expr->diff("x", order);
    const double expected = slope(before, at);
    // A point at the edge of a domain would give nan or infinity here, which says nothing about
    // the derivative, so the test stops there.
    REQUIRE(std::isfinite(expected));
    CHECK(value(derivative, at) == doctest::Approx(expected).epsilon(tolerance));
    CHECK(value(derivative->simplify(), at) == doctest::Approx(expected).epsilon(tolerance));
    // The unsimplified form is carried on, so that a mistake in simplifying shows in its own check
    // and doesn't spoil the next expected value.
    before = derivative;
  }
}

/// A random expression of x and y that is smooth everywhere: each function gets an argument well inside its domain.
ExprPtr random_expression(std::mt19937& random, int depth) {
  const auto below = [&] { return random_expression(random, depth - 1); };
  // Lies between -0.5 and 0.5, which keeps asin and acos away from their ends at ±1 and tan away
  // from its poles.
  const auto within_one = [&] { return number(0.5) * sin(below()); };
  // Lies between 0.5 and 2.5, so it can be a divisor or stand under a logarithm or a root.
  const auto positive = [&] { return number(1.5) + cos(below()); };
  // A leaf is a whole number from -3 to 3 in a quarter of the cases, y in another quarter and x in
  // the remaining half.
  if (depth == 0) return random() % 4 == 0 ? number(int(random() % 7) - 3) : random() % 3 == 0 ? y : x;
  switch (random() % 17) {
    case 0:
      return below() + below();
    case 1:
      return below() - below();
    case 2:
      return below() * below();
    case 3:
      return below() / positive();
    case 4:
      // Whole exponents from 0 to 3 are defined for a base of any sign, which this one may have.
      return pow(below(), number(random() % 4));
    case 5:
      // An exponent that varies brings the logarithm of the base into the derivative, so the base
      // has to be positive.
      return pow(positive(), within_one());
    case 6:
      return sin(below());
    case 7:
      return cos(below());
    case 8:
      return tan(within_one());
    case 9:
      return asin(within_one());
    case 10:
      return acos(within_one());
    case 11:
      return atan(below());
    case 12:
      return sinh(within_one());
    case 13:
      return cosh(within_one());
    case 14:
      return exp(within_one());
    case 15:
      return log(positive());
    default:
      return sqrt(positive());
  }
}

}  // namespace

TEST_CASE("the derivatives of every function are its slopes") {
  for (const Function function :
       {Function(sin), Function(cos), Function(tan), Function(asin), Function(acos), Function(atan), Function(sinh),
        Function(cosh), Function(exp), Function(log), Function(sqrt)}) {
    // The points and their squares, from 0.04 to 0.8, stay inside the domains of asin, acos, log
    // and sqrt, also with the steps of the slope added.
    for (const double at : {0.2, 0.5, 0.8}) {
      check_derivatives(function(x), at, 4, 1e-6);
      check_derivatives(function(x * x), at, 3, 1e-6);
    }
  }
}

TEST_CASE("the derivatives of every operation are its slopes") {
  // Here u is at least 1 and v lies between 1 and 3, so the quotient and the powers are defined at
  // all points.
  const ExprPtr u = x * x + number(1), v = sin(x) + number(2);
  for (const ExprPtr& expr : {u + v, u - v, u * v, u / v, -u, pow(u, v), pow(number(2), x), pow(x, number(3)),
                              pow(x, number(-2)), pow(x, number(0.5)), pow(u, y), pow(y, u)}) {
    for (const double at : {0.3, 1.1}) check_derivatives(expr, at, 3, 1e-6);
  }
}

TEST_CASE("the derivatives of random expressions are their slopes") {
  // The fixed seed repeats the same sequence of draws in each run, so a failure can be found
  // again.
  std::mt19937 random(15);
  for (int i = 0; i < 500; ++i) {
    const ExprPtr expr = random_expression(random, 4);
    check_derivatives(expr, 0.1 + 0.002 * i, 2, 1e-4);
  }
}

TEST_CASE("powers of zero have derivatives") {
  struct Case {
    double exponent, first, second, third;
  };
  // At zero a rule must stop once its factor is zero: the second derivative of x ** 1, written as
  // 0 * x ** -1, would be 0 times infinity, which is nan. For x ** 3 the factors 3, 2 and 1 give
  // 6.
  for (const auto& [exponent, first, second, third] : {Case{0, 0, 0, 0}, {1, 1, 0, 0}, {2, 0, 2, 0}, {3, 0, 0, 6}}) {
    const ExprPtr power = pow(x, number(exponent));
    CAPTURE(exponent);
    CHECK(value(power->diff("x"), 0) == first);
    CHECK(value(power->diff("x", 2), 0) == second);
    CHECK(value(power->diff("x", 3), 0) == third);
  }
}

TEST_CASE("a derivative is written as its rule") {
  struct Case {
    ExprPtr expr;
    const char* derivative;
  };
  // The texts are not simplified: the factor 1 from the chain rule stays, as does the 0 from
  // differentiating y in the last one.
  for (const auto& [expr, derivative] : {
           Case{x, "1"},
           Case{y, "0"},
           Case{x * x, "((1) * (x)) + ((x) * (1))"},
           Case{cos(x), "(-(sin(x))) * (1)"},
           Case{asin(x), "(1) / (sqrt((1) - ((x) ** (2))))"},
           Case{pow(x, number(3)), "((3) * ((x) ** (2))) * (1)"},
           Case{pow(x, y), "(exp((y) * (log(x)))) * (((0) * (log(x))) + ((y) * ((1) / (x))))"},
       }) {
    CHECK(expr->diff("x")->to_string() == derivative);
  }
}

TEST_CASE("variables of one name are differentiated together") {
  // Two separate variables named x count as one, so the product has the slope 2x, which is 6 at 3.
  // Were they told apart, it would be 3.
  CHECK(value(sym_diff(x * make_var("x"), make_var("x")), 3) == 6);
  for (const ExprPtr& no_variable : {number(1), x + x, ExprPtr()}) {
    CHECK_THROWS_WITH_AS(sym_diff(x, no_variable), "diff: second argument must be a Var expression pointer",
                         std::invalid_argument);
  }
}

TEST_CASE("an order that has no answer is refused") {
  CHECK_THROWS_WITH_AS((x * x)->diff("x", 0), "order must be >= 1", std::invalid_argument);
  CHECK_THROWS_WITH_AS((-sin(x))->diff("x", -1), "order>=1", std::invalid_argument);
  // A variable answers at once for any order given here, while a sum refuses one that is too long
  // to work through.
  CHECK(x->diff("x", 0)->to_string() == "1");
  CHECK(x->diff("x", 1'000'000'000)->to_string() == "0");
  CHECK_THROWS_AS((x + number(1))->diff("x", 1'000'000'000), std::length_error);
  // This function can be evaluated, but its name has no rule, and the name is what the message
  // reports.
  const ExprPtr unknown = std::make_shared<Func>("erf", [](double u) { return std::erf(u); }, x);
  CHECK_THROWS_WITH_AS(unknown->diff("x"), "diff: the derivative of 'erf' is not known", std::invalid_argument);
}

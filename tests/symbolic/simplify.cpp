/*
 * Pins the text of expressions and the reach of simplifying. Since the results are compared as
 * text, the first case, which fixes how operands and numbers are written, is the ground on which
 * the second stands.
 */
#include <doctest/doctest.h>

#include "engine/symbolic/expression.hpp"

using namespace zelk;

namespace {

const ExprPtr x = make_var("x");

ExprPtr number(double value) { return make_const(value); }

}  // namespace

TEST_CASE("an expression is written with parentheses around every operand") {
  struct Case {
    ExprPtr expr;
    const char* text;
  };
  // Numbers are written with six significant digits, so 1234567 loses its last one and the text
  // can't always be read back to the same value. Minus zero keeps its sign.
  for (const auto& [expr, text] : {
           Case{x + number(2), "(x) + (2)"},
           Case{(x - number(-2.5)) * x, "((x) - (-2.5)) * (x)"},
           Case{pow(x / number(1e-7), x), "((x) / (1e-07)) ** (x)"},
           Case{-sqrt(x), "-(sqrt(x))"},
           Case{number(1.0 / 3), "0.333333"},
           Case{number(1234567), "1.23457e+06"},
           Case{number(-0.0), "-0"},
       }) {
    CHECK(expr->to_string() == text);
  }
}

TEST_CASE("simplifying computes constants and removes what changes nothing") {
  struct Case {
    ExprPtr expr;
    const char* simplified;
  };
  const ExprPtr zero = number(0), one = number(1);
  // Operands are simplified before the operation around them: in 0 + 0 * x the product becomes 0
  // first, and then the sum does. Taking away zero and dividing by one are left as they stand.
  for (const auto& [expr, simplified] : {
           Case{number(2) * number(3) - number(1), "5"},
           Case{pow(number(2), number(10)), "1024"},
           Case{sin(zero), "0"},
           Case{-number(3), "-3"},
           Case{one / zero, "inf"},
           Case{x * one, "x"},
           Case{one * x, "x"},
           Case{x * zero, "0"},
           Case{zero + zero * x, "0"},
           Case{x + zero, "x"},
           Case{zero + x, "x"},
           Case{pow(x, one), "x"},
           Case{pow(x, zero), "1"},
           Case{x - zero, "(x) - (0)"},
           Case{x / one, "(x) / (1)"},
           Case{-(x + zero), "-(x)"},
           Case{(x * x)->diff("x"), "(x) + (x)"},
           Case{sin(x)->diff("x"), "cos(x)"},
       }) {
    CAPTURE(expr->to_string());
    CHECK(expr->simplify()->to_string() == simplified);
  }
  // What is left is still the same variable by its uid, so values given by uid go on finding it.
  CHECK((x * one + zero)->simplify()->uid == x->uid);
}

/*
 * Covers the reactive power of machines: the capability curve, the control mode, the power factor
 * and the energies of a battery. A curve is a list of points, each with an active power and the
 * lowest and highest reactive power there, and get_q_limits interpolates between them. The default
 * curve is built from the rating and two limits. Generators are created from arguments, and the
 * constructor may adjust the control mode it is given.
 */
#include "engine/devices/generator.hpp"

#include <doctest/doctest.h>

#include <cmath>
#include <limits>

namespace zelk {

namespace {

// make_default_q_curve fills an existing curve, so this wraps it to give an expression for the
// comparisons.
GeneratorQCurve default_curve(double Snom, double Qmin, double Qmax, int n) {
  GeneratorQCurve curve;
  curve.make_default_q_curve(Snom, Qmin, Qmax, n);
  return curve;
}

}  // namespace

TEST_CASE("The default capability curve follows the limits, then the circle of the rating") {
  struct Case {
    double Snom, Qmin, Qmax;
    int n;
    std::vector<GeneratorQCurve::Point> points;
  };
  const double r = std::sqrt(7500.0);  // where the circle of 100 MVA meets 50 MVAr
  // The first point lies at P = 0, and the others are spread evenly from where the circle starts
  // to bind up to the rating. With three points the middle one is halfway: (86.6 + 100) / 2 =
  // 93.3, where the circle leaves 35.98. In the first case the limit 80 meets the circle at 60,
  // which gives (60 + 100) / 2 = 80.
  const double P = (r + 100.0) / 2.0;
  const double Q = std::sqrt(1e4 - P * P);
  for (const Case& c : std::vector<Case>{
           {100, -50, 80, 3, {{0, -50, 80}, {80, -50, 60}, {100, 0, 0}}},
           {100, -50, 50, 3, {{0, -50, 50}, {P, -Q, Q}, {100, 0, 0}}},
           {100, -9999, 9999, 1, {{0, -100, 100}}},
           {100, -150, 40, 1, {{0, -100, 40}}},
           {100, 200, 300, 2, {{0, 100, 100}, {100, 100, 100}}},  // limits beyond the rating
           {100, -300, -200, 2, {{0, -100, -100}, {100, 0, 0}}},  // on either side
       }) {
    CAPTURE(c.Qmin);
    CAPTURE(c.Qmax);
    // Curves compare with a tolerance of 1e-6, so rounding in the computed points does not matter
    // here.
    CHECK(default_curve(c.Snom, c.Qmin, c.Qmax, c.n) == GeneratorQCurve(c.points));
  }
}

TEST_CASE("A machine at its rated active power has no reactive power left, whatever the rounding") {
  for (double Snom = 0.1; Snom < 1e4; Snom *= 1.37) {
    for (int n = 2; n < 12; ++n) {
      const GeneratorQCurve curve = default_curve(Snom, -0.31 * Snom, 0.77 * Snom, n);
      // The comparison is exact on purpose. The last point has to lie at the rating itself, and
      // rounding must not leave a small remainder or a negative number under the root.
      CHECK(curve.get_q_limits(Snom) == std::pair(0.0, 0.0));
    }
  }
}

TEST_CASE("Reactive limits are linear between the points of a curve and constant beyond them") {
  const GeneratorQCurve curve({{0, -50, 80}, {80, -50, 60}, {100, 0, 0}});
  const GeneratorQCurve shuffled({{100, 0, 0}, {0, -50, 80}, {80, -50, 60}});
  using Limits = std::pair<double, double>;
  // At 40, halfway from 0 to 80, the upper limit is (80 + 60) / 2 = 70. At 90, halfway from 80 to
  // 100, the limits are -25 and 30. The shuffled points must give the same, so their order does
  // not matter.
  for (const auto& [P, limits] : std::vector<std::pair<double, Limits>>{
           {-10, {-50, 80}}, {40, {-50, 70}}, {80, {-50, 60}}, {90, {-25, 30}}, {120, {0, 0}}}) {
    CAPTURE(P);
    CHECK(curve.get_q_limits(P) == limits);
    CHECK(shuffled.get_q_limits(P) == limits);
  }
  CHECK_THROWS_AS(GeneratorQCurve().get_q_limits(0.0), std::invalid_argument);
}

TEST_CASE("Curves are equal within 1e-6") {
  // A difference of 5e-7 is within the tolerance and one of 2e-6 is not. The number of points must
  // agree too, even if the extra one is a duplicate.
  const GeneratorQCurve curve({{0, -50, 80}});
  CHECK(curve == GeneratorQCurve({{5e-7, -50, 80}}));
  CHECK_FALSE(curve == GeneratorQCurve({{0, -50, 80.000002}}));
  CHECK_FALSE(curve == GeneratorQCurve({{0, -50, 80}, {0, -50, 80}}));
}

TEST_CASE("A refused number of points leaves the curve as it was") {
  GeneratorQCurve curve({{0, -50, 80}});
  // The count has to be checked before the old points are cleared, or the curve would be lost.
  CHECK_THROWS_WITH_AS(curve.make_default_q_curve(100, -1, 1, 0), "Number of points must be at least 1.",
                       std::invalid_argument);
  CHECK(curve == GeneratorQCurve({{0, -50, 80}}));
}

TEST_CASE("A generator that controls no voltage holds its reactive power, unless it follows a droop") {
  using enum GeneratorControlMode;
  struct Case {
    bool is_controlled;
    GeneratorControlMode given, result;
  };
  // Without voltage control, V turns into Q while the droop mode stays. The mode then decides
  // alone: a machine given as controlled but in mode Q reports that it is not.
  for (const Case& c : {Case{false, V, Q}, Case{false, QVDroop, QVDroop}, Case{true, Q, Q}, Case{true, V, V}}) {
    const Generator generator({.is_controlled = c.is_controlled, .control_mode = c.given});
    CHECK(generator.control_mode == c.result);
    CHECK(generator.is_controlled() == (c.result == V));
  }
}

TEST_CASE("A power factor gives the reactive power that belongs to the active power") {
  struct Case {
    double power_factor;
    std::vector<double> Q;
  };
  const double nan = std::numeric_limits<double>::quiet_NaN();
  // For 0.8 the ratio of reactive to active power is sqrt(1 / 0.64 - 1) = 0.75, so 10 gives 7.5; a
  // negative factor turns the sign. The square of 1e-200 is too small for a double and becomes 0,
  // so that factor is treated like 0 and the previous Q of 3 stays.
  for (const Case& c : {
           Case{0.8, {7.5, 15.0, 0.0}},
           Case{-0.8, {-7.5, -15.0, 0.0}},
           Case{1.0, {0.0, 0.0, 0.0}},
           Case{1.5, {10.0, 20.0, 0.0}},
           Case{0.0, {3.0, 3.0, 3.0}},     // says nothing about the amount
           Case{1e-200, {3.0, 3.0, 3.0}},  // nor does one whose square is 0
           Case{nan, {-10.0, -20.0, 0.0}},
       }) {
    CAPTURE(c.power_factor);
    Generator generator({.nt = 3, .Q = 3.0});
    // The third step has no active power: its Q drops from 3 to 0 if the factor is applied and
    // stays 3 if not.
    generator.P.init_dense({10.0, 20.0, 0.0});
    generator.apply_power_factor(c.power_factor);
    for (std::size_t t = 0; t < 3; ++t) CHECK(generator.Q.get(t) == doctest::Approx(c.Q[t]));
    // NaN is left out because it never compares equal, not even to itself.
    if (!std::isnan(c.power_factor)) CHECK(generator.power_factor.get(2) == c.power_factor);
  }
}

TEST_CASE("A battery derives its energies from its states of charge") {
  // The energies are shares of the 50 of Enom: 0.2 * 50 = 10 and 0.6 * 50 = 30. min_soc_charge is
  // 0.5, the middle between 0.2 and 0.8.
  const Battery battery({.nt = 2, .Enom = 50.0, .max_soc = 0.8, .min_soc = 0.2, .soc = 0.6});
  CHECK(battery.min_soc_charge == doctest::Approx(0.5));
  CHECK(battery.min_energy == doctest::Approx(10.0));
  CHECK(battery.energy == doctest::Approx(30.0));
  CHECK(battery.soc_0 == 0.6);
  CHECK(battery.Pmin.get(0) == -9999.0);
  CHECK(battery.device_type == DeviceType::BatteryDevice);
}

}  // namespace zelk

/*
 * Checks the admittance blocks of a transformer by phase against what its connection must do
 * physically, and not against stored matrices. Balanced voltages are put on both sides and the
 * currents that the blocks give are compared with the expected ones. Further cases go through
 * compile to see that the tap of the right time step is used, and through a winding that is
 * replaced by a star.
 */
#include "engine/compiler/transformer_phases.hpp"

#include <doctest/doctest.h>

#include <numbers>

#include "engine/compiler/compile.hpp"
#include "tests/grids.hpp"

using namespace zelk;
using namespace zelk::test;
using doctest::Approx;

namespace {

// A reactance of 0.1 without losses or shunt: 1 / 0.1j = -10j.
const TwoPort reactance = PiModel{.ys = {0.0, -10.0}}.two_port();

}  // namespace

TEST_CASE("three-phase blocks agree with the connection") {
  using enum WindingType;
  struct Case {
    WindingType conn_f, conn_t;
    // A star facing a delta turns the voltages by 30 degrees. Two windings of the same kind do
    // not.
    double lag;  // degrees from the from to the to side
  };
  Logger logger;
  Transformer2W transformer({.name = "T"});
  for (const Case& c : {Case{GroundedStar, NeutralStar, 0}, Case{GroundedStar, Delta, 30}, Case{Delta, NeutralStar, 30},
                        Case{Delta, Delta, 0}}) {
    CAPTURE(c.conn_f);
    CAPTURE(c.conn_t);
    transformer.conn_f = c.conn_f;
    transformer.conn_t = c.conn_t;
    const TransformerPhaseAdmittance y = transformer_abc_admittances(transformer, reactance, logger);
    // Balanced voltages without a drop, in both orders of the phases: no current on either side. To side shorted: 1 /
    // 0.1.
    for (const int turn : {1, -1}) {
      for (int i = 1; i < 4; ++i) {
        std::complex<double> open_f, open_t, shorted;
        for (int k = 1; k < 4; ++k) {
          const double angle = -2.0 * std::numbers::pi / 3.0 * k;
          const auto from = std::polar(1.0, turn * angle);
          // The lag stands inside the factor turn, so with the phases in reverse order the to side
          // leads by 30 degrees instead.
          const auto to = std::polar(1.0, turn * (angle - c.lag * std::numbers::pi / 180.0));
          open_f += y.Yff(i, k) * from + y.Yft(i, k) * to;
          open_t += y.Ytf(i, k) * from + y.Ytt(i, k) * to;
          // A shorted to side has no voltage, so Yff alone gives the current.
          shorted += y.Yff(i, k) * from;
        }
        // doctest adds 1 to the scale of its tolerance, so comparing with zero still leaves room
        // for rounding.
        CHECK(std::abs(open_f) == Approx(0.0));
        CHECK(std::abs(open_t) == Approx(0.0));
        CHECK(std::abs(shorted) == Approx(10.0));
      }
    }
    CHECK(y.Yff(0, 1) == 0.0);
  }
  CHECK_FALSE(logger.has_logs());
}

TEST_CASE("three-phase blocks use the taps of their step") {
  MultiCircuit grid = empty_grid(2);
  const auto from = add_bus(grid, {.Vnom = 200.0, .is_slack = true});
  const auto to = add_bus(grid, {.Vnom = 100.0});
  const auto transformer = add_transformer(
      grid, {.bus_from = from, .bus_to = to, .HV = 100.0, .LV = 100.0, .r = 0.0, .x = 0.1, .g = 0.0, .b = 0.0});
  // Only step 1 gets another tap, so a block built from the wrong step would show.
  transformer->tap_module.set(1, 2.0);
  Logger logger;
  for (const std::size_t t : {0, 1}) {
    const NumericalCircuit circuit = compile(grid, logger, t, {.fill_three_phase = true});
    // A 100 kV winding at a 200 kV bus acts as a ratio of 0.5, so step 0 gives -10 / 0.5² = -40.
    // The tap of 2 brings the ratio to 1 and the value to -10.
    CHECK(circuit.passive_branch_data.Yff_3ph[0](1, 1).imag() == Approx(t == 0 ? -40.0 : -10.0));
  }
}

TEST_CASE("a zig-zag winding is logged and taken for a star") {
  Logger logger;
  Transformer2W transformer({.name = "T", .conn = WindingsConnection::GD});
  // Replaces the star that GD has set on the from side. The delta on the to side stays.
  transformer.conn_f = WindingType::ZigZag;
  // A delta would couple phases 1 and 2, so the zero shows that the to side counts as a star too.
  CHECK(transformer_abc_admittances(transformer, reactance, logger).Ytt(1, 2) == 0.0);
  CHECK(transformer_abc_phases(transformer, logger) == std::array<std::int32_t, 4>{0, 1, 1, 1});
  // One entry from each of the two calls above.
  REQUIRE(logger.entries.size() == 2);
  CHECK(logger.entries[0].value == "ZigZag-Delta");
}

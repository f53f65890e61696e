/*
 * Checks the tap changer and the catalogue types for cables and towers. A tap changer computes one
 * table of magnitudes and one of phase shifts when it is built or its number of positions changes;
 * the position then selects from them. Line types turn values per kilometre into per-unit ones for
 * a given base power and length, and a tower stores the wires it is given. The expected numbers
 * follow from short formulas, so they can be recomputed when a rule changes.
 */
#include "engine/devices/catalogue.hpp"

#include <doctest/doctest.h>

#include <limits>

namespace zelk {

TEST_CASE("each tap position has the magnitude and phase shift of its type") {
  struct Case {
    TapChangerTypes type;
    double asymmetry_angle;
    int position;
    double magnitude;
    double phase;  // rad
  };
  // Position 4 is two steps of 0.01 above neutral, so dV = 0.02. Voltage regulation gives 1 / (1 -
  // dV), and the symmetrical type shifts by 2 * atan(dV / 2). The asymmetrical type at 60 degrees
  // adds dV as a vector: 1 + 0.02 * cos 60 = 1.01 and 0.02 * sin 60 = 0.01732, so the magnitude is
  // 1 / sqrt(1.0204) = 0.98995 and the phase atan(0.01732 / 1.01) = 0.01715.
  const Case cases[] = {
      {TapChangerTypes::NoRegulation, 90.0, 4, 1.0, 0.0},
      {TapChangerTypes::VoltageRegulation, 90.0, 0, 1.0 / 1.02, 0.0},
      {TapChangerTypes::VoltageRegulation, 90.0, 4, 1.0 / 0.98, 0.0},
      {TapChangerTypes::Symmetrical, 90.0, 4, 1.0, 0.019999333373330475},
      {TapChangerTypes::Asymmetrical, 90.0, 2, 1.0, 0.0},
      {TapChangerTypes::Asymmetrical, 60.0, 4, 0.9899534534829001, 0.017147337081847368},
      {TapChangerTypes::Asymmetrical, 60.0, 0, 1.009946454058471, -0.017493677961334383},
  };
  for (const Case& c : cases) {
    CAPTURE(static_cast<int>(c.type));
    CAPTURE(c.position);
    const TapChanger changer(5, 2, 2, 0.01, c.asymmetry_angle, c.type);
    CHECK(changer.get_tap_module_2(c.position) == doctest::Approx(c.magnitude).epsilon(1e-14));
    CHECK(changer.get_tap_phase_2(c.position) == doctest::Approx(c.phase).epsilon(1e-12));
    // Exact equality is right here, as the methods must agree with the tables to the last bit.
    CHECK(changer.m_array().at(static_cast<std::size_t>(c.position)) == changer.get_tap_module_2(c.position));
    CHECK(changer.tau_array().at(static_cast<std::size_t>(c.position)) == changer.get_tap_phase_2(c.position));
  }
}

TEST_CASE("a tap changer moves between its first and last position") {
  TapChanger changer(3, 1);
  CHECK(changer.tap_up() == 2);
  // At the upper end the returned number is 3 while the position stays at 2, so tap_position()
  // tells where the changer stands.
  CHECK(changer.tap_up() == 3);
  CHECK(changer.tap_position() == 2);
  CHECK(changer.reset() == 1);
  changer.tap_down();
  CHECK(changer.tap_down() == 0);
  CHECK(changer.tap_position() == 0);
  // A position above the last is ignored and the changer stays at 0, whereas the constructor below
  // limits 7 to the last position, 4.
  changer.set_tap_position(3);
  CHECK(changer.tap_position() == 0);
  CHECK(TapChanger(5, 7).tap_position() == 4);
}

TEST_CASE("a new neutral position counts from the next change of the number of positions") {
  TapChanger changer(5, 2, 2, 0.01, 90.0, TapChangerTypes::VoltageRegulation);
  // Writing the field does not touch the tables, so position 2 still reads 1. Only
  // set_total_positions recomputes them, now counted from 0: 1, 1 / 0.99, 1 / 0.98.
  changer.neutral_position = 0;
  CHECK(changer.get_tap_module_2(2) == 1.0);
  changer.set_total_positions(3);
  CHECK(changer.m_array() == std::vector{1.0, 1.0 / 0.99, 1.0 / 0.98});
}

TEST_CASE("a tap changer never reads outside its tables") {
  TapChanger changer;
  // The negative position is refused when the tables are read, not when it is set.
  changer.set_tap_position(-3);
  CHECK_THROWS_AS(changer.get_tap_module_2(changer.tap_position()), std::out_of_range);
  CHECK_THROWS_AS(changer.get_tap_phase_2(5), std::out_of_range);
  CHECK_THROWS_AS(changer.set_total_positions(0), std::invalid_argument);
  CHECK_THROWS_AS(TapChanger(-1), std::invalid_argument);
  // The refused count of 0 leaves the previous number of positions in place.
  CHECK(changer.total_positions() == 5);
}

TEST_CASE("the settings of a tap changer survive the way through a dictionary, all but the type") {
  const TapChanger changer(9, 3, 4, 0.02, 60.0, TapChangerTypes::Symmetrical);
  std::map<std::string, double> dict = changer.to_dict();
  // Changed by hand, so that the comparison below also covers a setting that the constructor call
  // does not give.
  dict["negative_low"] = 1.0;
  TapChanger other;
  other.from_dict(dict);
  CHECK(other.to_dict() == dict);
  CHECK(other.tc_type() == TapChangerTypes::NoRegulation);

  // None of these can be a number of positions. Converting 1e300 or NaN to an integer is undefined
  // in C++, so the check has to come before the conversion, and a refusal keeps the 9 positions.
  for (const double count : {0.0, 1e300, std::numeric_limits<double>::quiet_NaN()}) {
    dict["total_positions"] = count;
    CHECK_THROWS_AS(other.from_dict(dict), std::invalid_argument);
  }
  CHECK(other.total_positions() == 9);
}

TEST_CASE("a line type gives the per-unit values of a length") {
  // Zbase = 20 kV * 20 kV / 100 MVA = 4 ohm
  const UndergroundLineType cable(
      {.Imax = 0.5, .Vnom = 20.0, .R = 0.1234567891, .X = 0.2, .B = 100.0, .R0 = 0.4, .X0 = 0.6, .B0 = 50.0});
  // R = 0.1234567891 * 2 / 4 = 0.0617284, rounded to six decimals. B is in microsiemens per
  // kilometre: 100e-6 * 2 * 4 = 0.0008. The rate is sqrt(3) * 20 kV * 0.5 kA = 17.32 MVA.
  // z_series, in contrast, is not rounded.
  const PerUnitValues values = cable.get_values(100.0, 2.0);
  CHECK(values.R == 0.061728);
  CHECK(values.X == 0.1);
  CHECK(values.B == 0.0008);
  CHECK(values.R0 == 0.2);
  CHECK(values.X0 == 0.3);
  CHECK(values.B0 == 0.0004);
  CHECK(values.rate == doctest::Approx(17.320508075688775));
  CHECK(cable.z_series() == std::complex(0.1234567891, 0.2));
  CHECK(cable.y_shunt().imag() == doctest::Approx(1e-4));
}

TEST_CASE("a change of base keeps the impedance and the admittance in ohm and siemens") {
  UndergroundLineType cable({.R = 0.1, .X = 0.2, .B = 0.3, .R0 = 0.4, .X0 = 0.5, .B0 = 0.6});
  // Doubling the base power halves the base impedance, so per-unit impedances double and
  // susceptances halve.
  cable.change_base(100.0, 200.0);
  CHECK(cable.R == 0.2);
  CHECK(cable.X == 0.4);
  CHECK(cable.B == 0.15);
  CHECK(cable.R0 == 0.8);
  CHECK(cable.X0 == 1.0);
  CHECK(cable.B0 == 0.3);
}

TEST_CASE("a tower keeps the data of the wires that are put into it") {
  Wire wire({.name = "drake", .r = 0.07});
  OverheadLineType tower;
  tower.add_wire_relationship(wire, 1.5, 10.0, 2);
  // The tower holds a copy, so the wire's later value of 9 must not show up in it.
  wire.R = 9.0;
  REQUIRE(tower.wires_in_tower.size() == 1);
  const WireInTower& placed = tower.wires_in_tower.front();
  CHECK(placed.name == "drake");
  CHECK(placed.wire.R == 0.07);
  CHECK(placed.xpos == 1.5);
  CHECK(placed.ypos == 10.0);
  CHECK(placed.phase == 2);
}

}  // namespace zelk

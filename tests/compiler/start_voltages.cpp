/*
 * Compiles grids of two or three buses and checks which voltage each bus starts from. Generators,
 * tap changers, HVDC lines and converters can all give a set point, and conflicting or unusable
 * ones must show up in the logger. Many cases compile twice, once to see the effect and once with
 * its cause removed, where a logger without entries is part of the result.
 */
#include <doctest/doctest.h>

#include "engine/compiler/compile.hpp"
#include "engine/devices/dc_line.hpp"
#include "engine/devices/vsc.hpp"
#include "tests/grids.hpp"

using namespace zelk;
using namespace zelk::test;
using doctest::Approx;

TEST_CASE("the first set point of a bus holds and the next one is reported") {
  MultiCircuit grid = two_buses();
  const auto bus = grid.buses[1];
  for (const double vset : {1.02, 1.03, 1.02}) add_generator(grid, {.bus = bus, .vset = vset});
  Logger logger;
  CHECK(compile(grid, logger).bus_data.Vbus[1] == 1.02);
  // Set points are compared with the one that holds, not with their neighbour, so the third, again
  // 1.02, adds no second entry.
  REQUIRE(logger.entries.size() == 1);
  const LogEntry& entry = logger.entries[0];
  CHECK(entry.severity == LogSeverity::Error);
  CHECK(entry.msg == "Different control voltage set points");
  CHECK(entry.device == "B2");
  CHECK(entry.value == "1.030000");
  CHECK(entry.expected_value == "1.020000");

  Logger quiet;
  // With the stored guess the bus keeps its own 1.0; the set points are neither applied nor
  // compared.
  CHECK(compile(grid, quiet, 0, {.use_stored_guess = true}).bus_data.Vbus[1] == 1.0);
  CHECK_FALSE(quiet.has_logs());
}

TEST_CASE("set points at both ends of a tie without impedance are those of one bus, but for its ratio") {
  MultiCircuit grid = two_buses();
  const auto slack = grid.buses[0];
  const auto bus = grid.buses[1];
  add_generator(grid, {.bus = slack, .vset = 1.02});
  const auto unit = add_generator(grid, {.bus = bus, .vset = 1.0});
  // Neither bus has a conflict of its own; only the missing impedance makes 1.02 and 1.0
  // contradict each other, which is why the entry names the tie and not a bus.
  const auto tie = add_line(grid, {.name = "tie", .bus_from = slack, .bus_to = bus, .r = 0.0, .x = 0.0, .b = 0.002});
  Logger logger;
  compile(grid, logger);
  REQUIRE(logger.entries.size() == 1);
  const LogEntry& entry = logger.entries[0];
  CHECK(entry.msg == "Different control voltage set points");
  CHECK(entry.device == "tie");
  CHECK(entry.value == "1.000000");
  CHECK(entry.expected_value == "1.020000");

  // Each subcase takes away one condition of the conflict reported above, and any one of them is
  // enough to silence it.
  Logger quiet;
  SUBCASE("with an impedance") { tie->X = 0.001; }
  SUBCASE("out of service") { tie->active.fill(false); }
  SUBCASE("to a bus out of service") { bus->active.fill(false); }
  SUBCASE("one unit alone") { unit->active.fill(false); }
  SUBCASE("one set point") { unit->Vset.fill(1.02); }
  SUBCASE("with a ratio") {
    // The line has to go first, or it would still tie the two buses. The ratio then explains the
    // difference: 1.02 / 1.02 = 1.0 at the far end.
    grid.lines.pop_back();
    add_transformer(grid, {.bus_from = slack, .bus_to = bus, .x = 1e-5, .tap_module = 1.02});
  }
  compile(grid, quiet);
  CHECK_FALSE(quiet.has_logs());
}

TEST_CASE("a set point that is no voltage leaves the bus at its start") {
  MultiCircuit grid = two_buses();
  const auto bus = grid.buses[1];
  SUBCASE("generator") { add_generator(grid, {.bus = bus, .vset = 0.0}); }
  SUBCASE("transformer") {
    add_transformer(
        grid, {.bus_from = grid.buses[0], .bus_to = bus, .vset = 0.0, .tap_module_control_mode = TapModuleControl::Vm})
        ->regulation_bus = bus;
  }
  SUBCASE("HVDC line") {
    add(grid, grid.hvdc_lines, HvdcLineArgs{.bus_from = grid.buses[0], .bus_to = bus, .pset = 10.0, .Vset_t = 0.0});
  }
  Logger logger;
  const NumericalCircuit circuit = compile(grid, logger);
  // A set point of zero must not become the starting voltage, whichever device gives it. It is
  // reported once, and an HVDC line with such a set point is also put out of service.
  CHECK(circuit.bus_data.Vbus[1] == 1.0);
  CHECK(logger.entries.size() == 1);
  if (circuit.hvdc_data.nelm > 0) CHECK(circuit.hvdc_data.active[0] == 0);
}

TEST_CASE("a tap changer's set point reaches its bus, and nominal ratios no bus that is held") {
  MultiCircuit grid = two_buses();
  const auto slack = grid.buses[0];
  const auto bus = grid.buses[1];
  const auto free = add_bus(grid, {.name = "free"});
  // 10 kV buses behind windings of 11 kV.
  const auto regulator = add_transformer(grid, {.name = "T1",
                                                .bus_from = slack,
                                                .bus_to = bus,
                                                .HV = 11.0,
                                                .LV = 11.0,
                                                .x = 0.1,
                                                .vset = 1.03,
                                                .tap_module_control_mode = TapModuleControl::Vm});
  add_transformer(grid, {.bus_from = bus, .bus_to = free, .HV = 11.0, .LV = 11.0, .x = 0.1});
  regulator->regulation_bus = bus;

  Logger logger;
  const NumericalCircuit circuit = compile(grid, logger);
  CHECK(circuit.bus_data.Vbus[0] == 1.0);
  CHECK(circuit.bus_data.Vbus[1] == 1.03);
  // The free bus starts at the nominal ratio 11 / 10 = 1.1. The regulated bus sits behind the same
  // windings, but its set point of 1.03 takes precedence.
  CHECK(circuit.bus_data.Vbus[2].real() == Approx(1.1));
  CHECK(circuit.active_branch_data.any_pf_control);
  CHECK(circuit.active_branch_data.tap_controlled_buses[1] == 1);
  CHECK_FALSE(logger.has_logs());
  // Switching tap control off in the options clears the flag even though the transformer itself
  // still asks for control.
  CHECK_FALSE(compile(grid, logger, 0, {.control_taps_modules = false}).active_branch_data.any_pf_control);

  regulator->regulation_bus = nullptr;
  CHECK(compile(grid, logger).active_branch_data.tap_controlled_buses[1] == 0);
  // The logger is shared with the compilations above, so a single entry also shows that they added
  // none.
  REQUIRE(logger.entries.size() == 1);
  CHECK(logger.entries[0].msg == "Unspecified regulation bus");
  CHECK(logger.entries[0].device == "T1");
}

TEST_CASE("a converter holds magnitude and angle of its AC bus, in either order") {
  using enum ConverterControlType;
  for (const bool angle_first : {false, true}) {
    MultiCircuit grid = two_buses();
    const auto dc = add_bus(grid, {.name = "DC", .is_dc = true});
    // Each control travels with its own value; the swapped order catches code that takes the first
    // value for the magnitude.
    const auto vsc = add(grid, grid.vscs,
                         VscArgs{.control1 = angle_first ? Va_ac : Vm_ac,
                                 .control2 = angle_first ? Vm_ac : Va_ac,
                                 .control1_val = angle_first ? 90.0 : 1.02,
                                 .control2_val = angle_first ? 1.02 : 90.0});
    vsc->bus_from = grid.buses[1];  // the wrong way round
    vsc->bus_to = dc;

    Logger logger;
    const NumericalCircuit circuit = compile(grid, logger);
    // Compilation turns the converter round, so that its from side is the DC bus, the third one
    // added, and its to side the AC bus.
    CHECK(circuit.vsc_data.F[0] == 2);
    CHECK(circuit.vsc_data.T[0] == 1);
    // A magnitude of 1.02 at 90 degrees is 1.02j; the tolerance is there because the cosine of a
    // rounded right angle is not exactly zero.
    CHECK(std::abs(circuit.bus_data.Vbus[1] - std::complex(0.0, 1.02)) < 1e-12);
    CHECK(circuit.bus_data.is_vm_controlled[1]);
    CHECK(circuit.bus_data.is_va_controlled[1]);
    CHECK_FALSE(logger.has_logs());

    vsc->active.fill(false);
    // A converter out of service holds no bus.
    CHECK_FALSE(compile(grid, logger).bus_data.is_vm_controlled[1]);
  }
}

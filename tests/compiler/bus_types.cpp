/*
 * Checks which type `compile` gives each bus when devices hold voltages at their own bus or at
 * another one. Most cases start from three buses in a row and compare the whole list of types,
 * ordered by bus index. Where a unit regulates from afar, its own bus becomes P and the regulated
 * one PQV: together they fix four quantities, as two PQ buses do. Later cases cover merged buses,
 * outages and the choice of a slack bus.
 */
#include "engine/compiler/bus_types.hpp"

#include <doctest/doctest.h>

#include "engine/compiler/compile.hpp"
#include "engine/devices/groups.hpp"
#include "engine/devices/switch.hpp"
#include "engine/devices/vsc.hpp"
#include "tests/grids.hpp"

using namespace zelk;
using namespace zelk::test;

namespace {

using enum BusMode;

/// Buses 0 (slack), 1 and 2 in a row.
MultiCircuit three_buses() {
  // Names run one ahead of indices: B3 is bus 2, and the B4 of later tests is bus 3.
  MultiCircuit grid = two_buses();
  const auto bus = add_bus(grid, {.name = "B3"});
  add_line(grid, {.bus_from = grid.buses[1], .bus_to = bus, .x = 0.1});
  return grid;
}

// Drops what `compile` logs; tests that look at the messages call it themselves.
std::vector<BusMode> types_of(const MultiCircuit& grid, const CompileOptions& options = {}) {
  Logger logger;
  return compile(grid, logger, 0, options).bus_data.bus_types;
}

}  // namespace

TEST_CASE("a generator regulates another bus where that bus can be regulated") {
  MultiCircuit grid = three_buses();
  const auto generator = add_generator(grid, {.bus = grid.buses[1], .vset = 1.02});
  const auto remote = grid.buses[2];
  generator->control_bus.fill(remote);

  Logger logger;
  const NumericalCircuit circuit = compile(grid, logger);
  CHECK(circuit.bus_data.bus_types == std::vector{Slack, P, PQV});
  // The set point of 1.02 belongs to the regulated bus alone; the generator's own bus keeps 1.0.
  CHECK(circuit.bus_data.Vbus[1] == 1.0);
  CHECK(circuit.bus_data.Vbus[2] == 1.02);
  CHECK(circuit.generator_data.controllable_bus_idx[0] == 2);

  CHECK(types_of(grid, {.control_remote_voltage = false}) == std::vector{Slack, PV, PQ});
  // A unit at the regulated bus itself takes precedence. The remote one then gives up voltage
  // control altogether: its own bus becomes PQ, not PV.
  const auto local = add_generator(grid, {.bus = remote, .vset = 1.02});
  CHECK(types_of(grid) == std::vector{Slack, PQ, PV});
  // The local unit wins by its place in the grid, not by its place in the list.
  std::swap(grid.generators[0], grid.generators[1]);
  CHECK(types_of(grid) == std::vector{Slack, PQ, PV});
  // With the target bus out of service, the generator falls back on its own bus, which becomes PV.
  local->active.fill(false);
  remote->active.fill(false);
  CHECK(types_of(grid) == std::vector{Slack, PV, PQ});
  remote->active.fill(true);
  // A slack bus already has its voltage fixed, so the generator again holds its own bus.
  remote->is_slack.fill(true);
  CHECK(types_of(grid) == std::vector{Slack, PV, Slack});
  generator->active.fill(false);
  CHECK(types_of(grid) == std::vector{Slack, PQ, Slack});
}

TEST_CASE("each kind of device that has a control bus regulates it") {
  const auto check = []<typename Device>(DeviceList<Device> Assets::* list) {
    // Kinds without a control bus are skipped at compile time, so a new kind that has one is
    // tested as soon as it is listed.
    if constexpr (requires(Device device) { device.control_bus; }) {
      MultiCircuit grid = three_buses();
      const auto device = add(grid.*list, Device({.bus = grid.buses[1]}));
      device->control_bus.fill(grid.buses[2]);
      CAPTURE(device->name);
      CHECK(types_of(grid) == std::vector{Slack, P, PQV});
    }
  };
#define KIND(list, Class, singular, words) check(&Assets::list);
#include "engine/grid/device_kinds.def"
}

TEST_CASE("the reactive power of a bus serves one voltage, the first one asked for") {
  struct Unit {
    std::size_t bus;
    std::size_t control_bus;
  };
  struct Row {
    Unit first;
    Unit second;
    std::vector<BusMode> types;
  };
  // Units are added in the order of the row, and the earlier request decides. In the second row
  // the first unit takes bus 1 for bus 2, so the second cannot hold bus 1. In the last two rows
  // the units form a chain, where bus 2 cannot both be regulated from bus 1 and give its reactive
  // power to bus 3: the first of these ends with bus 2 as PV, the second with bus 1 as PV.
  for (const Row& row : {Row{{1, 2}, {1, 2}, {Slack, P, PQV, PQ}}, Row{{1, 2}, {1, 1}, {Slack, P, PQV, PQ}},
                         Row{{1, 1}, {1, 2}, {Slack, PV, PQ, PQ}}, Row{{1, 2}, {1, 3}, {Slack, P, PQV, PQ}},
                         Row{{1, 2}, {2, 3}, {Slack, PQ, PV, PQ}}, Row{{2, 3}, {1, 2}, {Slack, PV, P, PQV}}}) {
    MultiCircuit grid = three_buses();
    add_bus(grid, {.name = "B4"});
    for (const Unit& unit : {row.first, row.second}) {
      add_generator(grid, {.bus = grid.buses[unit.bus]})->control_bus.fill(grid.buses[unit.control_bus]);
    }
    CHECK(types_of(grid) == row.types);
  }
}

TEST_CASE("of units at several buses that regulate one, the first leads and the others follow") {
  MultiCircuit grid = three_buses();
  const auto first = add_generator(grid, {.bus = grid.buses[1]});
  const auto second = add_generator(grid, {.bus = add_bus(grid, {.name = "B4"})});
  for (const auto& unit : {first, second}) unit->control_bus.fill(grid.buses[2]);
  Logger logger;
  const NumericalCircuit circuit = compile(grid, logger);
  // Only the leader's bus becomes P. A second P bus for the same voltage would leave the three
  // buses with five given quantities instead of six.
  CHECK(circuit.bus_data.bus_types == std::vector{Slack, P, PQV, PQ});
  // The follower at bus 3 still counts as regulating bus 2, although its type is PQ; -1 marks
  // buses that regulate none.
  CHECK(arma::all(find_bus_control(circuit, circuit.bus_data.given_types).regulated_bus == arma::ivec{-1, 2, -1, 2}));
  CHECK(logger.entries.empty());
  // Without the leader, the follower takes its role and bus 3 becomes P.
  first->active.fill(false);
  CHECK(types_of(grid) == std::vector{Slack, PQ, PQV, P});
}

TEST_CASE("set points hold behind closed switches, and units regulate what has become their own bus") {
  MultiCircuit grid = three_buses();
  // Without lines, the switch of each subcase is the only branch, which makes it passive branch 0
  // below. doctest runs this setup anew for each subcase.
  grid.lines.clear();
  const auto close = [&](std::size_t from, std::size_t to) {
    return add(grid, grid.switches, SwitchArgs{.bus_from = grid.buses[from], .bus_to = grid.buses[to]});
  };
  const auto unit = add_generator(grid, {.bus = grid.buses[1], .vset = 1.04});
  Logger logger;
  SUBCASE("at the slack bus") {
    close(0, 1);
    const NumericalCircuit circuit = compile(grid, logger);
    CHECK(circuit.bus_data.bus_types[0] == Slack);
    // The merged bus keeps index 0 and its slack type, but takes the voltage from the generator at
    // bus 1.
    CHECK(circuit.bus_data.Vbus[0] == 1.04);
  }
  SUBCASE("at another bus") {
    unit->control_bus.fill(grid.buses[2]);
    close(1, 2);
    const NumericalCircuit circuit = compile(grid, logger);
    // Buses 1 and 2 are one here, so the control is local: PV instead of a P and PQV pair.
    CHECK(circuit.bus_data.bus_types[1] == PV);
    CHECK(circuit.bus_data.Vbus[1] == 1.04);
  }
  SUBCASE("once a switch closes that was open") {
    close(0, 1)->active.fill(false);
    NumericalCircuit circuit = compile(grid, logger);
    CHECK(circuit.bus_data.Vbus[0] == 1.0);
    // Closes the switch in the compiled circuit, without compiling again. The reduction has to
    // carry the set point over to bus 0 by itself.
    circuit.passive_branch_data.active[0] = 1;
    CHECK(circuit.process_reducible_branches() == 1);
    CHECK(circuit.bus_data.bus_types[0] == Slack);
    CHECK(circuit.bus_data.Vbus[0] == 1.04);
  }
  // Reached at the end of every subcase: none of these merges may log anything.
  CHECK_FALSE(logger.has_logs());
}

TEST_CASE("events change the types that follow from devices, not those that a caller has set") {
  MultiCircuit grid = three_buses();
  add(grid, grid.external_grids,
      ExternalGridArgs{.bus = grid.buses[1], .idtag = "feeder", .mode = ExternalGridMode::VD});
  add_generator(grid, {.bus = grid.buses[2], .idtag = "unit"});
  Logger logger;
  NumericalCircuit circuit = compile(grid, logger);
  CHECK(circuit.bus_data.bus_types == std::vector{Slack, Slack, PV});
  fill_idtags(grid, circuit);
  const auto switch_off = [&](const char* device) {
    circuit.apply_contingencies({std::make_shared<Contingency>(ContingencyArgs{.device_idtag = device, .value = 0.0})});
    return circuit.bus_data.bus_types;
  };
  // Overrides the PV that follows from the generator. It has to survive the outage of another
  // device while that generator still runs.
  circuit.bus_data.set_type(2, PQ);
  CHECK(switch_off(grid.external_grids[0]->idtag.c_str()) == std::vector{Slack, PQ, PQ});
  // Outages add up in the same circuit: the external grid stays off, so bus 1 remains PQ.
  CHECK(switch_off(grid.generators[0]->idtag.c_str()) == std::vector{Slack, PQ, PQ});
}

TEST_CASE("only what can hold an angle is a source") {
  struct Row {
    const char* what;
    std::function<void(MultiCircuit&)> add_device;
    bool has_source;
    std::vector<BusMode> types;  // once a slack bus has been chosen
  };
  const auto bus = [](const MultiCircuit& grid, int i) { return grid.buses[i]; };
  const Row rows[] = {
      {"nothing", [](MultiCircuit&) {}, false, {PQ, PQ, PQ}},
      {"an HVDC line",
       [&](MultiCircuit& grid) {
         // Both ends hold their voltage and become PV, yet no slack bus is chosen, as the line is
         // no source.
         add(grid, grid.hvdc_lines, HvdcLineArgs{.bus_from = bus(grid, 0), .bus_to = bus(grid, 2)});
       },
       false,
       {PV, PQ, PV}},
      {"a machine of fixed power",
       [&](MultiCircuit& grid) { add_generator(grid, {.bus = bus(grid, 2), .P = 1.0, .is_controlled = false}); },
       false,
       {PQ, PQ, PQ}},
      {"a machine",
       [&](MultiCircuit& grid) { add_generator(grid, {.bus = bus(grid, 2), .P = 1.0}); },
       true,
       {PQ, PQ, Slack}},
      {"a machine that regulates another bus",
       [&](MultiCircuit& grid) { add_generator(grid, {.bus = bus(grid, 2)})->control_bus.fill(bus(grid, 1)); },
       true,
       {PQ, PQ, Slack}},
      {"a battery",
       [&](MultiCircuit& grid) { add(grid, grid.batteries, BatteryArgs{.bus = bus(grid, 2)}); },
       true,
       {PQ, PQ, Slack}},
      {"an external grid",
       [&](MultiCircuit& grid) {
         add(grid, grid.external_grids, ExternalGridArgs{.bus = bus(grid, 1), .mode = ExternalGridMode::PV});
       },
       true,
       {PQ, Slack, PQ}},
  };
  for (const Row& row : rows) {
    CAPTURE(row.what);
    MultiCircuit grid = three_buses();
    // `three_buses` comes with a slack bus, which would hide whether the added device can provide
    // one.
    grid.buses[0]->is_slack.fill(false);
    row.add_device(grid);
    Logger logger;
    const NumericalCircuit circuit = compile(grid, logger);
    CHECK(has_source(circuit) == row.has_source);
    // A source turns its own bus into the slack. For the machine that regulates bus 1 this is bus
    // 2, and bus 1 ends as PQ.
    CHECK(circuit.get_simulation_indices().types == row.types);
  }
}

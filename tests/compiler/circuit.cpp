/*
 * Checks what a circuit sums up for its buses and how events change it, mostly on circuits filled
 * in by hand, so that the numbers don't depend on a compiled grid. Events find their device by
 * idtag, alter the circuit in place and return the change of power at each bus, where a gain is
 * positive. Cases therefore start from a new circuit or a copy, unless a sequence of events is
 * what they test.
 */
#include <doctest/doctest.h>

#include "engine/compiler/compile.hpp"
#include "engine/devices/groups.hpp"
#include "tests/grids.hpp"

using namespace zelk;
using namespace zelk::test;

namespace {

/// Three buses and one device of each kind: 50 MW generated and 30 MW drawn at bus 1, 100 MW from bus 0 to bus 2.
NumericalCircuit small_circuit() {
  NumericalCircuit circuit({.nbus = 3, .nhvdc = 1, .nload = 1, .ngen = 1, .nbatt = 1, .nshunt = 1});
  circuit.hvdc_data.set_bus_from_to(0, 0, 2);
  circuit.hvdc_data.Pset[0] = 100.0;
  circuit.hvdc_data.idtag.set(0, "link");
  circuit.generator_data.p[0] = 50.0;
  circuit.generator_data.q[0] = 5.0;
  circuit.generator_data.qmax[0] = 20.0;
  circuit.generator_data.controllable[0] = 1;
  circuit.generator_data.idtag.set(0, "generator");
  circuit.load_data.S[0] = {30.0, 10.0};
  circuit.load_data.idtag.set(0, "load");
  circuit.shunt_data.Y[0] = {2.0, 0.0};
  circuit.shunt_data.idtag.set(0, "shunt");
  // The battery shares the generator's idtag but has no power, so the changes expected of
  // "generator" below appear only if the event reaches the generator.
  circuit.battery_data.idtag.set(0, "generator");
  circuit.bus_data.idtag.set(2, "bus");
  // `ones` serves twice here: as an index it puts the device at bus 1, as a flag it turns the
  // device on.
  const auto place = [](auto& devices) {
    devices.bus_idx.ones();
    devices.active.ones();
  };
  place(circuit.generator_data);
  place(circuit.battery_data);
  place(circuit.load_data);
  place(circuit.shunt_data);
  return circuit;
}

}  // namespace

TEST_CASE("powers and limits of the buses") {
  NumericalCircuit circuit = small_circuit();
  circuit.hvdc_data.active[0] = 0;
  // 50 + 5j generated less 30 + 10j drawn. The per-unit values below are on a base of 100 MVA. Bus
  // 0 has no unit that controls its voltage, so its limits are 1e20 either way, which bounds
  // nothing.
  CHECK(circuit.get_power_injections()[1] == std::complex(20.0, -5.0));
  CHECK(circuit.get_power_injections_pu()[1] == std::complex(0.2, -0.05));
  CHECK(circuit.get_yshunt_bus_pu()[1] == 0.02);
  const auto [Qmax, Qmin] = circuit.get_reactive_power_limits();
  CHECK(Qmax[1] == 0.2);
  CHECK(Qmin[1] == 0.0);
  CHECK(Qmax[0] == 1e20);
  CHECK(Qmin[0] == -1e20);
  circuit.generator_data.active[0] = 0;
  CHECK(circuit.get_power_injections()[1] == std::complex(-30.0, -10.0));
  CHECK(circuit.get_reactive_power_limits().first[1] == 1e20);
  // An index of -1 means no bus: the load is left out of the sums instead of being looked up.
  circuit.load_data.bus_idx[0] = -1;
  CHECK(circuit.get_power_injections()[1] == 0.0);
}

TEST_CASE("a circuit without anything answers too") {
  NumericalCircuit circuit;
  CHECK(circuit.get_power_injections().empty());
  CHECK(circuit.get_admittance_matrices().Ybus.n_elem == 0);
  CHECK(circuit.get_connectivity_matrices().Cf.n_elem == 0);
  CHECK(circuit.get_simulation_indices().vd.empty());
  CHECK(circuit.find_device_by_idtag("").kind == DeviceKindCode::NotFound);
}

TEST_CASE("events change the circuit and say what each bus gains") {
  struct Row {
    const char* device;
    ContingencyOperationTypes prop;
    double value;
    arma::vec change;
  };
  constexpr auto active = ContingencyOperationTypes::Active;
  constexpr auto percentage = ContingencyOperationTypes::PowerPercentage;
  // A percentage is what remains, not what is lost: 80 takes 10 of the generator's 50 MW away. A
  // load that drops from 30 to 15 MW is a gain of 15, and the link gives back at bus 0 what bus 2
  // no longer gets. Turning on what is on changes nothing, and neither does an idtag that nobody
  // has.
  const Row rows[] = {
      {"generator", percentage, 80.0, {0, -10, 0}},
      {"generator", active, 0.0, {0, -50, 0}},
      {"generator", active, 1.0, {0, 0, 0}},
      {"load", percentage, 50.0, {0, 15, 0}},
      {"load", active, 0.0, {0, 30, 0}},
      {"shunt", active, 0.0, {0, 2, 0}},
      {"link", percentage, 50.0, {50, 0, -50}},
      {"link", active, 0.0, {100, 0, -100}},
      {"bus", percentage, 50.0, {0, 0, 0}},
      {"unknown", active, 0.0, {0, 0, 0}},
  };
  for (const Row& row : rows) {
    CAPTURE(row.device);
    NumericalCircuit circuit = small_circuit();
    const std::vector events{std::make_shared<Contingency>(
        ContingencyArgs{.device_idtag = row.device, .prop = row.prop, .value = row.value})};
    const arma::cx_vec before = circuit.get_power_injections();
    CHECK(arma::approx_equal(circuit.apply_contingencies(events), row.change, "absdiff", 1e-12));
    if (row.prop != percentage) continue;
    // `true` takes the event back: 40 MW at 80 per cent become 50 again, and the change has the
    // opposite sign.
    CHECK(arma::approx_equal(circuit.set_contingencies_status(events, true), -row.change, "absdiff", 1e-12));
    CHECK(arma::approx_equal(circuit.get_power_injections(), before, "absdiff", 1e-12));
  }
}

TEST_CASE("a unit has the reactive limits of the power that an event leaves it") {
  MultiCircuit grid = two_buses();
  add_generator(grid, {.bus = grid.buses[1],
                       .idtag = "unit",
                       .P = 100.0,
                       .q_points = {{0.0, -10.0, 10.0}, {100.0, -20.0, 50.0}},
                       .use_reactive_power_curve = true});
  Logger logger;
  NumericalCircuit circuit = compile(grid, logger);
  // The event looks the unit up by idtag, so the idtags have to be in the circuit before it is
  // applied.
  fill_idtags(grid, circuit);
  circuit.apply_contingencies({std::make_shared<Contingency>(
      ContingencyArgs{.device_idtag = "unit", .prop = ContingencyOperationTypes::PowerPercentage, .value = 50.0})});
  // The points are P, Qmin and Qmax. At 50 MW, halfway between them, the limits are (-10 - 20) / 2
  // = -15 and (10 + 50) / 2 = 30.
  CHECK(circuit.generator_data.qmin[0] == -15.0);
  CHECK(circuit.generator_data.qmax[0] == 30.0);

  grid.generators[0]->q_curve = GeneratorQCurve();
  CHECK_THROWS_WITH(compile(grid, logger), "The reactive power curve has no points.");
}

TEST_CASE("a device that is off takes all its power along, whatever its kind") {
  NumericalCircuit circuit = small_circuit();
  // The battery needs an idtag of its own, or the generator would answer for it, and a power, or
  // its change would be zero.
  circuit.battery_data.idtag.set(0, "battery");
  circuit.battery_data.p[0] = 5.0;
  for_each_record([&](const auto& record) {
    using enum DeviceKindCode;
    if (record.kind == NotFound || record.kind == Branch || record.kind == Bus || record.kind == Vsc) return;
    if constexpr (requires { (circuit.*record.data).idtag; }) {
      CAPTURE(std::string(record.name));
      const auto apply = [&](ContingencyOperationTypes prop) {
        const ContingencyArgs args{.device_idtag = (circuit.*record.data).idtag[0], .prop = prop, .value = 0.0};
        // The event goes to a temporary copy, so both ways of losing the power start from the same
        // circuit.
        return NumericalCircuit(circuit).apply_contingencies({std::make_shared<Contingency>(args)});
      };
      const arma::vec change = apply(ContingencyOperationTypes::Active);
      // Without this, two changes of zero would pass as equal.
      CHECK(arma::any(change));
      CHECK(arma::approx_equal(change, apply(ContingencyOperationTypes::PowerPercentage), "absdiff", 1e-12));
    }
  });
}

TEST_CASE("a bus is held no longer than the unit that held it runs") {
  using enum BusMode;
  NumericalCircuit circuit({.nbus = 4, .ngen = 3});
  GeneratorData& units = circuit.generator_data;
  units.idtag = std::vector<std::string>{"local", "second", "remote"};
  units.bus_idx = {1, 1, 2};
  units.controllable_bus_idx = {-1, -1, 3};
  units.installed_p = {10.0, 20.0, 30.0};
  units.active.ones();
  units.controllable.ones();
  circuit.bus_data.installed_power = {0.0, 30.0, 30.0, 0.0};
  circuit.bus_data.set_type(0, Slack);
  circuit.bus_data.set_type(1, PV);
  circuit.bus_data.set_type(2, P);
  circuit.bus_data.set_type(3, PQV);
  // The calls build on one another, as each event stays in the circuit. The types set above have
  // to fit the units: two hold bus 1, and the one at bus 2 holds bus 3 from afar, which makes them
  // P and PQV.
  const auto turn = [&](const char* unit, bool on) {
    circuit.apply_contingencies(
        {std::make_shared<Contingency>(ContingencyArgs{.device_idtag = unit, .value = on * 1.0})});
    return circuit.bus_data.bus_types;
  };
  CHECK(turn("local", false) == std::vector{Slack, PV, P, PQV});
  CHECK(circuit.bus_data.installed_power[1] == 20.0);
  CHECK(turn("second", false) == std::vector{Slack, PQ, P, PQV});
  CHECK(turn("remote", false) == std::vector{Slack, PQ, PQ, PQ});
  CHECK(turn("remote", true) == std::vector{Slack, PQ, P, PQV});
  CHECK(turn("local", true) == std::vector{Slack, PV, P, PQV});

  // The second unit is off at this point and the other two are on. Once it runs, it holds bus 3
  // locally and the remote unit loses its hold, so bus 2 becomes PQ. When it stops, the remote
  // unit takes over again.
  units.bus_idx[1] = 3;                                           // at the bus that another one regulates from afar
  CHECK(turn("second", true) == std::vector{Slack, PV, PQ, PV});  // it comes first
  CHECK(turn("second", false) == std::vector{Slack, PV, P, PQV});
}

TEST_CASE("events on a copy leave the circuit alone") {
  const NumericalCircuit circuit = small_circuit();
  NumericalCircuit copy = circuit;
  copy.set_remedial_actions_status({std::make_shared<RemedialAction>(RemedialActionArgs{.device_idtag = "bus"})},
                                   false);
  CHECK(copy.bus_data.active[2] == 0);
  CHECK(circuit.bus_data.active[2] == 1);
  CHECK_THROWS_AS(copy.set_contingencies_status({nullptr}, false), std::invalid_argument);

  // At 0 per cent nothing of the load is left to scale up again, so taking this event back is
  // refused.
  const std::vector shed{std::make_shared<Contingency>(
      ContingencyArgs{.device_idtag = "load", .prop = ContingencyOperationTypes::PowerPercentage, .value = 0.0})};
  CHECK(copy.apply_contingencies(shed)[1] == 30.0);
  CHECK_THROWS_AS(copy.set_contingencies_status(shed, true), std::invalid_argument);
}

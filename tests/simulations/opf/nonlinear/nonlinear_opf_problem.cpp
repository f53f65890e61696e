/*
 * Tests the optimal power flow as a nonlinear program: its derivatives, its balance equations and
 * the point it starts from. One large grid with many kinds of devices is compiled into a single
 * island, from which a model and then a problem are made. That problem is checked against finite
 * differences and against a solved power flow. Two smaller grids look only at the angles and
 * voltages of the model's start.
 */
#include "engine/simulations/opf/nonlinear/nonlinear_opf_problem.hpp"

#include <doctest/doctest.h>

#include "engine/compiler/compile.hpp"
#include "engine/devices/dc_line.hpp"
#include "engine/devices/vsc.hpp"
#include "engine/simulations/opf/nonlinear/opf_start.hpp"
#include "engine/simulations/power_flow/power_flow.hpp"
#include "tests/grids.hpp"
#include "tests/simulations/opf/nonlinear/check_derivatives.hpp"

using namespace zelk;
using namespace zelk::test;

namespace {

/// Two AC areas that an HVDC line, and converters around a DC line, join. Every kind of device is there, with taps and
/// nominal voltages that are not those of the buses.
MultiCircuit grid_with_everything() {
  // Tests below reach into this grid by position: buses[2] is the bus "3", generators[1] the one
  // at bus "4", and vscs[0] and vscs[1] the two converters. Adding a device ahead of these shifts
  // them.
  MultiCircuit grid = empty_grid();
  const auto bus = [&](const char* name, BusArgs args = {}) {
    args.name = name;
    return add_bus(grid, std::move(args));
  };
  const auto b1 = bus("1", {.is_slack = true});
  const auto b2 = bus("2");
  // Equal limits leave this voltage no freedom, so a pinned value is among the cases.
  const auto b3 = bus("3", {.vmin = 1.02, .vmax = 1.02});
  const auto b4 = bus("4");
  const auto b5 = bus("5");
  const auto dc1 = bus("DC 1", {.is_dc = true});
  const auto dc2 = bus("DC 2", {.is_dc = true});

  add_line(grid, {.name = "12", .bus_from = b1, .bus_to = b2, .r = 0.01, .x = 0.1, .b = 0.02, .rate = 60.0});
  add_line(grid, {.name = "45", .bus_from = b4, .bus_to = b5, .r = 0.01, .x = 0.1, .b = 0.02, .rate = 60.0});
  // The three transformers cover the ways a tap can be free: module and angle together, only the
  // module, only the angle.
  add_transformer(grid, {.name = "both taps",
                         .bus_from = b2,
                         .bus_to = b3,
                         .HV = 10.5,
                         .LV = 9.8,
                         .rate = 80.0,
                         .r = 0.01,
                         .x = 0.08,
                         .g = 0.003,
                         .b = 0.02,
                         .tap_module = 1.03,
                         .tap_phase = 0.05,
                         .tap_module_control_mode = TapModuleControl::Vm,
                         .tap_phase_control_mode = TapPhaseControl::Pf});
  add_transformer(grid, {.name = "module",
                         .bus_from = b1,
                         .bus_to = b3,
                         .r = 0.01,
                         .x = 0.07,
                         .g = 0.003,
                         .tap_module_control_mode = TapModuleControl::Qt});
  add_transformer(grid, {.name = "angle",
                         .bus_from = b3,
                         .bus_to = b1,
                         .HV = 10.2,
                         .LV = 10.0,
                         .rate = 50.0,
                         .x = 0.09,
                         .tap_module = 0.97,
                         .tap_phase_control_mode = TapPhaseControl::Pt});

  const auto behind = bus("behind a switch");
  // The switch joins the same two buses as the transformer below. Where both become one bus, that
  // transformer begins and ends there, and since its tap is not neutral it still has a flow of its
  // own.
  add(grid, grid.switches, SwitchArgs{.bus_from = b5, .bus_to = behind});
  add_transformer(grid, {.name = "bypassed",
                         .bus_from = b5,
                         .bus_to = behind,
                         .rate = 50.0,
                         .r = 0.01,
                         .x = 0.1,
                         .b = 0.05,
                         .tap_module = 1.03,
                         .tap_phase = 0.02});

  // These two lines and the converters around the DC line are the only ties between buses 1 to 3
  // and buses 4 and 5. The second line has a fixed set point, so its power is given.
  add(grid, grid.hvdc_lines, HvdcLineArgs{.bus_from = b2, .bus_to = b4, .rate = 30.0});
  add(grid, grid.hvdc_lines, HvdcLineArgs{.bus_from = b1, .bus_to = b5, .pset = 5.0, .dispatchable = false});
  add(grid, grid.dc_lines, DcLineArgs{.bus_from = dc1, .bus_to = dc2, .r = 0.02, .rate = 40.0});
  add(grid, grid.vscs, VscArgs{.bus_from = dc1, .bus_to = b2, .rate = 50.0});
  add(grid, grid.vscs, VscArgs{.bus_from = dc2, .bus_to = b4});

  add_generator(grid, {.bus = b1, .P = 30.0, .Qmin = -50.0, .Qmax = 50.0, .Snom = 120.0, .Pmax = 100.0, .Cost2 = 0.1});
  // Pmin equals Pmax, which pins the power at 20. The next unit is not dispatched at all, and the
  // one after it feeds a DC bus.
  add_generator(grid, {.bus = b4, .Qmin = -50.0, .Qmax = 50.0, .Snom = 90.0, .Pmin = 20.0, .Pmax = 20.0, .Cost = 30.0});
  add_generator(grid, {.bus = b5, .P = 10.0, .Q = 3.0, .enabled_dispatch = false});
  add_generator(grid, {.bus = dc1, .Pmax = 10.0, .Cost = 5.0});
  add(grid, grid.batteries, BatteryArgs{.bus = b5, .P = 4.0, .Q = 1.0});
  add_load(grid, {.bus = b2, .G = 5.0, .B = 2.0, .Ir = 6.0, .Ii = 3.0, .P = 30.0, .Q = 10.0});
  add_load(grid, {.bus = b5, .P = 40.0, .Q = 10.0});
  add_shunt(grid, {.bus = b3, .G = 1.0, .B = 7.0});
  add(grid, grid.controllable_shunts, ControllableShuntArgs{.bus = b5, .number_of_steps = 4, .b_per_step = 10.0});
  return grid;
}

// Spreads values between middle - distance and middle + distance without a random generator, so
// that a failure can be repeated. The first is middle + 0.84 * distance, as sin(1) is about 0.84.
arma::vec scattered(std::size_t n, double middle, double distance) {
  arma::vec values(n);
  for (std::size_t i = 0; i < n; ++i) values[i] = middle + distance * std::sin(static_cast<double>(7 * i + 1));
  return values;
}

NumericalCircuit only_island(const MultiCircuit& grid) {
  Logger logger;
  auto islands = compile(grid, logger).split_into_islands(logger, true, true);
  // Makes sure that islands[0] exists, and that no part of the grid has been split off and would
  // go untested.
  REQUIRE(islands.size() == 1);
  return std::move(islands[0]);
}

}  // namespace

TEST_CASE("The derivatives of a grid with everything are those of its functions") {
  const NumericalCircuit island = only_island(grid_with_everything());
  for (const AcOpfMode mode : {AcOpfMode::ACOPFstd, AcOpfMode::ACOPFslacks}) {
    CAPTURE(mode);
    OpfModel model = make_opf_model(island, {.acopf_mode = mode, .ips_control_q_limits = true});
    // Set before the model is moved into the problem. The two rounds thus cover both values of the
    // flag as well as both modes.
    model.has_exact_currents = mode == AcOpfMode::ACOPFslacks;
    NonlinearOpfProblem problem(std::move(model));
    for (const auto places : OpfPlaces::columns()) {
      // A place below zero marks a device without that variable. Every kind of variable must occur
      // at least once, or its derivatives would pass without being tested.
      CHECK(std::ranges::any_of(problem.model().variable.*places, [](OpfIndex place) { return place >= 0; }));
    }
    const arma::vec start = problem.start();
    NlpFunctionValues values;
    // Evaluated only to learn how many equalities and inequalities there are, which sets the
    // lengths of the multipliers.
    problem.evaluate(start, values);
    // The point is moved off the start by up to 0.05, so that terms which vanish there show up.
    // Lambda takes both signs within -1.5 and 2.5, while mu stays between 0.5 and 2.5, positive as
    // multipliers of inequalities are.
    check_derivatives(problem, start + scattered(start.n_elem, 0.0, 0.05), scattered(values.g.n_elem, 0.5, 2.0),
                      scattered(values.h.n_elem, 1.5, 1.0));
  }
}

TEST_CASE("What a power flow has solved balances, with the same flows") {
  MultiCircuit grid = grid_with_everything();
  // Opens two ranges that were pinned, the voltage at 1.02 and the power at 20, since a power flow
  // may settle elsewhere.
  grid.buses[2]->vmin = 0.9;
  grid.generators[1]->Pmax.fill(100.0);
  for (std::size_t k = 0; k < 2; ++k) {
    // The first converter holds the DC voltage and the second sets a power. Something has to hold
    // that voltage, so that the remaining power on the DC side can balance.
    grid.vscs[k]->control1.fill(k == 0 ? ConverterControlType::Vm_dc : ConverterControlType::P_ac);
    grid.vscs[k]->control1_val.fill(k == 0 ? 1.02 : 15.0);
    grid.vscs[k]->control2.fill(ConverterControlType::Q_ac);
    grid.vscs[k]->control2_val.fill(5.0);
  }
  const NumericalCircuit island = only_island(grid);
  const NumericPowerFlowResults solution = multi_island_pf_nc(island, {});
  REQUIRE(solution.converged);

  NonlinearOpfProblem problem(make_opf_model(island, {}));
  // From here on start() returns the solved power flow, so the equalities below are evaluated at
  // that point.
  problem.start_at(opf_point_of(problem.model(), solution));
  NlpFunctionValues values;
  problem.evaluate(problem.start(), values);
  for (std::size_t k = 0; k < values.g.n_elem; ++k) {
    INFO(problem.equality_name(k));
    CHECK(std::abs(values.g[k]) < 1e-6);
  }
  const OpfFlows flows = problem.flows_at(problem.start());
  // The problem counts in per unit, the power flow in MVA, hence the factor Sbase.
  CHECK(arma::abs(flows.Sf * island.Sbase - solution.Sf).max() < 1e-6);
  CHECK(arma::abs(flows.St * island.Sbase - solution.St).max() < 1e-6);
}

TEST_CASE("The start turns with the transformers, and slack buses stay at angle zero") {
  constexpr double turn = 2.6;
  MultiCircuit grid = empty_grid();
  for (const bool is_slack : {false, false, true, true}) add_bus(grid, {.is_slack = is_slack});
  // A chain of four buses in which only the middle transformer turns the angle. Buses 2 and 3 are
  // slack and stay at zero, so bus 1 has to start at 2.6 to cancel the turn, and bus 0 follows it.
  // A flat start would leave the whole 2.6 across that transformer.
  for (std::size_t i = 0; i < 3; ++i) {
    const double tap_phase = i == 1 ? turn : 0.0;
    add_transformer(grid, {.bus_from = grid.buses[i], .bus_to = grid.buses[i + 1], .x = 0.1, .tap_phase = tap_phase});
  }
  const NumericalCircuit island = only_island(grid);
  const OpfModel model = make_opf_model(island, {});
  const arma::vec expected{turn, turn, 0.0, 0.0};
  CHECK(arma::abs(model.start.Va - expected).max() < 1e-9);
}

TEST_CASE("The start drives little power through a coupler, whatever the voltage limits of its ends") {
  MultiCircuit grid = empty_grid();
  const auto a = add_bus(grid, {.vmin = 1.0, .vmax = 1.1, .is_slack = true});
  const auto b = add_bus(grid, {.vmin = 0.9, .vmax = 1.08});
  const auto held = add_bus(grid, {.vmin = 1.02, .vmax = 1.02});
  // Starting in the middle of their limits, at 1.05 and 0.99, the two ends would differ by 0.06,
  // which over a reactance of 1e-4 drives about 600 per unit. A difference below 1e-5 keeps that
  // near 0.1.
  add_line(grid, {.bus_from = a, .bus_to = b, .r = 0.0, .x = 1e-4});
  add_line(grid, {.bus_from = b, .bus_to = held, .r = 0.0, .x = 10.0});
  const NumericalCircuit island = only_island(grid);
  const arma::vec Vm = make_opf_model(island, {}).start.Vm;
  CHECK(std::abs(Vm[0] - Vm[1]) < 1e-5);
  // The weak line to the held bus is the only other tie, so the coupled pair should settle close
  // to 1.02. The held bus itself must match exactly, as its limits are equal.
  CHECK(Vm[1] == doctest::Approx(1.02).epsilon(0.005));
  CHECK(Vm[2] == 1.02);
}

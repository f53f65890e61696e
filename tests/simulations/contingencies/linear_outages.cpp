/*
 * Checks the flows that a linear step predicts after an outage, against values worked out by hand
 * and against a full power flow of the grid without the device. Each case compiles a small grid
 * and solves it once with everything in service. That solution feeds the step, and the step's
 * network feeds the factors of the branches that fail. The answer is either flows or a refusal,
 * and the cases check both. Branches and units go by position, so the order in which a test adds
 * them matters.
 */
#include "engine/simulations/contingencies/linear_outages.hpp"

#include <doctest/doctest.h>

#include <random>

#include "engine/core/units.hpp"
#include "engine/devices/dc_line.hpp"
#include "engine/devices/vsc.hpp"
#include "engine/simulations/power_flow/multi_island_pf.hpp"
#include "engine/simulations/power_flow/power_flow.hpp"
#include "tests/grids.hpp"

using namespace zelk;
using namespace zelk::test;

namespace {

/// A town draws 60 MW by three equal ways from a station. The third one is up to the test.
struct TownGrid {
  // Stands before the buses, as their initialisers add to it and members are built in the order of
  // their declaration.
  MultiCircuit grid = empty_grid();
  std::shared_ptr<Bus> station = add_bus(grid, {.name = "station", .is_slack = true});
  std::shared_ptr<Bus> town = add_bus(grid, {.name = "town"});

  TownGrid() {
    add_generator(grid, {.bus = station});
    add_load(grid, {.bus = town, .P = 60.0});
    // These become branches 0 and 1, so a third way that is a branch gets position 2.
    for (int i = 0; i < 2; ++i) add_line(grid, {.bus_from = station, .bus_to = town, .x = 0.1});
  }

  /// The flows, or why they don't follow from those before.
  std::expected<arma::vec, Reason> lose(const Outage& outage, SolverType solver = SolverType::NR) const {
    PowerFlowOptions options;
    options.solver_type = solver;
    Logger log;
    // Compiled anew at each call, so whatever a test changes in the grid between two calls counts
    // in the next one.
    const NumericalCircuit nc = compile(grid, log, 0, compile_options_for(options));
    const LinearStep step(nc, multi_island_pf_nc(nc, options), make_outage_network(nc), options);
    // Only the branches go into the factors. Units that fail reach the step with the outage
    // itself.
    OutageFactors factors{NetworkOutage(step.network(), outage.branches)};
    return step.flows_after(outage, factors);
  }
};

// The position counts among the devices of this kind from 0, not among all devices.
Outage loss_of_unit(DeviceKindCode kind, std::int64_t position) {
  return {.group = {}, .branches = {}, .units = {{.device = {position, kind}, .is_off = true}}};
}

}  // namespace

TEST_CASE("a line that follows the angles takes over its share, until it reaches its limit") {
  const auto lose_line = [](double rate, double set_point, SolverType solver) {
    TownGrid test;
    // The droop makes this line as stiff as an AC line with x = 0.1, so at a set point of 0 the
    // three ways carry 20 MW each.
    add(test.grid, test.grid.hvdc_lines,
        HvdcLineArgs{.bus_from = test.station,
                     .bus_to = test.town,
                     .rate = rate,
                     .pset = set_point,
                     .control_mode = HvdcControlType::type_0_free,
                     .angle_droop = 1000.0 * degree});
    return test.lose({.group = {}, .branches = {0}, .units = {}}, solver);
  };
  for (const SolverType solver : {SolverType::DC, SolverType::NR}) {
    // Two equal ways are left for 60 MW, which gives 30 MW each.
    CHECK(lose_line(100.0, 0.0, solver).value()[1] == doctest::Approx(30.0).epsilon(0.01));
    // The 20 MW before the outage fit below 25, but the 30 MW after it don't. The step refuses
    // instead of cutting the flow off at the limit.
    CHECK_FALSE(lose_line(25.0, 0.0, solver));
    // One that stands at its limit stays there.
    CHECK(lose_line(25.0, 50.0, solver).value()[1] == doctest::Approx(35.0).epsilon(0.01));
  }
}

TEST_CASE("lines that follow the angles lose as much as in a power flow of each outage") {
  PowerFlowOptions options;
  options.solver_type = SolverType::DC;
  for (unsigned seed = 0; seed < 50; ++seed) {
    CAPTURE(seed);
    std::mt19937 random(seed);
    const auto between = [&](double low, double high) {
      return std::uniform_real_distribution<double>(low, high)(random);
    };
    MultiCircuit grid = empty_grid();
    const auto buses = [&](std::size_t i) { return grid.buses[i % 6]; };
    for (std::size_t i = 0; i < 6; ++i) {
      add_bus(grid, {.is_slack = i == 0});
      add_generator(grid, {.bus = buses(i), .P = between(0.0, 40.0), .Snom = between(10.0, 90.0)});
      add_load(grid, {.bus = buses(i), .P = between(0.0, 40.0)});
    }
    std::vector<Profile<bool>*> in_service;
    for (std::size_t i = 0; i < 8; ++i) {
      // The first six lines close a ring, and the last two cross it from bus 0 to 3 and from 1 to
      // 4. No single outage can split the grid.
      const auto to = buses(i < 6 ? i + 1 : i + 3);
      in_service.push_back(&add_line(grid, {.bus_from = buses(i), .bus_to = to, .x = between(0.05, 0.5)})->active);
    }
    for (std::size_t i = 0; i < 2; ++i) {
      const HvdcLineArgs args{.bus_from = buses(i),
                              .bus_to = buses(i + 2),
                              .rate = 1000.0,
                              .pset = between(-20.0, 20.0),
                              .r = 0.2,
                              .control_mode = HvdcControlType::type_0_free,
                              .angle_droop = between(1.0, 10.0)};
      in_service.push_back(&add(grid, grid.hvdc_lines, args)->active);
    }
    options.distributed_slack = seed % 2 == 0;
    const auto solve = [&](const NumericalCircuit& nc) { return multi_island_pf_nc(nc, options); };
    const auto compiled = [&] {
      Logger log;
      return compile(grid, log, 0, compile_options_for(options));
    };
    const NumericalCircuit nc = compiled();
    const LinearStep step(nc, solve(nc), make_outage_network(nc), options);
    for (std::size_t k = 0; k < in_service.size(); ++k) {
      CAPTURE(k);
      const Outage outage = k < 8 ? Outage{.group = {}, .branches = {k}, .units = {}}
                                  : loss_of_unit(DeviceKindCode::Hvdc, static_cast<std::int64_t>(k) - 8);
      OutageFactors factors{NetworkOutage(step.network(), outage.branches)};
      const auto flows = step.flows_after(outage, factors);
      REQUIRE(flows);
      // The reference compiles the grid without the device. It must be back in service before the
      // next pass, which expects one outage at a time.
      in_service[k]->fill(false);
      const NumericPowerFlowResults expected = solve(compiled());
      in_service[k]->fill(true);
      REQUIRE(expected.converged);
      CHECK(arma::approx_equal(*flows, arma::real(expected.Sf), "absdiff", 1e-8));
    }
  }
}

TEST_CASE("a phase shifter that regulates holds its flow, and in the DC power flow its angle") {
  TownGrid test;
  const auto shifter = add_transformer(test.grid, {.bus_from = test.station, .bus_to = test.town, .x = 0.1});
  shifter->tap_phase_control_mode.fill(TapPhaseControl::Pf);
  shifter->Pset.fill(10.0);
  const Outage line{.group = {}, .branches = {0}, .units = {}};
  // The shifter is branch 2. It keeps its 10 MW and the line that is left takes the other 50.
  CHECK(test.lose(line).value()[2] == doctest::Approx(10.0).epsilon(0.01));
  // With its angle fixed it is just another way with x = 0.1, so both carry half of 60 MW.
  CHECK(test.lose(line, SolverType::DC).value()[2] == doctest::Approx(30.0));
  // The line's flow exceeds the shifter's by 25 - 10 = 15 MW before the outage and by 50 - 10 = 40
  // MW after it. On a base of 100 MVA this takes 0.015 and 0.04 rad, and the second is beyond the
  // maximum.
  shifter->tap_phase_max = 0.03;
  CHECK_FALSE(test.lose(line));
}

TEST_CASE("a bank that takes active power may be switched when a line fails") {
  for (const double conductance : {0.0, 1.0}) {
    TownGrid test;
    add(test.grid, test.grid.controllable_shunts,
        ControllableShuntArgs{.bus = test.town,
                              .number_of_steps = 2,
                              .g_per_step = conductance,
                              .b_per_step = 10.0,
                              .control_mode = ShuntControlMode::Discrete});
    const auto flows = test.lose({.group = {}, .branches = {0}, .units = {}});
    // Without conductance a switched step changes reactive power only, and the linear flows stand.
    // With it the active power could change, so there must be no answer.
    CHECK(flows.has_value() == (conductance == 0.0));
  }
}

TEST_CASE("converters keep their power unless the outage reaches them") {
  using enum ConverterControlType;
  TownGrid test;
  const auto village = add_bus(test.grid, {.name = "village"});
  const auto port = add_bus(test.grid, {.name = "port"});
  add_line(test.grid, {.bus_from = test.town, .bus_to = village, .x = 0.1});
  add_line(test.grid, {.bus_from = test.town, .bus_to = port, .x = 0.1});
  const auto near = add_bus(test.grid, {.name = "near", .is_dc = true});
  const auto far = add_bus(test.grid, {.name = "far", .is_dc = true});
  add(test.grid, test.grid.dc_lines, DcLineArgs{.bus_from = near, .bus_to = far, .r = 0.001});
  const auto add_converter = [&](auto dc, auto ac, ConverterControlType control, double value) {
    const VscArgs args{.bus_from = dc, .bus_to = ac, .control1 = control, .control2 = Q_ac, .control1_val = value};
    return add(test.grid, test.grid.vscs, args);
  };
  // Converter 0 holds the DC voltage and converter 1 feeds 20 MW into the port, whence it flows on
  // to the town.
  add_converter(near, test.station, Vm_dc, 1.0);
  const auto last = add_converter(far, port, P_ac, -20.0);

  const auto lose_branch = [&](arma::uword k) { return test.lose({.group = {}, .branches = {k}, .units = {}}); };
  // The converters still bring 20 of the 60 MW, so the last line from the station carries 40.
  CHECK(lose_branch(0).value()[1] == doctest::Approx(40.0).epsilon(0.01));
  CHECK(lose_branch(2));        // the village, which has no converter
  CHECK_FALSE(lose_branch(3));  // the port
  CHECK_FALSE(lose_branch(4));  // the cable
  CHECK_FALSE(test.lose(loss_of_unit(DeviceKindCode::Vsc, 0)));
  // Bus 2 is the village. Losing its line is fine, but losing the bus itself is refused.
  CHECK_FALSE(test.lose(loss_of_unit(DeviceKindCode::Bus, 2)));
  // A converter that holds an angle no longer has a fixed power, so even the outage that worked
  // above gets no answer.
  last->control1.fill(Va_ac);
  CHECK_FALSE(lose_branch(0));
}

/*
 * Solves small grids whose answers can be worked out or bounded by hand, and checks which device
 * ends up holding which voltage or sitting at which limit. A grid usually starts as a chain of
 * buses, gets its machines, loads, taps or shunts, and goes through run, which compiles it and
 * solves its islands. Results are read back by the order in which things were added, so gen_q[0]
 * belongs to the first machine. Powers are in MW and MVAr on a base of 100 MVA, so 60 MVAr count
 * as 0.6 per unit.
 */
#include <doctest/doctest.h>

#include <limits>
#include <set>
#include <string>

#include "engine/compiler/compile.hpp"
#include "engine/devices/dc_line.hpp"
#include "engine/devices/switch.hpp"
#include "engine/simulations/investments/supply.hpp"
#include "engine/simulations/power_flow/controls/reactive_limits.hpp"
#include "engine/simulations/power_flow/power_flow.hpp"
#include "engine/simulations/power_flow/power_flow_3ph.hpp"
#include "tests/grids.hpp"

using namespace zelk;
using namespace zelk::test;

namespace {

constexpr double X = 0.1;
// The linear methods, DC and LACPF, are not among them.
constexpr SolverType iterative_solvers[] = {
    SolverType::NR,  SolverType::LM, SolverType::PowellDogLeg, SolverType::GAUSS, SolverType::FASTDECOUPLED,
    SolverType::HELM};

/// Gauss and Seidel take thousands of steps to pass next to no impedance.
constexpr SolverType solvers_by_matrix[] = {SolverType::NR, SolverType::LM, SolverType::PowellDogLeg,
                                            SolverType::FASTDECOUPLED};

/// A slack bus at 1 per unit, then one bus after the other, each over a reactance of 0.1 per unit on 100 MVA.
MultiCircuit chain(std::size_t buses) {
  // The tests rely on the order made here: bus i has index i in the results, and grid.lines[i]
  // joins buses i and i + 1.
  MultiCircuit grid = empty_grid();
  add_bus(grid, {.name = "0", .is_slack = true});
  for (std::size_t i = 1; i < buses; ++i) {
    add_bus(grid, {.name = std::to_string(i)});
    add_line(grid, {.bus_from = grid.buses[i - 1], .bus_to = grid.buses[i], .r = 0.0, .x = X});
  }
  return grid;
}

// Gauss gets 1000 iterations where the others get 50, because it gains far less with each of them.
PowerFlowOptions with_limits(SolverType solver = SolverType::NR) {
  PowerFlowOptions options;
  options.solver_type = solver;
  // With retries another method could step in, and the failure of the one under test would go
  // unseen.
  options.retry_with_other_methods = false;
  options.max_iter = solver == SolverType::GAUSS ? 1000 : 50;
  options.tolerance = 1e-9;
  options.control_q = true;
  return options;
}

// What compile logs is dropped here. Messages of the solution itself stay in the logger of the
// results.
NumericPowerFlowResults run(const MultiCircuit& grid, const PowerFlowOptions& options = with_limits()) {
  Logger logger;
  return multi_island_pf_nc(compile(grid, logger), options);
}

/// Names each mode in which a device leaves the voltage of its bus where another one has left it.
template <typename Mode, typename AddDevice>
std::string modes_alike(AddDevice&& add_device) {
  // Each mode gets a fresh grid, and its voltage, rounded to 1e-5 per unit, goes into a set. The
  // insertion fails if an earlier mode left the same voltage, so the later one of such a pair is
  // named. A single mode that does nothing passes; a second one is caught, as both leave the
  // voltage that the load alone makes.
  std::string alike;
  std::set<long> voltages;
  for (const EnumMember& member : enum_members<Mode>()) {
    MultiCircuit grid = chain(2);
    add_load(grid, {.bus = grid.buses[1], .Q = 60.0});
    add_device(grid, grid.buses[1], Mode(member.value));
    const double Vm = std::abs(run(grid).V[1]);
    if (!voltages.insert(std::lround(1e5 * Vm)).second) alike += member.name;
  }
  return alike;
}

}  // namespace

TEST_CASE("each control mode does something of its own, as one that nobody handles does not") {
  // Comparing with an empty string, rather than testing for emptiness, makes a failure print the
  // names of the modes.
  CHECK(modes_alike<GeneratorControlMode>([](MultiCircuit& grid, const std::shared_ptr<Bus>& bus, auto mode) {
          add_generator(grid, {.bus = bus, .Qmin = -100.0, .Qmax = 100.0, .control_mode = mode});
        }) == "");
  // The numbers force a regulating mode to act: with the initial B = 15 the load of 60 MVAr pulls
  // the bus down to about 0.951, below vmin = 0.97.
  CHECK(modes_alike<ShuntControlMode>([](MultiCircuit& grid, const std::shared_ptr<Bus>& bus, auto mode) {
          add(grid, grid.controllable_shunts,
              ControllableShuntArgs{.bus = bus,
                                    .number_of_steps = 4,
                                    .b_per_step = 15.0,
                                    .B = 15.0,
                                    .vmin = 0.97,
                                    .control_mode = mode,
                                    .bmax = 100.0});
        }) == "");
}

TEST_CASE("a machine holds its voltage as long as its reactive power suffices, worked out by hand") {
  // Bus 1 draws P + jQ = 0.6 + j0.6 - jq: sin δ = P X / V, Q = (V cos δ - V²) / X. At V = 1 that is q = 0.61802,
  // and V² = (1 - 2QX + √((1 - 2QX)² - 4X²(P² + Q²))) / 2 where q is given.
  const struct {
    // In the row "too little" the 30 MVAr of the machine leave Q = 0.6 - 0.3 = 0.3, so V² = (0.94
    // + √(0.8836 - 0.018)) / 2 = 0.93519 and V = 0.96705. In the next row Qmin = 70 exceeds the
    // 61.8 that are needed, so the surplus lifts the bus above 1.
    const char* name;
    double Qmin;
    double Qmax;
    double q;
    double V;
  } cases[] = {
      {"enough", -10.0, 100.0, 61.8016, 1.0},
      {"too little", -10.0, 30.0, 30.0, 0.967051},
      {"cannot go down far enough", 70.0, 100.0, 70.0, 1.008147},
      {"no choice", 50.0, 50.0, 50.0, 0.988033},
  };
  for (const auto& c : cases) {
    for (const SolverType solver : iterative_solvers) {
      CAPTURE(std::string(c.name));
      CAPTURE(solver_type_to_text(solver));
      MultiCircuit grid = chain(2);
      add_load(grid, {.bus = grid.buses[1], .P = 60.0, .Q = 60.0});
      add_generator(grid, {.bus = grid.buses[1], .Qmin = c.Qmin, .Qmax = c.Qmax});
      const auto results = run(grid, with_limits(solver));
      REQUIRE(results.converged);
      CHECK(results.gen_q[0] == doctest::Approx(c.q).epsilon(1e-5));
      CHECK(std::abs(results.V[1]) == doctest::Approx(c.V).epsilon(1e-6));
    }
  }
}

// The first solution has ample reserve and tells how much the machine needs. The others grant it
// just that much, so that holding the voltage and sitting at the limit are almost the same
// solution, and a rule that compares too sharply could switch between the two forever.
TEST_CASE("a machine that needs all that it has is as good at its limit as at its set point") {
  const auto solve = [](double Qmax, double tolerance) {
    MultiCircuit grid = chain(3);
    add_load(grid, {.bus = grid.buses[1], .P = 50.0, .Q = 50.0});
    add_generator(grid, {.bus = grid.buses[1], .Qmin = -100.0, .Qmax = Qmax});
    add_generator(grid, {.bus = grid.buses[2], .vset = 0.95, .Qmin = -10.0, .Qmax = 100.0});
    PowerFlowOptions options = with_limits();
    options.tolerance = tolerance;
    return run(grid, options);
  };
  const double needed = solve(1000.0, 1e-10).gen_q[0];
  for (const double tolerance : {1e-4, 1e-6, 1e-8, 1e-10}) {
    CAPTURE(tolerance);
    // The margin of 1e-6 MVAr is 1e-8 per unit, less than the error that the coarser tolerances
    // leave in the reactive power. Only convergence is checked, since either state of the machine
    // is right.
    CHECK(solve(needed + 1e-6, tolerance).converged);
  }
}

TEST_CASE("a machine at its limit gets its set point back when the voltage passes it") {
  // At first bus 1 pulls so hard that bus 2 has to hold its voltage down; then bus 1 meets its limit.
  MultiCircuit grid = chain(3);
  // Holding bus 1 at 1.05 between neighbours at 1.0 takes about 1.05 · 0.05 / 0.1 = 0.525 per unit
  // for each line, more than 100 MVAr in all, against a Qmax of 20. While bus 1 is still held,
  // some 50 MVAr flow on to bus 2, of which its load takes 10, so its machine would have to absorb
  // about 40 and meets its Qmin first.
  for (const std::size_t i : {1, 2}) {
    add_load(grid, {.bus = grid.buses[i], .P = 30.0, .Q = 10.0});
    add_generator(grid, {.bus = grid.buses[i], .P = 10.0, .vset = i == 1 ? 1.05 : 1.0, .Qmin = -20.0, .Qmax = 20.0});
  }
  for (const SolverType solver : iterative_solvers) {
    CAPTURE(solver_type_to_text(solver));
    const auto results = run(grid, with_limits(solver));
    REQUIRE(results.converged);
    CHECK(results.gen_q[0] == doctest::Approx(20.0));
    CHECK(std::abs(results.V[1]) < 1.05);
    // The machine at bus 2 must have left its lower limit again: it holds 1.0 with reactive power
    // to spare.
    CHECK(std::abs(results.V[2]) == doctest::Approx(1.0));
    CHECK(std::abs(results.gen_q[1]) < 20.0);
  }
}

TEST_CASE("machines that find no state to agree with say so") {
  MultiCircuit grid = chain(2);
  add_generator(grid, {.bus = grid.buses[1], .Qmin = -20.0, .Qmax = 20.0});
  Logger logger;
  const NumericalCircuit nc = compile(grid, logger);
  const auto admittances = std::make_shared<const AdmittanceMatrices>(nc.get_admittance_matrices());
  IslandProblem problem{nc,
                        admittances,
                        nc.get_simulation_indices(),
                        nc.get_power_injections_pu(),
                        nc.get_current_injections_pu(),
                        nc.get_admittance_injections_pu()};
  // The solutions are made up by the lambda below instead of a solver, so that act and agrees can
  // be tested by themselves.
  const arma::vec nothing(2, arma::fill::zeros);
  arma::cx_vec V(2, arma::fill::ones);
  ReactiveLimits limits(problem, V, {nothing, nothing, nothing}, true);
  // Whatever the machine does, the next solution asks for the opposite.
  const auto state = [&]() -> SolvedState {
    // As a PV bus the machine reads 0.5 per unit, 50 MVAr, which is beyond its Qmax of 20. Fixed
    // at the upper limit it reads 1.1, above its set point, and at the lower one 0.9, below it, so
    // either limit asks for the voltage back. The lambda reads the type and the injection anew at
    // each call, as act has left them.
    if (problem.indices.types[1] == BusMode::PV) return {{1.0, 1.0}, {{0.0, 0.0}, {0.0, 0.5}}, 1e-6};
    const double Q = problem.S[1].imag();
    return {{1.0, Q > 0.0 ? 1.1 : 0.9}, {{0.0, 0.0}, {0.0, Q}}, 1e-6};
  };
  // The loop goes on as long as act changes something. The bound turns a machine that switches
  // without end into a failure instead of a test that hangs.
  int moves = 0;
  while (limits.act(problem, state(), V, logger)) REQUIRE(++moves < 100);
  CHECK_FALSE(limits.agrees(problem, state(), logger));
  REQUIRE(logger.entries.size() == 1);
  CHECK(logger.entries[0].device == "1");
}

TEST_CASE("a voltage that a script holds at a bus without devices has no limits") {
  MultiCircuit grid = chain(2);
  add_load(grid, {.bus = grid.buses[1], .P = 60.0, .Q = 60.0});
  Logger logger;
  NumericalCircuit nc = compile(grid, logger);
  // The type is set in the compiled circuit, since no device in the grid would ask for it. The bus
  // then needs the 61.8 MVAr of the case worked out above, but there is no machine whose Qmin and
  // Qmax could be compared with them.
  nc.bus_data.set_type(1, BusMode::PV);
  const auto results = multi_island_pf_nc(nc, with_limits());
  REQUIRE(results.converged);
  CHECK(std::abs(results.V[1]) == doctest::Approx(1.0));
}

// With both voltages at 1 and no load the first residual is zero already, so a solver that
// returned at once would never notice that the machine has to give at least 5 MVAr.
TEST_CASE("controls act on a start that balances already") {
  MultiCircuit grid = chain(2);
  add_generator(grid, {.bus = grid.buses[1], .Qmin = 5.0, .Qmax = 10.0});
  const auto results = run(grid);
  REQUIRE(results.converged);
  CHECK(results.gen_q[0] == doctest::Approx(5.0));
  // From V² - V - 0.05 · 0.1 = 0 follows V = 1.00498.
  CHECK(std::abs(results.V[1]) > 1.004);
}

TEST_CASE("a machine that regulates another bus has its limits too") {
  MultiCircuit grid = chain(3);
  add_load(grid, {.bus = grid.buses[2], .P = 30.0, .Q = 40.0});
  const auto plant = add_generator(grid, {.bus = grid.buses[1], .Qmin = -10.0, .Qmax = 25.0});
  plant->control_bus.fill(grid.buses[2]);
  const auto results = run(grid);
  REQUIRE(results.converged);
  // To hold bus 2 at 1.0, bus 1 has to be at |1.04 + j0.03|, which takes 42.5 MVAr into each of
  // the two lines. The machine would need 85 MVAr, beyond its first limit of 25 and well within
  // the later one of 200.
  CHECK(results.gen_q[0] == doctest::Approx(25.0));
  CHECK(std::abs(results.V[2]) < 1.0);

  plant->qmax_set.fill(200.0);
  const auto strong = run(grid);
  REQUIRE(strong.converged);
  CHECK(std::abs(strong.V[2]) == doctest::Approx(1.0));
  CHECK(strong.gen_q[0] > 25.0);
}

TEST_CASE("a unit that cannot reach the bus it regulates holds its own") {
  MultiCircuit grid = chain(3);
  add_load(grid, {.bus = grid.buses[2], .Q = 20.0});
  add_generator(grid, {.bus = grid.buses[1], .vset = 1.01});
  // This unit is asked to regulate the slack bus, whose voltage is fixed already.
  add_generator(grid, {.bus = grid.buses[2], .vset = 1.02})->control_bus.fill(grid.buses[0]);
  const auto far = add_bus(grid, {.name = "3"});
  add_line(grid, {.bus_from = grid.buses[0], .bus_to = far, .r = 0.0, .x = X});
  const auto blocked = add_generator(grid, {.bus = far, .vset = 1.03});
  const auto end = add_bus(grid, {.name = "4"});
  add_line(grid, {.bus_from = grid.buses[2], .bus_to = end, .r = 0.0, .x = X});
  // The way from bus 3 to bus 4 leads through the slack bus. As the voltage there does not move,
  // nothing that the unit at bus 3 does can reach bus 4, and it has to hold 1.03 at its own bus
  // instead.
  blocked->control_bus.fill(end);
  const auto results = run(grid);
  REQUIRE(results.converged);
  CHECK(std::abs(results.V[3]) == doctest::Approx(1.03));
}

TEST_CASE("of two units behind one bus, only one regulates beyond it") {
  MultiCircuit grid = chain(2);
  for (const char* name : {"2", "3", "4", "5"}) {
    add_line(grid, {.bus_from = grid.buses[1], .bus_to = add_bus(grid, {.name = name}), .r = 0.0, .x = X});
  }
  // The units sit at buses 2 and 3 and regulate 4 and 5. All four hang on bus 1 alone, and the
  // loads at 4 and 5 are equal, so both voltages follow from that of bus 1 in the same way. Two
  // equations for them would fix one quantity twice and leave the split between the units open.
  for (const std::size_t unit : {2, 3}) {
    add_load(grid, {.bus = grid.buses[unit + 2], .P = 10.0, .Q = 10.0});
    add_generator(grid, {.bus = grid.buses[unit], .vset = 1.01})->control_bus.fill(grid.buses[unit + 2]);
  }
  const auto results = run(grid);
  REQUIRE(results.converged);
  CHECK(std::abs(results.V[4]) == doctest::Approx(1.01));
  // The second unit falls back to its own bus, while the first one keeps its distant target.
  CHECK(std::abs(results.V[3]) == doctest::Approx(1.01));
}

TEST_CASE("each solver ends with the slack at its own share") {
  MultiCircuit grid = chain(2);
  add_generator(grid, {.bus = grid.buses[0], .Snom = 25.0});
  add_generator(grid, {.bus = grid.buses[1], .P = 2.0, .Snom = 75.0});
  add_load(grid, {.bus = grid.buses[1], .P = 20.0});
  for (const SolverType solver : {SolverType::NR, SolverType::LM, SolverType::PowellDogLeg, SolverType::GAUSS,
                                  SolverType::FASTDECOUPLED, SolverType::HELM, SolverType::DC, SolverType::LACPF}) {
    CAPTURE(solver_type_to_text(solver));
    PowerFlowOptions options = with_limits(solver);
    options.distributed_slack = true;
    const auto results = run(grid, options);
    REQUIRE(results.converged);
    // The load of 20 MW exceeds the scheduled 2 by 18, which are shared by Snom as 25 to 75: 4.5
    // for the first machine and 2 + 13.5 = 15.5 for the second. The line has no resistance, so it
    // carries exactly the share of the slack bus.
    CHECK(results.Sf[0].real() == doctest::Approx(4.5).epsilon(1e-3));
    CHECK(results.gen_p[0] == doctest::Approx(4.5).epsilon(1e-3));
    CHECK(results.gen_p[1] == doctest::Approx(15.5).epsilon(1e-3));
  }
}

TEST_CASE("damping does not hold back what the buses of a long line have in common") {
  constexpr std::size_t n = 50;
  MultiCircuit grid = chain(n);
  // Each line now has a susceptance of 500 per unit. Differences between neighbours weigh heavily
  // in the residual, while a change that all buses share hardly shows. Damping in proportion to
  // the former would let the latter creep, which is why the number of iterations is checked and
  // not just convergence.
  for (const auto& line : grid.lines) line->X = 0.002;
  add_generator(grid, {.bus = grid.buses.front(), .Snom = 100.0});
  add_generator(grid, {.bus = grid.buses.back(), .Snom = 100.0});
  for (std::size_t i = 0; i < n; i += 10) add_load(grid, {.bus = grid.buses[i], .P = 10.0});
  PowerFlowOptions options = with_limits(SolverType::LM);
  options.distributed_slack = true;
  const auto results = run(grid, options);
  REQUIRE(results.converged);
  CHECK(results.reports[0].attempts[0].iterations < 10);
}

TEST_CASE("units at a slack bus start from their set points; those without limits share evenly") {
  MultiCircuit grid = chain(2);
  add_load(grid, {.bus = grid.buses[1], .P = 50.0});
  const auto machine = add_generator(grid, {.bus = grid.buses[0], .P = 20.0});
  const auto battery = add(grid, grid.batteries, BatteryArgs{.bus = grid.buses[0], .P = 0.0});
  const auto by_range = run(grid);
  // The load exceeds the set points by 50 - 20 = 30 MW, which are split one to two: 20 + 10 for
  // the machine and 0 + 20 for the battery.
  CHECK(by_range.gen_p[0] == doctest::Approx(30.0).epsilon(1e-5));  // the battery's range is twice as wide
  CHECK(by_range.battery_p[0] == doctest::Approx(20.0).epsilon(1e-5));

  constexpr double unlimited = std::numeric_limits<double>::infinity();
  for (const auto& unit : {machine, std::static_pointer_cast<Generator>(battery)}) {
    // Infinite ranges give no ratio to share by, since infinity divided by infinity is not a
    // number. The missing 30 MW are then halved: 20 + 15 and 0 + 15.
    unit->Pmax.fill(unlimited);
    unit->qmin_set.fill(-unlimited);
    unit->qmax_set.fill(unlimited);
  }
  const auto evenly = run(grid);
  CHECK(evenly.gen_p[0] == doctest::Approx(35.0).epsilon(1e-5));
  CHECK(evenly.battery_p[0] == doctest::Approx(15.0).epsilon(1e-5));
  CHECK(evenly.gen_q[0] == doctest::Approx(evenly.battery_q[0]));
  // Nothing else is connected to the slack bus, so its units together give what enters the line.
  CHECK(evenly.gen_q[0] + evenly.battery_q[0] == doctest::Approx(evenly.Sf[0].imag()));
}

TEST_CASE("no power comes out of an area without a source") {
  MultiCircuit grid = chain(2);
  add_generator(grid, {.bus = grid.buses[0]});
  const auto dead = add_bus(grid, {.name = "dead"});
  const auto deader = add_bus(grid, {.name = "deader"});
  add_line(grid, {.bus_from = dead, .bus_to = deader, .x = X});
  add_load(grid, {.bus = deader, .P = 10.0});
  // The line is set to bring 40 MW from the dead area to bus 1. Were they still delivered there,
  // the machine at the slack bus would have to absorb them and gen_p[0] would be near -40.
  add(grid, grid.hvdc_lines, HvdcLineArgs{.bus_from = dead, .bus_to = grid.buses[1], .rate = 100.0, .pset = 40.0});
  const auto results = run(grid);
  CHECK(results.converged);
  CHECK(results.V[2] == 0.0);
  CHECK(results.Sf_hvdc[0] == 0.0);
  CHECK(std::abs(results.gen_p[0]) < 1e-6);

  // Out of service, the far end takes the stations of the line with it.
  dead->active.fill(false);
  add_load(grid, {.bus = grid.buses[1], .Q = 20.0});
  const auto without = run(grid);
  CHECK(without.converged);
  // With 20 MVAr drawn over 0.1, V = (1 + √0.92) / 2 = 0.9796. A station that still regulated bus
  // 1 would hide this drop.
  CHECK(std::abs(without.V[1]) < 0.99);

  for (const auto& bus : grid.buses) bus->active.fill(false);
  const auto nothing = run(grid);
  CHECK_FALSE(nothing.converged);
  CHECK(nothing.logger.entries.back().msg == "Not solved: no bus is in service");
}

TEST_CASE("a solver starts from the voltages that the taps make without load") {
  const struct {
    const char* name;
    // At a flat start the first winding sees a difference of 0.05 over 1e-5, a mismatch of
    // thousands per unit. The shift of 2.6 is beyond π/2, where more angle no longer means more
    // power. Bus "far" hangs on the transformer alone, so without load its voltage follows
    // directly from bus 1 and the tap.
    double x;
    double tap_module;
    double tap_phase;
  } cases[] = {{"nearly ideal winding", 1e-5, 1.05, 0.0},
               {"phase shifter that the flat start fails behind", X, 1.0, 1.0},
               {"phase shifter behind which it finds a collapsed grid", X, 1.0, 2.6}};
  for (const auto& c : cases) {
    for (const SolverType solver : solvers_by_matrix) {
      CAPTURE(std::string(c.name));
      CAPTURE(solver_type_to_text(solver));
      MultiCircuit grid = chain(2);
      const auto far = add_bus(grid, {.name = "far"});
      add_transformer(grid, {.bus_from = grid.buses[1],
                             .bus_to = far,
                             .r = 0.0,
                             .x = c.x,
                             .tap_module = c.tap_module,
                             .tap_phase = c.tap_phase});
      add_load(grid, {.bus = far, .P = 50.0, .Q = 20.0});
      const auto results = run(grid, with_limits(solver));
      REQUIRE(results.converged);
      // These bounds rule out the second solution of the same equations, at a low voltage.
      CHECK(std::abs(results.V[1]) > 0.9);
      CHECK(std::abs(results.V[2]) > 0.9);
    }
  }
}

TEST_CASE("machines that fight over a short winding end at their limits, not at another solution") {
  // The set points ask for thousands of MVAr. Only the slack bus keeps its voltage.
  MultiCircuit grid = chain(2);
  const auto terminal = add_bus(grid, {.name = "terminal"});
  add_transformer(grid, {.bus_from = grid.buses[1], .bus_to = terminal, .r = 0.0, .x = 0.0005});
  add_generator(grid, {.bus = grid.buses[1], .P = 20.0, .vset = 0.96, .Qmin = -10.0, .Qmax = 20.0});
  add_generator(grid, {.bus = terminal, .P = 10.0, .vset = 1.06, .Qmin = -10.0, .Qmax = 20.0});
  add_load(grid, {.bus = terminal, .P = 60.0, .Q = 20.0});
  for (const SolverType solver : solvers_by_matrix) {
    CAPTURE(solver_type_to_text(solver));
    const auto results = run(grid, with_limits(solver));
    REQUIRE(results.converged);
    // The load leaves both buses near 0.99 per unit. That is above the set point 0.96, so the
    // first machine absorbs all it can, and below 1.06, so the second one gives all it can.
    CHECK(results.gen_q[0] == doctest::Approx(-10.0));
    CHECK(results.gen_q[1] == doctest::Approx(20.0));
    // The slack bus sends 60 - 20 - 10 = 30 MW over 0.1, for which an angle of about 0.03 is
    // enough. A large one would betray another solution.
    CHECK(std::abs(std::arg(results.V[2])) < 0.1);
  }
}

TEST_CASE("beyond a series capacitor, where less reactive power raises voltages, machines end at the right limits") {
  MultiCircuit grid = chain(3);
  // With X = -0.04 this line has a susceptance of -25 per unit against 10 for each of the others.
  // Near 1 per unit, 10 MVAr absorbed by both machines therefore raise bus 1 by about 0.0075 and
  // lower bus 2 by about 0.00125, so the usual sign of the effect cannot be taken for granted.
  grid.lines[0]->X = -0.4 * X;
  add_line(grid, {.bus_from = grid.buses[0], .bus_to = grid.buses[2], .r = 0.0, .x = X});
  for (const int bus : {1, 2}) {
    add_generator(grid, {.bus = grid.buses[bus], .vset = 0.98, .Qmin = -10.0, .Qmax = 10.0});
  }
  const auto results = run(grid);
  REQUIRE(results.converged);
  for (const int machine : {0, 1}) {
    CHECK(results.gen_q[machine] == doctest::Approx(-10.0));
    // Both voltages stay above the set point, which is what makes the lower limit the right one.
    CHECK(std::abs(results.V[machine + 1]) > 0.98);
  }
}

TEST_CASE("steps of capacitors raise a voltage, those of reactors lower it") {
  // The shunt starts with one step. In the first row a second one cancels the load of 40 MVAr and
  // brings the bus to 1.0, while one alone leaves it at 0.979, below vmin. In the last two rows a
  // further step would drive the voltage away from the band, so the first step is all there is.
  const struct {
    double load_Q;
    double step;
    double B;
  } cases[] = {{40.0, 20.0, 40.0}, {-40.0, -20.0, -40.0}, {40.0, -20.0, -20.0}, {-40.0, 20.0, 20.0}};
  for (const auto& c : cases) {
    CAPTURE(c.load_Q);
    CAPTURE(c.step);
    MultiCircuit grid = chain(2);
    add_load(grid, {.bus = grid.buses[1], .Q = c.load_Q});
    add(grid, grid.controllable_shunts,
        ControllableShuntArgs{.bus = grid.buses[1],
                              .number_of_steps = 3,
                              .b_per_step = c.step,
                              .B = c.step,
                              .vmin = 0.99,
                              .vmax = 1.01,
                              .control_mode = ShuntControlMode::Discrete});
    const auto results = run(grid);
    REQUIRE(results.converged);
    // shunt_q counts what the shunt draws, hence the sign, and std::norm is the square of the
    // magnitude.
    CHECK(-results.shunt_q[0] == doctest::Approx(c.B * std::norm(results.V[1])));
  }
}

TEST_CASE("a machine that becomes the slack bus holds its set point there, not at the bus that it regulated") {
  MultiCircuit grid = chain(3);
  // No bus is marked as slack, so the only machine has to take that part at bus 0.
  grid.buses[0]->is_slack.fill(false);
  add_load(grid, {.bus = grid.buses[1], .P = 50.0});
  add_generator(grid, {.bus = grid.buses[0], .vset = 1.03})->control_bus.fill(grid.buses[2]);
  const auto results = run(grid);
  REQUIRE(results.converged);
  CHECK(std::abs(results.V[0]) == doctest::Approx(1.03));
}

TEST_CASE("a machine holds its own voltage where the bus that it regulated becomes the slack bus") {
  // The slack is either marked or left to be chosen, and the machine at bus 2 must give up its
  // distant target in both cases.
  for (const bool is_marked : {true, false}) {
    MultiCircuit grid = chain(3);
    grid.buses[0]->is_slack.fill(is_marked);
    add_generator(grid, {.bus = grid.buses[0], .P = 50.0});
    add_generator(grid, {.bus = grid.buses[2], .P = 10.0, .vset = 1.02})->control_bus.fill(grid.buses[0]);
    CHECK(std::abs(run(grid).V[2]) == doctest::Approx(1.02));
  }
}

TEST_CASE("a machine too weak for a voltage that it regulates from afar ends at the right limit") {
  // With thousands of MVAr and three times its voltage the machine could hold the stiff bus too, the wrong way round.
  for (const double vset : {0.98, 1.02}) {
    MultiCircuit grid = empty_grid();
    for (const char* name : {"slack", "stiff", "far"}) add_bus(grid, {.name = name, .is_slack = grid.buses.empty()});
    // Moving the stiff bus to 0.98 takes 0.98 · 0.02 / 0.001 = 19.6 per unit, 1960 MVAr, while the
    // machine has 20.
    add_line(grid, {.bus_from = grid.buses[0], .bus_to = grid.buses[1], .r = 0.0, .x = 0.001});
    add_line(grid, {.bus_from = grid.buses[1], .bus_to = grid.buses[2], .r = 0.0, .x = 0.2});
    add_generator(grid, {.bus = grid.buses[2], .vset = vset, .Qmin = -20.0, .Qmax = 20.0})
        ->control_bus.fill(grid.buses[1]);
    add_load(grid, {.bus = grid.buses[2], .P = 10.0, .Q = 5.0});
    CAPTURE(vset);
    const auto results = run(grid, with_limits());
    REQUIRE(results.converged);
    // A target below the slack voltage asks for absorption, one above it for injection.
    CHECK(results.gen_q[0] == doctest::Approx(vset < 1.0 ? -20.0 : 20.0));
    CHECK(std::abs(results.V[2]) > 0.9);
  }
}

TEST_CASE("a start too far from the solution is mended by the angles of the linear power flow") {
  MultiCircuit grid = chain(2);
  // Between voltages of 1, a reactance of 0.1 carries at most 1000 MW. 970 MW need sin δ = 0.97,
  // an angle of about 1.33, far from a flat start.
  add_generator(grid, {.bus = grid.buses[1], .P = -970.0});
  // The plain options are needed here, since with_limits forbids a second attempt.
  PowerFlowOptions options;
  options.max_iter = 2;
  const auto results = run(grid, options);
  REQUIRE(results.converged);
  REQUIRE(results.reports[0].attempts.size() == 2);
  // The second attempt uses the same method again, so it was the start that changed.
  CHECK(results.reports[0].attempts.back().method == SolverType::NR);
}

TEST_CASE("a machine that can't hold its voltage on a resistive line gives it up beside other devices that regulate") {
  for (const bool has_tap : {false, true}) {
    CAPTURE(has_tap);
    MultiCircuit grid = empty_grid();
    for (const char* name : {"slack", "weak", "end"}) add_bus(grid, {.name = name, .is_slack = grid.buses.empty()});
    // These names refer to the elements of grid.buses, so no bus may be added while they are in
    // use.
    const auto& [slack, weak, end] = std::tie(grid.buses[0], grid.buses[1], grid.buses[2]);
    // The 70 MW of load lower the voltage by about 0.7 · 0.2 = 0.14 when they all come over this
    // line, while the 5 MVAr of the machine lift it by 0.05 · 0.05 = 0.0025 only.
    add_line(grid, {.bus_from = slack, .bus_to = weak, .r = 0.2, .x = 0.05});
    add_generator(grid, {.bus = weak, .vset = 1.0, .Qmin = -5.0, .Qmax = 5.0});
    add_load(grid, {.bus = weak, .P = 50.0});
    add_load(grid, {.bus = end, .P = 20.0, .Q = 5.0});
    const auto transformer = add_transformer(grid, {.bus_from = weak, .bus_to = end, .r = 0.0, .x = 0.1});
    if (has_tap) {
      transformer->tap_module_control_mode.fill(TapModuleControl::Vm);
      transformer->regulation_bus = end;
    } else {
      add(grid, grid.hvdc_lines,
          HvdcLineArgs{.bus_from = slack, .bus_to = end, .rate = 20.0, .control_mode = HvdcControlType::type_0_free});
    }
    PowerFlowOptions options;
    options.control_q = true;
    const auto results = run(grid, options);
    REQUIRE(results.converged);
    CHECK(results.gen_q[0] == doctest::Approx(5.0));
  }
}

TEST_CASE("taps hold a voltage as soon as the machine that had settled it is at its limit") {
  // The machine serves bus "last" from before the transformer "behind", so that the voltage in between follows from
  // that one. Alone it would need 79 MVAr, and 89 MVAr with the voltage that the town asks for.
  for (const double r : {0.0, 0.01}) {
    CAPTURE(r);
    MultiCircuit grid = chain(2);
    for (const char* name : {"behind", "last", "town"}) add_bus(grid, {.name = name});
    const auto& buses = grid.buses;
    // The limit of 85 lies between the two needs named above, so the machine meets it only because
    // of what the town asks for.
    const auto machine = add_generator(grid, {.bus = buses[1], .P = 20.0, .Qmin = -85.0, .Qmax = 85.0});
    machine->control_bus.fill(buses[3]);
    add_line(grid, {.bus_from = buses[2], .bus_to = buses[3], .r = r, .x = X});
    add_load(grid, {.bus = buses[3], .P = 20.0, .Q = 5.0});
    add_shunt(grid, {.bus = buses[4], .B = -20.0});
    for (const std::size_t i : {2, 4}) {
      const auto transformer = add_transformer(
          grid, {.bus_from = buses[i - 1], .bus_to = buses[i], .r = 0.0, .x = X, .vset = i == 2 ? 1.0 : 1.05});
      transformer->tap_module_control_mode.fill(TapModuleControl::Vm);
      transformer->regulation_bus = buses[i];
    }
    PowerFlowOptions options;
    options.control_q = true;
    const auto results = run(grid, options);
    REQUIRE(results.converged);
    CHECK(results.gen_q[0] == doctest::Approx(85.0));
    // With the machine at its limit, bus 3 is free and the taps of the first transformer have
    // something to decide again. Taps that had been set aside for good would leave this voltage
    // wherever it falls.
    CHECK(std::abs(results.V[2]) == doctest::Approx(1.0));
    CHECK(std::abs(results.V[4]) == doctest::Approx(1.05));
  }
}

TEST_CASE("a collapsed grid is no start") {
  MultiCircuit grid = chain(2);
  add_load(grid, {.bus = grid.buses[1], .P = 50.0, .Q = 10.0});
  Logger logger;
  // This is close to the second solution of the same load: V² = (0.98 - √0.95) / 2 gives 0.0516 at
  // an angle of -1.32. A solver that took it as a start would settle there.
  const arma::cx_vec collapsed{1.0, std::polar(0.05, -1.3)};
  const auto results = multi_island_pf_nc(compile(grid, logger), with_limits(), collapsed);
  REQUIRE(results.converged);
  CHECK(std::abs(results.V[1]) > 0.9);
}

TEST_CASE("a tolerance that makes no sense counts as zero") {
  MultiCircuit grid = chain(2);
  add_load(grid, {.bus = grid.buses[1], .P = 50.0, .Q = 10.0});
  for (const double tolerance : {-1.0, std::nan("")}) {
    PowerFlowOptions options = with_limits();
    options.tolerance = tolerance;
    const auto results = run(grid, options);
    // No residual is below such a tolerance, so the solver goes on until rounding stops it.
    CHECK(results.norm_f < 1e-12);
    // Rounding decides whether the residual becomes exactly zero, so the flag is compared with the
    // norm and not with a fixed value.
    CHECK(results.converged == (results.norm_f == 0.0));
  }
}

TEST_CASE("a unit that is cut off from the bus it regulates holds its set point at its own bus") {
  MultiCircuit grid = chain(4);
  const auto generator = add_generator(grid, {.bus = grid.buses[1], .vset = 1.03});
  generator->control_bus.fill(grid.buses[3]);
  // Opening the last line puts bus 3 into another island, where the slack bus added below holds it
  // at 1.0.
  grid.lines[2]->active.fill(false);
  add_bus(grid, {.name = "other slack", .is_slack = true});
  add_line(grid, {.bus_from = grid.buses[3], .bus_to = grid.buses[4], .r = 0.0, .x = X});
  Logger logger;
  const NumericPowerFlowResults results = multi_island_pf_nc(compile(grid, logger, 0, {}), PowerFlowOptions());
  CHECK(results.converged);
  CHECK(std::abs(results.V[1]) == doctest::Approx(1.03));
  CHECK(std::abs(results.V[3]) == doctest::Approx(1.0));
}

TEST_CASE("once a tie opens, what a unit beyond it asked for no longer counts") {
  MultiCircuit grid = chain(3);
  add_generator(grid, {.bus = grid.buses[2], .vset = 1.04})->control_bus.fill(grid.buses[1]);
  add_generator(grid, {.bus = grid.buses[1], .vset = 1.01});
  CHECK(std::abs(run(grid).V[1]) == doctest::Approx(1.04));
  // Bus 1 is in reach of both machines until here, and the request for 1.04 prevails. Without the
  // line only the machine at bus 1 is left to hold it.
  grid.lines[1]->active.fill(false);
  CHECK(std::abs(run(grid).V[1]) == doctest::Approx(1.01));
}

TEST_CASE("an HVDC line holds the voltages of its ends, also where it stands in no island") {
  MultiCircuit grid = chain(4);
  // Bus 0 is now alone, and buses 1 to 3 are an island of their own.
  grid.lines[0]->active.fill(false);
  add_generator(grid, {.bus = grid.buses[3], .P = 20.0});  // becomes the slack bus
  HvdcLineArgs line{.bus_from = grid.buses[1], .Vset_f = 1.02, .Vset_t = 1.03};
  // Doctest runs the case anew for each subcase, so the grid is fresh and exactly one of the two
  // blocks has set bus_to when the line is added.
  SUBCASE("between islands") { line.bus_to = grid.buses[0]; }
  SUBCASE("with both ends at one bus") {
    line.bus_to = add_bus(grid, {.name = "4"});
    // The closed switch makes both buses one, for which the line then asks for 1.02 and 1.03 at
    // once; the set point of its first end counts.
    add(grid, grid.switches, SwitchArgs{.bus_from = grid.buses[1], .bus_to = line.bus_to});
  }
  add(grid, grid.hvdc_lines, line);
  CHECK(std::abs(run(grid).V[1]) == doctest::Approx(1.02));
}

TEST_CASE("a solver that leaves controls out names them") {
  MultiCircuit grid = chain(2);
  add_load(grid, {.bus = grid.buses[1], .P = 10.0});
  add_generator(grid, {.bus = grid.buses[1], .control_mode = GeneratorControlMode::QVDroop});
  add(grid, grid.controllable_shunts,
      ControllableShuntArgs{.bus = grid.buses[1], .b_per_step = 15.0, .control_mode = ShuntControlMode::Discrete});
  // Collects what follows the common beginning of each such message. The order of the messages
  // matters, as the result is compared as one string.
  const auto left_out = [](const NumericPowerFlowResults& results) {
    constexpr std::string_view message = "This solver does not heed ";
    std::string names;
    for (const LogEntry& entry : results.logger.entries) {
      if (entry.msg.starts_with(message)) names += entry.msg.substr(message.size()) + "; ";
    }
    return names;
  };
  const std::string all = "the voltage droop of machines; the steps of shunts; ";
  CHECK(left_out(run(grid)) == "");
  CHECK(left_out(run(grid, with_limits(SolverType::LACPF))) == all);
  CHECK(left_out(power_flow_3ph(grid, with_limits())) == all);
}

TEST_CASE("a load that a control has switched off is one for nobody") {
  Logger logger;
  const NumericalCircuit nc = compile(three_bus_ring(), logger);
  NumericPowerFlowResults results = multi_island_pf_nc(nc, {});
  CHECK(find_supply(nc, results)[0] == Supply::Full);
  IslandProblem problem{nc,
                        nc.share_admittance_matrices(),
                        nc.get_simulation_indices(),
                        nc.get_power_injections_pu(),
                        nc.get_current_injections_pu(),
                        nc.get_admittance_injections_pu()};
  // A load counts as a negative injection, so feeding in its own power in per unit brings the bus
  // to exactly zero.
  problem.feed(nc.load_data, 0, nc.load_data.S[0] / nc.Sbase, 0.0, 0.0);
  CHECK(problem.S[1] == 0.0);
  // The solved problem and the results are separate objects, so the changes have to be carried
  // over before change_devices can apply them. nc itself stays as it was compiled.
  results.changes = problem.changes;
  results.change_devices(nc);
  CHECK(results.circuit_after_controls(nc).get_power_injections()[1] == 0.0);
  CHECK(find_supply(nc, results)[0] == Supply::None);
}

TEST_CASE("beside a unit that regulates the end of an HVDC line between islands, another one holds its set point") {
  MultiCircuit grid = chain(3);
  add_bus(grid, {.name = "island", .is_slack = true});
  add(grid, grid.hvdc_lines, HvdcLineArgs{.bus_from = grid.buses[2], .bus_to = grid.buses[3], .pset = 5.0});
  add_generator(grid, {.bus = grid.buses[1], .vset = 1.03})->control_bus.fill(grid.buses[2]);
  add_generator(grid, {.bus = grid.buses[1], .vset = 1.02});
  const auto results = run(grid);
  REQUIRE(results.converged);
  CHECK(std::abs(results.V[1]) == doctest::Approx(1.02));
  // Bus 2 can lie above bus 1 only if reactive power enters there, and the station of the HVDC
  // line is the one device at that bus. Both set points can therefore be met.
  CHECK(std::abs(results.V[2]) == doctest::Approx(1.03));
}

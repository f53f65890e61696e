/*
 * Solves small grids with the various power flow methods and compares the results with numbers
 * that can be worked out by hand. Many tests extend the grid from feeder, pick options through
 * with or sharing_slack, and let run compile the first time step and solve it. Powers of devices
 * and flows are in MW and Mvar, impedances and voltages in per unit. Results are read by index in
 * the order in which devices were added, so in a feeder bus 0, generator 0 and branch 0 are the
 * source, its feed and the line, and an insertion before them would shift the checks.
 */
#include "engine/simulations/power_flow/power_flow.hpp"

#include <doctest/doctest.h>

#include "engine/compiler/compile.hpp"
#include "engine/devices/dc_line.hpp"
#include "engine/devices/groups.hpp"
#include "engine/devices/switch.hpp"
#include "engine/devices/transformer_multi.hpp"
#include "engine/devices/vsc.hpp"
#include "tests/grids.hpp"

using namespace zelk;
using namespace zelk::test;
using Complex = std::complex<double>;

namespace {

constexpr double X = 0.1;

/// A slack bus feeds a second bus over a reactance of 0.1 per unit, on a base of 100 MVA.
MultiCircuit feeder(double slack_angle = 0.0, double slack_voltage = 1.0) {
  // The slack voltage goes both to the stored voltage of the bus and to the set point of its
  // generator, so the two never contradict each other. The line has neither resistance nor
  // charging, hence active power arrives undiminished and the reactive loss is X times the squared
  // current.
  MultiCircuit grid = empty_grid();
  const auto source = add_bus(grid, {.name = "source", .is_slack = true, .Vm0 = slack_voltage, .Va0 = slack_angle});
  const auto end = add_bus(grid, {.name = "end"});
  add_line(grid, {.name = "line", .bus_from = source, .bus_to = end, .r = 0.0, .x = X, .b = 0.0, .rate = 100.0});
  add_generator(grid, {.bus = source, .name = "feed", .vset = slack_voltage, .Pmin = 0.0, .Pmax = 1000.0});
  return grid;
}

PowerFlowOptions with(SolverType solver, bool retry = false) {
  PowerFlowOptions options;
  options.solver_type = solver;
  // Retrying is off unless asked for, since otherwise another method could find the solution and
  // hide that the one under test failed.
  options.retry_with_other_methods = retry;
  // Gauss-Seidel closes in on the solution by small linear steps and needs far more of them than
  // the other methods.
  options.max_iter = solver == SolverType::GAUSS ? 1000 : 50;
  return options;
}

PowerFlowOptions sharing_slack() {
  PowerFlowOptions options;
  options.distributed_slack = true;
  return options;
}

NumericPowerFlowResults run(const MultiCircuit& grid, const PowerFlowOptions& options = {},
                            const CompileOptions& compile_options = {}) {
  Logger logger;
  return multi_island_pf_nc(compile(grid, logger, 0, compile_options), options);
}

}  // namespace

TEST_CASE("every AC solver finds the voltage that the quadratic equation of two buses gives") {
  MultiCircuit grid = feeder();
  add_load(grid, {.bus = grid.buses[1], .P = 50.0, .Q = 20.0});
  // V⁴ - (1 - 2QX) V² + X²(P² + Q²) = 0
  const double b = 1.0 - 2.0 * 0.2 * X;
  // The larger root is the normal operating point. Here b = 0.96 and the inner root is 0.9539, so
  // V² = 0.957 and V = 0.978; the minus sign would give the collapsed state near 0.055. The angle
  // follows from P = V sin(angle) / X and is about -0.051 rad.
  const double V = std::sqrt((b + std::sqrt(b * b - 4.0 * X * X * (0.5 * 0.5 + 0.2 * 0.2))) / 2.0);
  const double angle = -std::asin(0.5 * X / V);

  for (const SolverType solver : {SolverType::NR, SolverType::LM, SolverType::PowellDogLeg, SolverType::GAUSS,
                                  SolverType::FASTDECOUPLED, SolverType::HELM}) {
    CAPTURE(solver_type_to_text(solver));
    const auto results = run(grid, with(solver));
    REQUIRE(results.converged);
    // The method of the whole result stays NoSolver; which solver did the work is told by the
    // attempt in the island's report. Exactly one attempt shows that no other method helped.
    CHECK(results.method == SolverType::NoSolver);
    REQUIRE(results.reports.size() == 1);
    REQUIRE(results.reports[0].attempts.size() == 1);
    CHECK(results.reports[0].attempts[0].method == solver);
    CHECK(std::abs(results.V[1]) == doctest::Approx(V).epsilon(1e-6));
    CHECK(std::arg(results.V[1]) == doctest::Approx(angle).epsilon(1e-5));
    CHECK(results.Sf[0].real() == doctest::Approx(50.0).epsilon(1e-5));
    CHECK(results.St[0].imag() == doctest::Approx(-20.0).epsilon(1e-5));
    CHECK(results.gen_p[0] == doctest::Approx(50.0).epsilon(1e-5));
    // The source also covers what the reactance consumes. With a squared current of 0.29 / 0.957 =
    // 0.303 that is about 3 Mvar on top of the 20.
    CHECK(results.gen_q[0] == doctest::Approx(20.0 + 100.0 * X * std::norm(results.If[0])).epsilon(1e-5));
  }
}

TEST_CASE("the linear methods are right to first order") {
  MultiCircuit grid = feeder();
  add_load(grid, {.bus = grid.buses[1], .P = 50.0, .Q = 20.0});

  const auto dc = run(grid, with(SolverType::DC));
  CHECK(dc.converged);
  CHECK(std::abs(dc.V[1]) == doctest::Approx(1.0));
  // DC keeps magnitudes at 1 and replaces the sine by the angle, so 0.5 per unit over 0.1 gives
  // -0.05 rad.
  CHECK(std::arg(dc.V[1]) == doctest::Approx(-0.5 * X));
  CHECK(dc.Sf[0] == Complex(dc.Sf[0].real(), 0.0));
  CHECK(dc.Sf[0].real() == doctest::Approx(50.0));
  CHECK(dc.Scalc[1].real() == doctest::Approx(-50.0));  // its own flows, while the mismatch is that of the AC equations
  // The reactive load of 0.2 per unit is not served at flat magnitudes, so a linear result can be
  // marked converged and still have a large mismatch.
  CHECK(dc.norm_f > 0.1);

  const auto ac = run(grid, with(SolverType::LACPF));
  CHECK(ac.converged);
  // The drop is Q times X, 0.02, which gives 0.98 where the exact equation gives 0.978.
  CHECK(std::abs(ac.V[1]) == doctest::Approx(1.0 - 0.2 * X));
  CHECK(std::arg(ac.V[1]) == doctest::Approx(-0.5 * X));
}

TEST_CASE("a cable with resistance alone carries its power in the linear methods too") {
  MultiCircuit grid = feeder();
  const auto village = add_bus(grid, {.name = "village"});
  // With x = 0 a susceptance taken as 1/x would be infinite, so the linear methods have to get the
  // cable's admittance in another way.
  add_line(grid, {.name = "cable", .bus_from = grid.buses[1], .bus_to = village, .r = 0.01, .x = 0.0});
  add_load(grid, {.bus = village, .P = 50.0});
  for (const SolverType solver : {SolverType::DC, SolverType::LACPF}) {
    CAPTURE(solver_type_to_text(solver));
    const auto results = run(grid, with(solver));
    REQUIRE(results.converged);
    CHECK(results.Sf[1].real() == doctest::Approx(50.0).epsilon(1e-6));
  }
}

TEST_CASE("an unloaded grid carries nothing, whatever the voltage of its slack bus") {
  // The stored guess puts the source at 0.5 rad, and the far bus has to follow it. An angle
  // counted from zero instead would drive a false flow of several hundred MW through the line.
  const MultiCircuit grid = feeder(0.5, 1.05);
  for (const SolverType solver : {SolverType::DC, SolverType::LACPF, SolverType::NR}) {
    CAPTURE(solver_type_to_text(solver));
    const auto results = run(grid, with(solver), {.use_stored_guess = true});
    CHECK(results.converged);
    CHECK(std::arg(results.V[1]) == doctest::Approx(0.5));
    CHECK(std::abs(results.Sf[0].real()) < 1e-6);
  }
}

TEST_CASE("a grid without a solution stays unconverged, whatever is retried") {
  MultiCircuit grid = feeder();
  // At unity power factor the line can deliver at most 1 / (2X) = 5 per unit, or 500 MW, so no
  // voltage satisfies this load.
  add_load(grid, {.bus = grid.buses[1], .P = 600.0});
  const auto results = run(grid);
  CHECK_FALSE(results.converged);
  CHECK(results.norm_f > 1e-3);
}

TEST_CASE("the first step factor and the iteration limit are the caller's") {
  MultiCircuit grid = feeder();
  add_load(grid, {.bus = grid.buses[1], .P = 50.0, .Q = 20.0});
  const auto iterations = [&](double trust_radius, int max_iter) {
    PowerFlowOptions options = with(SolverType::NR);
    options.trust_radius = trust_radius;
    options.max_iter = max_iter;
    const auto results = run(grid, options);
    // The load keeps the flat start from being a solution, so a limit of zero must end
    // unconverged. A negative limit counts as zero and not as unlimited.
    CHECK(results.converged == (max_iter > 0));
    return results.reports[0].attempts[0].iterations;
  };
  // Half a first step leaves more of the mismatch to later iterations, which shows that the factor
  // really reaches the solver.
  CHECK(iterations(0.5, 50) > iterations(1.0, 50));
  CHECK(iterations(1.0, 0) == 0);
  CHECK(iterations(1.0, -1) == 0);
}

TEST_CASE("a method that is not supported leaves the grid to the others") {
  MultiCircuit grid = feeder();
  add_load(grid, {.bus = grid.buses[1], .P = 50.0});
  const auto results = run(grid, with(SolverType::NoSolver, true));
  CHECK(results.converged);
  // The unsupported method leaves no attempt of its own, so Newton-Raphson is the first and only
  // entry. Without retrying, the grid stays unsolved.
  REQUIRE(results.reports[0].attempts.size() == 1);
  CHECK(results.reports[0].attempts[0].method == SolverType::NR);
  CHECK_FALSE(run(grid, with(SolverType::NoSolver)).converged);
}

TEST_CASE("a method without converters solves no grid that has them") {
  MultiCircuit grid = feeder();
  const auto dc = add_bus(grid, {.name = "DC", .is_dc = true});
  add(grid, grid.vscs, VscArgs{.bus_from = dc, .bus_to = grid.buses[1]});
  const auto results = run(grid, with(SolverType::GAUSS));
  CHECK_FALSE(results.converged);
  // An empty list of reports would let the loop below pass without checking anything.
  REQUIRE_FALSE(results.reports.empty());
  for (const auto& attempt : results.reports[0].attempts) CHECK_FALSE(attempt.converged);
}

TEST_CASE("not a number in a load is never a solution") {
  MultiCircuit grid = feeder();
  // Comparisons with not a number are false, so a convergence test written as "not above the
  // tolerance" would accept this load as solved.
  add_load(grid, {.bus = grid.buses[1], .P = std::nan("")});
  CHECK_FALSE(run(grid).converged);
}

TEST_CASE("constant currents and admittances draw by the voltage") {
  MultiCircuit grid = feeder();
  add_load(grid, {.bus = grid.buses[1], .G = 50.0, .Ir = 30.0});
  for (const SolverType solver : {SolverType::NR, SolverType::GAUSS, SolverType::FASTDECOUPLED, SolverType::HELM}) {
    CAPTURE(solver_type_to_text(solver));
    const auto results = run(grid, with(solver));
    REQUIRE(results.converged);
    const double V = std::abs(results.V[1]);
    // The admittance part draws 50 MW times V², the current part 30 MW times V. Both would be
    // their nominal values only at V = 1.
    CHECK(results.St[0].real() == doctest::Approx(-50.0 * V * V - 30.0 * V).epsilon(1e-5));
    CHECK(results.gen_p[0] == doctest::Approx(50.0 * V * V + 30.0 * V).epsilon(1e-5));
  }
  for (const SolverType solver : {SolverType::DC, SolverType::LACPF}) {
    CAPTURE(solver_type_to_text(solver));
    // The linear methods take the draw near nominal voltage, where 50 + 30 = 80 MW; the 1 % leaves
    // room for what first order neglects.
    CHECK(run(grid, with(solver)).Sf[0].real() == doctest::Approx(80.0).epsilon(0.01));
  }
}

TEST_CASE("a machine at its reactive limit gives up its voltage") {
  MultiCircuit grid = feeder();
  add_load(grid, {.bus = grid.buses[1], .P = 80.0, .Q = 60.0});
  add_generator(grid, {.bus = grid.buses[1], .name = "weak", .P = 20.0, .vset = 1.0, .Qmin = -10.0, .Qmax = 30.0});
  PowerFlowOptions free = with(SolverType::NR);
  // Limits count only with control_q. Without it the machine delivers about 62 Mvar to hold 1.0,
  // twice its Qmax of 30.
  const auto unlimited = run(grid, free);
  REQUIRE(unlimited.converged);
  CHECK(std::abs(unlimited.V[1]) == doctest::Approx(1.0));

  for (const SolverType solver : {SolverType::NR, SolverType::FASTDECOUPLED, SolverType::GAUSS, SolverType::HELM}) {
    CAPTURE(solver_type_to_text(solver));
    PowerFlowOptions options = with(solver);
    options.control_q = true;
    const auto results = run(grid, options);
    REQUIRE(results.converged);
    CHECK(std::abs(results.V[1]) < 0.99);
    // Once at its limit the machine feeds a fixed 30 Mvar, so the other 30 of the load come over
    // the line and the voltage falls to about 0.967.
    CHECK(results.St[0].imag() == doctest::Approx(-30.0).epsilon(1e-4));
    CHECK(results.gen_q[1] == doctest::Approx(30.0).epsilon(1e-4));
  }
}

TEST_CASE("machines that hold a voltage share what the others leave, by their ranges") {
  MultiCircuit grid = feeder();
  const auto town = grid.buses[1];
  add_load(grid, {.bus = town, .Q = 50.0});
  add_generator(grid, {.bus = town, .Q = 10.0, .control_mode = GeneratorControlMode::Q});
  add_generator(grid, {.bus = town, .Qmin = -10.0, .Qmax = 10.0});
  add_generator(grid, {.bus = town, .Qmin = 0.0, .Qmax = 40.0});
  const auto results = run(grid);
  REQUIRE(results.converged);
  // After the fixed 10 Mvar, 40 are left for ranges of 20 and 40. Each machine stands at the same
  // fraction of its range: (40 + 10) / 60 = 5/6, hence -10 + 5/6 · 20 = 6.7 and 0 + 5/6 · 40 =
  // 33.3. Both ends of the line are at the same voltage, so it brings nothing.
  CHECK(arma::approx_equal(results.gen_q.tail(3), arma::vec{10.0, 20.0 / 3.0, 100.0 / 3.0}, "absdiff", 1e-3));
}

TEST_CASE("a machine stays at its limit while another one at its bus follows the voltage") {
  MultiCircuit grid = feeder();
  const auto town = grid.buses[1];
  add_load(grid, {.bus = town, .P = 10.0, .Q = 80.0});
  add_generator(grid, {.bus = town, .Qmin = 0.0, .Qmax = 30.0});
  add_generator(
      grid, {.bus = town, .Qmin = -50.0, .Qmax = 50.0, .control_mode = GeneratorControlMode::QVDroop, .k_droop = 10.0});
  PowerFlowOptions options;
  options.control_q = true;
  const auto results = run(grid, options);
  REQUIRE(results.converged);
  CHECK(results.gen_q[1] == doctest::Approx(30.0).epsilon(1e-3));
  // The droop gives k_droop times Qmax, 500 Mvar per unit of voltage below the set point. Near V =
  // 0.966 that is about 17 Mvar.
  CHECK(results.gen_q[2] == doctest::Approx(500.0 * (1.0 - std::abs(results.V[1]))).epsilon(1e-3));
  // The line brings what 80 Mvar of load leave after the 30 at the limit and the droop's share. If
  // the two machines were lumped together, the one at its limit would be moved along with the
  // other.
  CHECK(results.St[0].imag() == doctest::Approx(results.gen_q[2] - 50.0).epsilon(1e-3));
}

TEST_CASE("a voltage sinks when the machine that held it trips") {
  MultiCircuit grid = feeder();
  add_load(grid, {.bus = grid.buses[1], .P = 50.0, .Q = 30.0});
  const auto machine = add_generator(grid, {.bus = grid.buses[1], .name = "machine", .P = 40.0, .vset = 1.03});
  Logger logger;
  NumericalCircuit nc = compile(grid, logger);
  const auto before = multi_island_pf_nc(nc, {});
  CHECK(std::abs(before.V[1]) == doctest::Approx(1.03));
  // The contingency names its device by idtag, so the circuit needs the tags before it is applied.
  fill_idtags(grid, nc);
  nc.apply_contingencies(
      {std::make_shared<Contingency>(ContingencyArgs{.device_idtag = machine->idtag, .value = 0.0})});
  // The start still has 1.03 at the bus. It may serve as a guess only, since no machine is left to
  // hold it; the load alone pulls the bus to about 0.968.
  const auto after = multi_island_pf_nc(nc, {}, before.V);
  REQUIRE(after.converged);
  CHECK(std::abs(after.V[1]) < 0.98);
  CHECK(after.St[0].imag() == doctest::Approx(-30.0).epsilon(1e-4));
}

TEST_CASE("a slack machine delivers its own bus's load, and the slack power can be shared") {
  MultiCircuit grid = feeder();
  grid.generators[0]->Snom = 300.0;
  add_load(grid, {.bus = grid.buses[0], .P = 30.0});
  add_load(grid, {.bus = grid.buses[1], .P = 50.0});
  add_generator(grid, {.bus = grid.buses[1], .name = "other", .P = 10.0, .Snom = 100.0});
  // The slack machine covers 30 MW at its own bus and 50 - 10 MW over the line. Leaving out the
  // local load would give 40.
  CHECK(run(grid).gen_p[0] == doctest::Approx(70.0).epsilon(1e-5));

  const auto shared = run(grid, sharing_slack());
  REQUIRE(shared.converged);
  // 70 MW are missing beyond the set points. A quarter of them is taken over at the other end.
  CHECK(shared.gen_p[0] == doctest::Approx(52.5).epsilon(1e-3));
  // Shares follow Snom, 300 to 100: the set point of 10 plus a quarter of 70 gives 27.5, and both
  // machines together give the 80 MW of load.
  CHECK(shared.gen_p[1] == doctest::Approx(27.5).epsilon(1e-3));
}

TEST_CASE("a machine of unlimited size delivers its set point, or all that is missing") {
  MultiCircuit grid = feeder();
  add_load(grid, {.bus = grid.buses[1], .P = 50.0});
  add_generator(grid, {.bus = grid.buses[1], .P = 20.0, .Snom = std::numeric_limits<double>::infinity()});
  CHECK(run(grid).gen_p[1] == doctest::Approx(20.0));
  // An infinite Snom makes a share of infinity over infinity, which is not a number unless treated
  // apart. The unlimited machine has to take all of the missing 30 MW and the feed none.
  const auto shared = run(grid, sharing_slack());
  REQUIRE(shared.converged);
  CHECK(shared.gen_p[1] == doctest::Approx(50.0).epsilon(1e-3));
}

TEST_CASE("machines share what is missing by their size where only a slack bus is left, too") {
  MultiCircuit grid = empty_grid();
  add_bus(grid, {.name = "alone", .is_slack = true});
  add_load(grid, {.bus = grid.buses[0], .P = 50.0});
  add_generator(grid, {.bus = grid.buses[0], .P = 10.0, .Snom = 100.0});
  add_generator(grid, {.bus = grid.buses[0], .P = 0.0, .Snom = 300.0});
  // There is no other bus whose equations could spread the slack power, so the sharing has to
  // happen at the slack bus itself. Of the missing 40 MW the sizes give 10 and 30, on top of set
  // points 10 and 0.
  const auto results = run(grid, sharing_slack());
  REQUIRE(results.converged);
  CHECK(results.gen_p[0] == doctest::Approx(20.0));
  CHECK(results.gen_p[1] == doctest::Approx(30.0));
}

TEST_CASE("a stepped capacitor is switched until the voltage is within its limits") {
  MultiCircuit grid = feeder();
  add_load(grid, {.bus = grid.buses[1], .P = 30.0, .Q = 60.0});
  add(grid, grid.controllable_shunts,
      ControllableShuntArgs{.bus = grid.buses[1],
                            .number_of_steps = 4,
                            .b_per_step = 15.0,
                            .B = 15.0,
                            .vmin = 0.97,
                            .vmax = 1.03,
                            .control_mode = ShuntControlMode::Discrete});
  const auto results = run(grid);
  REQUIRE(results.converged);
  const double V = std::abs(results.V[1]);
  // Two steps would leave the voltage near 0.966, just under vmin, and three lift it to about
  // 0.983. Switching starts from the single step given by B.
  CHECK(V > 0.97);
  CHECK(V < 1.0);
  // The line is the only branch at this bus, so the two agree only if both were computed after the
  // last switching.
  CHECK(std::abs(results.Scalc[1] - results.St[0]) < 1e-6);
  // Three of the four steps suffice.
  CHECK(results.shunt_q[0] == doctest::Approx(-45.0 * V * V));
  // The capacitor's own result counts consumption and is negative; at the line the same power
  // appears as 45 V² against the load of 60 Mvar.
  CHECK(results.St[0].imag() == doctest::Approx(45.0 * V * V - 60.0));
}

TEST_CASE("a machine with droop follows the voltage of its bus") {
  MultiCircuit grid = feeder();
  add_load(grid, {.bus = grid.buses[1], .P = 30.0, .Q = 60.0});
  add_generator(grid, {.bus = grid.buses[1],
                       .name = "droop",
                       .vset = 1.0,
                       .Qmin = -50.0,
                       .Qmax = 50.0,
                       .control_mode = GeneratorControlMode::QVDroop,
                       .k_droop = 10.0,
                       .dead_band = 0.01});
  const auto results = run(grid);
  REQUIRE(results.converged);
  const double V = std::abs(results.V[1]);
  // Only the deviation beyond the dead band counts, times the droop and Qmax. At V = 0.96, for
  // example, 10 · 0.03 · 50 = 15 Mvar.
  CHECK(results.gen_q[1] == doctest::Approx(10.0 * (1.0 - V - 0.01) * 50.0).epsilon(1e-3));
  CHECK(results.St[0].imag() == doctest::Approx(results.gen_q[1] - 60.0).epsilon(1e-3));
}

TEST_CASE("a generator holds the voltage of another bus") {
  MultiCircuit grid = empty_grid();
  const auto source = add_bus(grid, {.name = "source", .is_slack = true});
  const auto plant = add_bus(grid, {.name = "plant"});
  const auto town = add_bus(grid, {.name = "town"});
  add_line(grid, {.bus_from = source, .bus_to = plant, .r = 0.0, .x = X});
  add_line(grid, {.bus_from = plant, .bus_to = town, .r = 0.0, .x = X});
  add_load(grid, {.bus = town, .P = 40.0, .Q = 30.0});
  const auto generator = add_generator(grid, {.bus = plant, .P = 20.0, .vset = 1.02});
  generator->control_bus.fill(town);

  const auto results = run(grid);
  REQUIRE(results.converged);
  CHECK(std::abs(results.V[2]) == doctest::Approx(1.02));
  // The 30 Mvar of the town flow over a reactance, so the plant has to stand above the voltage
  // that it holds there.
  CHECK(std::abs(results.V[1]) > 1.02);
  for (const SolverType solver : {SolverType::FASTDECOUPLED, SolverType::HELM, SolverType::DC, SolverType::LACPF}) {
    CAPTURE(solver_type_to_text(solver));
    const auto other = run(grid, with(solver));
    REQUIRE(other.converged);
    CHECK(std::abs(other.V[2]) == doctest::Approx(1.02));
    // The lines lose no active power, so the source sends 40 - 20 = 20 MW. The wide tolerance is
    // for the linear methods, which are only approximate at voltages away from 1.
    CHECK(other.Sf[0].real() == doctest::Approx(20.0).epsilon(0.06));
  }
  // Gauss-Seidel has no step for such buses and says so.
  CHECK_FALSE(run(grid, with(SolverType::GAUSS)).converged);

  // Cut off from the town, the plant holds its own voltage at the set point.
  grid.lines[1]->active.fill(false);
  // The town is now an island without a source. It must not spoil the result, and its set point
  // passes to the plant's own bus.
  const auto parted = run(grid, with(SolverType::NR));
  REQUIRE(parted.converged);
  CHECK(std::abs(parted.V[1]) == doctest::Approx(1.02));
}

TEST_CASE("islands without a source are dead and do not spoil the others") {
  MultiCircuit grid = feeder();
  add_load(grid, {.bus = grid.buses[1], .P = 50.0});
  const auto dead = add_bus(grid, {.name = "dead"});
  add_load(grid, {.bus = dead, .P = 10.0});
  const auto alone = add_bus(grid, {.name = "alone", .is_slack = true});
  const auto behind = add_bus(grid, {.name = "behind"});
  add_transformer(grid, {.bus_from = dead, .bus_to = behind, .x = X})
      ->tap_module_control_mode.fill(TapModuleControl::Vm);
  const auto results = run(grid);
  CHECK(results.converged);
  CHECK(results.V[2] == Complex(0.0, 0.0));
  CHECK(results.V[3] == Complex(1.0, 0.0));
  CHECK(results.V[4] == Complex(0.0, 0.0));
  // The islands are source with end, dead with behind, and alone, and each gets a report. The dead
  // ones have exactly zero voltage, and the voltage-controlled tap between them must not be solved
  // for.
  CHECK(results.reports.size() == 3);
}

TEST_CASE("a grid without any source is no solution") {
  MultiCircuit grid = two_buses();
  grid.buses[0]->is_slack.fill(false);
  add_load(grid, {.bus = grid.buses[1], .P = 50.0});
  const auto results = run(grid);
  // A dead island is tolerated beside a solved one, as in the test before, but where nothing at
  // all is solved the result must not count as converged.
  CHECK_FALSE(results.converged);
  REQUIRE(results.reports.size() == 1);
  CHECK_FALSE(results.reports[0].attempts[0].converged);
}

TEST_CASE("without a marked slack bus the largest machine takes its place") {
  MultiCircuit grid = feeder();
  grid.buses[0]->is_slack.fill(false);
  grid.generators[0]->P.fill(10.0);
  add_load(grid, {.bus = grid.buses[1], .P = 50.0});
  const auto results = run(grid);
  REQUIRE(results.converged);
  // The feed is the only machine, so it becomes the slack and its set point of 10 MW gives way to
  // the 50 MW of the load.
  CHECK(results.gen_p[0] == doctest::Approx(50.0).epsilon(1e-5));
}

TEST_CASE("nothing runs at a bus out of service, and no HVDC line feeds one") {
  MultiCircuit grid = feeder();
  const auto off = add_bus(grid, {.name = "off"});
  add_line(grid, {.bus_from = grid.buses[1], .bus_to = off, .x = X});
  add_generator(grid, {.bus = off, .name = "stranded", .P = 40.0, .Qmin = 5.0, .Qmax = 10.0});
  add(grid, grid.hvdc_lines, HvdcLineArgs{.bus_from = grid.buses[1], .bus_to = off, .rate = 100.0, .pset = 40.0});
  off->active.fill(false);
  const auto results = run(grid);
  REQUIRE(results.converged);
  CHECK(results.gen_p[1] == 0.0);
  // Zero lies below Qmin, so clamping to the limits would wrongly give the stranded machine 5
  // Mvar.
  CHECK(results.gen_q[1] == 0.0);
  CHECK(results.Sf_hvdc[0] == 0.0);
  // The set point of 40 MW would show up here if the HVDC line still drew from the live bus.
  CHECK(std::abs(results.Sf[0].real()) < 1e-4);
}

TEST_CASE("given injections reach the bus that stands for those behind closed switches") {
  MultiCircuit grid = feeder();
  const auto behind = add_bus(grid, {.name = "behind"});
  add(grid, grid.switches, SwitchArgs{.bus_from = grid.buses[1], .bus_to = behind});
  Logger logger;
  // Injections are given in per unit for the buses as they were before merging. Buses 1 and 2
  // become one, so their -0.1 and -0.4 add up to 50 MW over the line.
  const auto results = multi_island_pf_nc(compile(grid, logger), {}, {}, arma::cx_vec{0.0, -0.1, -0.4});
  REQUIRE(results.converged);
  CHECK(results.Sf[0].real() == doctest::Approx(50.0).epsilon(1e-5));
  // Both buses read the same solved value, so equality is exact.
  CHECK(results.V[2] == results.V[1]);
}

TEST_CASE("a cable beside a closed switch charges its bus, and a bypassed regulator drives a current around") {
  constexpr double tap = 1.05;
  MultiCircuit grid = feeder();
  const auto end = grid.buses[1];
  const auto behind = add_bus(grid, {.name = "behind"});
  add(grid, grid.switches, SwitchArgs{.bus_from = end, .bus_to = behind});
  add_line(grid, {.name = "cable", .bus_from = end, .bus_to = behind, .r = 0.01, .x = 0.02, .b = 0.05});
  const auto regulator = add_transformer(grid, {.bus_from = end, .bus_to = behind, .x = 0.05, .tap_module = tap});
  regulator->tap_module_control_mode.fill(TapModuleControl::Vm);
  regulator->regulation_bus = behind;
  regulator->vset.fill(1.1);  // which nothing but that current could hold
  for (const SolverType solver : {SolverType::NR, SolverType::LM, SolverType::PowellDogLeg, SolverType::GAUSS,
                                  SolverType::FASTDECOUPLED, SolverType::HELM}) {
    CAPTURE(solver_type_to_text(solver));
    const auto results = run(grid, with(solver));
    REQUIRE(results.converged);
    const double V2 = std::norm(results.V[1]);
    // The tap drives a voltage of (1 - 1/1.05) V around through x = 0.05. Its square over x, on
    // 100 MVA, is about 4.5 Mvar times V².
    const double around = 100.0 / 0.05 * std::pow(1.0 - 1.0 / tap, 2) * V2;
    // Both ends of the cable have the same voltage, so no series current flows and only its
    // charging of 0.05 per unit is left.
    CHECK(results.losses[1].imag() == doctest::Approx(-5.0 * V2));
    CHECK(results.losses[2].imag() == doctest::Approx(around));
    // Both ends of the regulator are one bus, so no tap position could change the voltage ratio.
    // The control must leave the tap as it was given.
    CHECK(results.tap_module[2] == tap);
    CHECK(results.St[0].imag() == doctest::Approx(5.0 * V2 - around).epsilon(1e-4));
  }
}

TEST_CASE("an HVDC line beside a closed switch loses what it does anywhere") {
  MultiCircuit grid = feeder();
  const auto behind = add_bus(grid, {.name = "behind"});
  HvdcLineArgs line{.bus_from = grid.buses[1], .bus_to = behind, .rate = 50.0, .pset = 20.0, .r = 0.05};
  line.control_mode = HvdcControlType::type_0_free;
  line.angle_droop = 2.0;
  add(grid, grid.hvdc_lines, line);
  add(grid, grid.switches, SwitchArgs{.bus_from = grid.buses[1], .bus_to = behind});
  const auto results = run(grid);
  REQUIRE(results.converged);
  CHECK(results.Sf_hvdc[0].real() == doctest::Approx(20.0));
  // The 20 MW leave and re-enter the same bus, so the source sees just the loss of 0.2 MW. Equal
  // angles at both ends mean that the droop adds nothing to the set point.
  CHECK(results.Sf[0].real() == doctest::Approx(0.05 * 2.0 * 2.0));  // 20 MW at 10 kV are 2 kA
}

TEST_CASE("a part of a grid is solved as a grid of its own") {
  MultiCircuit grid = feeder();
  for (const double P : {0.0, 30.0}) {
    // The first new bus has no load and is the slack, the second is fed from it, so they form an
    // island apart from the feeder.
    add_bus(grid, {.name = "other", .is_slack = P == 0.0});
    add_load(grid, {.bus = grid.buses.back(), .P = P});
  }
  add_line(grid, {.bus_from = grid.buses[2], .bus_to = grid.buses[3], .x = X});
  Logger logger;
  const NumericalCircuit whole = compile(grid, logger);
  const auto results = multi_island_pf_nc(whole, {});
  const auto part = multi_island_pf_nc(whole.split_into_islands(logger, true, false)[1], {});
  REQUIRE(part.converged);
  // Indices start again in the part: its bus 1 is bus 3 of the whole and its branch 0 is branch 1.
  // Equality is exact, since both ways must solve the same numbers from the same start.
  CHECK(part.V[1] == results.V[3]);
  CHECK(part.Sf[0] == results.Sf[1]);
}

TEST_CASE("a continuous shunt reports what holds the voltage, up to its limit") {
  MultiCircuit grid = feeder();
  add_load(grid, {.bus = grid.buses[1], .P = 30.0, .Q = 40.0});
  const auto shunt = add(grid, grid.controllable_shunts,
                         ControllableShuntArgs{.bus = grid.buses[1],
                                               .B = 10.0,
                                               .vset = 1.0,
                                               .control_mode = ShuntControlMode::Continuous,
                                               .bmin = -50.0,
                                               .bmax = 50.0});
  const auto results = run(grid);
  REQUIRE(results.converged);
  CHECK(std::abs(results.V[1]) == doctest::Approx(1.0));
  // The shunt supplies the 40 Mvar of load and what flows into the line. Its result counts
  // consumption, hence the signs.
  CHECK(results.shunt_q[0] == doctest::Approx(-40.0 - results.St[0].imag()).epsilon(1e-5));
  CHECK(results.shunt_q[0] < -39.0);

  shunt->set_bmax(30.0);
  PowerFlowOptions limited;
  // Without this option bmax would not bind and the shunt would go on holding 1.0.
  limited.control_q = true;
  const auto at_limit = run(grid, limited);
  REQUIRE(at_limit.converged);
  CHECK(std::abs(at_limit.V[1]) < 0.995);
  // At its limit the shunt is a plain susceptance, so its power falls with the square of the
  // voltage. Its 30 Mvar are less than the load of 40, which is why the voltage sinks.
  CHECK(at_limit.shunt_q[0] == doctest::Approx(-30.0 * std::norm(at_limit.V[1])));
}

TEST_CASE("an HVDC line carries its set point between islands") {
  MultiCircuit grid = feeder();
  const auto far = add_bus(grid, {.name = "far", .is_slack = true});
  add_generator(grid, {.bus = far, .name = "far feed", .Pmin = -1000.0, .Pmax = 1000.0});
  add(grid, grid.hvdc_lines,
      HvdcLineArgs{.bus_from = grid.buses[1], .bus_to = far, .rate = 100.0, .pset = 40.0, .r = 0.1});
  const auto results = run(grid);
  REQUIRE(results.converged);
  CHECK(results.Sf_hvdc[0].real() == doctest::Approx(40.0));
  CHECK(results.losses_hvdc[0].real() == doctest::Approx(0.1 * 4.0 * 4.0));  // 4 kA at 10 kV
  // The loss is what enters at both ends together: 40 MW in at one and -38.4 at the other leave
  // 1.6.
  CHECK(std::abs(results.losses_hvdc[0] - results.Sf_hvdc[0] - results.St_hvdc[0]) < 1e-9);
  CHECK(results.loading_hvdc[0] == doctest::Approx(0.4));
  CHECK(results.Sf[0].real() == doctest::Approx(40.0).epsilon(1e-5));
  CHECK(results.gen_p[0] == doctest::Approx(40.0).epsilon(1e-5));
  // The far island has no load, so its machine absorbs the arriving 38.4 MW and has a negative
  // output, which its Pmin permits.
  CHECK(results.gen_p[1] == doctest::Approx(results.St_hvdc[0].real()).epsilon(1e-5));
}

TEST_CASE("a transformer loses power in its iron, also behind a winding without reactance") {
  for (const double x23 : {0.2, 0.25}) {  // 0.2: nothing is left for the first winding of the star
    MultiCircuit grid = two_buses();
    add_generator(grid, {.bus = grid.buses[0]});
    const auto transformer = std::make_shared<Transformer3W>(Transformer3WArgs{
        .bus1 = grid.buses[0], .bus2 = grid.buses[1], .bus3 = add_bus(grid, {}), .x12 = 0.1, .x23 = x23, .x31 = 0.1});
    grid.add_transformer_3w(transformer);
    grid.add_bus(transformer->bus0());
    for (const auto& winding : transformer->windings()) grid.add_winding(winding);
    // A shunt loss of 0.01 per unit on 100 MVA at a voltage of 1 is 1 MW. Nothing else draws
    // power, so the generator shows it directly.
    transformer->windings()[0]->G = 0.01;
    const auto results = run(grid);
    REQUIRE(results.converged);
    CHECK(results.gen_p[0] == doctest::Approx(1.0).epsilon(1e-4));
  }
}

TEST_CASE("a winding for which the others leave no reactance has its tap and its flow all the same") {
  struct Reactances {
    double x12, x23, x31;  // between two windings
  };
  // Of a large transformer and of one of 1 MVA, where 8.8 + 12.4 - 21.2 isn't quite 0.
  for (const auto& [x12, x23, x31] : {Reactances{0.1, 0.2, 0.1}, Reactances{8.8, 21.2, 12.4}}) {
    CAPTURE(x12);
    MultiCircuit grid = feeder();
    const auto transformer = std::make_shared<Transformer3W>(Transformer3WArgs{.bus1 = grid.buses[1],
                                                                               .bus2 = add_bus(grid, {}),
                                                                               .bus3 = add_bus(grid, {}),
                                                                               .V1 = 11.0,
                                                                               .x12 = x12,
                                                                               .x23 = x23,
                                                                               .x31 = x31});
    grid.add_transformer_3w(transformer);
    // The star point and the three windings are added as a bus and branches of their own; the
    // first winding becomes branch 1, after the line of the feeder.
    grid.add_bus(transformer->bus0());
    for (const auto& winding : transformer->windings()) grid.add_winding(winding);
    add_load(grid, {.bus = transformer->bus2(), .P = 0.1});
    const auto results = run(grid);
    REQUIRE(results.converged);
    CHECK(results.Sf[1].real() == doctest::Approx(0.1));
    // Bus 3 is the third winding's terminal and carries no load, so it has the voltage of the star
    // point. The first winding is rated 11 kV at a bus of 10 kV, which acts as a tap of 1.1 and
    // must survive even though the winding has almost no reactance.
    CHECK(std::abs(results.V[3]) == doctest::Approx(std::abs(results.V[1]) / 1.1).epsilon(1e-4));
  }
}

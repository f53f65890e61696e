/*
 * Checks the three-phase power flow against closed-form circuit answers, the single-phase solver
 * and current balances at the buses. Small grids are built with helpers, solved to a tight
 * tolerance, and read back through accessors that pick one conductor of one bus or branch. Most
 * cases hand the grid to power_flow_3ph. Those that need a neutral conductor or an event first
 * compile the grid with three-phase data, alter the compiled circuit and then call
 * multi_island_pf_nc_3ph. Later cases draw seeded random grids to cover mixes of windings, load
 * connections and solvers, and others check that unsolvable input is reported as not converged.
 */
#include "engine/simulations/power_flow/power_flow_3ph.hpp"

#include <doctest/doctest.h>

#include <numbers>
#include <random>

#include "engine/compiler/compile.hpp"
#include "engine/compiler/events.hpp"
#include "engine/core/format.hpp"
#include "engine/simulations/power_flow/formulations/pf_basic_formulation_3ph.hpp"
#include "engine/simulations/power_flow/power_flow.hpp"
#include "tests/grids.hpp"
#include "tests/simulations/power_flow/jacobian.hpp"

using namespace zelk;
using namespace zelk::test;
using doctest::Approx;
using Complex = std::complex<double>;

namespace {

// The solver tolerance lies well below the 1e-6 to 1e-9 used in the comparisons, so a failed check
// points to the model and not to an iteration that stopped early.
PowerFlowOptions exact() {
  PowerFlowOptions options;
  options.tolerance = 1e-10;
  return options;
}

// Results are flat vectors with one block of conductors per bus or branch. Within a block, index 0
// is the neutral and 1 to 3 are the phases, so callers with a phase counter from 0 must add one.
Complex at(const arma::cx_vec& values, std::size_t element, std::size_t conductor) {
  return values[conductors * element + conductor];
}

/// The current in MVA per unit of voltage that the devices of a bus take from a phase.
Complex drawn(const NumericPowerFlowResults& results, std::size_t bus, std::size_t phase) {
  // Scalc counts power injected into the grid, hence the minus sign for what devices take. From S
  // = V I* follows I = (S / V)*, which needs a nonzero voltage.
  return -std::conj(at(results.Scalc, bus, phase) / at(results.V, bus, phase));
}

// The tolerance is absolute, so its weight depends on the unit of the operands: MVA for powers,
// per unit for voltages. A NaN compares as false and fails the check.
bool is_near(Complex a, Complex b, double tolerance = 1e-6) { return std::abs(a - b) < tolerance; }

/// A feeder that is weaker for currents that return through the earth.
MultiCircuit feeder() {
  // The zero-sequence impedance is three times the positive-sequence one, 0.01 + 0.1j. That makes
  // the coupling between phases, (z0 - z1) / 3, nonzero, so a current in one phase shifts the
  // voltages of the others.
  MultiCircuit grid = two_buses();
  grid.lines[0]->R0 = 0.03;
  grid.lines[0]->X0 = 0.3;
  return grid;
}

std::shared_ptr<Load> add_phase_load(MultiCircuit& grid, const std::shared_ptr<Bus>& bus, ShuntConnectionType conn,
                                     std::array<Complex, 3> S) {
  // Fills only the constant power of the three phases, in MW and MVAr. The load is returned so
  // that a test can change it later and solve the same grid again.
  const auto load = add_load(grid, {.bus = bus,
                                    .p1 = S[0].real(),
                                    .p2 = S[1].real(),
                                    .p3 = S[2].real(),
                                    .q1 = S[0].imag(),
                                    .q2 = S[1].imag(),
                                    .q3 = S[2].imag()});
  load->conn = conn;
  return load;
}

}  // namespace

// The grid combines a delta winding, a line with charging, a neutral conductor and loads of the
// four connections, so that the derivative of each of these terms enters the comparison.
TEST_CASE("the three-phase Jacobian is the derivative of the residual") {
  MultiCircuit grid = feeder();
  const auto b2 = grid.buses[1];
  const auto b3 = add_bus(grid, {.name = "B3"});
  const auto b4 = add_bus(grid, {.name = "B4"});
  // The delta faces B3, which leaves that bus without a path to earth through the transformer.
  add_transformer(grid, {.bus_from = b2, .bus_to = b3, .x = 0.08, .tap_module = 0.98})->conn_t = WindingType::Delta;
  add_line(grid, {.bus_from = b2, .bus_to = b4, .r = 0.02, .x = 0.05, .b = 0.1});
  using enum ShuntConnectionType;
  // Three buses times four connections give twelve loads, which mix constant power, constant
  // current and constant admittance with unequal phases.
  for (const auto conn : {GroundedStar, NeutralStar, FloatingStar, Delta}) {
    for (const auto& bus : {b2, b3, b4}) {
      const auto load = add_load(grid, {.bus = bus,
                                        .p1 = 5.0,
                                        .p2 = 9.0,
                                        .p3 = 2.0,
                                        .q1 = 1.0,
                                        .q2 = 3.0,
                                        .ir1 = 2.0,
                                        .ir2 = 1.0,
                                        .ir3 = 2.0,
                                        .ii2 = 1.0,
                                        .g1 = 3.0,
                                        .b2 = 4.0});
      load->conn = conn;
      // An unearthed star keeps only its currents and admittances here. This is what gives it a
      // star point among the unknowns, counted further down.
      if (conn != FloatingStar) continue;
      for (auto* power : {&load->P1, &load->P2, &load->P3, &load->Q1, &load->Q2}) power->fill(0.0);
    }
  }
  add_generator(grid, {.bus = b4, .P = 10.0, .Q = 2.0});
  Logger logger;
  NumericalCircuit nc = compile(grid, logger, 0, {.fill_three_phase = true});
  // A neutral conductor from the slack bus to B2.
  PassiveBranchData& branches = nc.passive_branch_data;
  const Complex y(2.0, -6.0);
  // A series admittance y between two buses enters as y on the diagonal blocks and -y on the
  // coupling blocks. Entry (0, 0) of a block is the neutral, and branch 0 is the line from the
  // slack bus to B2.
  branches.Yff_3ph[0](0, 0) = branches.Ytt_3ph[0](0, 0) = y;
  branches.Yft_3ph[0](0, 0) = branches.Ytf_3ph[0](0, 0) = -y;

  // Bus 0 is the slack bus. Its voltages are held, so they do not count among the free ones.
  const PhaseCircuit circuit = build_phase_circuit(nc, arma::uvec{0});
  // Three free buses give nine phases. Only B2 has a neutral unknown, because the conductor added
  // above ends there. The three unearthed stars, one per bus, add a star point apiece.
  CHECK(circuit.free.n_elem == 10 + 3);  // nine phases, a neutral, a star point for each star of constant currents
  PfBasicFormulation3Ph formulation(circuit, circuit.turns);
  check_jacobian_away_from_start(formulation, 0.05);
}

TEST_CASE("a load on one phase lowers that phase and lifts the others") {
  // I = (S / V)* flows through the phase alone: V = 1 - z I with the line's own impedance z = (2 z1 + z0) / 3.
  MultiCircuit grid = feeder();
  const Complex S(10.0, 3.0);
  add_phase_load(grid, grid.buses[1], ShuntConnectionType::GroundedStar, {S, 0.0, 0.0});
  // The balance is solved on 100 MVA in total, so one phase has a base of 33.3 MVA and the load of
  // 10 + 3j MVA becomes 0.3 + 0.09j per unit.
  const NumericPowerFlowResults results = power_flow_3ph(grid, exact());
  REQUIRE(results.converged);
  const Complex V = at(results.V, 1, 1);
  const Complex I = std::conj(S / (100.0 / 3.0) / V);
  const Complex z1(0.01, 0.1);
  const Complex z0(0.03, 0.3);
  // The expected voltage uses the current computed from the solved voltage itself, so this checks
  // that the solution is consistent without solving the quadratic. The own impedance comes to
  // (0.05 + 0.5j) / 3 per unit.
  CHECK(is_near(V, 1.0 - (2.0 * z1 + z0) / 3.0 * I, 1e-9));
  // Phase 2 carries no load current. It leaves its source angle of -120 degrees only by the mutual
  // impedance (z0 - z1) / 3 times the current of phase 1.
  CHECK(is_near(at(results.V, 1, 2), std::polar(1.0, -2.0 * std::numbers::pi / 3.0) - (z0 - z1) / 3.0 * I, 1e-9));
  // What enters the line at the slack bus on the loaded phase is the load plus what that phase
  // loses on the way.
  CHECK(is_near(at(results.Sf, 0, 1), S + at(results.losses, 0, 1)));
  CHECK(is_near(at(results.loading, 0, 1), at(results.Sf, 0, 1) / (100.0 / 3.0)));
  CHECK(results.iterations > 0);

  // Where no conductor carries the neutral on, it returns through the earth like the lines' own currents.
  grid.loads[0]->conn = ShuntConnectionType::NeutralStar;
  CHECK(arma::approx_equal(power_flow_3ph(grid, exact()).V, results.V, "absdiff", 1e-12));
}

TEST_CASE("a neutral conductor carries back what the phases leave over") {
  MultiCircuit grid = feeder();
  add_phase_load(grid, grid.buses[1], ShuntConnectionType::NeutralStar, {10.0, 4.0, 4.0});
  Logger logger;
  NumericalCircuit nc = compile(grid, logger, 0, {.fill_three_phase = true});
  PassiveBranchData& branches = nc.passive_branch_data;
  // The impedance of this neutral is 1 / y = 0.1 + 0.1j per unit, large enough to lift the neutral
  // of B2 visibly above earth.
  const Complex y(5.0, -5.0);
  branches.Yff_3ph[0](0, 0) = branches.Ytt_3ph[0](0, 0) = y;
  branches.Yft_3ph[0](0, 0) = branches.Ytf_3ph[0](0, 0) = -y;
  const NumericPowerFlowResults results = multi_island_pf_nc_3ph(nc, exact());
  REQUIRE(results.converged);
  // It is the current that flows from B2 into the line, so the phases give the negative of what
  // the load takes, and their sum is what the neutral must balance.
  const Complex back = at(results.It, 0, 1) + at(results.It, 0, 2) + at(results.It, 0, 3);
  // The phases differ by 6 MW, about 0.18 per unit. This bound makes sure that the next checks do
  // not merely compare zeros.
  CHECK(std::abs(back) > 0.1);
  CHECK(is_near(at(results.It, 0, 0), -back, 1e-9));
  // The neutral of the slack bus stays at zero, so the current into the line at B2 is y times the
  // neutral voltage there. With that current equal to -back, the voltage is -back / y.
  CHECK(is_near(at(results.V, 1, 0), -back / y, 1e-9));
  // The load sees the voltage from phase to neutral, not from phase to earth. Multiplied by the
  // conjugate of its current and the 33.3 MVA base, this gives back the 10 MW that phase 1 was set
  // to.
  CHECK(is_near((at(results.V, 1, 1) - at(results.V, 1, 0)) * std::conj(-at(results.It, 0, 1)) * 100.0 / 3.0, 10.0));
}

TEST_CASE("a load behind a delta winding takes no current from the earth of the other side") {
  using enum WindingType;
  // One phase of the load: from a star, two phases of the delta feed it; from a delta, all phases of the star.
  for (const auto& [from, to, conn, feeding] : {std::tuple(Delta, GroundedStar, ShuntConnectionType::GroundedStar, 2),
                                                std::tuple(GroundedStar, Delta, ShuntConnectionType::Delta, 3)}) {
    CAPTURE(feeding);
    MultiCircuit grid = feeder();
    const auto low = add_bus(grid, {.name = "B3"});
    const auto transformer = add_transformer(grid, {.bus_from = grid.buses[1], .bus_to = low, .x = 0.05});
    transformer->conn_f = from;
    transformer->conn_t = to;
    add_phase_load(grid, low, conn, {9.0, 0.0, 0.0});
    const NumericPowerFlowResults results = power_flow_3ph(grid, exact());
    REQUIRE(results.converged);
    // Branch 0 is the feeder ahead of the transformer. Phase currents that sum to zero there mean
    // that nothing returns through the earth.
    CHECK(is_near(at(results.If, 0, 1) + at(results.If, 0, 2) + at(results.If, 0, 3), 0.0, 1e-9));
    int loaded = 0;
    // Branch 1 is the transformer. The load is 9 / 33.3 = 0.27 per unit and the smallest share is
    // about a third of it, 0.09, so the threshold of 0.01 separates loaded phases from idle ones.
    for (int k = 1; k < 4; ++k) loaded += std::abs(at(results.If, 1, k)) > 0.01;
    CHECK(loaded == feeding);
    // Phase 3 is read because the load current on the low side does not flow through it, so its
    // angle shows the winding shift with little drop mixed in. The allowed deviation is about 3
    // degrees.
    const double lag = std::arg(at(results.V, 1, 3) / at(results.V, 2, 3)) * 180.0 / std::numbers::pi;
    CHECK(lag == Approx(30.0).epsilon(0.1));
  }
}

TEST_CASE("loads that need an earth where there is none are named") {
  MultiCircuit grid = feeder();
  const auto low = add_bus(grid, {.name = "B3"});
  const auto transformer = add_transformer(grid, {.bus_from = grid.buses[1], .bus_to = low, .x = 0.05});
  // A delta on the load side gives B3 no earth return, while the load added next is an earthed
  // star.
  transformer->conn_t = WindingType::Delta;
  const auto load = add_phase_load(grid, low, ShuntConnectionType::GroundedStar, {3.0, 3.0, 3.0});
  // Solves the grid as it stands at the time of the call. Both solves must converge: a load that
  // misses its earth is reported in the log with the bus as device, and does not stop the
  // solution.
  const auto is_named = [&] {
    const NumericPowerFlowResults results = power_flow_3ph(grid, exact());
    REQUIRE(results.converged);
    return std::ranges::any_of(results.logger.entries, [](const LogEntry& entry) { return entry.device == "B3"; });
  };
  // Three equal phases leave no current for the earth, so nothing is to be reported.
  CHECK_FALSE(is_named());
  // With 4 MW against 3 and 3, the phase currents no longer cancel and the load would need the
  // missing earth.
  load->P1.fill(4.0);
  CHECK(is_named());
}

TEST_CASE("equal loads in an unearthed star take what earthed ones do, and a star of one phase has no way back") {
  MultiCircuit grid = feeder();
  // With equal phases on a balanced grid the star point stays at earth potential, so earthing it
  // must change nothing.
  const auto load = add_phase_load(grid, grid.buses[1], ShuntConnectionType::FloatingStar, {9.0, 9.0, 9.0});
  const NumericPowerFlowResults results = power_flow_3ph(grid, exact());
  CHECK(results.converged);
  load->conn = ShuntConnectionType::GroundedStar;
  CHECK(arma::approx_equal(power_flow_3ph(grid, exact()).V, results.V, "absdiff", 1e-12));

  load->conn = ShuntConnectionType::FloatingStar;
  // Now only phase 1 takes power. Its current would have to return through the other two, which
  // take none, so no solution exists.
  load->P2.fill(0.0);
  load->P3.fill(0.0);
  PowerFlowOptions patient = exact();
  // The larger iteration limit shows that the failure comes from the load itself and not from a
  // solver that was cut short.
  patient.max_iter = 200;
  const NumericPowerFlowResults failed = power_flow_3ph(grid, patient);
  CHECK_FALSE(failed.converged);
  // The text is compared as a whole, so a change of the message in the solver must be repeated
  // here.
  CHECK(std::ranges::contains(
      failed.logger.entries,
      "Not solved: an unearthed star takes power from one phase, and its current has no return path", &LogEntry::msg));
}

TEST_CASE("an unearthed star takes no current from earth, and little changes where its phases differ by little") {
  MultiCircuit grid = feeder();
  // Without this load the voltages at the motor would be balanced, and its star point would stay
  // at earth even with a wrong treatment of the star.
  add_phase_load(grid, grid.buses[1], ShuntConnectionType::GroundedStar, {12.0, 0.0, 0.0});  // voltages differ
  const auto motor_bus = add_bus(grid, {.name = "B3"});
  add_line(grid, {.bus_from = grid.buses[1], .bus_to = motor_bus, .r = 0.05, .x = 0.05, .r0 = 0.2, .x0 = 0.2});
  const auto motor = add_phase_load(grid, motor_bus, ShuntConnectionType::FloatingStar, {});
  const double P = 15.0;
  std::array<Complex, 3> balanced;
  // Zero must come first, because that pass stores the balanced currents that the later passes are
  // compared with.
  for (const double difference : {0.0, 1e-9, 1e-3, 0.1, -0.1}) {
    CAPTURE(difference);
    motor->P1.fill(P * (1.0 + difference));
    // For a difference of 0.1 the phases take 16.5, 15 and 14.25 MW, so the total changes along
    // with the balance.
    motor->P2.fill(P);
    motor->P3.fill(P * (1.0 - difference / 2.0));
    const NumericPowerFlowResults results = power_flow_3ph(grid, exact());
    REQUIRE(results.converged);
    const std::array I{drawn(results, 2, 1), drawn(results, 2, 2), drawn(results, 2, 3)};
    CHECK(is_near(I[0] + I[1] + I[2], 0.0));
    if (difference == 0.0) balanced = I;
    // The allowed change grows in proportion to the difference: 2.25 at 0.1, but hardly more than
    // 1e-6 at 1e-9. A jump between the treatment of equal and almost equal phases would therefore
    // fail.
    for (std::size_t k = 0; k < 3; ++k) CHECK(is_near(I[k], balanced[k], 1e-6 + 1.5 * P * std::abs(difference)));
  }
}

TEST_CASE("constant currents of an unearthed star hold, whatever its star point comes to") {
  MultiCircuit grid = feeder();
  // Currents of 10, 10 and 5 can form a closed triangle, so a sum of zero is possible. At angles
  // 120 degrees apart they would leave a rest of 5, so the angles have to move.
  add_load(grid, {.bus = grid.buses[1], .ir1 = 10.0, .ir2 = 10.0, .ir3 = 5.0})->conn =
      ShuntConnectionType::FloatingStar;
  const NumericPowerFlowResults results = power_flow_3ph(grid, exact());
  REQUIRE(results.converged);
  const std::array I{drawn(results, 1, 1), drawn(results, 1, 2), drawn(results, 1, 3)};
  CHECK(is_near(I[0] + I[1] + I[2], 0.0));
  for (const auto& [k, size] : {std::pair(0, 10.0), std::pair(1, 10.0), std::pair(2, 5.0)}) {
    // Only the magnitudes are compared, since the angles depend on where the star point settles.
    CHECK(std::abs(I[k]) == Approx(size));
  }
}

TEST_CASE("an event that halves a load or a shunt halves each of its phases") {
  using enum ShuntConnectionType;
  // Builds the same grid with load and shunt sized by one factor. The event is applied to the full
  // grid, and the grid built at half size gives the expected answer.
  const auto feeder_with = [](ShuntConnectionType conn, double part) {
    MultiCircuit grid = feeder();
    add_phase_load(grid, grid.buses[1], conn, {part * Complex(10.0, 2.0), part * 6.0, part * 4.0});
    const auto shunt = add_shunt(grid, {.bus = grid.buses[1]});
    // The shunt follows the load into delta and is otherwise earthed, so the unearthed star is
    // tested for the load alone.
    shunt->conn = conn == Delta ? Delta : GroundedStar;
    shunt->Ba.fill(part * 8.0);
    shunt->Bb.fill(part * 2.0);
    return grid;
  };
  for (const auto conn : {GroundedStar, FloatingStar, Delta}) {
    CAPTURE(static_cast<int>(conn));
    const MultiCircuit grid = feeder_with(conn, 1.0);
    Logger logger;
    NumericalCircuit circuit = compile(grid, logger, 0, {.fill_three_phase = true});
    // Scaling acts on the compiled circuit, so it comes after compile and before the solution. The
    // load is addressed by its position in the grid, which is the last one as it was added last.
    scale_power(circuit, {static_cast<std::int64_t>(grid.loads.size()) - 1, DeviceKindCode::Load}, 0.5);
    scale_power(circuit, {0, DeviceKindCode::Shunt}, 0.5);
    const NumericPowerFlowResults results = multi_island_pf_nc_3ph(circuit, exact());
    REQUIRE(results.converged);
    // The phases are unequal, so a scaling that missed one phase or spread the total evenly would
    // give other voltages.
    CHECK(arma::approx_equal(results.V, power_flow_3ph(feeder_with(conn, 0.5), exact()).V, "absdiff", 1e-9));
  }
}

TEST_CASE("two loaded phases of an unearthed star carry one current") {
  for (const SolverType solver : {SolverType::NR, SolverType::LM, SolverType::PowellDogLeg}) {
    CAPTURE(solver_type_to_text(solver));
    MultiCircuit grid = feeder();
    const Complex Sa(6.0, 3.0);
    const Complex Sb(2.0, -1.0);
    add_phase_load(grid, grid.buses[1], ShuntConnectionType::FloatingStar, {Sa, Sb, 0.0});
    PowerFlowOptions options = exact();
    options.solver_type = solver;
    const NumericPowerFlowResults results = power_flow_3ph(grid, options);
    REQUIRE(results.converged);
    const Complex I = drawn(results, 1, 1);
    CHECK(is_near(I, -drawn(results, 1, 2)));
    // The star point voltage N cancels: (Va - N) I* - (Vb - N) I* = (Va - Vb) I*. The sum of both
    // loads, 8 + 2j MVA, must therefore appear across the two phases.
    CHECK(is_near((at(results.V, 1, 1) - at(results.V, 1, 2)) * std::conj(I), Sa + Sb));
  }
}

TEST_CASE("a grid that cannot carry its loads says which part of them it carries") {
  MultiCircuit grid = feeder();
  const Complex z(0.01, 0.1);
  // For a source of 1 per unit behind z, the largest power at unity power factor is 1 / (2 (|z| +
  // r)). With |z| = 0.1005 this is 4.525 per unit, or about 150.8 MW a phase. Balanced loads leave
  // no earth current, so only the positive-sequence impedance counts.
  const double most = 100.0 / 3.0 / (2.0 * (std::abs(z) + z.real()));  // MW a phase, without reactive power
  const auto load = add_phase_load(grid, grid.buses[1], ShuntConnectionType::GroundedStar, {0.0, 0.0, 0.0});
  const auto solve_part = [&](double part) {
    for (auto* P : {&load->P1, &load->P2, &load->P3}) P->fill(part * most);
    return power_flow_3ph(grid, exact());
  };
  // One percent below the limit a solution still exists, and the solver must find it this close to
  // the collapse.
  CHECK(solve_part(0.99).converged);
  // Twice the limit can be carried at half the load, which is the share of 0.5 expected in the
  // log.
  const NumericPowerFlowResults results = solve_part(2.0);
  CHECK_FALSE(results.converged);
  const auto entry = std::ranges::find(results.logger.entries,
                                       "Not solved: the voltages collapse at this share of the loads", &LogEntry::msg);
  // Must stop the test when the entry is absent, because the iterator is dereferenced right after.
  REQUIRE(entry != results.logger.entries.end());
  CHECK(entry->device == "B2");
  CHECK(std::stod(entry->value) == Approx(0.5).epsilon(0.01));
}

TEST_CASE("a three-phase power flow calls no grid solved that it does not know as a whole") {
  MultiCircuit grid = three_bus_ring();
  Logger logger;
  // Compiled without fill_three_phase, the circuit has no phase data to solve with. The solver
  // must say so in its first log entry and must not return a converged result.
  const NumericPowerFlowResults without_phases = multi_island_pf_nc_3ph(compile(grid, logger), exact());
  CHECK_FALSE(without_phases.converged);
  CHECK(without_phases.logger.entries.at(0).msg == "Not solved: the circuit was compiled without its three-phase data");

  add(grid, grid.hvdc_lines, HvdcLineArgs{.bus_from = grid.buses[1], .bus_to = grid.buses[2], .pset = 1.0});
  CHECK_FALSE(power_flow_3ph(grid, exact()).converged);

  MultiCircuit lone = empty_grid();
  add_bus(lone, {.name = "B1", .is_slack = true});
  // A slack bus alone leaves nothing to iterate: the result counts as converged, names no solver,
  // and holds the slack voltages with phase 3 at +120 degrees.
  const NumericPowerFlowResults results = power_flow_3ph(lone, exact());
  CHECK(results.converged);
  CHECK(results.method == SolverType::NoSolver);
  CHECK(is_near(at(results.V, 0, 3), std::polar(1.0, 2.0 * std::numbers::pi / 3.0)));
  // Without a slack bus no voltage is given, so the same grid must not count as solved.
  lone.buses[0]->is_slack.fill(false);
  CHECK_FALSE(power_flow_3ph(lone, exact()).converged);
}

TEST_CASE("phases come to the voltages that a grid runs at, where others balance its powers too") {
  // (V²/2 + 1/4)² + 1/4 = V²      has the solutions V² = 1/2 and 5/2
  MultiCircuit grid = empty_grid();
  const auto slack = add_bus(grid, {.name = "B1", .is_slack = true});
  const auto bus = add_bus(grid, {.name = "B2"});
  add_line(grid, {.bus_from = slack, .bus_to = bus, .x = 0.5});
  add_load(grid, {.bus = bus, .P = 100.0, .Q = 50.0});
  // On a base of 100 MVA the load is 1 + 0.5j and the shunt supplies V², so the line delivers Q =
  // 0.5 - V². Put into (V² + x Q)² + (x P)² = V² with x = 0.5, this gives the equation above.
  add_shunt(grid, {.bus = bus, .B = 100.0});
  for (const SolverType solver : {SolverType::NR, SolverType::LM, SolverType::PowellDogLeg}) {
    CAPTURE(solver_type_to_text(solver));
    PowerFlowOptions options = exact();
    options.solver_type = solver;
    const NumericPowerFlowResults results = power_flow_3ph(grid, options);
    REQUIRE(results.converged);
    for (int k = 1; k < 4; ++k) CHECK(std::norm(at(results.V, 1, k)) == Approx(0.5));
  }
}

namespace {

/// Small grids drawn at random: a ring of lines with transformers behind it.
class RandomPhases {
 public:
  MultiCircuit grid = empty_grid();

  // The grid depends on the seed alone, so a seed captured by a failing test rebuilds it. The
  // result has a ring of three to five buses with the slack at index 0, followed by three pairs of
  // buses behind transformers, nine to eleven in all.
  explicit RandomPhases(unsigned seed) : random_(seed) {
    const std::size_t n = 3 + random_() % 3;
    for (std::size_t i = 0; i < n; ++i) {
      add_bus(grid, {.name = zelk::format("ring {}", i), .is_slack = i == 0});
      if (i > 0) add_line_between(grid.buses[i - 1], grid.buses[i]);
    }
    // Closes the ring, which gives its buses two ways to the slack bus.
    add_line_between(grid.buses[n - 1], grid.buses[0]);
    for (std::size_t i = 0; i < 3; ++i) {
      const auto low = add_bus(grid, {.name = zelk::format("behind {}", i)});
      // Any two windings may meet here, so the buses behind can lack a path to earth. Tests have
      // to choose load connections with that in mind.
      const auto transformer = add_transformer(grid, {.bus_from = grid.buses[random_() % n],
                                                      .bus_to = low,
                                                      .r = 0.005,
                                                      .x = between(0.02, 0.1),
                                                      .tap_module = between(0.97, 1.03)});
      transformer->conn_f = any<WindingType>();
      transformer->conn_t = any<WindingType>();
      const auto end = add_bus(grid, {.name = zelk::format("end {}", i)});
      add_line_between(low, end);
    }
  }

  // Scales the raw output of the engine, which the C++ standard fixes for a given seed. Both
  // limits can be reached.
  double between(double low, double high) {
    return low + (high - low) * static_cast<double>(random_()) / static_cast<double>(std::mt19937::max());
  }
  template <typename T, std::size_t n>
  T pick(const std::array<T, n>& values) {
    // Needs a nonempty array, since the index is taken modulo its size.
    return values[random_() % n];
  }
  template <typename Mode>
  Mode any() {
    return any_mode<Mode>(random_);
  }
  /// Any mode but those that follow a voltage, which a three-phase power flow leaves out.
  GeneratorControlMode any_given_power() {
    using enum GeneratorControlMode;
    const auto mode = any<GeneratorControlMode>();
    return mode == V || mode == QVDroop ? Q : mode;
  }

 private:
  void add_line_between(const std::shared_ptr<Bus>& from, const std::shared_ptr<Bus>& to) {
    // Resistance and reactance hang on one draw. The zero-sequence values, r0 = x and x0 = 3x, are
    // both three times the positive-sequence ones, so earth currents see a weaker line.
    const double x = between(0.02, 0.1);
    add_line(
        grid,
        {.bus_from = from, .bus_to = to, .r = x / 3.0, .x = x, .b = 0.02, .temp_oper = 60.0, .r0 = x, .x0 = 3.0 * x});
  }

  std::mt19937 random_;
};

}  // namespace

TEST_CASE("balanced phases give the answer of the single-phase power flow, whatever devices there are") {
  for (unsigned seed = 0; seed < 40; ++seed) {
    CAPTURE(seed);
    RandomPhases random(seed);
    MultiCircuit& grid = random.grid;
    // Skips the slack bus at index 0.
    for (const auto& bus : std::vector(grid.buses.begin() + 1, grid.buses.end())) {
      const auto load = add_load(grid, {.bus = bus,
                                        .G = 1.0,
                                        .B = -2.0,
                                        .Ir = 1.0,
                                        .Ii = 2.0,
                                        .P = random.between(0.0, 6.0),
                                        .Q = random.between(-1.0, 2.0)});
      // Equal phases draw no neutral current, so the connection must not influence the result,
      // even where there is no earth.
      load->conn = random.any<ShuntConnectionType>();
    }
    // Gives an index from 1 to 8: the draw stays below 8 and is cut to a whole number. The
    // smallest grid has nine buses, so the index is valid for each seed and never hits the slack
    // bus.
    const auto any_bus = [&] { return grid.buses[1 + static_cast<std::size_t>(random.between(0.0, 7.99))]; };
    add_shunt(grid, {.bus = any_bus(), .G = 0.5, .B = 4.0});
    add(grid, grid.static_generators, StaticGeneratorArgs{.bus = any_bus(), .P = 5.0, .Q = 2.0});
    add(grid, grid.current_injections, CurrentInjectionArgs{.bus = any_bus(), .Ir = 3.0, .Ii = 1.0});
    add_generator(grid, {.bus = any_bus(), .P = 7.0, .Q = 3.0, .control_mode = random.any_given_power()});
    add(grid, grid.batteries,
        BatteryArgs{.bus = any_bus(), .P = 4.0, .Q = 1.0, .control_mode = random.any_given_power()});
    const auto before = any_bus();
    const auto behind = add_bus(grid, {.name = "behind"});
    add(grid, grid.switches, SwitchArgs{.bus_from = before, .bus_to = behind});
    add_line(grid, {.bus_from = before, .bus_to = behind, .r = 0.01, .x = 0.02, .b = 0.05});

    Logger logger;
    // The lines are given an operating temperature of 60, so the single-phase reference has to be
    // compiled with apply_temperature to agree with the phases.
    const NumericPowerFlowResults single =
        multi_island_pf_nc(compile(grid, logger, 0, {.apply_temperature = true}), exact());
    const NumericPowerFlowResults phases = power_flow_3ph(grid, exact());
    REQUIRE(single.converged);
    REQUIRE(phases.converged);
    for (std::size_t bus = 0; bus < grid.buses.size(); ++bus) {
      for (int k = 1; k < 4; ++k) {
        CHECK(std::abs(at(phases.V, bus, k)) == Approx(std::abs(single.V[bus])).epsilon(1e-8));
        // A phase carries a third of the total power, while its voltage equals the single-phase
        // one in per unit.
        CHECK(is_near(3.0 * at(phases.Scalc, bus, k), single.Scalc[bus]));
      }
      CHECK(at(phases.V, bus, 0) == 0.0);
    }
    for (std::size_t k = 0; k < single.Sf.n_elem; ++k) {
      CHECK(is_near(3.0 * at(phases.Sf, k, 2), single.Sf[k]));
      // Loading is a ratio to the rating of the phase, so unlike the power it needs no factor of
      // three.
      CHECK(is_near(at(phases.loading, k, 2), single.loading[k]));
    }
  }
}

TEST_CASE("on every phase of an unbalanced grid flows what its load takes") {
  using enum ShuntConnectionType;
  for (unsigned seed = 0; seed < 60; ++seed) {
    CAPTURE(seed);
    RandomPhases random(seed);
    MultiCircuit& grid = random.grid;
    // The slack bus gets a load as well, which keeps the index of a load equal to that of its bus.
    // The checks below rely on this.
    for (const auto& bus : grid.buses) {
      // Behind a delta winding without earth no current can return through it.
      const auto drawn = random.any<ShuntConnectionType>();
      // A star on the neutral counts as earthed here, because no branch of these grids has a
      // neutral conductor.
      const bool needs_earth = drawn == GroundedStar || drawn == NeutralStar;
      const auto conn = needs_earth && !bus->name.starts_with("ring") ? FloatingStar : drawn;
      std::array<Complex, 3> S;
      // At least 0.5 MW on every phase rules out an unearthed star loaded on a single phase, which
      // has no solution.
      for (Complex& phase : S) phase = {random.between(0.5, 3.0), random.between(-0.5, 1.0)};
      add_phase_load(grid, bus, conn, S);
    }
    const SolverType solver = random.pick(std::array{SolverType::NR, SolverType::LM, SolverType::PowellDogLeg});
    PowerFlowOptions options = exact();
    options.solver_type = solver;
    options.max_iter = 200;
    const NumericPowerFlowResults results = power_flow_3ph(grid, options);
    REQUIRE(results.converged);
    // The result must come from the solver that was asked for, not from another that stepped in.
    CHECK(results.method == solver);
    // Starts after the slack bus, whose Scalc also contains the power that feeds the grid.
    for (std::size_t bus = 1; bus < grid.buses.size(); ++bus) {
      CAPTURE(grid.buses[bus]->name);
      const Load& load = *grid.loads[bus];
      const std::array<Complex, 3> S{Complex(load.P1.get(0), load.Q1.get(0)), Complex(load.P2.get(0), load.Q2.get(0)),
                                     Complex(load.P3.get(0), load.Q3.get(0))};
      std::array<Complex, 3> V, I;
      for (std::size_t k = 0; k < 3; ++k) {
        V[k] = at(results.V, bus, k + 1);
        I[k] = drawn(results, bus, k + 1);
      }
      switch (load.conn) {
        case GroundedStar:
        case NeutralStar:  // no conductor carries the neutral on
          for (std::size_t k = 0; k < 3; ++k) CHECK(is_near(V[k] * std::conj(I[k]), S[k]));
          break;
        case FloatingStar: {
          CHECK(is_near(I[0] + I[1] + I[2], 0.0));
          // The star point is not among the results. As the currents sum to zero, its voltage
          // drops out of the sum of V I*, so the total can be checked although the single phases
          // cannot.
          const Complex taken = V[0] * std::conj(I[0]) + V[1] * std::conj(I[1]) + V[2] * std::conj(I[2]);
          CHECK(is_near(taken, S[0] + S[1] + S[2]));
          break;
        }
        case Delta:
          CHECK(is_near(I[0] + I[1] + I[2], 0.0));
          for (std::size_t k = 0; k < 3; ++k) {
            // Load k of a delta lies between phase k and the next one. Phase 0 thus feeds the load
            // towards phase 1 and receives the current of the load that comes from phase 2.
            const std::size_t next = (k + 1) % 3;
            const std::size_t before = (k + 2) % 3;
            // The current of a phase is that of its own load minus that of the load before it.
            // Over the three phases these terms cancel, which is why a delta never needs an earth.
            CHECK(is_near(I[k], std::conj(S[k] / (V[k] - V[next])) - std::conj(S[before] / (V[before] - V[k]))));
          }
      }
    }
  }
}

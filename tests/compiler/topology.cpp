/*
 * Builds small circuits by hand and checks how they fall apart into islands and how closed
 * switches merge their buses. The cases start from row_of_buses, take elements out of service or
 * move their positions, and compare the outcome with buses worked out by eye. A split hands back
 * new circuits with positions of their own, so original_idx leads back to the circuit that was
 * split. A merge changes the circuit in place, so the checks after it see the merged buses.
 */
#include <doctest/doctest.h>

#include "engine/core/logger.hpp"
#include "tests/compiler/same_circuit.hpp"

using namespace zelk;

namespace {

/// Buses in a row, each joined to the next by a branch.
NumericalCircuit row_of_buses(std::uint64_t nbus, CircuitSizes sizes = {}) {
  sizes.nbus = nbus;
  // Needs at least one bus, as nbus is unsigned and nbus - 1 would wrap at zero.
  sizes.nbr = nbus - 1;
  NumericalCircuit circuit(sizes);
  for (std::size_t i = 0; i < nbus; ++i) circuit.bus_data.set_type(i, BusMode::PQ);
  // Branch k joins bus k to bus k + 1, so a branch's number is that of its lower bus. The cases
  // below rely on this when they open or close a branch.
  for (std::size_t k = 0; k + 1 < nbus; ++k) circuit.passive_branch_data.set_bus_from_to(k, k, k + 1);
  circuit.passive_branch_data.X.fill(0.1);
  return circuit;
}

std::vector<std::vector<arma::uword>> buses_of(const std::vector<NumericalCircuit>& islands) {
  std::vector<std::vector<arma::uword>> buses;
  for (const auto& island : islands) {
    // original_idx gives the numbers in the circuit that was split, not the positions inside the
    // island.
    buses.push_back(arma::conv_to<std::vector<arma::uword>>::from(island.bus_data.original_idx));
  }
  return buses;
}

/// A unit in service at bus `own` that holds the voltage of bus `target`.
void place_unit(GeneratorData& units, std::size_t k, int own, int target) {
  units.active[k] = 1;
  units.controllable[k] = 1;
  units.bus_idx[k] = own;
  units.controllable_bus_idx[k] = target;
}

}  // namespace

TEST_CASE("islands are the buses that elements in service join") {
  NumericalCircuit circuit = row_of_buses(5, {.nhvdc = 1});
  circuit.hvdc_data.set_bus_from_to(0, 0, 4);
  // Opening branch 1 parts buses 0 and 1 from the rest. Bus 3 is out too and takes branches 2 and
  // 3 with it, so buses 2 and 4 stand alone.
  circuit.passive_branch_data.active[1] = 0;
  circuit.bus_data.active[3] = 0;
  Logger logger;
  using Buses = std::vector<std::vector<arma::uword>>;
  CHECK(buses_of(circuit.split_into_islands(logger, false, false)) == Buses{{0, 1}, {2}, {4}});
  // With the first flag set, islands of a single bus are left out, here 2 and 4.
  CHECK(buses_of(circuit.split_into_islands(logger, true, false)) == Buses{{0, 1}});

  // With the second flag set the HVDC line also joins its ends, so bus 4 comes to the island of
  // buses 0 and 1.
  const auto linked = circuit.split_into_islands(logger, false, true);
  CHECK(buses_of(linked) == Buses{{0, 1, 4}, {2}});
  // The line ends at bus 4, which is the third bus of the island {0, 1, 4} and so has position 2
  // there.
  CHECK(linked[0].hvdc_data.T[0] == 2);
  // Only branch 0 has both ends in service in this island. Branch 3 reaches bus 4 from bus 3,
  // which is out.
  CHECK(linked[0].passive_branch_data.nelm == 1);
  CHECK(linked[1].passive_branch_data.nelm == 0);
  // The diagonal counts the elements at a bus: bus 0 has branch 0 and the HVDC line.
  CHECK(arma::Mat<int>(circuit.get_adjacency(true))(0, 0) == 2);
}

TEST_CASE("islands found for one step serve the next, until something is switched") {
  NumericalCircuit circuit = row_of_buses(5, {.nload = 2});
  circuit.load_data.bus_idx = {1, 4};
  circuit.load_data.active.ones();
  circuit.passive_branch_data.active[1] = 0;
  Logger logger;
  circuit.share_structure(std::make_shared<Found<IslandPlan>>());
  for (int step = 0; step < 4; ++step) {
    // Step 1 changes nothing but the power. The islands may be reused then, but their loads must
    // carry the new value.
    circuit.load_data.S.fill(step);
    // A load joins no buses, so the islands keep theirs, yet their loads must be sorted out anew.
    if (step == 2) circuit.load_data.active[0] = 0;
    // The islands go from {0, 1} and {2, 3, 4} to {0, 1, 2} and {3, 4}. The number of islands and
    // of closed branches stays the same, so counts alone would not reveal an outdated plan.
    if (step == 3) circuit.passive_branch_data.active = {1, 1, 0, 1};
    NumericalCircuit fresh = circuit;
    // Without the shared plan the copy finds its islands from the start, which makes it the
    // reference for the circuit that keeps one.
    fresh.share_structure(nullptr);
    const auto islands = circuit.split_into_islands(logger, false, false);
    const auto expected = fresh.split_into_islands(logger, false, false);
    REQUIRE(islands.size() == expected.size());
    for (std::size_t i = 0; i < islands.size(); ++i) {
      test::check_same(islands[i], expected[i]);
      CHECK(arma::approx_equal(arma::cx_mat(islands[i].get_admittance_matrices().Ybus),
                               arma::cx_mat(expected[i].get_admittance_matrices().Ybus), "absdiff", 1e-12));
    }
  }
}

TEST_CASE("a converter that regulates a bus outside its island is reported") {
  NumericalCircuit circuit = row_of_buses(4, {.nvsc = 2});
  // With the row switched off only the converters join buses, which gives the islands {0, 1} and
  // {2, 3}.
  circuit.passive_branch_data.active.zeros();
  circuit.vsc_data.set_bus_from_to(0, 0, 1);
  circuit.vsc_data.set_bus_from_to(1, 2, 3);
  // Both converters regulate bus 0, but only the first has it in its island. The second gets -1 in
  // place of a position.
  circuit.vsc_data.control1_bus_idx = {0, 0};
  circuit.vsc_data.control2_branch_idx = {0, 1};
  Logger logger;
  const auto islands = circuit.split_into_islands(logger, false, false);
  CHECK(islands[0].vsc_data.control1_bus_idx[0] == 0);
  CHECK(islands[1].vsc_data.control1_bus_idx[0] == -1);
  // The branch index 1 is kept and becomes 0, as positions are counted anew in each island.
  CHECK(islands[1].vsc_data.control2_branch_idx[0] == 0);
  // Only the lost bus makes an entry. The branch index that was merely renumbered makes none.
  REQUIRE(logger.entries.size() == 1);
  CHECK(logger.entries[0].msg == "Branch 0 is connected to a disconnected node");
}

TEST_CASE("buses joined by closed switches become one") {
  NumericalCircuit circuit = row_of_buses(4, {.nload = 1});
  // Branches 0 and 1 are the closed switches, so buses 0, 1 and 2 become one, while branch 2 still
  // leads to bus 3.
  circuit.passive_branch_data.reducible = {true, true, false};
  circuit.bus_data.set_type(2, BusMode::PV);
  circuit.bus_data.Vbus[2] = 1.02;
  circuit.bus_data.q_fixed = {1.0, 2.0, 3.0, 4.0};
  circuit.load_data.bus_idx[0] = 1;
  circuit.active_branch_data.tap_controlled_buses[2] = 2;
  CHECK(circuit.process_reducible_branches() == 2);
  CHECK(circuit.branches_reduced);
  // Each bus maps to the one that stands for it, the lowest of its group. The positions do not
  // close up, so bus 3 stays 3.
  CHECK(circuit.bus_map == std::vector<std::int64_t>{0, 0, 0, 3});
  // Bus 0 was PQ and takes the stronger type of bus 2 together with its voltage.
  CHECK(circuit.bus_data.bus_types[0] == BusMode::PV);
  CHECK(circuit.bus_data.Vbus[0] == 1.02);
  // Fixed powers add up over the group: 1 + 2 + 3 = 6.
  CHECK(circuit.bus_data.q_fixed[0] == 6.0);
  CHECK(circuit.load_data.bus_idx[0] == 0);
  // Stored bus positions must follow the merge as well. This entry named bus 2, which bus 0 now
  // stands for.
  CHECK(circuit.active_branch_data.tap_controlled_buses[2] == 0);
  Logger logger;
  const auto islands = circuit.split_into_islands(logger, false, false);
  // Buses 1 and 2 must not turn up as islands of their own once they are merged.
  CHECK(buses_of(islands) == std::vector<std::vector<arma::uword>>{{0, 3}});
  CHECK(islands[0].passive_branch_data.original_idx[0] == 2);
  // Branches that were merged before are not counted again, so a repeated call changes nothing.
  CHECK(circuit.process_reducible_branches() == 0);

  circuit.passive_branch_data.reducible[2] = true;
  CHECK(circuit.process_reducible_branches() == 1);
  // The map still starts from the first numbering: buses 1 and 2 follow bus 0, and bus 3 now joins
  // them.
  CHECK(circuit.bus_map == std::vector<std::int64_t>{0, 0, 0, 0});
}

TEST_CASE("voltages held from another bus outlive closed switches") {
  // The unit at bus 1 holds the voltage of bus 3. Its own bus lets its reactive power follow: P and PQV, a pair.
  NumericalCircuit circuit = row_of_buses(6, {.ngen = 1});
  place_unit(circuit.generator_data, 0, 1, 3);
  // A reference to the circuit's own column, so the checks below see the types as the merge leaves
  // them.
  auto& types = circuit.bus_data.bus_types;
  circuit.bus_data.set_type(1, BusMode::P);
  circuit.bus_data.set_type(3, BusMode::PQV);
  const auto close = [&](std::size_t k) {
    circuit.passive_branch_data.reducible[k] = true;
    circuit.process_reducible_branches();
  };
  SUBCASE("a switch elsewhere") {
    close(4);
    CHECK(types[1] == BusMode::P);
    CHECK(types[3] == BusMode::PQV);
  }
  SUBCASE("a switch at its own bus") {
    // Bus 1 goes into bus 0, so the unit and the type P move there, while the bus it regulates
    // stays where it is.
    close(0);
    CHECK(circuit.generator_data.bus_idx[0] == 0);
    CHECK(types[0] == BusMode::P);
    CHECK(types[3] == BusMode::PQV);
  }
  SUBCASE("a switch at the other bus") {
    // Bus 3 goes into bus 2, so the regulated position and the type PQV move instead.
    close(2);
    CHECK(circuit.generator_data.controllable_bus_idx[0] == 2);
    CHECK(types[1] == BusMode::P);
    CHECK(types[2] == BusMode::PQV);
  }
  SUBCASE("switches that make them one bus") {
    // Only marked here, so that the call in close merges branches 1 and 2 together. Buses 1, 2 and
    // 3 become bus 1, where the unit now holds the voltage of its own bus: P and PQV add up to PV.
    circuit.passive_branch_data.reducible[1] = true;
    close(2);
    CHECK(types[1] == BusMode::PV);
  }
  SUBCASE("a switch to a bus whose voltage is held already") {
    // Bus 1 joins a slack bus. The slack keeps its type, and the pair is dissolved, so bus 3 falls
    // back to PQ.
    circuit.bus_data.set_type(0, BusMode::Slack);
    close(0);
    CHECK(types[0] == BusMode::Slack);
    CHECK(types[3] == BusMode::PQ);
  }
}

TEST_CASE("wild positions and lengths are refused") {
  Logger logger;
  NumericalCircuit circuit = row_of_buses(3, {.nload = 1});
  // Runs on the sound circuit, before a subcase spoils it. Its buses are 0 to 2.
  CHECK_THROWS_AS(circuit.get_island({7}, logger), std::out_of_range);
  // doctest runs the case once for each subcase, so the checks below meet one fault at a time.
  // Position 3 is the first one past the end.
  SUBCASE("a bus that the circuit does not have") { circuit.load_data.bus_idx[0] = 3; }
  // This is not the -1 that a split writes for a bus outside the island.
  SUBCASE("a negative one") { circuit.passive_branch_data.F[0] = -2; }
  SUBCASE("a short column") { circuit.bus_data.is_vm_controlled.clear(); }
  SUBCASE("a wrong count") { circuit.passive_branch_data.nelm = 90; }
  // The three calls must each refuse the circuit on their own, as a caller may start with any of
  // them.
  CHECK_THROWS(circuit.process_reducible_branches());
  CHECK_THROWS(circuit.split_into_islands(logger, false, false));
  CHECK_THROWS(circuit.get_admittance_matrices());
}

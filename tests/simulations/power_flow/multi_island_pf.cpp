/*
 * Solves one small grid over a time axis of twelve steps and checks that a step's result depends
 * on that step's values alone, whatever the thread count, the neighbouring steps or the order of
 * the request. The tests take the grid from growing_load, alter some profiles and hand it to
 * multi_island_pf with options, a thread count and sometimes a list of steps or a logger. Voltages
 * and flows have a row for each bus or branch and a column for each step; convergence flags and
 * reports are indexed by step.
 */
#include "engine/simulations/power_flow/multi_island_pf.hpp"

#include <doctest/doctest.h>

#include "tests/grids.hpp"

using namespace zelk;
using namespace zelk::test;

namespace {

constexpr std::size_t steps = 12;

/// Two buses whose load grows by 5 MW a step.
MultiCircuit growing_load() {
  MultiCircuit grid = two_buses(steps);
  const auto load = add_load(grid, {.bus = grid.buses[1]});
  add_generator(grid, {.bus = grid.buses[0], .name = "feed"});
  for (std::size_t t = 0; t < steps; ++t) load->P.set(t, 5.0 * static_cast<double>(t));
  return grid;
}

}  // namespace

TEST_CASE("each step is solved with its own values, alike on one thread and on eight") {
  const MultiCircuit grid = growing_load();
  const PowerFlowResults one = multi_island_pf(grid, {}, 1);
  const PowerFlowResults eight = multi_island_pf(grid, {}, 8);
  CHECK(one.converged());
  for (std::size_t t = 0; t < steps; ++t) {
    // Power counts as positive into a branch at either end, so the load of step t shows up as -5t
    // at the far end, for instance -15 MW at t = 3.
    CHECK(-one.St(0, t).real() == doctest::Approx(5.0 * static_cast<double>(t)));
    CHECK(one.gen_p(0, t) == doctest::Approx(one.Sf(0, t).real()));
  }
  // A tolerance of zero fails as soon as the division of steps among threads changes even a last
  // digit.
  CHECK(arma::approx_equal(one.voltage, eight.voltage, "absdiff", 0.0));
  CHECK(arma::approx_equal(one.losses, eight.losses, "absdiff", 0.0));
}

TEST_CASE("a step with other taps, set points and devices in service is solved as if it were the only one") {
  MultiCircuit grid = growing_load();
  const auto far = add_bus(grid, {.name = "far"});
  const auto winding = add_transformer(grid, {.bus_from = grid.buses[1], .bus_to = far, .r = 0.0, .x = 1e-5});
  add_load(grid, {.bus = far, .P = 50.0, .Q = 20.0});
  // The lists overlap. Step 3 has the other tap, the other set point and the unit out of service
  // at once, step 8 lacks both the unit and the second line, and steps 0, 4, 10 and 11 keep the
  // plain grid.
  for (const std::size_t t : {2, 3, 7}) winding->tap_module.set(t, 1.05);
  for (const std::size_t t : {3, 5}) grid.generators[0]->Vset.set(t, 1.03);
  const auto unit = add_generator(grid, {.bus = grid.buses[1], .name = "town", .P = 10.0, .vset = 1.01});
  for (const std::size_t t : {1, 3, 8}) unit->active.set(t, false);
  const auto second = add_line(grid, {.bus_from = grid.buses[0], .bus_to = grid.buses[1], .r = 0.01, .x = 0.1});
  for (const std::size_t t : {6, 8}) second->active.set(t, false);
  // The winding is the only way to the far bus, so step 9 has to count as converged although that
  // bus and its load are cut off.
  winding->active.set(9, false);
  const PowerFlowResults all = multi_island_pf(grid, {}, 1);
  CHECK(all.converged());
  for (std::size_t t = 0; t < steps; ++t) {
    const PowerFlowResults alone = multi_island_pf(grid, {}, 1, {{t}});
    CHECK(arma::approx_equal(all.voltage.col(t), alone.voltage.col(t), "absdiff", 0.0));
  }
}

TEST_CASE("only the steps asked for are solved, each once") {
  // Step 3 is named three times, yet it gets a single report, and the flags add up to 2 because
  // the steps left out stay at 0.
  const PowerFlowResults results = multi_island_pf(growing_load(), {}, 4, std::vector<std::uint64_t>{3, 1, 3, 3});
  CHECK(arma::accu(results.converged_values) == 2);
  CHECK(results.converged_values[1] == 1);
  CHECK(results.converged_values[3] == 1);
  CHECK(results.reports[3].size() == 1);
}

TEST_CASE("not a number in one load spoils one step") {
  MultiCircuit grid = growing_load();
  grid.loads[0]->P.set(4, std::nan(""));
  const PowerFlowResults results = multi_island_pf(grid, {}, 3);
  CHECK_FALSE(results.converged());
  CHECK(arma::accu(results.converged_values) == steps - 1);
  CHECK(results.converged_values[4] == 0);
}

TEST_CASE("a step beyond the time axis reaches the caller as an exception") {
  // The bad step stands between good ones, so on four threads its exception may arise in a worker
  // and must still arrive with its type.
  const std::vector<std::uint64_t> beyond{0, 1, 1'000'000, 2};
  CHECK_THROWS_AS(multi_island_pf(growing_load(), {}, 4, beyond), std::out_of_range);
  CHECK_THROWS_AS(multi_island_pf(growing_load(), {}, 1, beyond), std::out_of_range);
}

TEST_CASE("the results tell why steps have no solution, in their order, on one thread and on eight") {
  MultiCircuit grid = growing_load();
  // Step 7 is written before step 4, so the order expected below has to come from the time axis.
  grid.loads[0]->P.set(7, 1e4);
  grid.loads[0]->P.set(4, 2e4);
  Logger mine;
  mine.append("read from a file");
  PowerFlowOptions options;
  options.solver_type = SolverType::BFS;
  for (const int threads : {1, 8}) {
    const PowerFlowResults results = multi_island_pf(grid, options, threads, {}, mine);
    std::vector<std::string> unsolved;
    for (const LogEntry& entry : results.logger.entries) {
      if (entry.msg.starts_with("Not solved")) unsolved.push_back(entry.device);
    }
    CHECK(unsolved == std::vector<std::string>{"B2@t=4", "B2@t=7"});
    CHECK(results.logger.entries[0].msg == "read from a file");
    const auto missing = results.logger.to_dict().at("Error").at("Solver not supported in power flow mode");
    CHECK(std::get<3>(missing[0]) == "Backwards-Forward substitution");
  }
  CHECK(mine.entries.size() == 1);
}

TEST_CASE("an existing solution is a start that changes no set point") {
  MultiCircuit grid = growing_load();
  grid.loads[0]->P.fill(50.0);
  add_generator(grid, {.bus = grid.buses[1], .name = "town", .P = 10.0, .vset = 1.02});
  const PowerFlowResults first = multi_island_pf(grid, {}, 1);
  // If the first run needed no iteration, the zero demanded of the second would prove nothing.
  REQUIRE(first.iterations() > 0);

  // Stored as a program would that counts its angles from elsewhere, and holds no set point.
  for (std::size_t i = 0; i < 2; ++i) {
    // The same 0.5 rad at both buses leaves their difference intact, but 0.9 contradicts the set
    // points. No iteration suffices only if the angles are turned back to the slack bus and the
    // set points restored before the first mismatch is taken.
    grid.buses[i]->Va0.fill(std::arg(first.voltage(i, 0)) + 0.5);
    grid.buses[i]->Vm0.fill(0.9);
  }
  PowerFlowOptions options;
  options.initialize_with_existing_solution = true;
  const PowerFlowResults again = multi_island_pf(grid, options, 1);
  CHECK(again.converged());
  CHECK(again.iterations() == 0);
  CHECK(arma::approx_equal(again.voltage, first.voltage, "absdiff", 1e-6));
}

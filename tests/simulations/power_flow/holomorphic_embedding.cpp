/*
 * Tests the holomorphic embedding solver against Newton's method and against closed solutions of a
 * two-bus line. The helper run compiles a grid and solves it with one chosen method, an iteration
 * limit and an optional starting voltage. Most cases use loaded_line, whose voltage follows from a
 * quadratic in V², so the upper and the lower solution are known exactly.
 */
#include <doctest/doctest.h>

#include "engine/compiler/compile.hpp"
#include "engine/simulations/power_flow/power_flow.hpp"
#include "tests/grids.hpp"

using namespace zelk;
using namespace zelk::test;

namespace {

NumericPowerFlowResults run(const MultiCircuit& grid, SolverType solver, int max_iter = 50,
                            const std::optional<arma::cx_vec>& V_guess = {}) {
  PowerFlowOptions options;
  options.solver_type = solver;
  // With retries on, another method could converge in place of the one under test and hide its
  // failure.
  options.retry_with_other_methods = false;
  options.max_iter = max_iter;
  Logger logger;
  return multi_island_pf_nc(compile(grid, logger), options, V_guess);
}

/// The ring with a machine that holds a voltage, loads of all kinds and a turned transformer.
MultiCircuit mixed_grid() {
  MultiCircuit grid = three_bus_ring();
  const auto b4 = add_bus(grid, {.name = "B4"});
  add_transformer(grid, {.bus_from = grid.buses[2], .bus_to = b4, .x = 0.08, .tap_module = 1.05, .tap_phase = 0.5});
  add_generator(grid, {.bus = grid.buses[2], .name = "G3", .P = 30.0, .vset = 1.04});
  add_load(grid, {.bus = b4, .G = 10.0, .B = -5.0, .Ir = 12.0, .Ii = 7.0, .P = 20.0, .Q = 8.0});
  add_load(grid, {.bus = grid.buses[2], .Ir = 5.0, .Ii = 3.0});
  return grid;
}

/// A line without resistance that brings 500 MW to its end at most, and a load that takes a share of them.
MultiCircuit loaded_line(double share) {
  MultiCircuit grid = two_buses();
  // The closed formulas in the tests hold only without resistance. With X = 0.1 and 1.0 at the
  // sending end, the most the line can bring is 1 / (2 X) = 5 per unit, the 500 MW below.
  grid.lines[0]->R = 0.0;
  add_load(grid, {.bus = grid.buses[1], .P = 500.0 * share});
  return grid;
}

}  // namespace

TEST_CASE("the holomorphic embedding ends where Newton's method does") {
  const MultiCircuit grid = mixed_grid();
  const auto expected = run(grid, SolverType::NR);
  const auto results = run(grid, SolverType::HELM);
  REQUIRE(results.converged);
  CHECK(arma::abs(results.V - expected.V).max() < 1e-8);
  CHECK(results.reports[0].attempts[0].method == SolverType::HELM);
}

TEST_CASE("a term of the series is a step towards the solution, no more") {
  const MultiCircuit grid = loaded_line(0.9);
  const auto results = run(grid, SolverType::HELM, 1);
  CHECK_FALSE(results.converged);
  CHECK(results.reports[0].attempts[0].iterations == 1);
  CHECK(std::arg(results.V[1]) < -0.1);
  // Without a single term the result is the starting voltage itself, hence the exact comparison.
  CHECK(run(grid, SolverType::HELM, 0).V[1] == 1.0);
}

TEST_CASE("the series reach the last solution before the voltage collapses, and none behind it") {
  // V⁴ - V² + X² P² = 0, with P = 5 at most
  for (const double share : {0.5, 0.9, 0.99, 0.999}) {
    CAPTURE(share);
    const auto results = run(loaded_line(share), SolverType::HELM, 200);
    REQUIRE(results.converged);
    // This is the upper root, as 2 X P equals the share: 0.9 gives V² = (1 + 0.436) / 2 = 0.718,
    // while the lower root would be 0.282.
    CHECK(std::norm(results.V[1]) == doctest::Approx((1.0 + std::sqrt(1.0 - share * share)) / 2.0).epsilon(1e-5));
  }
  // Beyond a share of 1 the square root has no real value, so there is no solution to converge to.
  CHECK_FALSE(run(loaded_line(1.01), SolverType::HELM, 200).converged);
}

TEST_CASE("the sum of a series that diverges leads to no lower voltage") {
  // V⁴ + (2 X Q - 1) V² + X² (P² + Q²) = 0 has the solutions 1.047 and 0.710
  MultiCircuit grid = loaded_line(0.0);
  // The negative Q feeds reactive power in, which lifts the limit above 500 MW: V⁴ - 1.6 V² +
  // 0.5524 = 0 still has two real roots.
  add_load(grid, {.bus = grid.buses[1], .P = 680.0, .Q = -300.0});
  CHECK(std::abs(run(grid, SolverType::HELM).V[1]) == doctest::Approx(1.04689));
}

TEST_CASE("from a collapsed voltage the solvers still find the one at which grids run") {
  const MultiCircuit grid = loaded_line(0.4);
  const arma::cx_vec collapsed{1.0, std::polar(0.25, -0.9)};
  for (const SolverType method : {SolverType::NR, SolverType::HELM}) {
    // At a share of 0.4 the solutions are 0.979 and 0.204. The start at 0.25 lies close to the
    // lower one, and the bound of 0.9 tells them apart.
    CHECK(std::abs(run(grid, method, 50, collapsed).V[1]) > 0.9);
  }
}

#include <doctest/doctest.h>

#include "engine/simulations/opf/optimal_power_flow.hpp"
#include "engine/simulations/power_flow/multi_island_pf.hpp"
#include "tests/grids.hpp"

using namespace zelk;
using namespace zelk::test;
using doctest::Approx;

namespace {

/// A cheap unit at B1 and a dear one at B2, where 100 MW are drawn; the line between them carries 60.
MultiCircuit two_units(std::size_t nt = 1) {
  MultiCircuit grid = two_buses(nt);
  grid.lines[0]->rate().fill(60.0);
  add_generator(grid, {.bus = grid.buses[0], .name = "cheap", .Pmin = 0.0, .Pmax = 200.0, .Cost = 10.0});
  add_generator(grid, {.bus = grid.buses[1], .name = "dear", .Pmin = 0.0, .Pmax = 200.0, .Cost = 50.0});
  add_load(grid, {.bus = grid.buses[1], .name = "town", .P = 100.0, .Cost = 1000.0});
  return grid;
}

}  // namespace

TEST_CASE("A line at its limit splits the price") {
  const MultiCircuit grid = two_units();
  const OptimalPowerFlowResults results = optimal_power_flow(grid);
  REQUIRE(results.converged[0] == 1);
  CHECK(results.generator_power(0, 0) == Approx(60));
  CHECK(results.generator_power(1, 0) == Approx(40));
  CHECK(results.bus_shadow_prices(0, 0) == Approx(10));
  CHECK(results.bus_shadow_prices(1, 0) == Approx(50));
  CHECK(results.system_total_energy_cost[0] == Approx(60 * 10 + 40 * 50));
  CHECK(results.loading(0, 0) == Approx(1));
}

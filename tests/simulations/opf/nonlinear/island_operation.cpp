/*
 * Solves random grids twice, once with hard limits and once with limits that may be exceeded at a
 * price, and compares the two outcomes. Costs and excesses are worked out again here from the
 * voltages, overloads and loadings in the results. A second test builds a grid with a negative
 * energy price and checks that converter losses still follow their formula.
 */
#include <doctest/doctest.h>

#include "engine/simulations/opf/nonlinear_optimal_power_flow.hpp"
#include "tests/simulations/opf/random_operation.hpp"

using namespace zelk;
using namespace zelk::test;

namespace {

/// By how much an operation leaves the limits of buses, branches and converters: per unit, in MVA, and in parts of the
/// rating.
double worst_excess(const MultiCircuit& grid, const OptimalPowerFlowResults& results) {
  // Overloads count by size, whatever their sign, so the result is never below zero. Distances to
  // limits that are kept are negative and change nothing.
  double worst = arma::abs(results.overloads).max();
  for (const double loading : results.vsc_loading) worst = std::max(worst, loading - 1.0);
  for (std::size_t i = 0; i < grid.buses.size(); ++i) {
    const double Vm = std::abs(results.voltage(i, 0));
    worst = std::max({worst, Vm - grid.buses[i]->vmax, grid.buses[i]->vmin - Vm});
  }
  return worst;
}

/// Of energy and of what goes beyond limits. A solver counts more than that for overloads.
double cost_of(const MultiCircuit& grid, const OptimalPowerFlowResults& results) {
  double cost = results.system_total_energy_cost[0] + arma::accu(results.overloads_cost);
  for (std::size_t i = 0; i < grid.buses.size(); ++i) {
    const Bus& bus = *grid.buses[i];
    const double Vm = std::abs(results.voltage(i, 0));
    // At most one of the two differences is positive when vmin <= vmax, and the 0.0 makes a
    // voltage within its band free. With a Vm_cost of 0, a voltage 0.01 too high adds 1e4 * 0.1 *
    // 0.01 = 10.
    cost += 1e4 * (bus.Vm_cost + 0.1) * std::max({Vm - bus.vmax, bus.vmin - Vm, 0.0});
  }
  return cost;
}

}  // namespace

TEST_CASE("limits are exceeded where nothing keeps them all, or where that is cheaper") {
  const RandomGridKinds kinds[] = {{}, {.taps = true}, {.links = true}, {.converters = true}, {true, true, true}};
  int solved = 0;
  for (unsigned seed = 1000; seed < 1200; ++seed) {
    CAPTURE(seed);
    // The seed also picks the kind of grid, so each of the five kinds gets 40 of the 200 seeds.
    const RandomOperation random(seed, kinds[seed % std::size(kinds)]);
    const OptimalPowerFlowResults within = nonlinear_optimal_power_flow(random.grid, {.ips_tolerance = 1e-7});
    const OptimalPowerFlowResults beyond =
        nonlinear_optimal_power_flow(random.grid, {.acopf_mode = AcOpfMode::ACOPFslacks, .ips_tolerance = 1e-7});
    if (within.converged[0]) {
      ++solved;
      REQUIRE(beyond.converged[0]);
      // An operation within the limits is also open to the second solve, at no extra charge, so
      // that one should not end up dearer. For a cost of 1000 up to 1000.2 is accepted.
      CHECK(cost_of(random.grid, beyond) < 1.0001 * within.system_total_energy_cost[0] + 0.1);
    } else if (beyond.converged[0]) {
      // Had this operation kept the limits, the first solve should have found one too. If neither
      // converges, nothing is checked for the seed.
      CHECK(worst_excess(random.grid, beyond) > 1e-4);
    }
  }
  // Without this count the test would pass even if hardly any grid were solved.
  CHECK(solved > 180);
}

TEST_CASE("converters burn no power where it is worth less than nothing") {
  MultiCircuit grid = two_buses();
  // Each unit of energy earns 20 here, so a solver that merely bounded the losses from below would
  // gain by inflating them.
  add_generator(grid, {.bus = grid.buses[0], .Pmax = 100.0, .Cost = -20.0});
  add_load(grid, {.bus = grid.buses[1], .P = 10.0});
  const auto plus = add_bus(grid, {.name = "DC 1", .is_dc = true});
  const auto minus = add_bus(grid, {.name = "DC 2", .is_dc = true});
  add(grid, grid.dc_lines, DcLineArgs{.bus_from = plus, .bus_to = minus, .r = 0.02, .rate = 100.0});
  add(grid, grid.vscs, VscArgs{.bus_from = plus, .bus_to = grid.buses[0], .rate = 50.0});
  add(grid, grid.vscs, VscArgs{.bus_from = minus, .bus_to = grid.buses[1], .rate = 50.0});

  const OptimalPowerFlowResults results = nonlinear_optimal_power_flow(grid, {.ips_tolerance = 1e-7});
  REQUIRE(results.converged[0]);
  for (std::size_t k = 0; k < 2; ++k) {
    const Vsc& converter = *grid.vscs[k];
    const double I = results.vsc_It(k, 0);
    const double losses = converter.alpha1 + (converter.alpha2 + converter.alpha3 * I) * I;
    // What enters a converter at both ends together is what it loses, so the two powers must add
    // up to the quadratic in the current and no more.
    CHECK(results.vsc_Pf(k, 0) + results.vsc_Pt(k, 0) == doctest::Approx(100.0 * losses).epsilon(1e-3));
  }
}

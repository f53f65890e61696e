/*
 * Checks the factors for groups of devices that fail together, and the linear analyses that time
 * steps share. The factors come from a grid with everything in service and turn the flows before
 * an outage into those after it. The tests then switch the same devices off and let a DC power
 * flow confirm the result. The factors must therefore be computed, and the flows before be taken,
 * while the devices are still on.
 */
#include "engine/simulations/contingencies/multi_contingencies.hpp"

#include <doctest/doctest.h>

#include "engine/compiler/compile.hpp"
#include "engine/simulations/contingencies/linear_analysis_ts.hpp"
#include "engine/simulations/power_flow/power_flow.hpp"
#include "tests/grids.hpp"

using namespace zelk;
using namespace zelk::test;

namespace {

bool same(const arma::mat& a, const arma::mat& b) { return arma::approx_equal(a, b, "absdiff", 1e-9); }

template <typename... Devices>
std::shared_ptr<ContingencyGroup> fail(MultiCircuit& grid, const Devices&... devices) {
  // Contingencies are appended in the order of the arguments, so the last device is at the back of
  // the grid's list. A test below relies on this.
  const auto group = add(grid.contingency_groups, "group");
  (add(grid.contingencies, ContingencyArgs{.device_idtag = devices->idtag, .group = group}), ...);
  return group;
}

arma::vec dc_flows(const MultiCircuit& grid, std::size_t t = 0) {
  Logger logger;
  PowerFlowOptions options;
  options.solver_type = SolverType::DC;
  return arma::real(multi_island_pf_nc(compile(grid, logger, t), options).Sf);
}

LinearMultiContingencies computed(const MultiCircuit& grid) {
  Logger logger;
  LinearMultiContingencies contingencies(grid, grid.contingency_groups);
  contingencies.compute(LinearAnalysis(compile(grid, logger)), 0.0, 0.0, true);
  return contingencies;
}

}  // namespace

TEST_CASE("Factors of several outages give the flows of the grid that is left") {
  // Between B1 and B2 run three lines, beside the way over B3.
  MultiCircuit grid = three_bus_ring();
  const auto& b = grid.buses;
  for (const double x : {0.1, 0.2}) add_line(grid, {.bus_from = b[0], .bus_to = b[1], .x = x, .rate = 100.0});
  const auto plant = add_generator(grid, {.bus = b[2], .P = 30.0});
  const auto unit = add_generator(grid, {.bus = b[2], .P = 10.0});
  const auto link = add(grid, grid.hvdc_lines, HvdcLineArgs{.bus_from = b[0], .bus_to = b[2], .pset = 12.0});
  // Doctest runs the whole case again for each subcase, so each one starts from a full grid and
  // from these flows.
  const arma::vec before = dc_flows(grid);

  SUBCASE("Two of three circuits") {
    fail(grid, grid.lines[0], grid.lines[3]);
    const auto factors = computed(grid).multi_contingencies.at(0);
    for (const int k : {0, 3}) grid.lines[k]->active.fill(false);
    CHECK(same(factors->get_contingency_flows(before), dc_flows(grid)));
  }
  SUBCASE("A line, an HVDC line and two units of one plant, which lose its power once") {
    fail(grid, grid.lines[0], link, plant, unit);
    const auto factors = computed(grid).multi_contingencies.at(0);
    for (Profile<bool>* active : {&grid.lines[0]->active, &link->active, &plant->active, &unit->active}) {
      active->fill(false);
    }
    // The third bus loses 30 + 10 = 40 MW, given once although two units fail there. The 12 MW are
    // what the HVDC line carried.
    CHECK(same(factors->get_contingency_flows2(before, {0, 0, -40}, arma::vec{12.0}), dc_flows(grid)));
  }
}

TEST_CASE("Both circuits of a double line out carry nothing") {
  MultiCircuit grid = two_buses();
  add_line(grid, {.bus_from = grid.buses[0], .bus_to = grid.buses[1], .x = 0.1, .rate = 100.0});
  fail(grid, grid.lines[0], grid.lines[1]);
  const LinearMultiContingencies contingencies = computed(grid);
  // Nothing else joins the two buses, so no branch can take over the 50 MW of each circuit. The
  // result must be plain zeros, as a NaN would fail the comparison.
  CHECK(same(contingencies.multi_contingencies[0]->get_contingency_flows({50, 50}), arma::vec{0, 0}));
}

TEST_CASE("Groups become positions") {
  MultiCircuit grid = three_bus_ring();
  const auto alone = fail(grid, grid.lines[2]);
  const auto mixed = fail(grid, grid.lines[0], grid.generators[0]);
  // The contingency at the back is that of the generator.
  grid.contingencies.back()->prop = ContingencyOperationTypes::PowerPercentage;
  grid.contingencies.back()->value = 80.0;
  fail(grid, grid.lines[1])->active = false;
  const LinearMultiContingencies contingencies = computed(grid);
  // The group that isn't active gets no position, so those after it would move up.
  REQUIRE(contingencies.multi_contingencies.size() == 2);
  CHECK(contingencies.query_group(*alone).size() == 1);
  CHECK(contingencies.contingency_indices_list[1]->injections_factors[0] == 0.8);
  // The first group has only a line, so no injection changes, whatever the factors of the buses
  // are.
  CHECK(same(contingencies.multi_contingencies[0]->get_alpha_n1({1, 2, 3}, 1.0), arma::vec{0, 0, 0}));
  const auto [branches, groups] = contingencies.get_single_con_branch_idx();
  // The second group counts as one with a single branch although a generator changes with it.
  CHECK(std::ranges::equal(branches, arma::uvec{2, 0}));
  CHECK(std::ranges::equal(groups, arma::uvec{0, 1}));
}

TEST_CASE("Analyses over time give the flows of a power flow at each step") {
  MultiCircuit grid = three_bus_ring(3);
  // Step 1 differs in its branches and step 2 in its load only, so both an analysis of its own and
  // new injections are tried.
  grid.lines[0]->active.set(1, false);
  grid.loads[0]->P.set(2, 80.0);
  const LinearAnalysisTs analyses(grid, {});
  for (std::size_t t = 0; t < 3; ++t) {
    CAPTURE(t);
    Logger logger;
    CHECK(same(analyses.get_flows_at(t, compile(grid, logger, t).get_power_injections()), dc_flows(grid, t)));
  }
}

TEST_CASE("Steps with the same branches in service share one analysis") {
  MultiCircuit grid = three_bus_ring(4);
  grid.lines[0]->active.set(2, false);
  const LinearAnalysisTs analyses(grid, {.time_indices = {3, 2, 3, 0}});
  // Each listed step maps to the first one in the list with the same branches. Step 0 comes last
  // and finds step 3, while step 2 lacks a line and stands for itself.
  CHECK(analyses.mapping == std::vector<std::uint64_t>{3, 2, 3, 3});
  CHECK(analyses.representative_time_indices == std::vector<std::uint64_t>{3, 2});
  CHECK(analyses.get_linear_analysis_at(0) == analyses.get_linear_analysis_at(3));
  // The argument is a time step and not a position in the list, and step 1 wasn't asked for.
  CHECK_THROWS_AS(analyses.get_linear_analysis_at(1), std::out_of_range);
  const arma::vec P{3, 6, 9, 12};
  // The powers follow the list, not the time steps. Each MW at bus 1 puts -2/3 on branch 0, so 3
  // gives -2 and 12 gives -8. The second entry is step 2, where that branch is off.
  CHECK(same(analyses.get_branch_flow_ts(0, 1, P), arma::vec{-2, 0, -6, -8}));
  arma::cx_mat powers(4, 3, arma::fill::zeros);
  powers.col(1) = arma::conv_to<arma::cx_vec>::from(P);
  CHECK(same(analyses.get_flows_ts(powers).col(0), arma::vec{-2, 0, -6, -8}));
  // Three rows can't match four listed steps.
  CHECK_THROWS_AS(analyses.get_flows_ts(arma::cx_mat(3, 3)), std::invalid_argument);
}

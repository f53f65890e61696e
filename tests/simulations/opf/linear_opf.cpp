// Small grids whose cheapest dispatch one can work out by hand.

#include <doctest/doctest.h>

#include <cmath>
#include <cstdlib>

#include "engine/core/format.hpp"
#include "engine/lp/run_highs.hpp"
#include "engine/simulations/opf/optimal_power_flow.hpp"
#include "engine/simulations/power_flow/multi_island_pf.hpp"
#include "tests/folder.hpp"
#include "tests/grids.hpp"

using namespace zelk;
using namespace zelk::test;
using doctest::Approx;

namespace {

/// "60 40": a column or row of the results.
template <typename Values>
std::string text(const Values& values) {
  std::string text;
  for (const auto value : values) {
    // Hides the noise of the solver beyond four decimals: 39.9999999 becomes 40. Adding 0.0 turns
    // a negative zero, which -0.00001 would round to, into a plain one; otherwise it would print
    // as "-0" and spoil the comparison.
    const double rounded = std::round(1e4 * static_cast<double>(value)) / 1e4 + 0.0;
    text += zelk::format("{}{:g}", text.empty() ? "" : " ", rounded);
  }
  return text;
}

/// A device over time.
template <typename Matrix>
std::string series(const Matrix& matrix, std::size_t device = 0) {
  // A row of a matrix is a view; `eval` makes a plain vector of it that `text` can walk through.
  return text(matrix.row(device).eval());
}

/// All devices at a step.
template <typename Matrix>
std::string at_step(const Matrix& matrix, std::size_t t = 0) {
  return text(matrix.col(t).eval());
}

void set_series(Profile<double>& profile, const std::vector<double>& values) {
  // Steps beyond the end of `values` keep what the profile had.
  for (std::size_t t = 0; t < values.size(); ++t) profile.set(t, values[t]);
}

/// A cheap unit at B1 and a dear one at B2, where 100 MW are drawn; the line between them carries 60.
MultiCircuit two_units(std::size_t nt = 1) {
  MultiCircuit grid = two_buses(nt);
  grid.lines[0]->rate().fill(60.0);
  // An overload at 500 costs far more than the 40 that a MWh from the cheap unit saves, and
  // shedding at 1000 more still. So the line stays within its rating and the load is served,
  // unless a test changes these prices.
  grid.lines[0]->cost.fill(500.0);
  add_generator(grid, {.bus = grid.buses[0], .name = "cheap", .Pmax = 200.0, .Cost = 10.0});
  add_generator(grid, {.bus = grid.buses[1], .name = "dear", .Pmax = 200.0, .Cost = 50.0});
  add_load(grid, {.bus = grid.buses[1], .name = "town", .P = 100.0, .Cost = 1000.0});
  return grid;
}

/// A bus with a load that changes from step to step.
MultiCircuit one_bus(const std::vector<double>& demand) {
  MultiCircuit grid = empty_grid(demand.size());
  const auto bus = add_bus(grid, {.name = "B1", .is_slack = true});
  // With as many steps as there are demands. Whatever can't be served is shed at 1000 a MWh, so a
  // shortage has a solution instead of a clash.
  set_series(add_load(grid, {.bus = bus, .name = "town", .Cost = 1000.0})->P, demand);
  return grid;
}

/// What the log calls a clash, and where.
std::string clashes(const OptimalPowerFlowResults& results) {
  const std::string_view beginning = "Nothing meets all limits. What clashes: ";
  std::string text;
  for (const LogEntry& entry : results.logger.entries) {
    // Other entries of the log are passed over, so an empty text means that no clash was reported.
    // What remains of the message, the device and the value, if there is one, form one item.
    if (!entry.msg.starts_with(beginning)) continue;
    text += zelk::format("{}{} {}", text.empty() ? "" : ", ", entry.msg.substr(beginning.size()), entry.device);
    if (!entry.value.empty()) text += " " + entry.value;
  }
  return text;
}

/// What the log warns of, line by line.
std::string warnings(const OptimalPowerFlowResults& results) {
  std::string text;
  for (const LogEntry& entry : results.logger.entries) {
    // Other severities are left out. Tests that ask for an empty text therefore also notice a
    // warning that has nothing to do with them.
    if (entry.severity == LogSeverity::Warning)
      text += zelk::format("{}|{}|{}\n", entry.msg, entry.device, entry.value);
  }
  return text;
}

// Brings the steps closer together on the time axis and leaves powers and prices alone. Energies,
// ramps and costs by the hour then count a quarter in a step.
void set_quarter_hours(MultiCircuit& grid) { grid.time_array /= 4.0; }

}  // namespace

TEST_CASE("A line at its limit splits the price") {
  const OptimalPowerFlowResults results = optimal_power_flow(two_units());
  REQUIRE(results.converged[0] == 1);
  CHECK(at_step(results.generator_power) == "60 40");
  // The line is full, so one more megawatt at B2 has to come from the dear unit, while one at B1
  // still comes from the cheap one.
  CHECK(at_step(results.bus_shadow_prices) == "10 50");
  CHECK(results.system_total_energy_cost[0] == Approx(60 * 10 + 40 * 50));
  // The average price of a MWh: 2600 in all for 100 MWh.
  CHECK(results.system_energy_cost[0] == Approx(26));
  CHECK(results.loading(0, 0) == Approx(1));
}

TEST_CASE("Where a unit stands idle and alone, the price says what the next megawatt costs") {
  MultiCircuit grid = empty_grid();
  const auto bus = add_bus(grid, {.is_slack = true});
  for (const double cost : {50.0, 20.0}) add_generator(grid, {.bus = bus, .Pmax = 10.0, .Cost = cost});
  // Nothing is drawn and both units stand at zero. Any price up to 20 would be consistent with
  // that, so the solver could report another one; the test asks for the cost of the unit that
  // would start first.
  CHECK(optimal_power_flow(grid).bus_shadow_prices(0, 0) == doctest::Approx(20.0));
}

TEST_CASE("Without a network the cheapest unit serves all") {
  const OptimalPowerFlowResults results = optimal_power_flow(two_units(), {.zonal_grouping = ZonalGrouping::All});
  // As one zone the grid has no line to hold the cheap unit at 60 MW. Without a network there are
  // no angles to find either, so the voltages stay at 1 and 0.
  CHECK(at_step(results.generator_power) == "100 0");
  CHECK(results.bus_shadow_prices(0, 0) == Approx(10));
  CHECK(at_step(arma::mat(arma::abs(results.voltage))) == "1 1");
  CHECK(at_step(arma::mat(arma::arg(results.voltage))) == "0 0");
}

TEST_CASE("A grid has room for so much more generation or load") {
  OptimalPowerFlowOptions options{.dispatch_mode = OpfDispatchMode::NodalCapacity};
  SUBCASE("generation at B1 is worth more than any unit: it fills the line") {
    options.capacity_nodes_idx_in = arma::uvec{0};
    const auto results = optimal_power_flow(two_units(), options);
    // The cheap unit falls to zero, as its place on the line goes to the new generation: 60 MW
    // pass to B2, and the dear unit adds the 40 that the town still lacks.
    CHECK(at_step(results.generator_power) == "0 40");
    CHECK(at_step(results.nodal_capacity) == "60");
  }
  SUBCASE("load at B2 takes what the line and the unit there have left") {
    options.capacity_nodes_idx_in = arma::uvec{1};
    options.nodal_capacity_sign = -1.0;
    const auto results = optimal_power_flow(two_units(), options);
    // The line brings 60 MW and the dear unit gives its full 200. Of these 260 MW the town takes
    // 100, which leaves 160; the sign of the capacity marks it as load.
    CHECK(at_step(results.generator_power) == "60 200");
    CHECK(at_step(results.nodal_capacity) == "-160");
  }
  SUBCASE("a bus behind a closed switch is its neighbour, one out of service has none") {
    MultiCircuit grid = two_units();
    const auto behind = add_bus(grid, {.name = "behind"});
    add(grid, grid.switches, SwitchArgs{.bus_from = grid.buses[0], .bus_to = behind});
    add_bus(grid, {.name = "dead", .active_default = false});
    // Both nodes are asked for at once. The one behind the switch gets what B1 would get, and the
    // one out of service reports zero without upsetting the other.
    options.capacity_nodes_idx_in = arma::uvec{2, 3};
    const auto results = optimal_power_flow(grid, options);
    CHECK(at_step(results.generator_power) == "0 40");
    CHECK(at_step(results.nodal_capacity) == "60 0");
  }
}

TEST_CASE("A curve of costs is cut into four blocks") {
  MultiCircuit grid = one_bus({60.0});
  add_generator(grid, {.bus = grid.buses[0], .Pmax = 100.0, .Cost = 10.0, .Cost2 = 0.1});
  for (const auto mode : {OpfDispatchMode::Normal, OpfDispatchMode::UnitCommitment}) {
    const auto results = optimal_power_flow(grid, {.dispatch_mode = mode, .quadratic_costs = true});
    // Blocks of 25 MW are priced at the slope between their ends, 10 + 0.1 * (from + to): 12.5
    // from 0 to 25, 17.5 up to 50 and 22.5 up to 75. Of the 60 MW, 10 fall into the third block,
    // which sets the price for the bus.
    CHECK(results.generator_cost(0, 0) == Approx(25 * 12.5 + 25 * 17.5 + 10 * 22.5));
    CHECK(results.bus_shadow_prices(0, 0) == Approx(22.5));
  }
}

TEST_CASE("The curve of a neighbour's costs goes on where it buys") {
  MultiCircuit grid = one_bus({0.0});
  // The range from -100 to 100 gives blocks of 50 MW with prices of 50 + 0.1 * (from + to), so 35,
  // 45, 55 and 65. The other unit sells at 40: buying pays in the block at 45, down to -50 MW, and
  // no longer in the one at 35.
  add_generator(grid, {.bus = grid.buses[0], .Pmin = -100.0, .Pmax = 100.0, .Cost = 50.0, .Cost2 = 0.1});
  add_generator(grid, {.bus = grid.buses[0], .Pmax = 100.0, .Cost = 40.0});
  for (const auto mode : {OpfDispatchMode::Normal, OpfDispatchMode::UnitCommitment}) {
    const auto results = optimal_power_flow(grid, {.dispatch_mode = mode, .quadratic_costs = true});
    CHECK(at_step(results.generator_power) == "-50 50");  // of the blocks at 35 and 45
    CHECK(results.generator_cost(0, 0) == Approx(-50.0 * 50.0 + 0.1 * 50.0 * 50.0));
  }
}

TEST_CASE("Units start and stop where that pays") {
  SUBCASE("a unit that can't run at less than 50 MW stops for an hour") {
    MultiCircuit grid = one_bus({100.0, 20.0, 100.0});
    const auto& bus = grid.buses[0];
    // The load of 20 MW in the second hour is less than this unit can go down to, and there is no
    // other consumer, so it has to stop and pay for coming back.
    add_generator(
        grid, {.bus = bus, .Pmin = 50.0, .Pmax = 200.0, .Cost = 10.0, .startup_cost = 1000.0, .shutdown_cost = 200.0});
    add_generator(grid, {.bus = bus, .Pmax = 100.0, .Cost = 30.0, .Cost0 = 1.0});
    const auto results = optimal_power_flow(grid, {.dispatch_mode = OpfDispatchMode::UnitCommitment});
    CHECK(series(results.generator_power) == "100 0 100");
    CHECK(series(results.generator_power, 1) == "0 20 0");
    CHECK(series(results.generator_producing) == "1 0 1");
    // The unit runs in the first hour without a start: it counts as running before the study
    // begins. A start there would add 1000 to the first cost below.
    CHECK(series(results.generator_starting_up) == "0 0 1");
    CHECK(series(results.generator_shutting_down) == "0 1 0");
    // The middle hour costs 20 * 30 for the energy, 1 for the second unit's `Cost0` and 200 for
    // the stop. The last one costs 100 * 10 and 1000 for the start.
    CHECK(text(results.system_total_energy_cost) == "1000 801 2000");
    CHECK(series(results.bus_shadow_prices) == "10 30 10");
  }
  SUBCASE("10 a MWh and 500 an hour are less than 20 a MWh at 80 MW, and more at 40 MW") {
    MultiCircuit grid = one_bus({80.0, 40.0});
    add_generator(grid, {.bus = grid.buses[0], .Pmax = 100.0, .Cost = 10.0, .Cost0 = 500.0});
    add_generator(grid, {.bus = grid.buses[0], .Pmax = 100.0, .Cost = 20.0});
    const auto results = optimal_power_flow(grid, {.dispatch_mode = OpfDispatchMode::UnitCommitment});
    CHECK(series(results.generator_power) == "80 0");
    // At 80 MW the first unit costs 800 + 500 = 1300, less than 1600 for the second. At 40 MW it
    // would cost 400 + 500 = 900, more than 800.
    CHECK(text(results.system_total_energy_cost) == "1300 800");
  }
}

TEST_CASE("Between areas units go up on one side and down on the other") {
  MultiCircuit grid = two_units();
  const auto behind = add_bus(grid, {.name = "behind"});
  add(grid, grid.switches, SwitchArgs{.bus_from = grid.buses[0], .bus_to = behind});
  grid.generators[0]->bus = behind;
  // The given powers, 90, 5 and 5 MW, cover the load of 100 but put 90 on a line for 60. That
  // overload is what the redispatch has to remove.
  grid.generators[0]->P.fill(90.0);
  grid.generators[1]->P.fill(5.0);
  add_generator(grid, {.bus = grid.buses[1], .name = "neither", .P = 5.0, .Cost = 1.0});
  OptimalPowerFlowOptions options{.dispatch_mode = OpfDispatchMode::InterAreaRedispatch};
  CHECK_THROWS_WITH(optimal_power_flow(grid, options), "inter_aggregation_info has to be provided");
  // Units at bus 1 may go up and units at bus 2 may go down. The cheap unit is at bus 2, which is
  // joined to B1 by a switch, so this also checks that it is found behind it.
  options.inter_aggregation_info = InterAggregationInfo({1}, {2});
  // Moves the third unit to a bus that is in neither area. Though it is the cheapest of all it
  // keeps its 5 MW.
  grid.generators[2]->bus = add_bus(grid, {.name = "B4"});
  add_line(grid, {.bus_from = grid.buses[1], .bus_to = grid.buses[3], .x = 0.1});
  const auto results = optimal_power_flow(grid, options);
  // The cheap unit drops by 30 MW to what the line carries, and the dear one rises by the same 30.
  CHECK(at_step(results.generator_power) == "60 35 5");
  CHECK(at_step(results.generator_invested) == "1 1 1");
}

TEST_CASE("A closed switch moves no unit to another area") {
  MultiCircuit grid = one_bus({100.0});
  const auto behind = add_bus(grid, {.name = "behind"});
  add(grid, grid.switches, SwitchArgs{.bus_from = grid.buses[0], .bus_to = behind});
  add_generator(grid, {.bus = grid.buses[0], .P = 40.0, .Pmax = 200.0, .Cost = 30.0});
  add_generator(grid, {.bus = behind, .P = 60.0, .Pmax = 200.0, .Cost = 50.0});
  SUBCASE("where a redispatch moves it") {
    // The switch makes one electrical bus of both, but each unit keeps the area of the bus that it
    // stands at. The one at bus 0 may rise from 40 MW and the one behind may fall from 60, so the
    // cheaper one takes over the whole load.
    const auto results = optimal_power_flow(grid, {.dispatch_mode = OpfDispatchMode::InterAreaRedispatch,
                                                   .inter_aggregation_info = InterAggregationInfo({0}, {1})});
    CHECK(at_step(results.generator_power) == "100 0");
  }
  SUBCASE("where it holds a reserve") {
    grid.buses[0]->area = add(grid.areas, "north");
    // Asks 30 MW of the units in the south. The unit in the north has plenty of room, but that
    // doesn't count for the other area.
    behind->area = add(grid.areas, "south", "", "", 30.0);
    const OptimalPowerFlowOptions options{.area_spinning_reserve = true};
    CHECK(optimal_power_flow(grid, options).converged[0] == 1);
    // Even at standstill the southern unit can now hold no more than 20 of the 30 MW, which is the
    // 10 MW in the message.
    grid.generators[1]->Pmax.fill(20.0);
    CHECK(clashes(optimal_power_flow(grid, options)) == "the spinning reserve of an area south@t=0 10 MW too little");
  }
}

// The candidate saves 10 on each MWh and costs 5 * 100 = 500 an hour, so an hour pays from 50 MW
// on. With 60, 30 and 80 MW, building at once saves 1700 for 1500, a gain of 200, and waiting for
// the last hour gains 300. With 80, 30 and 80 MW building at once gains 400 and waiting 300.
TEST_CASE("A candidate is built once its saving is worth its price, and stands from then on") {
  for (const auto& [demand, built] : std::vector<std::pair<std::vector<double>, std::string>>{
           {{30.0, 60.0, 80.0}, "0 1 1"}, {{60.0, 30.0, 80.0}, "0 0 1"}, {{80.0, 30.0, 80.0}, "1 1 1"}}) {
    MultiCircuit grid = one_bus(demand);
    add_generator(grid, {.bus = grid.buses[0], .Pmax = 100.0, .Cost = 20.0});
    add_generator(grid, {.bus = grid.buses[0],
                         .Pmin = 10.0,
                         .Pmax = 100.0,
                         .Cost = 10.0,
                         .capex = 5.0,
                         .build_status = BuildStatus::Candidate});
    const auto results = optimal_power_flow(grid, {.dispatch_mode = OpfDispatchMode::GenerationExpansionPlanning});
    REQUIRE(results.converged[0] == 1);
    CHECK(series(results.generator_invested, 1) == built);
    // A unit that is no candidate reports as invested from the first step.
    CHECK(series(results.generator_invested, 0) == "1 1 1");
  }
}

TEST_CASE("A wind park costs what is built, in a calm as well; a battery that is a candidate is used for nothing") {
  MultiCircuit grid = one_bus({100.0, 100.0});
  const auto& bus = grid.buses[0];
  add_generator(grid, {.bus = bus, .Pmax = 200.0, .Cost = 60.0});
  const auto park =
      add_generator(grid, {.bus = bus, .Pmax = 100.0, .Cost = 0.0, .build_status = BuildStatus::Candidate});
  // The second hour has no wind. The size that is paid for remains the highest `Pmax`, 100 MW.
  park->Pmax.set(1, 0.0);
  const OptimalPowerFlowOptions options{.dispatch_mode = OpfDispatchMode::GenerationExpansionPlanning};
  // The park saves 100 * 60 = 6000 in the windy hour and is paid for in both. At 29 that is 2 *
  // 2900 = 5800, so it is built; at 31 it is 6200, and it isn't.
  for (const auto& [capex, built] : {std::pair(29.0, "1 1"), std::pair(31.0, "0 0")}) {
    park->capex = capex;
    const auto results = optimal_power_flow(grid, options);
    CHECK(series(results.generator_invested, 1) == built);
    CHECK(warnings(results).empty());
  }
  const auto battery =
      add(grid, grid.batteries, BatteryArgs{.bus = bus, .capex = 1e6, .build_status = BuildStatus::Candidate});
  // The warning belongs to the expansion mode: the same battery raises none in a normal dispatch,
  // and none once it is out of service.
  CHECK(warnings(optimal_power_flow(grid, options)).contains("used without being paid for"));
  CHECK(warnings(optimal_power_flow(grid)).empty());
  battery->active.fill(false);
  CHECK(warnings(optimal_power_flow(grid, options)).empty());
}

TEST_CASE("A candidate feeds in nothing and costs nothing before it is built") {
  OptimalPowerFlowOptions options{.dispatch_mode = OpfDispatchMode::GenerationExpansionPlanning};
  MultiCircuit grid = one_bus({100.0, 100.0, 100.0});
  const auto old = add_generator(grid, {.bus = grid.buses[0], .Pmax = 100.0, .Cost = 20.0});
  const auto candidate = add_generator(grid, {.bus = grid.buses[0],
                                              .P = 80.0,
                                              .Pmax = 100.0,
                                              .Cost = 0.0,
                                              .Cost0 = 200.0,
                                              .capex = 15.0,
                                              .build_status = BuildStatus::Candidate});
  // Standing, the candidate costs 15 * 100 + 200 = 1700 an hour. It saves 1000 in the first hour,
  // which is too little, and 4000 in the second, or 80 * 40 = 3200 where it follows its given
  // power.
  set_series(old->cost, {10.0, 40.0, 10.0});
  candidate->P.set(2, 0.0);  // when the sun is down
  for (const auto& [is_dispatched, power] : {std::pair(true, 100.0), std::pair(false, 80.0)}) {
    candidate->enabled_dispatch.fill(is_dispatched);
    // Planned together, the last two hours would cost 3400 and save 3200 for the candidate that
    // follows its `P`, and it would not be built. Hour by hour the second one decides alone, and
    // the third has to keep what stands.
    options.time_grouping = TimeGrouping::Hourly;  // who doesn't see the cheap third hour builds in the second
    const auto results = optimal_power_flow(grid, options);
    CHECK(series(results.generator_invested, 1) == "0 1 1");
    // Its `P` is 80 MW at this step, but before it is built that counts for nothing.
    CHECK(results.generator_power(1, 0) == Approx(0.0));
    CHECK(results.generator_power(1, 1) == Approx(power));
    CHECK(results.generator_cost(1, 0) == Approx(0.0));
    // The `Cost0` alone: energy is free here, and the price of building isn't part of this result.
    CHECK(results.generator_cost(1, 1) == Approx(200.0));
  }
}

TEST_CASE("A candidate may jump to its least power when it is built, and keeps its ramp from then on") {
  MultiCircuit grid = one_bus({0.0, 80.0, 120.0, 160.0});
  add_generator(
      grid,
      {.bus = grid.buses[0], .Pmin = 40.0, .Pmax = 200.0, .build_status = BuildStatus::Candidate, .ramp_up = 10.0});
  const auto results = optimal_power_flow(
      grid, {.dispatch_mode = OpfDispatchMode::GenerationExpansionPlanning, .ramp_constraints = true});
  // There is no load in the first hour, and a unit that stands can't go below 40 MW. So it is
  // built in the second and begins at 40, although its ramp is 10; after that it gains 10 an hour
  // while the rest of the load is shed.
  CHECK(series(results.generator_power) == "0 40 50 60");
}

TEST_CASE("Half of a branch's losses is drawn at each end") {
  MultiCircuit grid = two_units();
  grid.lines[0]->rate().fill(200.0);
  const auto results = optimal_power_flow(grid, {.add_losses_approximation = true});
  // Losses grow in proportion to the flow, at the rate that is right when the line is full. With
  // 200 MW, or 2 per unit, each MW of flow loses 0.02 MW.
  const double k = 0.01 * 2.0;  // R times the rating
  // The far end receives the flow less half of the losses. To deliver 100 MW the line has to carry
  // 100 / 0.99 = 101.01 MW, and it loses 2.02.
  const double flow = 100.0 / (1.0 - k / 2.0);
  CHECK(results.Sf(0, 0).real() == Approx(flow));
  CHECK(results.losses(0, 0) == Approx(k * flow));
  CHECK(results.generator_power(0, 0) == Approx(100.0 + k * flow));
  // One more MW at B2 needs 1 / 0.99 MW of flow. For each MW of it the unit gives 1.01 MW at 10,
  // and the loss of 0.02 MW costs 1 a MWh itself, which makes about 10.22.
  CHECK(results.bus_shadow_prices(1, 0) == Approx((10.0 * (1.0 + k / 2.0) + k) / (1.0 - k / 2.0)));
}

TEST_CASE("A branch loses less than it carries, whatever its rating") {
  MultiCircuit grid = two_units();
  grid.lines[0]->rate().fill(2000.0);
  grid.lines[0]->R = 4.0;
  grid.lines[0]->X = 8.0;
  const auto results = optimal_power_flow(grid, {.add_losses_approximation = true});
  // R times the rating would be 4 * 20 = 80 here, a loss of 80 MW for each one carried. The share
  // is capped at one half.
  CHECK(results.losses(0, 0) == Approx(0.5 * results.Sf(0, 0).real()));
}

TEST_CASE("Losses don't burn what nobody needs") {
  MultiCircuit grid = two_buses();
  grid.lines[0]->rate().fill(200.0);
  // Fifty MW that cost nothing stand against a load of 20, so a model that could invent losses
  // would have 30 MW to get rid of.
  add(grid, grid.static_generators, StaticGeneratorArgs{.bus = grid.buses[0], .P = 50.0});
  add_load(grid, {.bus = grid.buses[1], .P = 20.0});
  add_generator(grid, {.bus = grid.buses[1], .Pmax = 10.0, .Cost = 50.0});
  const double k = 0.01 * 2.0;  // R times the rating
  const double flow = 20.0 / (1.0 - k / 2.0);
  for (const auto mode : {OpfDispatchMode::Normal, OpfDispatchMode::UnitCommitment}) {
    const auto results = optimal_power_flow(grid, {.dispatch_mode = mode, .add_losses_approximation = true});
    // The losses have to be those of the flow that serves the load, 0.02 * 20.2 = 0.4 MW.
    CHECK(results.losses(0, 0) == Approx(k * flow));
    // Row 1 is the static generator, which comes after the load. What neither the load nor the
    // true losses take is held back.
    CHECK(results.load_shedding(1, 0) == Approx(30.0 - k * flow));
  }
  // This unit can't go below 60 MW, and the load takes 20. No losses may be made up to hide the
  // other 40, so the step has to fail and say that there is too much.
  add_generator(grid, {.bus = grid.buses[1], .name = "nuclear", .Pmin = 60.0, .Pmax = 90.0, .Cost = 5.0});
  const auto flooded = optimal_power_flow(grid, {.add_losses_approximation = true});
  CHECK(flooded.converged[0] == 0);
  CHECK(clashes(flooded).contains("MW too much"));
  grid.generators.pop_back();

  // A negative resistance must not feed in power: its losses count as zero.
  grid.lines[0]->R = -0.01;  // a winding of several may have that
  CHECK(at_step(optimal_power_flow(grid, {.add_losses_approximation = true}).losses) == "0");
}

TEST_CASE("Losses that can't be avoided are fed, and the objective holds nothing but costs") {
  MultiCircuit grid = empty_grid();
  for (const bool is_slack : {true, false, false}) add_bus(grid, {.is_slack = is_slack});
  const auto& b = grid.buses;
  // The shift of 0.2 rad drives power round the triangle whatever the units do, roughly 0.2 / 0.3
  // per unit or 67 MW. That is more than the lines are rated for, so overloads and losses are both
  // certain, though the unit and the load share a bus.
  add_transformer(grid, {.bus_from = b[0], .bus_to = b[1], .r = 0.02, .x = 0.1, .tap_phase = 0.2});
  for (const auto& from : {b[0], b[1]}) {
    add_line(grid, {.bus_from = from, .bus_to = b[2], .r = 0.02, .x = 0.1, .rate = 50.0, .cost = 1000.0});
  }
  add_generator(grid, {.bus = b[1], .Pmax = 100.0, .Cost = 10.0});
  add_load(grid, {.bus = b[1], .P = 60.0});
  const auto results = optimal_power_flow(grid, {.add_losses_approximation = true});
  REQUIRE(results.converged[0] == 1);
  const double losses = arma::accu(results.losses);
  CHECK(losses > 1.0);
  CHECK(arma::accu(results.generator_power) == Approx(60.0 + losses));
  const auto told = std::ranges::find(results.logger.entries, "Objective function", &LogEntry::msg);
  REQUIRE(told != results.logger.entries.end());
  // The logged objective is per unit, hence the factor. Apart from the energy and the overloads it
  // may hold the losses at 1 a MWh and nothing else, such as a penalty that helps the solver.
  CHECK(100.0 * std::stod(told->value) ==
        Approx(arma::accu(results.system_total_energy_cost) + arma::accu(results.overloads_cost) + losses));
}

TEST_CASE("Losses shed no load behind overloaded lines") {
  MultiCircuit grid = empty_grid();
  for (const bool is_slack : {true, false, false, false, false}) add_bus(grid, {.is_slack = is_slack});
  const auto& b = grid.buses;
  const auto connect = [&](int from, int to, double r, double x, double rate) {
    // Overloading a branch costs 1000 and shedding a load 1200, so a single overloaded line is
    // still the cheaper way to serve a load.
    add_line(grid, {.bus_from = b[from], .bus_to = b[to], .r = r, .x = x, .rate = rate, .cost = 1000.0});
  };
  connect(0, 1, 0.031, 0.177, 87.0);
  connect(0, 2, 0.0106, 0.048, 46.0);
  connect(1, 3, 0.025, 0.238, 54.0);
  connect(0, 4, 0.0336, 0.214, 97.0);
  connect(4, 1, 0.0697, 0.278, 38.0);
  connect(2, 3, 0.0055, 0.065, 51.0);
  add_generator(grid, {.bus = b[1], .Pmax = 203.0, .Cost = 58.0});
  add_load(grid, {.bus = b[1], .P = 59.0, .Cost = 1200.0});
  add_load(grid, {.bus = b[2], .P = 56.0, .Cost = 1200.0});
  add_load(grid, {.bus = b[3], .P = 47.0, .Cost = 1200.0});
  // The unit could give 203 MW for loads of 162. Losses may raise what the lines carry, but that
  // must not make the model give up any of the loads.
  CHECK(at_step(optimal_power_flow(grid, {.add_losses_approximation = true}).load_shedding) == "0 0 0");
}

TEST_CASE("Losses leave a node the capacity that it has") {
  MultiCircuit grid = empty_grid();
  for (const bool is_slack : {true, false, false, false}) add_bus(grid, {.is_slack = is_slack});
  const auto& b = grid.buses;
  add_line(grid, {.bus_from = b[0], .bus_to = b[1], .r = 0.0039, .x = 0.0485, .rate = 47.9});
  add_line(grid, {.bus_from = b[2], .bus_to = b[0], .r = 0.0103, .x = 0.06, .rate = 24.0});
  add_line(grid, {.bus_from = b[2], .bus_to = b[3], .r = 0.0722, .x = 0.2111, .rate = 117.0});
  // Shedding at 50 is cheap beside what the capacity of a node is worth, yet the load has to be
  // served.
  add_load(grid, {.bus = b[3], .P = 18.0, .Cost = 50.0});
  const auto results = optimal_power_flow(grid, {.dispatch_mode = OpfDispatchMode::NodalCapacity,
                                                 .capacity_nodes_idx_in = arma::uvec{0},
                                                 .add_losses_approximation = true});
  CHECK(at_step(results.load_shedding) == "0");
  // Bus 0 is the one source in this grid, so what it can take in is the load and the losses on the
  // way there. The way passes a line for 24 MW, which is enough for both.
  CHECK(results.nodal_capacity(0, 0) == Approx(18.0 + arma::accu(results.losses)));
}

TEST_CASE("Losses leave the load to a cheap unit that may fall only slowly") {
  MultiCircuit grid = empty_grid(2);
  for (const bool is_slack : {true, false, false}) add_bus(grid, {.is_slack = is_slack});
  const auto& b = grid.buses;
  add_line(grid, {.bus_from = b[0], .bus_to = b[1], .r = 0.0067, .x = 0.0216, .rate = unlimited_rate});
  add_line(grid, {.bus_from = b[0], .bus_to = b[2], .r = 0.0498, .x = 0.157, .rate = 77.0});
  add_line(grid, {.bus_from = b[2], .bus_to = b[1], .r = 0.0668, .x = 0.209, .rate = unlimited_rate});
  add_load(grid, {.bus = b[0], .P = 66.0});
  add_load(grid, {.bus = b[1], .P = 34.7});
  // Demand falls from 100.7 to 79.1 MW, by more than the 8 MW that the cheap unit may go down in
  // an hour.
  grid.loads[1]->P.set(1, 13.1);
  add_generator(grid, {.bus = b[0], .Pmin = 43.5, .Pmax = 145.0, .Cost = 1.0, .ramp_down = 8.0});
  add_generator(grid, {.bus = b[1], .Pmax = 235.0, .Cost = 15.0});
  for (const auto mode : {OpfDispatchMode::Normal, OpfDispatchMode::UnitCommitment}) {
    const auto results =
        optimal_power_flow(grid, {.dispatch_mode = mode, .ramp_constraints = true, .add_losses_approximation = true});
    // The cheap unit has to stay low enough in the first hour, with the dear one beside it, to
    // serve the second hour alone. Losses must not tempt the model to keep the dear unit running
    // there.
    CHECK(results.generator_power(1, 1) == Approx(0.0));
  }
}

TEST_CASE("Losses don't burn what a grid could take, though its values are far apart") {
  MultiCircuit grid = empty_grid();
  for (const bool is_slack : {true, false, false}) add_bus(grid, {.is_slack = is_slack});
  const auto& b = grid.buses;
  // A line without reactance and without a limit, beside one with an unlimited rating: the
  // coefficients of the model differ by orders of magnitude, which is where tolerances of a solver
  // begin to matter.
  add_line(grid, {.bus_from = b[2], .bus_to = b[1], .r = 0.1, .x = 0.0, .rate = 30.0, .monitor_loading = false});
  add_line(grid, {.bus_from = b[0], .bus_to = b[1], .r = 0.01, .x = 0.05, .rate = 10.0});
  add_line(grid, {.bus_from = b[2], .bus_to = b[1], .r = 0.01, .x = 0.11, .rate = unlimited_rate});
  add(grid, grid.batteries,
      BatteryArgs{.bus = b[2], .Enom = 50.0, .Pmin = -10.0, .Pmax = 10.0, .Cost = 0.0, .max_soc = 1.0, .soc = 0.5});
  const auto results = optimal_power_flow(grid, {.dispatch_mode = OpfDispatchMode::NodalCapacity,
                                                 .capacity_nodes_idx_in = arma::uvec{1},
                                                 .add_losses_approximation = true});
  // The battery is the one thing in this grid that can take power, and it is asked to take all it
  // can.
  CHECK(series(results.battery_power) == "-10");
  // The node feeds the battery's 10 MW and the losses on the way, hence the wide tolerance of
  // about 1 MW.
  CHECK(results.nodal_capacity(0, 0) == Approx(10.0).epsilon(0.1));
}

TEST_CASE("Units change their power as fast as their ramps allow") {
  // The same unit twice, once with its figures in MW and once a thousand times as high with
  // `use_kw` set. Ramps have to be converted along with the limits.
  for (const double MW : {1.0, 1000.0}) {
    MultiCircuit grid = one_bus({50.0, 100.0, 100.0, 20.0});
    add_generator(
        grid, {.bus = grid.buses[0], .Pmax = 200.0 * MW, .Cost = 10.0, .ramp_up = 20.0 * MW, .ramp_down = 60.0 * MW})
        ->use_kw = MW == 1000.0;
    add_generator(grid, {.bus = grid.buses[0], .Pmax = 200.0, .Cost = 50.0});
    const OptimalPowerFlowOptions options{.ramp_constraints = true};
    // The rise from 50 stops at 70. In the third hour 90 would be in reach, but the unit has to be
    // back at 20 one hour later and may fall by 60, so 80 is the most.
    CHECK(series(optimal_power_flow(grid, options).generator_power) == "50 70 80 20");
    set_quarter_hours(grid);
    // A step now allows 5 MW up and 15 down. Going back from the 20 MW at the end, the limits are
    // 35 and then 50, so the unit doesn't rise at all.
    CHECK(series(optimal_power_flow(grid, options).generator_power) == "50 50 35 20");
  }
}

TEST_CASE("Running units of an area hold its spinning reserve") {
  MultiCircuit grid = one_bus({80.0});
  const auto area = add(grid.areas, "A", "", "", 30.0);
  grid.buses[0]->area = area;
  add_generator(grid, {.bus = grid.buses[0], .Pmax = 100.0, .Cost = 10.0});
  add_generator(grid, {.bus = grid.buses[0], .Pmin = 15.0, .Pmax = 100.0, .Cost = 50.0});
  OptimalPowerFlowOptions options{.dispatch_mode = OpfDispatchMode::UnitCommitment};
  CHECK(at_step(optimal_power_flow(grid, options).generator_power) == "80 0");
  options.area_spinning_reserve = true;
  const auto results = optimal_power_flow(grid, options);
  // Alone the cheap unit has 20 MW of room, less than the 30 that are asked for. The second one
  // has to run to hold reserve, at its least power of 15, and pushes the first down to 65.
  CHECK(at_step(results.generator_power) == "65 15");
  CHECK(arma::accu(results.generator_reserve) >= Approx(30.0));
  grid.generators[1]->active.fill(false);
  // With the second unit out of service the first keeps 30 MW free and 10 MW of the load are shed:
  // the reserve goes before the load.
  CHECK(at_step(optimal_power_flow(grid, options).generator_power) == "70 0");
}

TEST_CASE("A battery keeps the one ramp that it has") {
  MultiCircuit grid = one_bus({0.0, 50.0});
  const auto battery =
      add(grid, grid.batteries, BatteryArgs{.bus = grid.buses[0], .Enom = 1000.0, .Pmin = -60.0, .Pmax = 60.0});
  // Sets a limit for going up and leaves the one for going down as it was. The missing one must
  // not be read as a ramp of zero.
  battery->ramp_up = 20.0;
  const OptimalPowerFlowOptions options{.ramp_constraints = true};
  CHECK(series(optimal_power_flow(grid, options).battery_power) == "0 20");
  // Now going down is limited and going up is free, so the battery follows the load to 50 MW at
  // once.
  std::swap(battery->ramp_up, battery->ramp_down);
  CHECK(series(optimal_power_flow(grid, options).battery_power) == "0 50");
}

TEST_CASE("A unit may start and stop although its ramps are slower than its least power") {
  MultiCircuit grid = one_bus({80.0, 10.0, 80.0});
  add_generator(grid,
                {.bus = grid.buses[0], .Pmin = 50.0, .Pmax = 200.0, .Cost = 10.0, .ramp_up = 20.0, .ramp_down = 20.0});
  add_generator(grid, {.bus = grid.buses[0], .Pmax = 200.0, .Cost = 50.0});
  const OptimalPowerFlowOptions options{.dispatch_mode = OpfDispatchMode::UnitCommitment, .ramp_constraints = true};
  // In the middle hour the load is below the least power of the unit, so it stops. It may do so
  // from 50 MW and come back at 50, but no higher than that; the second unit serves the remaining
  // 30 MW. Held strictly to 20 MW an hour, it could not get from 50 to 0 or back.
  CHECK(series(optimal_power_flow(grid, options).generator_power) == "50 0 50");
}

TEST_CASE("A plan that may break a unit's minimum times says so") {
  MultiCircuit grid = one_bus({80.0, 0.0, 80.0});
  // The load goes to zero in between, so a stop is possible that this minimum time would forbid.
  // The second unit has no such time and isn't named in the warning.
  add_generator(grid, {.bus = grid.buses[0], .name = "steam", .Pmax = 200.0, .min_time_up = 4.0});
  add_generator(grid, {.bus = grid.buses[0], .name = "gas", .Pmax = 200.0});
  const auto results = optimal_power_flow(grid, {.dispatch_mode = OpfDispatchMode::UnitCommitment});
  CHECK(warnings(results) == "Unit commitment doesn't keep minimum up and down times|steam|\n");
}

TEST_CASE("A unit comes back from an outage although its ramps are slower than its least power") {
  MultiCircuit grid = one_bus({80.0, 80.0, 80.0});
  const auto unit =
      add_generator(grid, {.bus = grid.buses[0], .Pmin = 50.0, .Pmax = 200.0, .Cost = 10.0, .ramp_up = 20.0});
  unit->active.set(1, false);
  add_generator(grid, {.bus = grid.buses[0], .Pmax = 200.0, .Cost = 50.0});
  const auto results = optimal_power_flow(grid, {.ramp_constraints = true});
  // The outage takes the unit from 80 MW to nothing, which no ramp would allow. It comes back at
  // its least power, 50, although 20 would be the most for a unit that was running.
  CHECK(series(results.generator_power) == "80 0 50");
}

TEST_CASE("Without limits the cheapest unit serves all, and none draws power") {
  MultiCircuit grid = one_bus({80.0});
  add_generator(grid, {.bus = grid.buses[0], .Pmax = 20.0, .Cost = 10.0});
  add_generator(grid, {.bus = grid.buses[0], .Pmax = 200.0, .Cost = 50.0});
  for (const auto mode : {OpfDispatchMode::Normal, OpfDispatchMode::UnitCommitment}) {
    // The first unit may exceed its 20 MW. The lower limit of zero has to stay: a unit at 50 that
    // could draw power would earn 40 on each MWh that the cheap one sends it, without end.
    const auto results = optimal_power_flow(grid, {.dispatch_mode = mode, .skip_generation_limits = true});
    CHECK(at_step(results.generator_power) == "80 0");
  }
}

TEST_CASE("Costs count as long as a step lasts") {
  SUBCASE("a unit is stopped for an hour, but not for a quarter of one") {
    MultiCircuit grid = one_bus({100.0, 0.0, 100.0});
    add_generator(grid, {.bus = grid.buses[0], .Pmax = 200.0, .Cost = 10.0, .Cost0 = 1000.0, .startup_cost = 500.0});
    const OptimalPowerFlowOptions options{.dispatch_mode = OpfDispatchMode::UnitCommitment};
    const auto hourly = optimal_power_flow(grid, options);
    // Idling through the middle hour would cost 1000, a new start costs 500.
    CHECK(series(hourly.generator_producing) == "1 0 1");
    CHECK(series(hourly.generator_cost) == "2000 0 2500");
    set_quarter_hours(grid);
    const auto quarterly = optimal_power_flow(grid, options);
    // A quarter of an hour of idling costs 250, less than the start, so the unit keeps running.
    CHECK(series(quarterly.generator_producing) == "1 1 1");
    // These figures don't shrink with the step: the cost is reported by the hour, 100 * 10 + 1000
    // where the unit serves the load.
    CHECK(series(quarterly.generator_cost) == "2000 1000 2000");
  }
  SUBCASE("a battery does not buy by the hour to sell by the quarter") {
    MultiCircuit grid = one_bus({100.0, 100.0, 100.0, 100.0});
    // One step of an hour is followed by steps of a quarter. A MW bought in the first is four
    // times the energy of a MW sold later, so costs and the level of the store have to use the
    // same lengths.
    grid.time_array = {0.0, 3600.0, 4500.0, 5400.0};
    const auto& bus = grid.buses[0];
    set_series(add_generator(grid, {.bus = bus, .Pmax = 500.0})->cost, {50.0, 50.0, 20.0, 20.0});
    add(grid, grid.batteries, BatteryArgs{.bus = bus, .Enom = 90.0, .Pmin = -90.0, .Pmax = 90.0, .soc = 0.3});
    const auto results = optimal_power_flow(grid);
    // Prices fall from 50 to 20, so buying first and selling later loses money, and the battery
    // does nothing.
    CHECK(series(results.battery_power) == "0 0 0 0");
    CHECK(series(results.bus_shadow_prices) == "50 50 20 20");
  }
}

TEST_CASE("A gap between the steps that are planned gives a battery no time to charge") {
  MultiCircuit grid = one_bus({100.0, 100.0, 100.0, 100.0});
  const auto& bus = grid.buses[0];
  set_series(add_generator(grid, {.bus = bus, .Pmax = 500.0})->cost, {10.0, 70.0, 10.0, 60.0});
  add(grid, grid.batteries,
      BatteryArgs{.bus = bus, .Enom = 1000.0, .Pmin = -40.0, .Pmax = 90.0, .min_soc = 0.0, .soc = 0.0});
  SUBCASE("between days on the time axis") {
    // Between the second and the third step lie many days. If the second step were taken to last
    // that long, the battery could charge or sell far more in it than in an hour.
    grid.time_array = {0.0, 3600.0, 1e6, 1e6 + 3600.0};
    const auto results = optimal_power_flow(grid);
    // An hour at 40 MW leaves 36 MWh after the losses of charging. They are sold at 70, and the
    // same happens again on the other side of the gap.
    CHECK(series(results.battery_energy) == "36 0 36 0");
    CHECK(std::ranges::contains(results.logger.entries, "4 h in all", &LogEntry::value));
  }
  SUBCASE("between steps that the study picks") {
    const auto results = optimal_power_flow(grid, {}, 1, std::vector<std::uint64_t>{0, 3});
    // The battery charges at step 0 for 10 and sells at step 3 for 60. The steps between them
    // aren't part of the study and stay at zero in the results.
    CHECK(series(results.battery_energy) == "36 0 0 0");
  }
}

TEST_CASE("A battery gives back what it has stored, less its losses") {
  MultiCircuit grid = one_bus({100.0, 100.0});
  const auto& bus = grid.buses[0];
  const auto thermal = add_generator(grid, {.bus = bus, .Pmax = 500.0, .Cost = 50.0});
  const auto battery = add(grid, grid.batteries,
                           BatteryArgs{.bus = bus,
                                       .Enom = 100.0,
                                       .Pmin = -40.0,
                                       .Pmax = 90.0,
                                       .Cost = 0.0,
                                       .charge_efficiency = 0.9,
                                       .discharge_efficiency = 0.8,
                                       .max_soc = 1.0,
                                       .min_soc = 0.1,
                                       .soc = 0.6});
  set_series(thermal->cost, {50.0, 60.0});
  SUBCASE("at the better time") {
    const auto results = optimal_power_flow(grid);
    CHECK(series(results.battery_power) == "0 40");  // 50 MWh at 80 %; charging would lose more than prices differ
    CHECK(series(results.battery_energy) == "60 10");
  }
  SUBCASE("and charges before where prices differ enough") {
    set_series(thermal->cost, {10.0, 60.0});
    const auto results = optimal_power_flow(grid);
    // A MWh bought at 10 brings 0.9 * 0.8 = 0.72 MWh at 60, so charging pays. The store goes from
    // 60 to 96 MWh, and the 86 above the minimum give 68.8 MWh.
    CHECK(series(results.battery_power) == "-40 68.8");
    CHECK(series(results.battery_energy) == "96 10");
    CHECK(results.bus_shadow_prices(0, 0) == Approx(10.0));
  }
  SUBCASE("at any length of the steps") {
    set_quarter_hours(grid);
    const auto results = optimal_power_flow(grid);
    // The store can deliver 40 MWh. The better quarter takes 90 MW, or 22.5 MWh, and the other
    // 17.5 MWh make 70 MW in the first. They take 17.5 / 0.8 = 21.875 MWh out of the store, which
    // leaves 38.125.
    CHECK(series(results.battery_power) == "70 90");
    CHECK(series(results.battery_energy) == "38.125 10");
  }
  SUBCASE("once, however the steps are grouped") {
    const auto results = optimal_power_flow(grid, {.time_grouping = TimeGrouping::Hourly}, 4);
    // Planned by itself, the first hour doesn't see the better price of the second and empties the
    // store. The second has to start from that level: had each group begun at the first level, the
    // same energy would be sold twice.
    CHECK(series(results.battery_power) == "40 0");
    CHECK(series(results.battery_energy) == "10 10");
  }
  SUBCASE("also after an hour out of service") {
    battery->active.set(0, false);
    for (const auto grouping : {TimeGrouping::NoGrouping, TimeGrouping::Hourly}) {
      const auto results = optimal_power_flow(grid, {.time_grouping = grouping});
      // While the battery is out of service it keeps its 60 MWh, and the next step starts from
      // them, be it in the same solve or in another one.
      CHECK(series(results.battery_power) == "0 40");
      CHECK(series(results.battery_energy) == "60 10");
    }
  }
  SUBCASE("with commitment too") {
    const auto results = optimal_power_flow(grid, {.dispatch_mode = OpfDispatchMode::UnitCommitment});
    CHECK(series(results.battery_power) == "0 40");
  }
  SUBCASE("but what it is told where it can't be dispatched") {
    battery->enabled_dispatch.fill(false);
    battery->P.fill(-20.0);
    const auto results = optimal_power_flow(grid);
    CHECK(series(results.battery_power) == "-20 -20");
    // What the battery draws adds to the load of 100 MW.
    CHECK(series(results.generator_power) == "120 120");
  }
  SUBCASE("however much one earns by moving power") {
    battery->enabled_dispatch.fill(false);
    battery->P.fill(20.0);
    // A negative cost pays for power that is moved. The battery must still not do more than the 20
    // MW that it is told.
    battery->cost.fill(-5.0);
    CHECK(series(optimal_power_flow(grid).battery_power) == "20 20");
  }
  SUBCASE("and nothing without a discharge efficiency") {
    // Energy taken out is power divided by this efficiency, which has no meaning at zero. The
    // battery stays idle and doesn't charge either, as nothing could come out again.
    battery->discharge_efficiency = 0.0;
    const auto results = optimal_power_flow(grid);
    CHECK(series(results.battery_power) == "0 0");
    CHECK(series(results.battery_energy) == "60 60");
  }
}

TEST_CASE("A full battery can't burn what nobody needs") {
  MultiCircuit grid = one_bus({0.0});
  add(grid, grid.static_generators, StaticGeneratorArgs{.bus = grid.buses[0], .P = 50.0});
  add(grid, grid.batteries,
      BatteryArgs{.bus = grid.buses[0], .Enom = 100.0, .Pmin = -40.0, .Pmax = 40.0, .max_soc = 0.8, .soc = 0.8});
  // Charging and discharging at once would turn the surplus into losses without a change in the
  // level. With that excluded a full battery can do nothing here.
  const auto results = optimal_power_flow(grid);
  CHECK(at_step(results.battery_power) == "0");
  CHECK(at_step(results.battery_energy) == "80");
  // Row 0 is the load, row 1 the static generator, whose 50 MW are held back in full.
  CHECK(at_step(results.load_shedding) == "0 50");
}

TEST_CASE("Batteries that are paid to draw power either charge or discharge, also where there are many") {
  const auto drawn_by_each = [](std::size_t count) {
    MultiCircuit grid = one_bus(std::vector<double>(6, 100.0));
    // A negative cost pays 20 for each MWh drawn, so losses in the batteries are worth money.
    // Doing both at once would earn the most, and a relaxed model would choose it.
    add_generator(grid, {.bus = grid.buses[0], .Pmax = 1e5, .Cost = -20.0});
    for (std::size_t i = 0; i < count; ++i) {
      add(grid, grid.batteries,
          BatteryArgs{.bus = grid.buses[0],
                      .Enom = 100.0,
                      .Pmin = -40.0,
                      .Pmax = 40.0,
                      .charge_efficiency = 0.9,
                      .discharge_efficiency = 0.8,
                      .max_soc = 1.0,
                      .min_soc = 0.0,
                      .soc = 0.5});
    }
    const auto results = optimal_power_flow(grid);
    const arma::mat& P = results.battery_power;
    // What the store should gain from the net power alone. A battery that charged at 40 and
    // discharged at 20 would show a net -20, which gives 18 here, while its store would gain 36 -
    // 25 = 11. The levels below would then disagree.
    const arma::mat gain = -0.9 * arma::clamp(P, -40.0, 0.0) - arma::clamp(P, 0.0, 40.0) / 0.8;
    CHECK(arma::approx_equal(results.battery_energy, 50.0 + arma::cumsum(gain, 1), "absdiff", 1e-6));
    return -arma::accu(P) / static_cast<double>(count);
  };
  // With many batteries the solver need not reach the very best plan. On average one may still not
  // draw less than nine tenths of what a single one does.
  CHECK(drawn_by_each(120) > 0.9 * drawn_by_each(1));
}

namespace {

/// Reservoirs high and low beside a bus that draws 100 MW from a thermal unit at 50 a MWh.
struct HydroGrid {
  MultiCircuit grid;
  std::shared_ptr<Bus> bus;
  std::shared_ptr<Generator> thermal;
  std::shared_ptr<FluidNode> high;
  std::shared_ptr<FluidNode> low;

  // `grid` is declared before `bus`, and members are set up in that order, so `grid.buses[0]`
  // exists when `bus` is read from it. The thermal unit is added first and is generator 0 in the
  // tests.
  explicit HydroGrid(std::size_t nt) : grid(one_bus(std::vector<double>(nt, 100.0))), bus(grid.buses[0]) {
    thermal = add_generator(grid, {.bus = bus, .name = "thermal", .Pmax = 500.0, .Cost = 50.0});
    high = add(grid, grid.fluid_nodes, FluidNodeArgs{.name = "high", .max_level = 1.0});
    low = add(grid, grid.fluid_nodes, FluidNodeArgs{.name = "low", .max_level = 1.0});
    add_river(high, low);
  }

  std::shared_ptr<FluidPath> add_river(const std::shared_ptr<FluidNode>& from, const std::shared_ptr<FluidNode>& to) {
    return add(grid.fluid_paths, FluidPathArgs{.name = "river", .source = from, .target = to, .max_flow = 100.0});
  }

  // Adds the electric side of a plant to the grid and returns the arguments for its water side,
  // which the caller hands to the turbines, pumps or power-to-X. A turbine has a positive `Pmax`,
  // the other two a negative `Pmin`. Generators are numbered in the order of these calls.
  FluidInjectionArgs plant(const std::shared_ptr<FluidNode>& node, double flow, double efficiency, double Pmin,
                           double Pmax) {
    const auto unit = add_generator(grid, {.bus = bus, .name = "hydro", .Pmin = Pmin, .Pmax = Pmax, .Cost = 0.0});
    return {.efficiency = efficiency, .max_flow_rate = flow, .plant = node, .generator = unit};
  }
};

}  // namespace

TEST_CASE("Two turbines share the water of their plant, the better one first") {
  HydroGrid hydro(1);
  hydro.high->initial_level = 7200e-6;  // 2 m³/s for an hour
  add(hydro.grid, hydro.grid.fluid_turbines, hydro.plant(hydro.high, 4.0, 0.5, 0.0, 100.0));
  add(hydro.grid, hydro.grid.fluid_turbines, hydro.plant(hydro.high, 1.0, 1.0, 0.0, 40.0));
  const auto results = optimal_power_flow(hydro.grid);
  REQUIRE(results.converged[0] == 1);
  // At full flow a turbine gives `Pmax` times its efficiency, so 12.5 MW for each m³/s in the
  // first and 40 in the second. The second takes its full 1 m³/s, the first gets the other one,
  // and the thermal unit adds what is missing from 100 MW.
  CHECK(at_step(results.generator_power) == "47.5 12.5 40");
  CHECK(at_step(results.fluid_injection_flow) == "1 1");
  CHECK(at_step(results.fluid_path_flow) == "2");
  CHECK(at_step(results.fluid_node_current_level) == "0 7200");
  // One more m³ would run through the first turbine, as the second is full, and would save thermal
  // energy at 50.
  CHECK(results.fluid_node_fluid_value(0, 0) == Approx(50.0 * 12.5 / 3600.0));  // of one more m³
  CHECK(results.fluid_node_fluid_value(1, 0) == Approx(0.0));
  CHECK(warnings(results).empty());
  // As one zone the same grid is solved without its water, and the log says so.
  CHECK(warnings(optimal_power_flow(hydro.grid, {.zonal_grouping = ZonalGrouping::All})).starts_with("Water is left"));
  // Power for each m³/s is found by dividing by this flow, so a turbine without one can't be
  // modelled and is named.
  hydro.grid.fluid_turbines[1]->max_flow_rate = 0.0;
  CHECK(warnings(optimal_power_flow(hydro.grid)).starts_with("A turbine without `max_flow_rate`"));
}

TEST_CASE("Water pumped up at night runs down by day") {
  HydroGrid hydro(2);
  hydro.low->initial_level = 0.5;
  // Adds the way back up. The pump belongs to the high reservoir and lifts water along this river,
  // so without it there would be nothing to pump.
  hydro.add_river(hydro.low, hydro.high);
  set_series(hydro.thermal->cost, {10.0, 90.0});
  add(hydro.grid, hydro.grid.fluid_turbines, hydro.plant(hydro.high, 4.0, 1.0, 0.0, 100.0));
  add(hydro.grid, hydro.grid.fluid_pumps, hydro.plant(hydro.high, 2.0, 0.8, -50.0, 0.0));
  const auto results = optimal_power_flow(hydro.grid);
  REQUIRE(results.converged[0] == 1);
  CHECK(series(results.generator_power, 2) == "-50 0");
  // At 50 MW the pump moves its full flow times the efficiency, 2 * 0.8 = 1.6 m³/s, which is 5760
  // m³ in an hour.
  CHECK(series(results.fluid_injection_flow, 1) == "1.6 0");
  // The turbine makes 25 MW from each m³/s, so 1.6 give 40 MW. Pumping cost 50 * 10 = 500 and
  // saves 40 * 90 = 3600.
  CHECK(series(results.generator_power, 1) == "0 40");
  CHECK(series(results.fluid_node_current_level) == "5760 0");
}

TEST_CASE("A river that only pumps could fill is named") {
  HydroGrid hydro(1);
  hydro.high->initial_level = 0.5;
  add(hydro.grid, hydro.grid.fluid_turbines, hydro.plant(hydro.high, 4.0, 1.0, 0.0, 100.0));
  CHECK(warnings(optimal_power_flow(hydro.grid)).empty());
  // The pump stands at the lower node, where the river from the high one ends. Water can then come
  // down that river through the pump alone, which is worth a warning.
  add(hydro.grid, hydro.grid.fluid_pumps, hydro.plant(hydro.low, 2.0, 0.8, -50.0, 0.0));
  CHECK(warnings(optimal_power_flow(hydro.grid)).starts_with("A river that reaches a node with pumps"));
}

TEST_CASE("Power-to-X feeds a river that has to flow, and what is too much spills at its cost") {
  HydroGrid hydro(1);
  SUBCASE("too little") {
    hydro.grid.fluid_paths[0]->min_flow = 1.0;
    add(hydro.grid, hydro.grid.fluid_p2xs, hydro.plant(hydro.high, 2.0, 0.8, -50.0, 0.0));
    const auto results = optimal_power_flow(hydro.grid);
    // The river has to carry 1 m³/s out of an empty reservoir. Making that much takes 50 / (2 *
    // 0.8) = 31.25 MW, which the thermal unit gives on top of the load.
    CHECK(at_step(results.generator_power) == "131.25 -31.25");
    CHECK(at_step(results.fluid_node_p2x_flow) == "1 0");
  }
  SUBCASE("too much") {
    hydro.grid.fluid_paths[0]->max_flow = 0.0;
    // The reservoir is full and its river closed, so the inflow of 3 m³/s has to spill.
    hydro.high->initial_level = 1.0;
    hydro.high->inflow.fill(3.0);
    const auto results = optimal_power_flow(hydro.grid);
    CHECK(at_step(results.fluid_node_spillage) == "3 0");
    // The value is negative: one more m³ would spill too, at 1000 for each m³/s and hour.
    CHECK(results.fluid_node_fluid_value(0, 0) == Approx(-1000.0 / 3600.0));
  }
}

TEST_CASE("A reservoir below its lowest level stays there until water comes") {
  HydroGrid hydro(2);
  hydro.high->min_soc.fill(0.5);
  hydro.high->initial_level = 0.4;
  add(hydro.grid, hydro.grid.fluid_turbines, hydro.plant(hydro.high, 4.0, 1.0, 0.0, 100.0));
  const auto results = optimal_power_flow(hydro.grid, {.time_grouping = TimeGrouping::Hourly});
  CHECK(text(results.converged) == "1 1");
  // The level of 400000 m³ lies below the limit of 500000 and nothing flows in. The limit gives
  // way to the level that is there, so both hours have a solution, but the turbine may not draw
  // the water down further.
  CHECK(series(results.fluid_node_current_level) == "400000 400000");
}

TEST_CASE("An HVDC line carries what its control says") {
  MultiCircuit grid = two_units();
  grid.lines[0]->rate().fill(unlimited_rate);
  const auto link = add(grid, grid.hvdc_lines,
                        HvdcLineArgs{.bus_from = grid.buses[0], .bus_to = grid.buses[1], .rate = 40.0, .pset = 55.0});
  const auto flow = [&] {
    const auto results = optimal_power_flow(grid);
    REQUIRE(results.converged[0] == 1);
    // Line and link are the two ways between the buses. The cheap unit alone serves the load of
    // 100 MW, so their flows add up to it.
    CHECK(results.Sf(0, 0).real() + results.hvdc_Pf(0, 0) == Approx(100.0));
    CHECK(results.hvdc_loading(0, 0) == Approx(results.hvdc_Pf(0, 0) / 40.0));
    return results.hvdc_Pf(0, 0);
  };
  SUBCASE("free within its rating") {
    // Line and link together then just carry the load, and the link has to run at its full 40 MW.
    grid.lines[0]->rate().fill(60.0);
    CHECK(flow() == Approx(40.0));
  }
  SUBCASE("a set point, within its rating") {
    // The link now follows its set point of 55 MW, cut to its rating. The set point of -15 below
    // is within the rating and is kept, though it sends power the wrong way and the line has to
    // carry 115.
    link->dispatchable = false;
    CHECK(flow() == Approx(40.0));
    link->Pset.fill(-15.0);
    CHECK(flow() == Approx(-15.0));
  }
  SUBCASE("what the angles ask for, within its rating") {
    link->control_mode = HvdcControlType::type_0_free;
    link->Pset.fill(10.0);
    link->angle_droop.fill(3.0);  // MW a degree, where the line takes 10 pu a radian: 17.453
    const double per_degree = 1000.0 * std::numbers::pi / 180.0;
    // The line and the link share the 90 MW that the set point leaves, in the ratio of 17.453 to 3
    // MW a degree. The angle is 90 / 20.453 = 4.4 degrees and the link carries 10 + 13.2 = 23.2
    // MW.
    CHECK(flow() == Approx(10.0 + 3.0 * 90.0 / (3.0 + per_degree)));
    link->angle_droop.fill(100.0);
    CHECK(flow() == Approx(40.0));
    link->angle_droop.fill(-100.0);
    // A negative droop drives the link against the angle, as far as its rating lets it.
    CHECK(flow() == Approx(-40.0));
    grid.buses[1]->is_dc = true;
    CHECK_THROWS_WITH(flow(), "HVDC line HVDC Line follows the angles of its buses, but a DC bus has none");
  }
}

TEST_CASE("A DC grid between converters carries power as its resistances ask for") {
  MultiCircuit grid = two_units();
  grid.lines[0]->active.fill(false);
  std::vector<std::shared_ptr<Bus>> dc;
  for (const char* name : {"D1", "D2", "D3"}) dc.push_back(add_bus(grid, {.name = name, .is_dc = true}));
  const auto cable = [&](std::size_t from, std::size_t to, double r) {
    add(grid, grid.dc_lines, DcLineArgs{.bus_from = dc[from], .bus_to = dc[to], .r = r, .rate = 60.0, .cost = 500.0});
  };
  cable(0, 1, 0.01);
  cable(0, 2, 0.01);
  cable(2, 1, 0.01);
  add(grid, grid.vscs, VscArgs{.bus_from = dc[0], .bus_to = grid.buses[0], .rate = 200.0});
  const auto second = add(grid, grid.vscs, VscArgs{.bus_from = dc[1], .bus_to = grid.buses[1], .rate = 200.0});
  for (const auto control : {ConverterControlType::P_ac, ConverterControlType::Vm_dc}) {
    // The kind of control on the second converter must not change the dispatch, so both runs share
    // the same expectations.
    second->control2.fill(control);
    const auto results = optimal_power_flow(grid);
    REQUIRE(results.converged[0] == 1);
    // The way over D3 has twice the resistance of the direct cable and takes half as much. When
    // the direct one is full with 60 MW, 90 MW pass in all. The sign is that of power going from
    // the DC bus into the converter.
    CHECK(at_step(results.vsc_Pf) == "-90 90");  // 60 on the direct cable, 30 over D3
    CHECK(at_step(results.generator_power) == "90 10");
    CHECK(std::abs(results.voltage(2, 0)) == Approx(1.0));
    // D1 holds 1.0, and 0.6 per unit over a resistance of 0.01 cost 0.006.
    CHECK(std::abs(results.voltage(3, 0)) == Approx(0.994));
  }
  second->bus_dc_n = add_bus(grid, {.is_dc = true});
  CHECK(warnings(optimal_power_flow(grid)).contains("The negative poles of converters are left out"));
}

TEST_CASE("A phase shifter turns power away from a line") {
  MultiCircuit grid = two_units();
  grid.lines[0]->rate().fill(unlimited_rate);
  const auto shifter = add_transformer(grid, {.bus_from = grid.buses[0],
                                              .bus_to = grid.buses[1],
                                              .HV = 10.0,
                                              .LV = 10.0,
                                              .rate = 200.0,
                                              .x = 0.1,
                                              .tap_phase = 0.1});
  // Line and transformer have the same reactance. The fixed shift of 0.1 rad cancels the angle of
  // 0.1 rad that pushes 100 MW through the line, so nothing is left for the transformer.
  CHECK(at_step(arma::mat(arma::real(optimal_power_flow(grid).Sf))) == "100 0");
  grid.lines[0]->rate().fill(30.0);
  shifter->tap_phase_control_mode.fill(TapPhaseControl::Pf);
  const auto results = optimal_power_flow(grid);
  CHECK(at_step(results.generator_power) == "100 0");
  // With 30 MW on the line the angle is 0.03 rad, and the transformer has to carry 70 MW, which
  // takes 0.07. The shift has to supply -0.04 at least.
  CHECK(results.tap_angle(1, 0) <= Approx(-0.04));
  // The flow follows from the angle at the far bus and the shift together, at 1000 MW a radian;
  // the first bus has an angle of zero.
  CHECK(results.Sf(1, 0).real() == Approx(-1000.0 * (std::arg(results.voltage(1, 0)) + results.tap_angle(1, 0))));
}

TEST_CASE("Closed switches join buses, and nothing works at buses out of service") {
  MultiCircuit grid = two_units();
  const auto behind = add_bus(grid, {.name = "behind"});
  add(grid, grid.switches, SwitchArgs{.bus_from = grid.buses[1], .bus_to = behind});
  add_load(grid, {.bus = behind, .P = 10.0, .Cost = 1000.0});
  const auto dead = add_bus(grid, {.name = "dead", .active_default = false});
  // These two lines would form a second way round the full line if the bus between them were in
  // service. More than 60 MW from the cheap unit would show that they are used.
  add_line(grid, {.bus_from = grid.buses[0], .bus_to = dead, .x = 0.1});
  add_line(grid, {.bus_from = grid.buses[1], .bus_to = dead, .x = 0.1});
  add_generator(grid, {.bus = dead, .Cost = 0.0});
  const auto results = optimal_power_flow(grid);
  // The dear unit serves the 10 MW behind the switch too. The free unit at the dead bus gives
  // nothing.
  CHECK(at_step(results.generator_power) == "60 50 0");
  CHECK(at_step(results.bus_shadow_prices) == "10 50 50 0");
  CHECK(results.voltage(1, 0) == results.voltage(2, 0));
  // A bus behind a closed switch has no branch but that switch, and it must not be reported as cut
  // off.
  CHECK(
      std::ranges::none_of(results.logger.entries, [](const LogEntry& entry) { return entry.msg == "bus isolated"; }));
}

TEST_CASE("Flows keep to the ratings after every contingency") {
  MultiCircuit grid = two_units();
  grid.lines[0]->rate().fill(60.0);
  add_line(grid, {.name = "second", .bus_from = grid.buses[0], .bus_to = grid.buses[1], .x = 0.1, .rate = 60.0});
  const auto group = add(grid.contingency_groups, "second");
  add(grid.contingencies, ContingencyArgs{.device_idtag = grid.lines[1]->idtag, .group = group});
  // Without the contingency each line carries 50 of the 100 MW, within its rating.
  CHECK(at_step(optimal_power_flow(grid).generator_power) == "100 0");
  const OptimalPowerFlowOptions options{.consider_contingencies = true};
  const auto results = optimal_power_flow(grid, options);
  // When the second line fails, the first has to take over its whole flow. The two together may
  // then carry no more than 60 MW beforehand.
  CHECK(at_step(results.generator_power) == "60 40");
  CHECK(at_step(results.bus_shadow_prices) == "10 50");
  SUBCASE("unless an overload is cheaper") {
    // An overload at 30 costs less than the 40 that a MWh from the cheap unit saves, so it is
    // accepted.
    for (const auto& line : grid.lines) line->cost.fill(30.0);
    CHECK(at_step(optimal_power_flow(grid, options).generator_power) == "100 0");
  }
  SUBCASE("between slack buses") {
    // A second slack bus fixes no angle in the dispatch: the flows after the outage have to be the
    // same.
    grid.buses[1]->is_slack.fill(true);
    CHECK(at_step(optimal_power_flow(grid, options).generator_power) == "60 40");
  }
  SUBCASE("of an HVDC line") {
    // Puts a link in the place of the second line. What it carried has to pass over the first line
    // once it fails.
    grid.lines[1]->active.fill(false);
    const auto link =
        add(grid, grid.hvdc_lines, HvdcLineArgs{.bus_from = grid.buses[0], .bus_to = grid.buses[1], .rate = 100.0});
    add(grid.contingencies, ContingencyArgs{.device_idtag = link->idtag, .group = group});
    CHECK(at_step(optimal_power_flow(grid, options).generator_power) == "60 40");
  }
  SUBCASE("of a device that the grid has") {
    // A contingency that names nothing in the grid has no effect on the dispatch and is told in
    // the log.
    grid.contingencies[0]->device_idtag = "nothing";
    const auto of_nothing = optimal_power_flow(grid, options);
    CHECK(at_step(of_nothing.generator_power) == "100 0");
    CHECK(std::ranges::contains(of_nothing.logger.entries, "The grid does not have a device that a contingency names",
                                &LogEntry::msg));
  }
}

TEST_CASE("An idle converter leaves what an HVDC line does after a contingency") {
  MultiCircuit grid = two_units();
  const auto& [plant, town] = std::tie(grid.buses[0], grid.buses[1]);
  grid.lines[0]->rate().fill(50.0);
  const auto second = add_line(grid, {.bus_from = plant, .bus_to = town, .x = 0.1, .rate = 100.0});
  add(grid, grid.hvdc_lines,
      HvdcLineArgs{.bus_from = plant,
                   .bus_to = town,
                   .rate = 100.0,
                   .control_mode = HvdcControlType::type_0_free,
                   .angle_droop = 5.0});
  const auto group = add(grid.contingency_groups, "second");
  add(grid.contingencies, ContingencyArgs{.device_idtag = second->idtag, .group = group});
  const auto cheap_power = [&] {
    return optimal_power_flow(grid, {.consider_contingencies = true}).generator_power(0, 0);
  };
  const double alone = cheap_power();
  // After the outage the first line takes all that both lines carried, so that is 50 MW at most.
  // Beforehand 50 MW on two lines mean an angle of 0.025 rad or 1.432 degrees, at which the link
  // carries 5 * 1.432 = 7.16 MW.
  CHECK(alone == Approx(57.16).epsilon(1e-3));  // 50 MW on the lines, and what these angles send through the other
  // The converter hangs on a DC bus with nothing else and can't carry power. It still takes a
  // place among the devices, which must not shift what is read for the link.
  add(grid, grid.vscs, VscArgs{.bus_from = add_bus(grid, {.is_dc = true}), .bus_to = town, .rate = 50.0});
  CHECK(cheap_power() == Approx(alone));
}

TEST_CASE("The log names branches whose overload is cheaper than relief") {
  MultiCircuit grid = two_units();
  grid.lines[0]->name = "valley";
  // At 20 an overload is cheaper than the 40 between the units, so the line carries 100 MW instead
  // of 60. The result reports the 40 MW with a negative sign.
  grid.lines[0]->cost.fill(20.0);
  const auto results = optimal_power_flow(grid);
  CHECK(at_step(results.overloads) == "-40");
  const auto told = std::ranges::find(results.logger.entries, "A branch is overloaded", &LogEntry::msg);
  REQUIRE(told != results.logger.entries.end());
  CHECK(told->device + " " + told->value == "valley@t=0 40.000000 MW");

  // A branch with a cost of zero has no limit in effect, and the warning says so.
  grid.lines[0]->cost.fill(0.0);
  CHECK(warnings(optimal_power_flow(grid)) ==
        "A branch is overloaded|valley@t=0|40.000000 MW, which costs nothing: its cost is 0\n");
}

TEST_CASE("The log names a branch once, at the step that overloads it most") {
  for (const bool hill_fails : {false, true}) {
    MultiCircuit grid = one_bus({50.0, 70.0, 60.0});
    const auto town = grid.buses[0];
    const auto plant = add_bus(grid, {});
    add_generator(grid, {.bus = plant, .Pmax = 100.0, .Cost = 10.0, .ramp_up = 20.0});  // which ties the steps
    const auto valley = add_line(grid, {.bus_from = plant, .bus_to = town, .x = 0.1, .rate = 40.0});
    valley->name = "valley";
    valley->cost.fill(20.0);
    // With the second line in service the flow splits into 35 MW each at most, below the rating of
    // 40. It takes the failure of the hill to overload the valley, by the same amounts as without
    // it.
    if (hill_fails) {
      const auto hill = add_line(grid, {.bus_from = plant, .bus_to = town, .x = 0.1, .rate = 100.0});
      const auto group = add(grid.contingency_groups, "hill");
      add(grid.contingencies, ContingencyArgs{.device_idtag = hill->idtag, .group = group});
    }
    const std::string message = hill_fails ? "A contingency overloads a branch" : "A branch is overloaded";
    // The overloads are 10, 30 and 20 MW. One line tells the highest, with its step, and the
    // number of steps.
    CHECK(warnings(optimal_power_flow(grid, {.consider_contingencies = hill_fails, .ramp_constraints = true})) ==
          message + "|valley@t=1|30.000000 MW, the most in 3 steps\n");
  }
}

TEST_CASE("The log names the loads that are shed in one line for all steps") {
  MultiCircuit grid = one_bus({100.0, 80.0, 60.0});
  const auto unit = add_generator(grid, {.bus = grid.buses[0], .Pmax = 100.0, .Cost = 10.0});
  add_load(grid, {.bus = grid.buses[0], .name = "wind", .P = -5.0, .Cost = 0.0});  // may feed in less
  CHECK(warnings(optimal_power_flow(grid)).empty());
  unit->Pmax.fill(65.0);
  // The wind feeds in 5 MW, so the town lacks 30, 10 and 0 MW. The line names the highest of these
  // and the sum of 40 MWh, which shrinks to 10 with quarter hours.
  const std::string message = "Loads are shed: power costs more than their Cost, or can't reach them|";
  CHECK(warnings(optimal_power_flow(grid)) == message + "town (30 MW at 1000 per MWh)|40 MWh\n");
  set_quarter_hours(grid);
  CHECK(warnings(optimal_power_flow(grid)) == message + "town (30 MW at 1000 per MWh)|10 MWh\n");

  for (const char* name : {"mill", "farm", "inn"}) {
    // With a cost of 0 these three are not worth the 10 that a MWh costs, so they are shed at all
    // steps, even where the unit has room. They add 3 * 24 MW in quarter hours, or 18 MWh, to the
    // 10 of the town. Three names are written out and the fourth is counted.
    add_load(grid, {.bus = grid.buses[0], .name = name, .P = 8.0, .Cost = 0.0});
  }
  CHECK(warnings(optimal_power_flow(grid)) ==
        message +
            "town (30 MW at 1000 per MWh), mill (8 MW at 0 per MWh), farm (8 MW at 0 per MWh) and 1 more|28 MWh\n");

  // A neighbour that draws is a load, too.
  grid = one_bus({0.0});
  add(grid, grid.external_grids, ExternalGridArgs{.bus = grid.buses[0], .name = "neighbour", .P = -20.0});
  CHECK(warnings(optimal_power_flow(grid)) == message + "neighbour (20 MW at 1200 per MWh)|20 MWh\n");
}

TEST_CASE("The log tells once that quadratic costs are left out, where there are some") {
  MultiCircuit grid = two_units(3);
  grid.generators[0]->Cost2.fill(0.1);
  const std::string left_out = "Quadratic costs are left out: ";
  // One warning for three steps. The option clears it, except in a mode that has no use for such
  // costs.
  CHECK(warnings(optimal_power_flow(grid)) == left_out + "quadratic_costs=True counts them||\n");
  CHECK(warnings(optimal_power_flow(grid, {.quadratic_costs = true})).empty());
  const auto expansion = OpfDispatchMode::GenerationExpansionPlanning;
  CHECK(warnings(optimal_power_flow(grid, {.dispatch_mode = expansion, .quadratic_costs = true})) ==
        left_out + "this dispatch mode has none||\n");
  // With that unit out of service no quadratic cost is left out, so there is nothing to tell.
  grid.generators[0]->active.fill(false);
  CHECK(warnings(optimal_power_flow(grid, {.zonal_grouping = ZonalGrouping::All})).empty());
}

TEST_CASE("Loads are shed at their price, and generation that nobody can take is held back") {
  MultiCircuit grid = one_bus({100.0, 100.0, 100.0});
  add_generator(grid, {.bus = grid.buses[0], .Pmax = 70.0, .Cost = 10.0});
  set_series(add(grid, grid.static_generators, StaticGeneratorArgs{.bus = grid.buses[0]})->P, {0.0, 50.0, 120.0});
  const auto results = optimal_power_flow(grid);
  REQUIRE(results.converged[0] == 1);
  // The static generator is used first, as it has no price. In the last hour it could give 120 MW
  // for a load of 100, and 20 are held back.
  CHECK(series(results.generator_power) == "70 50 0");
  CHECK(series(results.load_shedding) == "30 0 0");
  CHECK(series(results.load_shedding, 1) == "0 0 20");
  CHECK(series(results.load_power, 1) == "0 -50 -100");
  // In the first hour one more MW would be shed at 1000. In the last one more MW of load would
  // save holding back generation, which costs 1200, so the price is negative.
  CHECK(series(results.bus_shadow_prices) == "1000 10 -1200");
}

TEST_CASE("Without a network loads of the same price shed the same share") {
  MultiCircuit grid = one_bus({100.0});
  add_load(grid, {.bus = grid.buses[0], .P = 50.0, .Cost = 1000.0});
  add_load(grid, {.bus = grid.buses[0], .P = 10.0, .Cost = 2000.0});
  add_generator(grid, {.bus = grid.buses[0], .Pmax = 130.0, .Cost = 10.0});
  const auto results = optimal_power_flow(grid, {.zonal_grouping = ZonalGrouping::All});
  // Thirty MW are missing. The two loads at 1000 share them by size, 100 to 50, and the dearer one
  // loses nothing.
  CHECK(at_step(results.load_shedding) == "20 10 0");
  CHECK(results.system_total_energy_cost[0] == Approx(130 * 10 + 30 * 1000));
}

TEST_CASE("Loads and shunts draw what the DC power flow gives them") {
  MultiCircuit grid = one_bus({10.0});
  add_generator(grid, {.bus = grid.buses[0], .vset = 1.1});
  // Parts of a load that depend on the voltage count at the set point of 1.1: 10 * 1.21 for `G`
  // and 10 * 1.1 for `Ir`. With the constant 10 MW and another 12.1 for the shunt that makes 45.2.
  add_load(grid, {.bus = grid.buses[0], .G = 10.0, .Ir = 10.0});
  add_shunt(grid, {.bus = grid.buses[0], .G = 10.0});
  // An island of two buses without a unit. Its shunt draws nothing and must not make the step
  // fail.
  const auto dead = add_bus(grid, {.name = "without units"});
  add_shunt(grid, {.bus = dead, .G = 10.0});
  add_line(grid, {.bus_from = dead, .bus_to = add_bus(grid, {}), .x = 0.1});
  const auto results = optimal_power_flow(grid);
  CHECK(at_step(results.generator_power) == "45.2");
}

TEST_CASE("Steps without a solution say why, and later ones go on from what the stores held") {
  MultiCircuit grid = one_bus({100.0, 20.0, 100.0});
  const auto& bus = grid.buses[0];
  add_generator(grid, {.bus = bus, .name = "must", .Pmin = 50.0, .Pmax = 80.0, .Cost = 10.0});
  add(grid, grid.batteries,
      BatteryArgs{.bus = bus,
                  .Enom = 100.0,
                  .Pmin = 0.0,
                  .Pmax = 30.0,
                  .Cost = 0.0,
                  .discharge_efficiency = 1.0,
                  .min_soc = 0.0,
                  .soc = 0.5});
  // Each hour is a solve of its own, so the second can fail without the others.
  const auto results = optimal_power_flow(grid, {.time_grouping = TimeGrouping::Hourly});
  CHECK(text(results.converged) == "1 0 1");
  // The battery gives 30 of its 50 MWh first. The failed hour reports zero, but the third starts
  // from the 20 MWh that were left, not from that zero.
  CHECK(series(results.battery_energy) == "20 0 0");
  CHECK(series(results.battery_power) == "30 0 20");
  // The unit can't go below 50 MW, the load is 20 and the battery can't charge, as its `Pmin` is
  // zero.
  CHECK(clashes(results) == "the power balance of a bus B1@t=1 30 MW too much");
}

TEST_CASE("A step without a plan leaves the others theirs") {
  MultiCircuit grid = one_bus({50.0, 50.0, 50.0, 120.0, 50.0, 50.0});
  const auto unit = add_generator(grid, {.bus = grid.buses[0], .Pmax = 200.0, .Cost = 10.0, .ramp_up = 40.0});
  const OptimalPowerFlowOptions options{.ramp_constraints = true};
  // Above the unit's `Pmax` of 200, so this step can't have a plan. The steps after it are still
  // tied by the ramp, and the fourth reaches 50 + 40 = 90 of its 120 MW.
  unit->Pmin.set(1, 300.0);
  CHECK(series(optimal_power_flow(grid, options).generator_power) == "50 0 50 90 50 50");
  // The third step gives at most 50 MW, as that is its load, so the fourth can't get past 90. The
  // limit clashes with the ramp now, and the steps that are planned together stay without results,
  // prices included.
  unit->Pmin.set(3, 110.0);  // out of reach
  const auto results = optimal_power_flow(grid, options);
  CHECK(series(results.generator_power) == "50 0 0 0 0 0");
  CHECK(series(results.bus_shadow_prices) == "10 0 0 0 0 0");
}

TEST_CASE("A log names the limits that clash") {
  MultiCircuit grid = one_bus({100.0});
  const auto unit = add_generator(grid, {.bus = grid.buses[0], .name = "G1", .Pmax = 200.0});
  OptimalPowerFlowOptions options;
  SUBCASE("the limits of a unit") {
    unit->Pmin.fill(300.0);
    CHECK(clashes(optimal_power_flow(grid)) == "the limits of a generator G1@t=0");
  }
  SUBCASE("its ramps") {
    grid = one_bus({0.0, 100.0});
    // The load is zero at first, so the unit can be at 50 MW in the second hour and not at the 80
    // that it has to reach.
    add_generator(grid, {.bus = grid.buses[0], .name = "G1", .Pmax = 200.0, .ramp_up = 50.0})->Pmin.set(1, 80.0);
    CHECK(clashes(optimal_power_flow(grid, {.ramp_constraints = true})) == "a ramp of a generator G1@t=1");
  }
  SUBCASE("a reserve that the units can't hold") {
    // Even if the whole load were shed, the unit could hold 200 of the 250 MW.
    grid.buses[0]->area = add(grid.areas, "north", "", "", 250.0);
    options.area_spinning_reserve = true;
    CHECK(clashes(optimal_power_flow(grid, options)) == "the spinning reserve of an area north@t=0 50 MW too little");
  }
  SUBCASE("the angles of a phase shifter") {
    const auto behind = add_bus(grid, {.name = "behind"});
    const auto shifter = add(
        grid, grid.transformers,
        Transformer2WArgs{.name = "T1", .bus_from = grid.buses[0], .bus_to = behind, .x = 0.1, .tap_phase_min = 1.0});
    shifter->tap_phase_control_mode.fill(TapPhaseControl::Pf);
    // Set afterwards, so that the highest angle lies below the lowest and no angle fits.
    shifter->tap_phase_max = 0.5;
    CHECK(clashes(optimal_power_flow(grid)) == "the angles of a phase shifter T1@t=0");
  }
  SUBCASE("a river without water") {
    const auto spring = add(grid, grid.fluid_nodes, FluidNodeArgs{.name = "spring", .max_level = 1.0});
    const auto sea = add(grid, grid.fluid_nodes, FluidNodeArgs{.name = "sea", .max_level = 1.0});
    // The spring is empty and has no inflow. A flow of 1 m³/s takes 3600 m³ in an hour, the amount
    // in the message.
    add(grid.fluid_paths, FluidPathArgs{.source = spring, .target = sea, .min_flow = 1.0, .max_flow = 2.0});
    CHECK(clashes(optimal_power_flow(grid)) == "the water of a reservoir spring@t=0 3600 m³ too little");
  }
}

TEST_CASE("A gap in the levels of a reservoir is no freedom") {
  MultiCircuit grid = one_bus({10.0});
  add_generator(grid, {.bus = grid.buses[0]});
  const auto lake = add(grid, grid.fluid_nodes, FluidNodeArgs{.name = "lake", .max_level = 1.0});
  // A comparison with NaN is false whichever way it is asked, so a limit that is NaN could pass
  // for no limit at all. Both levels are tried in turn and put back, and the dispatch has to work
  // again afterwards.
  for (Profile<double>* level : {&lake->min_soc, &lake->max_soc}) {
    const Profile<double> given = *level;
    level->fill(arma::datum::nan);
    CHECK_THROWS_AS(optimal_power_flow(grid), std::invalid_argument);
    *level = given;
  }
  CHECK(optimal_power_flow(grid).converged[0] == 1);
}

TEST_CASE("A dumped model is another solver's too") {
  MultiCircuit grid = two_units();
  // More than the 40 MW that the dear unit would give otherwise. With this and the `Cost0` below
  // the model has a lower limit and a constant that a dump could lose.
  grid.generators[1]->Pmin.fill(55.0);
  grid.generators[1]->Cost0.fill(20.0);
  const Folder folder;
  std::filesystem::create_directory(folder.path);
  const std::string file = folder.file("model.lp");
  for (const auto mode : {OpfDispatchMode::Normal, OpfDispatchMode::UnitCommitment}) {
    // The dispatch reads the name of the file from the environment. It is unset right after the
    // call, so that later dispatches in the same process write nothing.
    setenv("ZELK_DUMP_OPF_LP", file.c_str(), 1);
    const auto results = optimal_power_flow(grid, {.dispatch_mode = mode, .add_losses_approximation = true});
    unsetenv("ZELK_DUMP_OPF_LP");
    Highs highs;
    highs.setOptionValue("output_flag", false);
    REQUIRE(highs.readModel(file) == HighsStatus::kOk);
    run_highs(highs);
    const auto told = std::ranges::find(results.logger.entries, "Objective function", &LogEntry::msg);
    REQUIRE(told != results.logger.entries.end());
    // Solves the file afresh and takes the objective from the solution, so the costs in the file,
    // constant ones included, have to agree with what the dispatch logged.
    CHECK(highs.getLp().objectiveValue(highs.getSolution().col_value) == Approx(std::stod(told->value)));
  }
}

TEST_CASE("Groups of steps follow the calendar") {
  // Half a second past each hour: times need not fall on the very start of a day.
  const arma::vec hours = arma::regspace(0.0, 47.0) * 3600.0 + 0.5;
  using Groups = std::vector<std::vector<std::uint64_t>>;
  // Steps are taken in the order given, and a group ends where the day changes. Step 30 is on the
  // second day; step 7 is back on the first and opens a group of its own. The second 6 is left
  // out, as it was there before.
  CHECK(group_steps(hours, {5, 6, 30, 7, 6}, TimeGrouping::Daily) == Groups{{5, 6}, {30}, {7}});
  CHECK(group_steps(hours, {0, 24, 47}, TimeGrouping::NoGrouping) == Groups{{0, 24, 47}});
  CHECK(group_steps(hours, {}, TimeGrouping::Daily).empty());
  CHECK_THROWS_WITH(group_steps(hours, {48}, TimeGrouping::Daily), "Mat::operator(): index out of bounds");
  const arma::vec days = 1609372800.0 + arma::regspace(0.0, 34.0) * 86400.0;  // from Thursday, 31 December 2020
  // The first group runs from Thursday to Sunday, over the turn of the year, and Monday opens the
  // next one.
  CHECK(group_steps(days, {0, 1, 2, 3, 4}, TimeGrouping::Weekly) == Groups{{0, 1, 2, 3}, {4}});
  // The first day is the last of its month. The two after it belong to the next, and step 34 is
  // past the end of that one.
  CHECK(group_steps(days, {0, 1, 2, 34}, TimeGrouping::Monthly) == Groups{{0}, {1, 2}, {34}});
}

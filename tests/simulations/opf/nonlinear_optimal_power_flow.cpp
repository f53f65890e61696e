/*
 * Pins down the nonlinear optimal power flow on small grids whose answers can be worked out by
 * hand: dispatch, cost, prices and overloads, and the log entries that name what clashes when no
 * operation exists. Many cases build two_units, change one thing about it and solve again.
 * Convergence is checked before the numbers, since those of a failed run mean little. Messages are
 * looked up by fragments through mentions, so rewording one in the engine can break a case here.
 */
#include "engine/simulations/opf/nonlinear_optimal_power_flow.hpp"

#include <doctest/doctest.h>

#include "engine/simulations/opf/optimal_power_flow.hpp"
#include "tests/grids.hpp"

using namespace zelk;
using namespace zelk::test;

namespace {

// doctest's Approx allows a relative error of roughly 1e-5 unless told otherwise. The tighter
// tolerance brings results close enough to their limits for that.
const OptimalPowerFlowOptions exact{.ips_tolerance = 1e-8};

/// A cheap unit at one end of a line without losses, a dear one and 80 MW of load at the other.
MultiCircuit two_units(double rate = unlimited_rate) {
  MultiCircuit grid = empty_grid();
  const auto cheap = add_bus(grid, {.name = "mountain", .is_slack = true});
  const auto dear = add_bus(grid, {.name = "town"});
  // Without resistance nothing is lost on the way, so the two units together deliver exactly the
  // 80 MW of the load.
  add_line(grid, {.name = "valley", .bus_from = cheap, .bus_to = dear, .r = 0.0, .x = 0.1, .rate = rate});
  add_generator(grid, {.bus = cheap, .name = "water", .Pmax = 60.0, .Cost = 10.0});
  add_generator(grid, {.bus = dear, .name = "gas", .Pmax = 60.0, .Cost = 30.0, .Cost0 = 5.0});
  add_load(grid, {.bus = dear, .name = "houses", .P = 80.0, .Q = 20.0});
  return grid;
}

// Searches each printed entry for the fragment, case-sensitively. A short text such as a bare name
// also matches inside longer words.
bool mentions(const Logger& logger, const std::string& text) {
  return std::ranges::any_of(logger.entries, [&](const LogEntry& entry) { return entry.toString().contains(text); });
}

}  // namespace

TEST_CASE("the cheap unit delivers what it can, and prices say what one more megawatt costs") {
  const OptimalPowerFlowResults results = nonlinear_optimal_power_flow(two_units(), exact);
  REQUIRE(results.converged[0] == 1);
  CHECK(results.generator_power(0, 0) == doctest::Approx(60.0));
  CHECK(results.generator_power(1, 0) == doctest::Approx(20.0));
  // The cheap unit covers 60 of the 80 MW for 600. The remaining 20 cost 20 * 30 + 5 = 605, which
  // makes 1205 in total.
  CHECK(results.generator_cost(1, 0) == doctest::Approx(605.0));
  CHECK(results.system_total_energy_cost[0] == doctest::Approx(1205.0));
  CHECK(results.load_power(0, 0) == 80.0);
  // The cheap unit is at its limit, so one more megawatt comes from the dear one at either bus.
  // Neither losses nor a full line set the two prices apart.
  for (const arma::uword bus : {0, 1}) CHECK(results.bus_shadow_prices(bus, 0) == doctest::Approx(30.0));
  CHECK(results.Sf(0, 0).real() == doctest::Approx(60.0));
  CHECK(results.losses(0, 0) == doctest::Approx(0.0));
  CHECK(results.time_array.n_elem == 1);
}

TEST_CASE("a farm pays no more than it has to, and lacks a kilowatt, at the usual tolerance too") {
  MultiCircuit grid = empty_grid();
  const auto bus = add_bus(grid, {.is_slack = true});
  const auto diesel = add_generator(grid, {.bus = bus, .Pmax = 60.0, .Cost = 30.0});
  // G draws 1 MW at 1 p.u. and changes with the square of the voltage, so the optimum can save
  // money by lowering the voltage.
  const auto farm = add_load(grid, {.bus = bus, .G = 1.0, .P = 0.5});
  const OptimalPowerFlowResults results = nonlinear_optimal_power_flow(grid);
  REQUIRE(results.converged[0] == 1);
  // At 0.9 p.u. the load takes 0.5 + 0.81 = 1.31 MW, which costs 39.3. At 1 p.u. it would be 45.
  CHECK(results.system_total_energy_cost[0] == doctest::Approx(30.0 * (0.5 + 0.9 * 0.9)).epsilon(1e-3));

  farm->G.fill(0.0);
  farm->P.fill(0.005);
  // The load takes 5 kW and the unit has 4. A missing kilowatt is only 0.001 MW, and the usual
  // tolerance must not swallow it.
  diesel->Pmax.fill(0.004);
  CHECK(nonlinear_optimal_power_flow(grid).converged[0] == 0);
}

TEST_CASE("the log tells what other time steps and contingencies would have to say") {
  MultiCircuit grid = two_units();
  // The plain grid must log nothing, so that the entries counted below come from the additions
  // alone.
  CHECK(nonlinear_optimal_power_flow(grid).logger.entries.empty());
  add(grid.fluid_nodes, FluidNodeArgs{});
  add(grid, grid.batteries, BatteryArgs{.bus = grid.buses[0]});
  const Logger log =
      nonlinear_optimal_power_flow(grid, {.consider_contingencies = true, .ramp_constraints = true}).logger;
  // One entry for each of the four topics. The count also catches a repeated or an additional
  // message.
  REQUIRE(log.entries.size() == 4);
  for (const char* left_out : {"Water", "Batteries", "Ramps", "Contingencies"}) CHECK(mentions(log, left_out));
}

TEST_CASE("a full line parts the prices, also between slack buses") {
  MultiCircuit grid = two_units(40.0);
  SUBCASE("one") {}
  // A second slack bus must not supply power or level the prices: all checks below hold for both
  // subcases.
  SUBCASE("two") { grid.buses[1]->is_slack.fill(true); }
  const OptimalPowerFlowResults results = nonlinear_optimal_power_flow(grid, exact);
  REQUIRE(results.converged[0] == 1);
  CHECK(results.loading(0, 0) == doctest::Approx(1.0));
  // The rating limits apparent power, and some of it goes to reactive power, so the active power
  // ends slightly below 40. Hence the wider tolerance.
  CHECK(results.generator_power(0, 0) == doctest::Approx(40.0).epsilon(0.01));
  // The cheap unit still has 20 MW to spare but can't send them, so another megawatt costs 10 on
  // its side and 30 beyond the line.
  CHECK(results.bus_shadow_prices(0, 0) == doctest::Approx(10.0));
  CHECK(results.bus_shadow_prices(1, 0) == doctest::Approx(30.0));
  CHECK(results.overloads(0, 0) == doctest::Approx(0.0));
}

TEST_CASE("a grid without an operation within its limits says which of them clash") {
  // The line lets 15 MW through and the dear unit adds 60, which leaves 5 of the 80 MW uncovered.
  MultiCircuit grid = two_units(15.0);
  const OptimalPowerFlowResults results = nonlinear_optimal_power_flow(grid, exact);
  CHECK(results.converged[0] == 0);
  CHECK(mentions(results.logger, "valley"));

  OptimalPowerFlowOptions soft = exact;
  // With slacks a line may exceed its rating at a penalty, so the same grid now has a solution.
  soft.acopf_mode = AcOpfMode::ACOPFslacks;
  const OptimalPowerFlowResults overloaded = nonlinear_optimal_power_flow(grid, soft);
  REQUIRE(overloaded.converged[0] == 1);
  // The town lacks 80 - 60 = 20 MW, about 5 more than the rating. Overloading costs more than the
  // dear unit does, so that unit runs at its limit first.
  CHECK(overloaded.overloads(0, 0) < -4.0);  // as power flows from its from end
  CHECK(overloaded.overloads_cost(0, 0) == doctest::Approx(-100.0 * overloaded.overloads(0, 0)));

  // Units of a MATPOWER file share one name.
  grid = two_units();
  // With equal names only the bus tells the units apart, so the message has to contain it. The 130
  // MW exceed the 120 that both can deliver.
  for (const auto& unit : grid.generators) unit->name = "gen";
  grid.loads[0]->P.fill(130.0);
  CHECK(mentions(nonlinear_optimal_power_flow(grid, exact).logger, "active power of generator gen at bus town"));
}

TEST_CASE("units that can't do less or more than the loads take are named") {
  MultiCircuit grid = two_units();
  // Pmin equals Pmax, so the sum is fixed: 20 MW fall short of the 80, and 90 MW exceed them. The
  // first unit must be named both times.
  for (const double P : {10.0, 45.0}) {
    for (const auto& unit : grid.generators) {
      unit->Pmin.fill(P);
      unit->Pmax.fill(P);
    }
    const OptimalPowerFlowResults results = nonlinear_optimal_power_flow(grid, exact);
    CHECK(results.converged[0] == 0);
    CHECK(mentions(results.logger, P < 40.0 ? "can't deliver as much" : "can't deliver as little"));
    CHECK(mentions(results.logger, "water"));
  }
}

TEST_CASE("a plan that feeds an island through an HVDC line alone says that a power flow leaves it dark") {
  MultiCircuit grid = two_units();
  const auto village = add_bus(grid, {.name = "village"});
  add_load(grid, {.bus = village, .P = 10.0});
  const auto link = add(grid, grid.hvdc_lines, HvdcLineArgs{.bus_from = grid.buses[0], .bus_to = village});
  // Runs the linear and the nonlinear plan on the same grid, checks that both warn or both stay
  // silent, and returns their common answer.
  const auto are_told = [&] {
    const bool by_linear_plan = mentions(optimal_power_flow(grid).logger, "leaves it dark");
    CHECK(mentions(nonlinear_optimal_power_flow(grid, exact).logger, "leaves it dark") == by_linear_plan);
    return by_linear_plan;
  };
  CHECK(are_told());
  // With a unit of its own, even one too small for the load, the village no longer depends on the
  // link alone, and the warning goes away.
  add_generator(grid, {.bus = village, .Pmax = 1.0});
  CHECK_FALSE(are_told());
  // The unit goes first, so that the last check sees the original grid with its link switched off.
  // A plan that sends nothing across has nothing to warn of.
  grid.generators.pop_back();
  link->active.fill(false);
  CHECK_FALSE(are_told());
}

TEST_CASE("where an HVDC line with a given power delivers less than the load behind it takes, its bus is named") {
  MultiCircuit grid = two_units();
  const auto village = add_bus(grid, {.name = "village"});
  add_load(grid, {.bus = village, .P = 10.0, .Q = 4.0});
  // The line isn't dispatchable and brings 6 of the 10 MW, so the message must state a gap of 4.
  add(grid, grid.hvdc_lines,
      HvdcLineArgs{.bus_from = grid.buses[0], .bus_to = village, .pset = 6.0, .dispatchable = false});
  const OptimalPowerFlowResults results = nonlinear_optimal_power_flow(grid, exact);
  CHECK(results.converged[0] == 0);
  CHECK(mentions(results.logger, "the active power of bus village"));
  CHECK(mentions(results.logger, "4 MVA"));
}

TEST_CASE("where an HVDC line can't deliver the reactive power of the load behind it, its rating is named") {
  MultiCircuit grid = two_units();
  const auto village = add_bus(grid, {.name = "village"});
  add_load(grid, {.bus = village, .P = 10.0, .Q = 44.0});
  // The load needs 44 Mvar and the rating ends at 40, which leaves 4 missing. The 10 MW of active
  // power would fit.
  add(grid, grid.hvdc_lines, HvdcLineArgs{.bus_from = grid.buses[0], .bus_to = village, .rate = 40.0});
  const OptimalPowerFlowResults results = nonlinear_optimal_power_flow(grid, exact);
  CHECK(results.converged[0] == 0);
  CHECK(mentions(results.logger, "the upper limit of the reactive power of HVDC line"));
  CHECK(mentions(results.logger, "4 MVA"));
}

TEST_CASE("whoever holds a voltage delivers reactive power, though its active power is given") {
  // Builds a fresh grid, caps both units at 5 Mvar and lets the caller add one device at the town.
  // The houses take 20 Mvar, so without further reactive support there is no solution.
  const auto is_solved = [](auto&& add_support) {
    MultiCircuit grid = two_units();
    for (const auto& unit : grid.generators) unit->qmax_set.fill(5.0);
    add_support(grid, grid.buses[1]);
    return nonlinear_optimal_power_flow(grid, exact).converged[0] == 1;
  };
  for (const bool holds : {false, true}) {
    CAPTURE(holds);
    // The same expectation for four kinds of devices: the grid is solvable exactly if the added
    // one holds the voltage. Each active power is given, which must not freeze the reactive power
    // as well.
    CHECK(holds == is_solved([&](MultiCircuit& grid, const std::shared_ptr<Bus>& town) {
            add_generator(grid, {.bus = town, .P = 5.0, .is_controlled = holds, .enabled_dispatch = false});
          }));
    CHECK(holds == is_solved([&](MultiCircuit& grid, const std::shared_ptr<Bus>& town) {
            add(grid, grid.batteries, BatteryArgs{.bus = town, .P = 5.0, .is_controlled = holds});
          }));
    CHECK(holds == is_solved([&](MultiCircuit& grid, const std::shared_ptr<Bus>& town) {
            const auto mode = holds ? ExternalGridMode::PV : ExternalGridMode::PQ;
            add(grid, grid.external_grids, ExternalGridArgs{.bus = town, .P = 5.0, .mode = mode});
          }));
    // A link has no such mode here, so switching it on or off takes that place: an active one
    // supports the voltage at its end.
    CHECK(holds == is_solved([&](MultiCircuit& grid, const std::shared_ptr<Bus>& town) {
            add(grid, grid.hvdc_lines, HvdcLineArgs{.bus_from = grid.buses[0], .bus_to = town, .active = holds});
          }));
  }
}

TEST_CASE("a unit keeps to its capability curve at the power that is found, or is named") {
  // The cheap unit delivers all, and as much reactive power as it may: the other one's has to cross the valley.
  struct Case {
    std::vector<GeneratorQCurve::Point> curve;
    bool bends_inwards;
  };
  // Points are power, least and greatest reactive power. At 80 MW the first curve allows 60 - 0.8
  // * 50 = 20 Mvar and the second 60 - 0.6 * 50 = 30, though its points are given in falling
  // order. The third dips to 10 at 80 MW and widens again.
  for (const Case& c :
       {Case{{{0, -60, 60}, {100, -10, 10}}, false}, Case{{{100, -10, 10}, {50, -60, 60}, {0, -60, 60}}, false},
        Case{{{0, -60, 60}, {80, -10, 10}, {100, -60, 60}}, true}}) {
    CAPTURE(c.curve.size());
    MultiCircuit grid = two_units();
    // The resistance makes reactive power that crosses the line cost something, so the cheap unit
    // is driven to the edge of its curve.
    grid.lines[0]->R = 0.01;
    add_load(grid, {.bus = grid.buses[0], .Q = 70.0});
    Generator& water = *grid.generators[0];
    water.Pmax.fill(100.0);
    water.q_curve = GeneratorQCurve(c.curve);
    water.use_reactive_power_curve = true;
    const OptimalPowerFlowResults results = nonlinear_optimal_power_flow(grid, exact);
    REQUIRE(results.converged[0] == 1);
    // The limit is read at the power that was found, which lies a little above 80 MW because of
    // the losses.
    const double most = water.q_curve.get_qmax(results.generator_power(0, 0));
    const double Q = results.generator_reactive_power(0, 0);
    CHECK(mentions(results.logger, "water") == c.bends_inwards);
    if (c.bends_inwards) {
      // An inward bend isn't enforced: the unit goes well past its curve there, and the log has to
      // name it instead.
      CHECK(Q > most + 10.0);
    } else {
      CHECK(Q == doctest::Approx(most).epsilon(0.01));
    }
  }
}

TEST_CASE("a phase shifter that alone joins a load to the grid carries a little more than its rating") {
  MultiCircuit grid = empty_grid();
  const auto plant = add_bus(grid, {.vmin = 0.95, .vmax = 1.1, .is_slack = true});
  const auto town = add_bus(grid, {.vmin = 0.9, .vmax = 1.05});
  // The only way to the town, so shifting the phase can't divert anything. The whole load crosses,
  // whatever the rating of 31 says.
  const auto transformer =
      add_transformer(grid, {.bus_from = plant, .bus_to = town, .rate = 31.0, .r = 0.0093, .x = 0.0246, .b = 0.02});
  transformer->tap_phase_control_mode.fill(TapPhaseControl::Pf);
  transformer->tap_module_control_mode.fill(TapModuleControl::Vm);
  add_generator(grid, {.bus = plant, .Qmin = -60.0, .Qmax = 20.0, .Pmax = 111.0, .Cost = 63.0});
  const auto load = add_load(grid, {.bus = town, .Q = 5.0});
  for (const double P : {31.0, 32.7, 33.4}) {
    CAPTURE(P);
    load->P.fill(P);
    const auto results = nonlinear_optimal_power_flow(grid, {.acopf_mode = AcOpfMode::ACOPFslacks});
    CHECK(results.converged[0] == 1);
    // At 31 MW and 5 Mvar the apparent power is 31.4, so 0.4 are over the rating; at 33.4 MW it is
    // 33.77, or 2.77 over. Overloads are negative because the power flows from the from end.
    CHECK(-results.overloads(0, 0) == doctest::Approx(std::hypot(P, 5.0) - 31.0).epsilon(0.1));
  }
}

TEST_CASE("where a unit delivers more than anybody takes, transformers side by side burn the rest") {
  MultiCircuit grid = empty_grid();
  const auto plant = add_bus(grid, {.name = "plant", .vmin = 0.95, .vmax = 1.05, .is_slack = true});
  const auto town = add_bus(grid, {.name = "town", .vmin = 0.95, .vmax = 1.05});
  // One transformer keeps its angle and the other may shift. The difference drives a current
  // around the loop, which is what turns the surplus into heat.
  for (const TapPhaseControl control : {TapPhaseControl::fixed, TapPhaseControl::Pf}) {
    const auto transformer = add_transformer(
        grid, {.bus_from = plant, .bus_to = town, .r = 0.01, .x = 0.2, .tap_phase_max = 0.3, .tap_phase_min = -0.3});
    transformer->tap_phase_control_mode.fill(control);
  }
  add_generator(grid, {.bus = plant, .Qmin = -100.0, .Qmax = 100.0, .Pmin = 10.5, .Pmax = 50.0, .Cost = 10.0});
  add_load(grid, {.bus = town, .P = 10.0});
  const OptimalPowerFlowResults results = nonlinear_optimal_power_flow(grid, exact);
  REQUIRE(results.converged[0] == 1);
  // Pmin is 10.5 and the load takes 10, so the unit stays at its minimum and the remaining 0.5 MW
  // must show up as losses.
  CHECK(results.generator_power(0, 0) == doctest::Approx(10.5));
  CHECK(arma::accu(results.losses) == doctest::Approx(0.5));
}

TEST_CASE("every island with a unit counts, and what a switch joins is one bus") {
  MultiCircuit grid = two_units();
  const auto behind = add_bus(grid, {.name = "behind a switch"});
  add(grid, grid.switches, SwitchArgs{.bus_from = grid.buses[1], .bus_to = behind});
  // Being a slack bus doesn't make it live. It has no dispatchable unit, so its load and its
  // static generator are left unserved.
  const auto dead = add_bus(grid, {.name = "dead", .is_slack = true});  // that feeds nothing
  add_load(grid, {.bus = dead, .P = 10.0});
  add(grid, grid.static_generators, StaticGeneratorArgs{.bus = dead, .P = 4.0});
  const auto farm = add_bus(grid, {.name = "farm"});
  add_load(grid, {.bus = farm, .P = 7.0});
  const auto diesel = add_generator(grid, {.bus = farm, .name = "diesel", .Pmax = 10.0, .Cost = 90.0});
  const OptimalPowerFlowResults results = nonlinear_optimal_power_flow(grid, exact);
  REQUIRE(results.converged[0] == 1);
  // Compared without tolerance, because both buses are solved as one and share the same result.
  CHECK(results.voltage(2, 0) == results.voltage(1, 0));
  CHECK(results.bus_shadow_prices(2, 0) == results.bus_shadow_prices(1, 0));
  CHECK(results.voltage(3, 0) == 0.0);
  CHECK(results.load_power(1, 0) == 0.0);
  // The three loads come first, then the static generator: all 10 MW of the dead bus are shed, and
  // its 4 MW of feed-in as well.
  CHECK(std::ranges::equal(results.load_shedding, arma::vec{0, 10, 0, 4}));
  CHECK(results.generator_power(2, 0) == doctest::Approx(7.0));

  // The diesel now has 5 MW for a load of 7. One failing island makes the whole result not
  // converged, yet the other island keeps its solved dispatch of 60.
  diesel->Pmax.fill(5.0);
  const OptimalPowerFlowResults short_of_power = nonlinear_optimal_power_flow(grid, exact);
  CHECK(short_of_power.converged[0] == 0);
  CHECK(mentions(short_of_power.logger, "diesel"));
  CHECK(short_of_power.generator_power(0, 0) == doctest::Approx(60.0));
  CHECK(nonlinear_optimal_power_flow(empty_grid()).converged[0] == 0);
}

TEST_CASE("where units stand idle, prices say what the next megawatt costs") {
  // Without the line each bus is an island with a unit, and the second one has no slack bus of its
  // own. The prices must come out the same.
  for (const bool has_line : {false, true}) {
    MultiCircuit grid = empty_grid();
    const auto works = add_bus(grid, {.is_slack = true});
    const auto station = add_bus(grid, {});
    if (has_line) add_line(grid, {.bus_from = works, .bus_to = station, .r = 0.01, .x = 0.1});
    for (const auto& bus : {works, station}) add_generator(grid, {.bus = bus, .Pmax = 10.0, .Cost = 20.0});
    // Cheaper but without capacity, so it can't deliver the next megawatt and must not pull the
    // price down to 5.
    add_generator(grid, {.bus = works, .Pmax = 0.0, .Cost = 5.0});
    const OptimalPowerFlowResults results = nonlinear_optimal_power_flow(grid);
    REQUIRE(results.converged[0] == 1);
    // Nothing is consumed and the units stand at zero. Lower prices would also keep them idle, so
    // the case insists on the one at which a unit would start.
    for (const double price : results.bus_shadow_prices) CHECK(price == doctest::Approx(20.0));
  }
}

TEST_CASE("a neighbouring grid that would have to feed a town is named") {
  // In each mode the neighbour's active power counts as given, so it doesn't step in for the
  // missing 8 MW, not even as the holder of voltage and angle.
  for (const ExternalGridMode mode : {ExternalGridMode::PQ, ExternalGridMode::PV, ExternalGridMode::VD}) {
    MultiCircuit grid = empty_grid();
    const auto town = add_bus(grid, {.is_slack = true});
    add_load(grid, {.bus = town, .P = 8.0});
    add(grid, grid.external_grids, ExternalGridArgs{.bus = town, .name = "abroad", .mode = mode});
    const OptimalPowerFlowResults results = nonlinear_optimal_power_flow(grid);
    CHECK(results.converged[0] == 0);
    CHECK(mentions(results.logger, "abroad"));
  }
}

TEST_CASE("buses that a switch joins keep to the limits of each of them") {
  MultiCircuit grid = two_units();
  const auto town = grid.buses[1];
  // A vmax of 0 means no limit, so 0.97 is the tightest of the three. Taken literally, 0 would
  // leave no room above the vmin of 0.95.
  for (const double vmax : {0.0, 0.97, 1.2}) {
    const auto part = add_bus(grid, {.vmin = 0.95, .vmax = vmax});
    add(grid, grid.switches, SwitchArgs{.bus_from = town, .bus_to = part});
  }
  town->vmax = 0.0;  // none
  const OptimalPowerFlowResults results = nonlinear_optimal_power_flow(grid, exact);
  REQUIRE(results.converged[0] == 1);
  // Bus 1 itself has no upper limit left. It stays below 0.97 only because the joined buses pass
  // their limits on.
  CHECK(std::abs(results.voltage(1, 0)) > 0.95);
  CHECK(std::abs(results.voltage(1, 0)) < 0.97);
}

TEST_CASE("a bad start does no harm") {
  OptimalPowerFlowOptions options = exact;
  options.ips_init_with_pf = true;
  // A turned angle, a value that isn't a number, and zero. Combined with the three powers below,
  // these nine starts must all lead to the optimum of 1205.
  for (const std::complex<double> V :
       {std::complex(1.0, 0.1), std::complex(arma::datum::nan, 0.0), std::complex(0.0)}) {
    options.acopf_v0 = arma::cx_vec(2, arma::fill::value(V));
    for (const double S : {0.0, 50.0, arma::datum::nan}) {
      options.acopf_s0 = arma::cx_vec(2, arma::fill::value(std::complex(S)));
      const OptimalPowerFlowResults results = nonlinear_optimal_power_flow(two_units(), options);
      CHECK(results.converged[0] == 1);
      CHECK(results.system_total_energy_cost[0] == doctest::Approx(1205.0));
    }
  }
  // A start of the wrong length is different from one with bad values: it is refused with an
  // exception instead of being replaced.
  options.acopf_v0 = arma::cx_vec(1);
  CHECK_THROWS_WITH_AS(nonlinear_optimal_power_flow(two_units(), options),
                       "acopf_v0 has 1 entries, but there are 2 buses", std::invalid_argument);
}

TEST_CASE("a step is picked from the time axis of the grid") {
  MultiCircuit grid = empty_grid(3);
  const auto bus = add_bus(grid, {.is_slack = true});
  add_generator(grid, {.bus = bus});
  // Only step 2 gets the 30 MW, so finding them in the results proves that this step was solved.
  // Results have a single column, whichever step was asked for.
  add_load(grid, {.bus = bus})->P.set(2, 30.0);
  const OptimalPowerFlowResults results = nonlinear_optimal_power_flow(grid, exact, 2);
  CHECK(results.generator_power(0, 0) == doctest::Approx(30.0));
  CHECK(results.time_array[0] == grid.time_array[2]);
  // The axis has the steps 0 to 2, so 3 is the first one outside.
  CHECK_THROWS_AS(nonlinear_optimal_power_flow(grid, exact, 3), std::out_of_range);
}

TEST_CASE("a transformer that hardly has an impedance turns one voltage into another") {
  MultiCircuit grid = empty_grid();
  for (int i = 0; i < 4; ++i) add_bus(grid, {.is_slack = i == 0});
  for (int i = 0; i < 3; ++i) {
    // The first and third transformers have a reactance of 1e-5 and the middle one 0.05, so
    // admittances of about 100000 and 20 p.u. meet in one problem, which makes it badly scaled.
    const bool is_small = i % 2 == 0;
    add_transformer(grid, {.bus_from = grid.buses[i],
                           .bus_to = grid.buses[i + 1],
                           .x = is_small ? 1e-5 : 0.05,
                           .tap_module = is_small ? 1.05 : 1.0});
    add_load(grid, {.bus = grid.buses[i + 1], .P = 3.0, .Q = 1.0});
  }
  add_generator(grid, {.bus = grid.buses[0]});
  const OptimalPowerFlowResults results = nonlinear_optimal_power_flow(grid);
  REQUIRE(results.converged[0] == 1);
  CHECK(results.generator_power(0, 0) == doctest::Approx(9.0).epsilon(1e-3));
  // With next to no voltage drop inside, only the tap remains: the voltage behind it is the one
  // before it divided by 1.05.
  CHECK(std::abs(results.voltage(1, 0)) == doctest::Approx(std::abs(results.voltage(0, 0)) / 1.05).epsilon(1e-4));
}

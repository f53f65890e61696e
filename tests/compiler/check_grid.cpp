/*
 * Builds small grids with a defect or a few in them and compares the texts of the findings with
 * those expected. Most cases go through `warnings`, which runs `check_grid` by itself and turns
 * its log into strings of the form message|device; others call `compile`, because they need the
 * circuit, options or a time step. A case often repairs or breaks its grid halfway and checks
 * again, so its statements depend on their order. Findings are mostly compared as ordered lists,
 * which also fails on a warning too many.
 */
#include "engine/compiler/check_grid.hpp"

#include <doctest/doctest.h>

#include <algorithm>

#include "engine/compiler/compile.hpp"
#include "engine/core/format.hpp"
#include "engine/devices/transformer_multi.hpp"
#include "tests/grids.hpp"
#include "tests/io/log.hpp"

using namespace zelk;
using namespace zelk::test;

using Texts = std::vector<std::string>;

namespace {

// The positions of the buses are taken anew at each call, so a case may change the list of buses
// between two calls. Findings of other severities are dropped.
Texts warnings(const MultiCircuit& grid) {
  return log_of(check_grid(grid, Positions<Bus>(grid.buses)).log, LogSeverity::Warning);
}

}  // namespace

TEST_CASE("a grid in order gives no findings") {
  Logger logger;
  compile(three_bus_ring(24), logger, 23);
  CHECK_FALSE(logger.has_logs());
}

// The findings come in another order than the devices: D is added first and told third. T and N
// are told because they were added without their windings.
TEST_CASE("devices that can do nothing are told once each") {
  MultiCircuit grid = two_buses();
  add_load(grid, {.name = "D"});
  add_generator(grid, {.bus = std::make_shared<Bus>(), .name = "G"});
  add_line(grid, {.name = "L", .bus_from = grid.buses[0]});
  const auto transformer = add(grid, grid.transformer_3ws, Transformer3WArgs{.name = "T", .bus1 = grid.buses[0]});
  add(grid, grid.transformers_nw, TransformerNWArgs{.name = "N", .buses = {grid.buses[0]}});
  CHECK(warnings(grid) == Texts{"A device at a bus that isn't in the grid is out of service|G",
                                "A branch without a bus at each end is out of service|L",
                                "A device without a bus is out of service|D",
                                "A transformer whose windings aren't in the grid doesn't conduct|T",
                                "A transformer whose windings aren't in the grid doesn't conduct|N"});

  grid.windings = {transformer->winding1(), transformer->winding2(), transformer->winding3()};
  CHECK(warnings(grid).back().ends_with("|N"));
}

TEST_CASE("a device that is listed twice is told") {
  MultiCircuit grid = two_buses();
  grid.add_line(grid.lines[0]);
  CHECK(warnings(grid) == Texts{"A device that is listed twice counts twice|L12"});
}

TEST_CASE("a device that regulates a bus of another grid is told") {
  MultiCircuit grid = two_buses();
  const auto generator = add_generator(grid, {.bus = grid.buses[0], .name = "G"});
  const auto transformer = add_transformer(grid, {.name = "T", .bus_from = grid.buses[0], .bus_to = grid.buses[1]});
  generator->control_bus.fill(grid.buses[1]);
  transformer->regulation_bus = grid.buses[1];
  CHECK(warnings(grid).empty());
  grid.delete_bus(grid.buses[1]);
  // The line between the two buses has lost an end and could add a finding of its own. T ended at
  // the deleted bus too, yet one text is expected for it.
  grid.lines.clear();
  const std::string message = "A bus that a device refers to isn't in the grid|";
  CHECK(warnings(grid) == Texts{message + "G", message + "T"});
}

TEST_CASE("an area that isn't in the grid is told once") {
  MultiCircuit grid = two_buses();
  const auto area = std::make_shared<Area>("south");
  for (const auto& bus : grid.buses) bus->area = area;
  CHECK(warnings(grid) == Texts{"An area that buses name isn't in the grid|south"});
  grid.areas.push_back(area);
  CHECK(warnings(grid).empty());
}

TEST_CASE("a transformer without impedances makes one bus of those it joins, and says so") {
  MultiCircuit grid = two_buses();
  const auto transformer =
      std::make_shared<TransformerNW>(TransformerNWArgs{.name = "N", .buses = {grid.buses[0], grid.buses[1]}});
  grid.add_transformer_nw(transformer, true);
  // This one has no impedances either, but it ends at no bus and so has nothing to join: it must
  // not be told.
  add(grid, grid.transformers_nw, TransformerNWArgs{.name = "at no bus"});
  Logger logger;
  const NumericalCircuit circuit = compile(grid, logger);
  CHECK(log_of(logger, LogSeverity::Warning) ==
        Texts{"A transformer without impedances makes one bus of those it joins|N"});
  CHECK(circuit.bus_map[1] == circuit.bus_map[0]);

  // One winding with a reactance is enough, since the path from bus 0 over the star to bus 1 has
  // to pass it.
  transformer->get_winding(0)->X = 0.1;
  CHECK(warnings(grid).empty());
}

TEST_CASE("one line tells of all branches that nobody knows the flow of") {
  MultiCircuit grid = two_buses();
  for (const double x : {0.0, 0.1, 0.0}) add_line(grid, {.bus_from = grid.buses[0], .bus_to = grid.buses[1], .x = x});
  grid.lines[1]->name = "L";
  grid.lines[1]->R = 0.0;
  grid.lines[3]->R = 0.0;
  // A switch isn't told for having no impedance. The two lines share one text, under the name of
  // the first.
  add(grid, grid.switches, SwitchArgs{.bus_from = grid.buses[0], .bus_to = grid.buses[1]});
  CHECK(warnings(grid) == Texts{"A branch without impedance is a closed switch: it has no flow, and no limit|L"});

  grid.lines.clear();
  add_transformer(grid, {.name = "T", .bus_from = grid.buses[0], .bus_to = grid.buses[1], .r = 0.0, .x = 0.0});
  CHECK(warnings(grid) == Texts{"A branch without impedance is a closed switch: it has no flow, and no limit|T"});
}

TEST_CASE("one line tells of all ratings that limit nothing") {
  MultiCircuit grid = two_buses();
  const LineArgs line{.name = "L", .bus_from = grid.buses[0], .bus_to = grid.buses[1], .x = 0.1};
  // The ratings 60 and 70 are counted, 9999 and 10000 are not, and neither is the link with its
  // default rating: that makes "2 devices".
  for (const double rate : {60.0, 70.0, 9999.0, 10000.0}) {
    const auto other = add_line(grid, line);
    other->rate().fill(rate);
    other->monitor_loading.fill(false);
  }
  const auto link = add(grid, grid.hvdc_lines, HvdcLineArgs{.bus_from = grid.buses[0], .bus_to = grid.buses[1]});
  link->monitor_loading.fill(false);
  const Logger log = check_grid(grid, Positions<Bus>(grid.buses)).log;
  REQUIRE(log_of(log, LogSeverity::Warning) ==
          Texts{"The rating of a branch limits nothing without `monitor_loading`|L"});
  CHECK(log.entries[0].value == "2 devices");
}

TEST_CASE("a transformer that would turn the voltages of its buses into others is told") {
  MultiCircuit grid = empty_grid();
  for (const double Vnom : {132.0, 33.0}) add_bus(grid, {.name = "B", .Vnom = Vnom});
  // Against the bus of 132 kV the ratios are 132/132 = 1, 120/132 = 0.91 and 33/132 = 0.25. The
  // second still passes.
  for (const double HV : {132.0, 120.0, 33.0}) {
    add(grid, grid.transformers,
        Transformer2WArgs{.name = zelk::format("{} kV", HV),
                          .bus_from = grid.buses[0],
                          .bus_to = grid.buses[1],
                          .HV = HV,
                          .LV = 33.0});
  }
  CHECK(warnings(grid) == Texts{"The rated voltages of a transformer are far from those of its buses|33 kV"});
}

TEST_CASE("a branch without windings joins no two levels of voltage") {
  MultiCircuit grid = empty_grid();
  for (const double Vnom : {380.0, 400.0, 220.0}) add_bus(grid, {.Vnom = Vnom});
  // These refer to elements of the list, so no bus may be added from here on: a list that grows
  // can move its elements.
  const auto &a = grid.buses[0], &b = grid.buses[1], &c = grid.buses[2];
  // 380 and 400 kV differ by about 5 % and pass as one level. T may join 380 and 220 kV because it
  // has windings.
  add_line(grid, {.name = "L", .bus_from = a, .bus_to = b, .x = 0.1});
  add(grid, grid.switches, SwitchArgs{.bus_from = b, .bus_to = a, .name = "S"});
  add_transformer(grid, {.name = "T", .bus_from = a, .bus_to = c, .x = 0.1});
  CHECK(warnings(grid).empty());

  grid.lines[0]->bus_to = grid.switches[0]->bus_to = c;
  const std::string message = "A branch without windings joins buses of different nominal voltage|";
  CHECK(warnings(grid) == Texts{message + "L", message + "S"});
}

TEST_CASE("one line tells a balanced study of all that is given by phase alone") {
  MultiCircuit grid = two_buses();
  const auto& bus = grid.buses[1];
  // P = 6 is the sum of the phases, 3 + 3, so a balanced study loses nothing.
  add_load(grid, {.bus = bus, .name = "both", .P = 6.0, .p1 = 3.0, .p2 = 3.0});
  CHECK(warnings(grid).empty());
  add_load(grid, {.bus = bus, .name = "A", .p1 = 3.0});
  add_load(grid, {.bus = bus, .name = "B", .b2 = 1.0});
  add_shunt(grid, {.bus = bus, .name = "C"})->Bc.fill(1.0);
  Logger logger;
  compile(grid, logger);
  CHECK(log_of(logger, LogSeverity::Warning) ==
        Texts{"What is given by phase alone counts as 0 in a balanced study|A"});
  CHECK(logger.entries[0].value == "3 devices");
  // A logger of its own, since the first one still holds the finding of the balanced run.
  Logger by_phase;
  compile(grid, by_phase, 0, {.fill_three_phase = true});
  CHECK_FALSE(by_phase.has_logs());
}

TEST_CASE("values in another unit are told, whatever holds them") {
  MultiCircuit grid = two_buses();
  const auto &a = grid.buses[0], &b = grid.buses[1];
  // The values are in kV or per cent where per unit or a fraction is expected: 110 for about 1, 50
  // for 0.5, 120 for 1.2. H has a wrong set point at one end, which is enough.
  add_generator(grid, {.bus = a, .name = "G", .vset = 110.0});
  add(grid, grid.external_grids, ExternalGridArgs{.bus = a, .name = "E", .Vm = 110.0});
  add(grid, grid.controllable_shunts, ControllableShuntArgs{.bus = a, .name = "S", .vset = 110.0});
  add(grid, grid.hvdc_lines, HvdcLineArgs{.bus_from = a, .bus_to = b, .name = "H", .Vset_t = 110.0});
  add(grid, grid.batteries, BatteryArgs{.bus = a, .name = "B", .soc = 50.0});
  add(grid, grid.fluid_pumps, FluidInjectionArgs{.name = "P", .efficiency = 85.0});
  grid.lines[0]->contingency_factor.fill(120.0);
  const Transformer2WArgs nameplate{
      .name = "T", .bus_from = a, .bus_to = b, .nominal_power = 25.0, .short_circuit_voltage = 12.0};
  add(grid, grid.transformers, nameplate);
  const std::string set_point = "A voltage set point is per unit|";
  // The order of the eight findings is left free here, but each has to be there once.
  CHECK(std::ranges::is_permutation(
      warnings(grid),
      Texts{set_point + "G", set_point + "E", set_point + "S", set_point + "H",
            "Efficiencies and states of charge are fractions|B", "Efficiencies and states of charge are fractions|P",
            "Ratings after an outage are multiples of the rating, not per cent|L12",
            "A transformer has a nameplate and no impedance: the help of Transformer2W tells which "
            "belongs to it|T"}));

  // This is what the nameplate gives on a base of 100 MVA: 0.12 * 100 / 25 = 0.48. With an
  // impedance present, seven findings are left.
  grid.transformers[0]->X = 0.48;
  CHECK(warnings(grid).size() == 7);
}

TEST_CASE("an HVDC line that loses more than it carries is told") {
  MultiCircuit grid = two_buses();
  const auto &a = grid.buses[0], &b = grid.buses[1];
  a->Vnom = b->Vnom = 110.0;
  // 100 MW at 110 kV make about 0.909 kA. The loss is r times its square: about 4 MW for 5 ohm and
  // 413 MW for 500 ohm, more than is sent.
  for (const double r : {5.0, 500.0}) {
    add(grid, grid.hvdc_lines,
        HvdcLineArgs{.bus_from = a, .bus_to = b, .name = zelk::format("{} ohm", r), .pset = 100.0, .r = r});
  }
  CHECK(warnings(grid) == Texts{"An HVDC line loses more than it carries|500 ohm"});
}

TEST_CASE("a unit of unknown rating is told") {
  MultiCircuit grid = two_buses();
  // NaN stands for the unknown rating. It is unequal even to itself, so a plain == can't find it.
  add_generator(grid, {.bus = grid.buses[0], .name = "G", .Snom = std::numeric_limits<double>::quiet_NaN()});
  CHECK(warnings(grid) == Texts{"A unit of unknown rating takes the whole of a distributed slack|G"});
}

TEST_CASE("a battery among the generators is told") {
  MultiCircuit grid = two_buses();
  grid.add_generator(std::make_shared<Battery>(BatteryArgs{.bus = grid.buses[0], .name = "B"}));
  const std::string message = "A battery among the generators is never empty: `add_battery` puts it where it belongs|B";
  CHECK(warnings(grid) == Texts{message});
  // The copy has to hold a battery again and not a plain generator, else the finding would be
  // lost.
  CHECK(warnings(grid.deep_copy()) == Texts{message});
}

TEST_CASE("devices of several kinds with the same idtag are told once") {
  MultiCircuit grid = two_buses();
  for (const char* idtag : {"1", "2"}) add_load(grid, {.bus = grid.buses[0], .name = "D", .idtag = idtag});
  Logger logger;
  check_idtags(grid, logger);
  CHECK_FALSE(logger.has_logs());
  // Now a load and a generator share each of the two idtags, and one entry covers both pairs.
  for (const char* idtag : {"1", "2"}) add_generator(grid, {.bus = grid.buses[0], .name = "G", .idtag = idtag});
  check_idtags(grid, logger);
  REQUIRE(logger.entries.size() == 1);
  CHECK(logger.entries[0].msg.starts_with("Devices of several kinds have the same idtag"));
}

TEST_CASE("dense series have the steps of the grid") {
  MultiCircuit grid = three_bus_ring(4);
  const auto dense = [](std::size_t steps) {
    // `false` makes the series dense, with a value of its own for each step and none after its
    // end.
    Profile<double> series(steps, 0.0, false);
    for (std::size_t t = 0; t < steps; ++t) series.set(t, 1.0 + static_cast<double>(t));
    return series;
  };
  grid.loads[0]->P = grid.loads[0]->Q = dense(6);
  grid.shunts[0]->B = Profile<double>(1, 10.0);  // sparse: it holds its default for ever
  Logger logger;
  compile(grid, logger, 3);
  CHECK(log_of(logger, LogSeverity::Warning) == Texts{"A series goes on after the grid's last step|D2"});
  CHECK(logger.entries[0].device_property == "P, Q");
  CHECK(logger.entries[0].value == "6");

  // A sparse series with a value set at a step does end, here after step 1 of 4. Q still has six
  // steps, but that is a warning and the filter for errors leaves it out.
  grid.loads[0]->P = Profile<double>(2, 10.0);
  grid.loads[0]->P.set(1, 20.0);
  CHECK(log_of(check_grid(grid, Positions<Bus>(grid.buses)).log, LogSeverity::Error) ==
        Texts{"A series ends before the grid's steps do|D2"});

  grid.loads[0]->P = dense(2);
  // Step 1 is among P's two steps, so it compiles and the short series is merely logged as an
  // error. Step 2 has no value to take, so it throws.
  compile(grid, logger, 1);
  CHECK(log_of(logger, LogSeverity::Error) == Texts{"A series ends before the grid's steps do|D2"});
  CHECK_THROWS_WITH_AS(compile(grid, logger, 2), "The series P of D2 has 2 steps: step 2 is missing",
                       std::out_of_range);
}

/*
 * Checks a grid and its device lists against expectations written out by hand: identity tags, what
 * a copy shares with its source, the printed summary, the numbering of devices in the result
 * families and the defaults of the create methods. The cases build their own grids and share no
 * state, so they can run in any order. Global state is touched in printed() alone, which diverts
 * std::cout while the summary is written.
 */
#include "engine/grid/multi_circuit.hpp"

#include <doctest/doctest.h>

#include <iostream>
#include <sstream>

#include "engine/simulations/results/device_families.hpp"
#include "tests/grids.hpp"

using namespace zelk;
using test::add;

namespace {

std::string printed(const Assets& assets) {
  std::ostringstream text;
  // print_stats takes no stream, so the console's buffer is swapped for that call. It must be put
  // back before the return, because the buffer of text ends with this function.
  std::streambuf* const console = std::cout.rdbuf(text.rdbuf());
  assets.print_stats();
  std::cout.rdbuf(console);
  return text.str();
}

}  // namespace

TEST_CASE("a grid normalises its idtag, and its copies keep it") {
  const MultiCircuit grid(1, "grid", "01234567-89ab-cdef-0123-456789abcdef", 100.0, 50.0);
  CHECK(grid.idtag == "0123456789abcdef0123456789abcdef");
  CHECK(MultiCircuit(grid).idtag == grid.idtag);
  // Name and base values agree in the two grids, so the tag that replaces an empty one must not be
  // derived from them.
  CHECK(MultiCircuit(1, "", "", 100.0, 50.0).idtag != MultiCircuit(1, "", "", 100.0, 50.0).idtag);
}

TEST_CASE("a copied grid has lists of its own that hold the same devices") {
  const MultiCircuit grid = test::two_buses();
  MultiCircuit copy = grid;
  copy.buses[0]->name = "renamed";
  // The rename goes through the shared pointer and shows in grid, while the deletion shortens the
  // copy's list alone.
  copy.delete_bus_at(1);
  CHECK(grid.buses.size() == 2);
  CHECK(grid.buses[0]->name == "renamed");
}

TEST_CASE("the summary names the kinds that a grid has") {
  MultiCircuit grid = test::three_bus_ring(24);
  grid.idtag = "grid-1";
  grid.add_transformer_nw(std::make_shared<TransformerNW>(TransformerNWArgs{.nt = 24}));
  add(grid.wires);
  add(grid.fluid_nodes);
  // Four buses are the ring's three and one that add_transformer_nw brings along. The wire and the
  // fluid node are in the grid's lists but get no line here.
  CHECK(printed(grid) ==
        "Grid stats: \n\tidtag: grid-1\n\ttime steps: 24\n\tbuses: 4\n\tlines: 3\n\ttransformer_nws: 1\n"
        "\tgenerators: 1\n\tloads: 1\n\tshunts: 1\n");
  CHECK(printed(Assets(0)) == "Grid stats: \n\ttime steps: 0\n");
}

TEST_CASE("results number the devices of a family kind by kind") {
  MultiCircuit grid = test::empty_grid();
  const auto bus = add(grid.buses, BusArgs{.name = "B", .idtag = "b"});
  add(grid.switches, SwitchArgs{.idtag = "switch"});
  add(grid.series_reactances, SeriesReactanceArgs{.idtag = "reactance"});
  add(grid.upfcs, UpfcArgs{.idtag = "upfc"});
  add(grid.windings, WindingArgs{.idtag = "winding"});
  add(grid.transformers, Transformer2WArgs{.idtag = "transformer"});
  add(grid.dc_lines, DcLineArgs{.idtag = "dc line"});
  const auto line = add(grid.lines, LineArgs{.name = "L", .idtag = "line", .bus_from = bus, .rate = 100.0});
  // The last column of the table is the rate times this factor: 100 * 1.2 = 120.
  line->contingency_factor.fill(1.2);
  add(grid.hvdc_lines);
  add(grid.controllable_shunts, ControllableShuntArgs{.idtag = "bank"});
  add(grid.shunts, ShuntArgs{.bus = bus, .idtag = "shunt"});
  add(grid.generators);
  add(grid.external_grids);

  // The devices were added in exactly the reverse order, so this sequence comes from the families
  // and not from the calls above. The HVDC link is not among the seven.
  const std::vector<std::string> branches{"line", "dc line", "transformer", "winding", "upfc", "reactance", "switch"};
  const std::vector<DeviceFamily> families = device_families(grid);
  const DeviceFamily& all_branches = find_family(families, &CircuitSizes::nbr);
  CHECK(all_branches.idtags == branches);
  CHECK(all_branches.make_table().contains("\nline,L,Line,b,B,,,100,120\n"));
  CHECK(grid.get_branch_number() == 7);
  const DeviceFamily& all_shunts = find_family(families, &CircuitSizes::nshunt);
  CHECK(all_shunts.idtags == std::vector<std::string>{"shunt", "bank"});
  CHECK(all_shunts.make_table().contains(",b,B\n"));
  CHECK(grid.get_shunt_like_number() == 2);
  CHECK(grid.get_load_like_number() == 1);
}

TEST_CASE("default devices are listed, counted and of the grid's length") {
  MultiCircuit grid = test::empty_grid(24);
  const auto bus = grid.create_bus();
  CHECK(grid.create_bus()->name == "Bus2");
  CHECK(grid.buses[0] == bus);
  CHECK(bus->Vm0.size() == 24);

  CHECK(grid.create_bus_bar()->name == "BusBar1");
  CHECK(grid.create_contingency_group()->name == "ContingencyGroup1");
  CHECK(grid.create_investment_group()->name == "InvestmentGroup1");
  CHECK(grid.create_controllable_shunt()->name == "ControllableShunt1");
  const auto line = grid.create_dc_line();
  CHECK(line->name == "DcLine1");
  CHECK(line->rate().get(23) == 1.0);
  CHECK(grid.create_winding()->name == "Winding");
  const auto battery = grid.create_battery();
  CHECK(battery->name == "Battery1");
  CHECK(battery->min_energy == doctest::Approx(2999.7));
  CHECK(battery->energy == doctest::Approx(7999.2));
}

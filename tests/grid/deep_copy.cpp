/*
 * Checks that a deep copy of a grid is complete, separate from its source and equal to it in use.
 * The grid with every kind of device is copied, and the references in the copy are followed to see
 * that they end at its own devices. Counting holders then shows that no pointer back to the source
 * is left, and compiling both grids shows that studies see no difference. References are carried
 * over by idtag, so the later cases deal with idtags that repeat or are not listed.
 */
#include <doctest/doctest.h>

#include <map>

#include "engine/compiler/compile.hpp"
#include "tests/compiler/same_circuit.hpp"
#include "tests/grid/every_kind.hpp"

using namespace zelk;
using test::add;

TEST_CASE("a deep copy has a device of its own for each device of the grid") {
  MultiCircuit grid = test::every_kind(3);
  grid.time_array = {0.0, 900.0, 1800.0};
  const MultiCircuit copy = grid.deep_copy();
  CHECK(copy.idtag == grid.idtag);
  CHECK(copy.name == "grid");
  CHECK(arma::approx_equal(copy.time_array, grid.time_array, "absdiff", 0.0));
// Expanded for each kind, so a kind added to the .def is covered as well. The device must be
// another object with the same idtag and name.
#define KIND(list, Class, singular, words)             \
  REQUIRE(copy.list.size() == grid.list.size());       \
  for (std::size_t i = 0; i < grid.list.size(); ++i) { \
    CHECK(copy.list[i] != grid.list[i]);               \
    CHECK(copy.list[i]->idtag == grid.list[i]->idtag); \
    CHECK(copy.list[i]->name == grid.list[i]->name);   \
  }
#include "engine/grid/device_kinds.def"
}

TEST_CASE("the devices of a deep copy refer to one another") {
  const MultiCircuit grid = test::every_kind(3);
  const MultiCircuit copy = grid.deep_copy();
  const auto& a = copy.buses[0];
  const auto& b = copy.buses[1];

  CHECK(a->area == copy.areas[0]);
  CHECK(a->zone == copy.zones[0]);
  CHECK(a->country == copy.countries[0]);
  CHECK(a->substation == copy.substations[0]);
  CHECK(a->voltage_level == copy.voltage_levels[0]);
  CHECK(copy.bus_bars[0]->voltage_level == copy.voltage_levels[0]);
  CHECK(copy.bus_bars[0]->bus == a);
  CHECK(copy.investments[0]->group == copy.investment_groups[0]);

  // Pointers to the base class let one loop check the ends of six kinds of branch.
  const BranchParent* const branches[] = {copy.lines[0].get(),    copy.hvdc_lines[0].get(),
                                          copy.switches[0].get(), copy.series_reactances[0].get(),
                                          copy.upfcs[0].get(),    copy.transformers[0].get()};
  for (const BranchParent* branch : branches) {
    CAPTURE(branch->name);
    CHECK(branch->bus_from == a);
    CHECK(branch->bus_to == b);
  }
  CHECK(copy.dc_lines[0]->bus_to == copy.buses[3]);
  CHECK(copy.lines[0]->group == copy.branch_groups[0]);
  CHECK(copy.transformers[0]->regulation_bus == b);
  CHECK(copy.transformers[0]->regulation_branch == copy.lines[0]);

  const Vsc& vsc = *copy.vscs[0];
  CHECK(vsc.bus_dc_n == copy.buses[3]);
  CHECK(vsc.control1_dev.get(0) == b);
  // The source sets this reference at its last step only, so step 0 must stay empty and step 2
  // must lead to the copied line.
  CHECK(vsc.control2_dev.get(0) == nullptr);
  CHECK(vsc.control2_dev.get(2) == copy.lines[0]);

  const InjectionParent* const injections[] = {
      copy.generators[0].get(),         copy.batteries[0].get(), copy.controllable_shunts[0].get(),
      copy.current_injections[0].get(), copy.loads[0].get(),     copy.external_grids[0].get(),
      copy.static_generators[0].get(),  copy.shunts[0].get()};
  for (const InjectionParent* injection : injections) {
    CAPTURE(injection->name);
    CHECK(injection->bus == a);
  }
  for (const auto* series :
       {&copy.generators[0]->control_bus, &copy.batteries[0]->control_bus, &copy.controllable_shunts[0]->control_bus}) {
    // Steps 0 and 1 refer to a and the last to b; a copy that looked at one step alone would miss
    // this.
    CHECK(series->to_list() == std::vector{a, a, b});
  }

  CHECK(copy.fluid_nodes[0]->bus == a);
  CHECK(copy.fluid_paths[0]->source == copy.fluid_nodes[0]);
  CHECK(copy.fluid_paths[0]->target == copy.fluid_nodes[1]);
  for (const FluidInjectionTemplate* unit : std::initializer_list<const FluidInjectionTemplate*>{
           copy.fluid_turbines[0].get(), copy.fluid_pumps[0].get(), copy.fluid_p2xs[0].get()}) {
    CHECK(unit->plant == copy.fluid_nodes[0]);
    CHECK(unit->generator == copy.generators[0]);
  }
}

TEST_CASE("a deep copy holds no device of the grid") {
  MultiCircuit grid = test::every_kind(3);
  grid.contingencies.clear();  // whose groups stay shared
  grid.remedial_actions.clear();
  // Adds up the use counts list by list. The loop goes by reference, so it holds no pointer
  // itself.
  const auto count_holders = [&] {
    std::map<std::string, long> holders;
#define KIND(list, Class, singular, words) \
  for (const auto& device : grid.list) holders[#list] += device.use_count();
#include "engine/grid/device_kinds.def"
    return holders;
  };
  const auto before = count_holders();
  // The copy has to be alive while the holders are counted again, as any pointer it kept to a
  // source device would raise the sum.
  const MultiCircuit copy = grid.deep_copy();
  for (const auto& [list, holders] : count_holders()) {
    CHECK_MESSAGE(holders == before.at(list), "deep_copy.cpp leaves references to ", list);
  }
}

TEST_CASE("a deep copy keeps edited windings and leaves the grid's own alone") {
  const MultiCircuit grid = test::every_kind();
  // Set on the winding and not on the transformer, so the copy has to take the winding as it is
  // rather than derive it from the transformer again.
  grid.windings[0]->set_rate_val(42.0);
  const MultiCircuit copy = grid.deep_copy();

  const Transformer3W& star = *copy.transformer_3ws[0];
  CHECK(star.winding1() == copy.windings[0]);
  CHECK(star.bus1() == copy.buses[0]);
  CHECK(star.bus0() == star.winding3()->bus_to);
  CHECK(star.winding1()->rate().get(0) == 42.0);
  // Relinking the copy must not redirect the source's transformer or its winding.
  CHECK(grid.transformer_3ws[0]->winding1() == grid.windings[0]);
  CHECK(grid.windings[0]->bus_from == grid.buses[0]);

  grid.transformers_nw[0]->add_winding();  // without a bus it is in no list
  // A winding is found again through the grid's list, so the unlisted third one is dropped and the
  // copy has two.
  const auto without = grid.deep_copy().transformers_nw[0];
  CHECK(without->winding_count() == 2);
  CHECK(without->all_connected());
}

TEST_CASE("a deep copy is the same grid to studies, also where each kind numbers its devices from 0") {
  MultiCircuit grid = test::every_kind(3);
// Now the first bus, the first line and the first area all have the idtag "0". References have to
// be looked up within their own kind, or a device could be mixed up with one of another.
#define KIND(list, Class, singular, words) \
  for (std::size_t i = 0; i < grid.list.size(); ++i) grid.list[i]->idtag = std::to_string(i);
#include "engine/grid/device_kinds.def"
  grid.vscs[0]->control1.fill(ConverterControlType::Vm_ac);
  Logger logger;
  for (std::size_t t = 0; t < grid.nt; ++t) {
    // Compared at each step, since profiles and the references that vary in time may go wrong at
    // one step alone.
    test::check_same(compile(grid.deep_copy(), logger, t), compile(grid, logger, t));
  }
}

TEST_CASE("references follow the idtag, or are dropped") {
  MultiCircuit grid = test::empty_grid();
  add(grid.areas, "first", "twice");
  add(grid.areas, "last", "twice");
  // This area is not in the grid, but its idtag is.
  add(grid.buses, BusArgs{.area = std::make_shared<Area>("not listed", "twice")});
  add(grid.buses, BusArgs{.area = std::make_shared<Area>("not listed")});
  const MultiCircuit copy = grid.deep_copy();
  // Of two listed areas with the same idtag, the last one wins, unlike in the maps from idtag to
  // position, where the first does.
  CHECK(copy.buses[0]->area == copy.areas[1]);
  CHECK(copy.buses[1]->area == nullptr);
}

/*
 * Builds one grid that has a device of each kind in device_kinds.def, linked as fully as a copy
 * needs to be tested. Areas and other groupings come first, then buses, branches and injections,
 * because each device is given pointers to those made before it. Where a reference may vary in
 * time, the last step differs from the others. Kinds that were not made by hand are filled in at
 * the end, so a caller can take the front of each such list.
 */
#pragma once

#include "tests/grids.hpp"

namespace zelk::test {

/// One with default values, where there is none.
template <typename Device>
void add_missing(DeviceList<Device>& list, std::size_t nt) {
  // Devices made by hand stay the only ones of their kind.
  if (!list.empty()) return;
  // Arguments with nt are tried first: a class that has steps could also be built from defaults,
  // but then not with the steps of the grid. What fits neither form takes the steps as its first
  // argument.
  if constexpr (requires { Device({.nt = nt}); }) {
    add(list, Device({.nt = nt}));
  } else if constexpr (requires { Device(); }) {
    add(list);
  } else {
    add(list, nt, "");
  }
}

/// One or more devices of every kind, with every reference between them that a copy has to carry over.
inline MultiCircuit every_kind(std::size_t nt = 1) {
  MultiCircuit grid = empty_grid(nt);

  const auto area = add(grid.areas, "area");
  const auto zone = add(grid.zones, "zone");
  const auto country = add(grid.countries, "country");
  const auto group = add(grid.branch_groups, "branches");

  const auto substation = add(grid.substations, nt, "substation");
  const auto level = add(grid.voltage_levels, "level");
  // Both AC buses share these references, so a copy has to lead them to one and the same area,
  // zone and so on.
  const BusArgs ac{.nt = nt,
                   .name = "AC",
                   .area = area,
                   .zone = zone,
                   .substation = substation,
                   .voltage_level = level,
                   .country = country};
  const BusArgs dc{.nt = nt, .name = "DC", .is_dc = true};
  const auto a = add(grid.buses, ac);
  const auto b = add(grid.buses, ac);
  const auto p = add(grid.buses, dc);
  const auto n = add(grid.buses, dc);
  const auto bar = add(grid.bus_bars, "bar", "", "");
  bar->voltage_level = level;
  bar->bus = a;

  const auto line = add(grid.lines, LineArgs{.nt = nt, .name = "line", .bus_from = a, .bus_to = b});
  line->group = group;
  add(grid.dc_lines, DcLineArgs{.nt = nt, .name = "DC line", .bus_from = p, .bus_to = n});
  add(grid.hvdc_lines, HvdcLineArgs{.nt = nt, .bus_from = a, .bus_to = b, .name = "HVDC line"});
  add(grid.series_reactances, SeriesReactanceArgs{.nt = nt, .name = "reactance", .bus_from = a, .bus_to = b});
  add(grid.switches, SwitchArgs{.nt = nt, .bus_from = a, .bus_to = b, .name = "switch"});
  add(grid.upfcs, UpfcArgs{.nt = nt, .bus_from = a, .bus_to = b, .name = "UPFC"});
  const auto transformer =
      add(grid.transformers, Transformer2WArgs{.nt = nt, .name = "transformer", .bus_from = a, .bus_to = b});
  transformer->regulation_bus = b;
  transformer->regulation_branch = line;
  // The second control device is set at the last step alone, which for a single step is step 0.
  add(grid.vscs, VscArgs{.nt = nt, .bus_from = p, .bus_to = a, .name = "VSC", .control1_dev = b, .bus_dc_n = n})
      ->control2_dev.set(nt - 1, line);
  const auto star = std::make_shared<Transformer3W>(
      Transformer3WArgs{.nt = nt, .name = "star", .bus1 = a, .bus2 = b, .bus3 = b, .x12 = 0.1, .x23 = 0.1, .x31 = 0.1});
  grid.add_transformer_3w(star);
  // Star bus and windings are listed by hand here, and before the N-winding transformer, which
  // lists its own. This puts the first winding of the star at windings[0].
  grid.add_bus(star->bus0());
  for (const auto& winding : star->windings()) grid.add_winding(winding);
  grid.add_transformer_nw(std::make_shared<TransformerNW>(TransformerNWArgs{.nt = nt, .name = "NW", .buses = {a, b}}));

  const auto generator = add(grid.generators, GeneratorArgs{.nt = nt, .bus = a, .name = "generator"});
  const auto battery = add(grid.batteries, BatteryArgs{.nt = nt, .bus = a, .name = "battery"});
  const auto bank = add(grid.controllable_shunts, ControllableShuntArgs{.nt = nt, .bus = a, .name = "bank"});
  // All steps refer to a but the last, which refers to b. With one step only b is left.
  for (auto* series : {&generator->control_bus, &battery->control_bus, &bank->control_bus}) {
    series->fill(a);
    series->set(nt - 1, b);
  }
  add(grid.current_injections, CurrentInjectionArgs{.nt = nt, .bus = a, .name = "current"});
  add(grid.external_grids, ExternalGridArgs{.nt = nt, .bus = a, .name = "external grid"});
  add(grid.loads, LoadArgs{.nt = nt, .bus = a, .name = "load"});
  add(grid.shunts, ShuntArgs{.nt = nt, .bus = a, .name = "shunt"});
  add(grid.static_generators, StaticGeneratorArgs{.nt = nt, .bus = a, .name = "static generator"});

  const auto reservoir = add(grid.fluid_nodes, FluidNodeArgs{.nt = nt, .name = "reservoir", .bus = a});
  const auto sea = add(grid.fluid_nodes, FluidNodeArgs{.nt = nt, .name = "sea"});
  add(grid.fluid_paths, FluidPathArgs{.name = "river", .source = reservoir, .target = sea});
  const FluidInjectionArgs unit{.nt = nt, .name = "unit", .plant = reservoir, .generator = generator};
  add(grid.fluid_turbines, unit);
  add(grid.fluid_pumps, unit);
  add(grid.fluid_p2xs, unit);

  const auto contingencies = add(grid.contingency_groups, "contingencies");
  // The device is named by its idtag and not held by pointer, while the group is a pointer that a
  // copy has to carry over.
  add(grid.contingencies, ContingencyArgs{.device_idtag = line->idtag, .name = "contingency", .group = contingencies});
  const auto remedies = add(grid.remedial_action_groups, "remedies");
  add(grid.remedial_actions, RemedialActionArgs{.device_idtag = line->idtag, .name = "remedy", .group = remedies});
  const auto plan = add(grid.investment_groups, "plan");
  add(grid.investments, InvestmentArgs{.device_idtag = line->idtag, .name = "investment", .group = plan});

// Runs last, so that it sees which lists are still empty. A kind that is new to the .def gets a
// device here without further work.
#define KIND(list, Class, singular, words) add_missing(grid.list, nt);
#include "engine/grid/device_kinds.def"
  return grid;
}

}  // namespace zelk::test

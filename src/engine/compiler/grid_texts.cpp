#include "engine/compiler/grid_texts.hpp"

#include "engine/devices/dc_line.hpp"
#include "engine/devices/fluid.hpp"
#include "engine/devices/generator.hpp"
#include "engine/devices/line.hpp"
#include "engine/devices/load.hpp"
#include "engine/devices/series_reactance.hpp"
#include "engine/devices/shunt.hpp"
#include "engine/devices/switch.hpp"
#include "engine/devices/transformer.hpp"
#include "engine/devices/upfc.hpp"
#include "engine/devices/vsc.hpp"

namespace zelk {

namespace {

/// Those of the devices of the lists, one list after the other.
template <typename... Lists>
ElementTexts texts_of(const Lists&... lists) {
  std::vector<std::string> names;
  std::vector<std::string> idtags;
  names.reserve((lists.size() + ...));
  idtags.reserve((lists.size() + ...));
  const auto add = [&](const auto& devices) {
    for (const auto& device : devices) {
      names.push_back(device->name);
      idtags.push_back(device->idtag);
    }
  };
  (add(lists), ...);
  return {std::move(names), std::move(idtags)};
}

}  // namespace

GridTexts::GridTexts(const MultiCircuit& grid)
    : buses(texts_of(grid.buses)),
      branches(texts_of(grid.lines, grid.dc_lines, grid.transformers, grid.windings, grid.upfcs, grid.series_reactances,
                        grid.switches)),
      hvdc_lines(texts_of(grid.hvdc_lines)),
      vscs(texts_of(grid.vscs)),
      generators(texts_of(grid.generators)),
      batteries(texts_of(grid.batteries)),
      loads(texts_of(grid.loads, grid.static_generators, grid.external_grids, grid.current_injections)),
      shunts(texts_of(grid.shunts, grid.controllable_shunts)),
      fluid_nodes(texts_of(grid.fluid_nodes)),
      fluid_paths(texts_of(grid.fluid_paths)),
      fluid_turbines(texts_of(grid.fluid_turbines)),
      fluid_pumps(texts_of(grid.fluid_pumps)),
      fluid_p2xs(texts_of(grid.fluid_p2xs)) {}

}  // namespace zelk

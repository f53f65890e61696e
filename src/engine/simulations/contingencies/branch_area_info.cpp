/*
 * Translates the links between buses, areas and branches of a grid into positions, all in the
 * constructor. Maps from idtag to position serve the lookups, and the results follow the order of
 * the grid's own lists.
 */
#include "engine/simulations/contingencies/branch_area_info.hpp"

#include "engine/grid/device_classes.hpp"

namespace zelk {

BranchAreaInfo::BranchAreaInfo(const MultiCircuit& grid)
    : bus_area_indices(grid.buses.size(), arma::fill::zeros),
      branch_F(grid.get_branch_number(), arma::fill::zeros),
      branch_T(branch_F),
      hvdc_F(grid.hvdc_lines.size(), arma::fill::zeros),
      hvdc_T(hvdc_F) {
  std::map<std::string, std::size_t> areas;
  for (const auto& area : grid.areas) {
    // The position is taken before the name is added. A repeated idtag keeps its first position
    // but still adds a name, so names stay in step with the areas of the grid.
    areas.emplace(area->idtag, area_names.size());
    area_names.push_back(area->name);
  }
  const auto position = [](const std::map<std::string, std::size_t>& positions, const auto& device) {
    const auto entry = device ? positions.find(device->idtag) : positions.end();
    return entry == positions.end() ? 0 : entry->second;
  };
  for (std::size_t i = 0; i < grid.buses.size(); ++i) bus_area_indices[i] = position(areas, grid.buses[i]->area);

  const auto buses = grid.bus_idtag_to_index();
  const auto locate = [&](const auto& devices, std::size_t k, arma::uvec& F, arma::uvec& T) {
    for (const auto& device : devices) {
      F[k] = position(buses, device->bus_from);
      T[k++] = position(buses, device->bus_to);
    }
    return k;
  };
  std::size_t k = 0;
  // The lists are walked from left to right and share one count: after a list of 3 branches, the
  // next one starts at 3.
  std::apply([&](const auto&... lists) { ((k = locate(lists, k, branch_F, branch_T)), ...); }, grid.branch_lists());
  locate(grid.hvdc_lines, 0, hvdc_F, hvdc_T);
}

}  // namespace zelk

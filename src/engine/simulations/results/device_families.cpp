/*
 * Lists the kinds of devices in a grid, each with the member of CircuitSizes that counts it, its
 * names, its idtags and, for most, a function that makes a table of its devices. device_families
 * builds the list through the family template, and find_family looks up an entry by the same
 * member pointer, which thus serves as the key.
 */
#include "engine/simulations/results/device_families.hpp"

#include <algorithm>

#include "engine/grid/device_classes.hpp"
#include "engine/grid/device_tables.hpp"

namespace zelk {

namespace {

/// Of devices in one list or several. The table tells what `describe` says of each.
template <typename Info, typename Device, typename... Lists>
DeviceFamily family(std::size_t CircuitSizes::* size, const char* name, const char* one,
                    std::string (*make_table)(const std::vector<Info>&), Info (*describe)(const Device&),
                    const std::tuple<Lists...>& lists) {
  // The idtags are collected at once, the table only when asked for. The closure copies the tuple,
  // but one made by std::tie holds references: the grid must outlive the family, and a change to
  // its lists in between shows in the table and not in the idtags.
  return {size, name, one, std::apply(get_idtags, lists), [=] {
            return std::apply([&](const auto&... list) { return make_table(describe_devices(describe, list...)); },
                              lists);
          }};
}

}  // namespace

std::vector<DeviceFamily> device_families(const MultiCircuit& grid) {
  using G = CircuitSizes;
  // Each member of CircuitSizes may appear once, since a lookup stops at the first match. The
  // order of the lists within a family fixes the order of its idtags, and has to agree with the
  // text that describes it. The fluid families come with an empty table maker.
  return {
      family(&G::nbus, "buses", "a bus", make_bus_info_csv, device_info, std::tie(grid.buses)),
      family(&G::nbr, "branches",
             "a branch: lines, DC lines, transformers, windings, UPFCs, series reactances and switches, each kind in "
             "the order of the grid's list",
             make_rated_branch_info_csv, rated_branch_info, grid.branch_lists()),
      family(&G::nhvdc, "hvdc", "an HVDC line", make_branch_info_csv, branch_info, std::tie(grid.hvdc_lines)),
      family(&G::nvsc, "vsc", "a converter", make_branch_info_csv, branch_info, std::tie(grid.vscs)),
      family(&G::ngen, "generators", "a generator", make_injection_info_csv, injection_info, std::tie(grid.generators)),
      family(&G::nbatt, "batteries", "a battery", make_injection_info_csv, injection_info, std::tie(grid.batteries)),
      family(&G::nload, "load_like", "a load, static generator, external grid or current injection, in this order",
             make_injection_info_csv, injection_info, grid.load_like_lists()),
      family(&G::nshunt, "shunt_like", "a shunt, the controllable ones last", make_injection_info_csv, injection_info,
             grid.shunt_like_lists()),
      {&G::n_fluid_node, "fluid_nodes", "a reservoir", get_idtags(grid.fluid_nodes), {}},
      {&G::n_fluid_path, "fluid_paths", "a river or channel", get_idtags(grid.fluid_paths), {}},
      {&G::n_fluid_injection,
       "fluid_injections",
       "a turbine, pump or power-to-X plant, in this order",
       get_idtags(grid.fluid_turbines, grid.fluid_pumps, grid.fluid_p2xs),
       {}},
      family(&G::nfuels, "fuels", "a fuel", make_bus_info_csv, device_info, std::tie(grid.fuels)),
      family(&G::nemissions, "emissions", "a gas", make_bus_info_csv, device_info, std::tie(grid.emission_gases)),
      family(&G::ntech, "technologies", "a technology", make_bus_info_csv, device_info, std::tie(grid.technologies)),
  };
}

// The reference points into `families`, so the vector has to be kept: a temporary one would be
// gone after the call's full expression. A size without a family throws.
const DeviceFamily& find_family(const std::vector<DeviceFamily>& families, std::size_t CircuitSizes::* size) {
  const auto family = std::ranges::find(families, size, &DeviceFamily::size);
  if (family == families.end()) throw std::logic_error("device_families.cpp lacks the family of a series");
  return *family;
}

}  // namespace zelk

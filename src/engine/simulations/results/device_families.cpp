#include "engine/simulations/results/device_families.hpp"

#include "engine/grid/device_classes.hpp"
#include "engine/grid/device_tables.hpp"

namespace zelk {

namespace {

/// Of records without a bus, such as fuels.
template <typename T>
std::string record_table(const DeviceList<T>& records) {
  return make_bus_info_csv(describe_devices(device_info, records));
}

}  // namespace

std::vector<DeviceFamily> device_families(const MultiCircuit& grid) {
  using G = CircuitSizes;
  const auto loads = grid.load_like_lists();
  return {
      {&G::nbus, "buses", get_idtags(grid.buses), [&] { return make_bus_info_csv(get_bus_info(grid.buses)); }},
      {&G::nbr, "branches", grid.get_branch_idtags(),
       [&] { return make_rated_branch_info_csv(grid.get_rated_branch_info()); }},
      {&G::nhvdc, "hvdc", get_idtags(grid.hvdc_lines),
       [&] { return make_branch_info_csv(get_branch_info(grid.hvdc_lines)); }},
      {&G::nvsc, "vsc", get_idtags(grid.vscs), [&] { return make_branch_info_csv(get_branch_info(grid.vscs)); }},
      {&G::ngen, "generators", get_idtags(grid.generators),
       [&] { return make_injection_info_csv(get_injection_info(grid.generators)); }},
      {&G::nbatt, "batteries", get_idtags(grid.batteries),
       [&] { return make_injection_info_csv(get_injection_info(grid.batteries)); }},
      {&G::nload, "load_like", std::apply([](const auto&... lists) { return get_idtags(lists...); }, loads),
       [&grid] {
         return std::apply([](const auto&... lists) { return make_injection_info_csv(get_injection_info(lists...)); },
                           grid.load_like_lists());
       }},
      {&G::nshunt, "shunt_like", grid.get_shunt_idtags(),
       [&] { return make_injection_info_csv(grid.get_shunt_info()); }},
      {&G::n_fluid_node, "fluid_nodes", get_idtags(grid.fluid_nodes), {}},
      {&G::n_fluid_path, "fluid_paths", get_idtags(grid.fluid_paths), {}},
      {&G::n_fluid_injection,
       "fluid_injections",
       get_idtags(grid.fluid_turbines, grid.fluid_pumps, grid.fluid_p2xs),
       {}},
      {&G::nfuels, "fuels", get_idtags(grid.fuels), [&] { return record_table(grid.fuels); }},
      {&G::nemissions, "emissions", get_idtags(grid.emission_gases), [&] { return record_table(grid.emission_gases); }},
      {&G::ntech, "technologies", get_idtags(grid.technologies), [&] { return record_table(grid.technologies); }},
  };
}

}  // namespace zelk

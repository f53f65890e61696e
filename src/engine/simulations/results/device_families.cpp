#include "engine/simulations/results/device_families.hpp"

#include "engine/grid/device_classes.hpp"
#include "engine/grid/device_tables.hpp"

namespace zelk {

std::vector<DeviceFamily> device_families(const MultiCircuit& grid) {
  using G = CircuitSizes;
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
      {&G::nshunt, "shunt_like", grid.get_shunt_idtags(),
       [&] { return make_injection_info_csv(grid.get_shunt_info()); }},
  };
}

}  // namespace zelk

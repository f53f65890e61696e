#include "engine/compiler/compile.hpp"

#include <algorithm>
#include <format>

#include "engine/compiler/merged_buses.hpp"
#include "engine/compiler/start_voltages.hpp"

namespace zelk {

namespace {

/// Merges the buses that closed switches join. Only then is it known what holds the voltage of each.
void control_buses(Compilation& c) {
  std::vector<BusMode> given = c.circuit.bus_data.bus_types;
  std::ranges::replace(given, BusMode::PQ, BusMode{});
  merge_buses(c.circuit, given);
  const BusControl control = find_bus_control(c.circuit, given, &c.logger);
  control.apply_to(c.circuit.bus_data);
  if (!c.options.use_stored_guess) set_start_voltages(c, control);
}

}  // namespace

NumericalCircuit compile(const MultiCircuit& grid, Logger& logger, std::size_t t_idx, const CompileOptions& options) {
  if (t_idx >= std::max<std::size_t>(grid.nt, 1)) {
    throw std::out_of_range(std::format("Time step {} is beyond the {} steps of the grid", t_idx, grid.nt));
  }
  NumericalCircuit circuit(sizes_of(grid), grid.Sbase, static_cast<int>(t_idx));
  (options.texts ? *options.texts : GridTexts(grid)).name_elements(circuit);
  Compilation c{.grid = grid,
                .logger = logger,
                .t = t_idx,
                .options = options,
                .circuit = circuit,
                .bus_position = Positions<Bus>(grid.buses)};
  compile_buses(c);
  compile_loads(c);
  compile_shunts(c);
  compile_generators(c);
  compile_branches(c);
  compile_converters(c);
  compile_hvdc_lines(c);
  compile_fluid_devices(c);
  if (!grid.vscs.empty()) circuit.active_branch_data.any_pf_control = true;
  control_buses(c);
  return circuit;
}

}  // namespace zelk

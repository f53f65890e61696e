#include "engine/compiler/compile.hpp"

#include <format>

#include "engine/compiler/compilation.hpp"

namespace zelk {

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
                .bus_position = Positions<Bus>(grid.buses),
                .voltages = VoltageControl(circuit.bus_data, options.use_stored_guess, logger)};
  compile_buses(c);
  compile_loads(c);
  compile_shunts(c);
  compile_generators(c);
  compile_branches(c);
  compile_converters(c);
  compile_hvdc_lines(c);
  compile_fluid_devices(c);
  if (!grid.vscs.empty()) circuit.active_branch_data.any_pf_control = true;
  circuit.process_reducible_branches();
  return circuit;
}

}  // namespace zelk

#include "engine/compiler/compile.hpp"

#include <format>

#include "engine/compiler/compilation.hpp"

namespace zelk {

namespace {

CircuitSizes sizes_of(const MultiCircuit& grid) {
  const std::size_t with_fluids = grid.fluid_nodes.empty() ? 0 : 1;
  return {.nbus = grid.buses.size(),
          .nbr = grid.get_branch_number(),
          .nhvdc = grid.hvdc_lines.size(),
          .nvsc = grid.vscs.size(),
          .nload = grid.get_load_like_number(),
          .ngen = grid.generators.size(),
          .nbatt = grid.batteries.size(),
          .nshunt = grid.get_shunt_like_number(),
          .n_fluid_node = grid.fluid_nodes.size(),
          .n_fluid_path = with_fluids * grid.fluid_paths.size(),
          .n_fluid_turbine = with_fluids * grid.fluid_turbines.size(),
          .n_fluid_pump = with_fluids * grid.fluid_pumps.size(),
          .n_fluid_p2x = with_fluids * grid.fluid_p2xs.size()};
}

void name_elements(NumericalCircuit& circuit, const GridTexts& texts) {
  const auto name = [](auto& record, const ElementTexts& elements) {
    record.names = elements.names;
    record.idtag = elements.idtags;
  };
  name(circuit.bus_data, texts.buses);
  name(circuit.passive_branch_data, texts.branches);
  name(circuit.hvdc_data, texts.hvdc_lines);
  name(circuit.vsc_data, texts.vscs);
  name(circuit.generator_data, texts.generators);
  name(circuit.battery_data, texts.batteries);
  name(circuit.load_data, texts.loads);
  name(circuit.shunt_data, texts.shunts);
  if (circuit.fluid_node_data.nelm == 0) return;
  name(circuit.fluid_node_data, texts.fluid_nodes);
  name(circuit.fluid_path_data, texts.fluid_paths);
  name(circuit.fluid_turbine_data, texts.fluid_turbines);
  name(circuit.fluid_pump_data, texts.fluid_pumps);
  name(circuit.fluid_p2x_data, texts.fluid_p2xs);
}

}  // namespace

NumericalCircuit compile(const MultiCircuit& grid, Logger& logger, std::size_t t_idx, const CompileOptions& options) {
  if (t_idx >= std::max<std::size_t>(grid.nt, 1)) {
    throw std::out_of_range(std::format("Time step {} is beyond the {} steps of the grid", t_idx, grid.nt));
  }
  NumericalCircuit circuit(sizes_of(grid), grid.Sbase, static_cast<int>(t_idx));
  name_elements(circuit, options.texts ? *options.texts : GridTexts(grid));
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

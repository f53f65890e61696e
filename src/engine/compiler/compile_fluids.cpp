/*
 * Fills the records of fluid nodes, turbines, pumps, P2X units and paths. Nodes come first, then
 * position tables link each injection to its plant and generator, and each path to its two end
 * nodes. A link that is not found is logged as an error and its negative position is stored, while
 * contradictory limits are raised with a warning, so compilation goes on in both cases.
 */
#include <ranges>

#include "engine/compiler/compilation.hpp"
#include "engine/core/format.hpp"

namespace zelk {

namespace {

constexpr double m3_per_hm3 = 1e6;

/// Raises an upper limit that lies below the lower one.
void check_limits(Logger& logger, const char* message, const std::string& device, double lower, double& upper) {
  // Written as a negation so that a NaN on either side returns here and leaves the limit alone.
  // With lower 5 and upper 3, the warning quotes 3 and 5, and upper becomes 5.
  if (!(upper < lower)) return;
  logger.add_warning(message, device, zelk::format("{:f}", upper), zelk::format("{:f}", lower));
  upper = lower;
}

void compile_nodes(Compilation& c) {
  FluidNodeData& data = c.circuit.fluid_node_data;
  for (const auto& [i, node] : std::views::enumerate(c.grid.fluid_nodes)) {
    // Levels are converted once, so a max_level of 2 in the grid is stored as 2000000. The state
    // of charge limits, inflow and spillage cost are read at the current step without conversion.
    data.min_level[i] = node->min_level * m3_per_hm3;
    data.max_level[i] = node->max_level * m3_per_hm3;
    data.initial_level[i] = node->initial_level * m3_per_hm3;
    data.min_soc[i] = c.at(node->min_soc);
    data.max_soc[i] = c.at(node->max_soc);
    data.inflow[i] = c.at(node->inflow);
    data.spillage_cost[i] = c.at(node->spillage_cost);
    // This runs on the stored columns, so the warning quotes converted levels and the node in the
    // grid keeps its own limit.
    check_limits(*c.logger, "Fluid node max_level lower than min_level", node->name, data.min_level[i],
                 data.max_level[i]);
    check_limits(*c.logger, "Fluid node max_soc lower than min_soc", node->name, data.min_soc[i], data.max_soc[i]);
  }
}

}  // namespace

void compile_fluid_devices(Compilation& c) {
  const MultiCircuit& grid = c.grid;
  // Without nodes no link could be resolved, so the other fluid devices are not read and log no
  // errors.
  if (grid.fluid_nodes.empty()) return;
  compile_nodes(c);

  const Positions<FluidNode> node_position(grid.fluid_nodes);
  const Positions<Generator> generator_position(grid.generators);
  // Passes the position through unchanged, which lets a lookup be logged and stored in one
  // expression.
  const auto found = [&](std::int64_t position, const char* message, const std::string& device) {
    if (position < 0) c.logger->add_error(message, device);
    return position;
  };

  const auto compile_injections = [&](FluidInjectionData& data, const auto& devices) {
    for (const auto& [i, device] : std::views::enumerate(devices)) {
      data.efficiency[i] = device->efficiency;
      data.max_flow_rate[i] = device->max_flow_rate;
      data.plant_idx[i] = found(node_position[device->plant], "Fluid injection plant not found", device->name);
      data.generator_idx[i] =
          found(generator_position[device->generator], "Fluid injection generator not found", device->name);
    }
  };
  compile_injections(c.circuit.fluid_turbine_data, grid.fluid_turbines);
  compile_injections(c.circuit.fluid_pump_data, grid.fluid_pumps);
  compile_injections(c.circuit.fluid_p2x_data, grid.fluid_p2xs);

  FluidPathData& paths = c.circuit.fluid_path_data;
  for (const auto& [i, path] : std::views::enumerate(grid.fluid_paths)) {
    paths.source[i] = found(node_position[path->source], "Fluid path source not found", path->name);
    paths.target[i] = found(node_position[path->target], "Fluid path target not found", path->name);
    paths.min_flow[i] = path->min_flow;
    paths.max_flow[i] = path->max_flow;
    check_limits(*c.logger, "Fluid path max_flow lower than min_flow", path->name, paths.min_flow[i],
                 paths.max_flow[i]);
  }
}

}  // namespace zelk

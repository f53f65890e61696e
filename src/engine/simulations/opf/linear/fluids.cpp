// Water. Reservoirs are joined by rivers and channels; turbines, pumps and power-to-X plants tie them to generators,
// with a flow that is proportional to the power:
//
//     level(t) = level(t-1) + hours (inflow + flow_in + p2x_flow - spillage - flow_out)
//     flow_out = sum of the flows of the turbines       where a reservoir has any
//     flow_in = sum of the flows of the pumps           likewise
//     flow = max_flow_rate / (efficiency power_bound) |p|
//
// Levels are in units of 3600 m³, which is 1 m³/s for an hour: so all numbers of the model are of a size.
// Usual term: hydrothermal scheduling.

#include <algorithm>
#include <cmath>
#include <functional>
#include <map>

#include "engine/core/format.hpp"
#include "engine/simulations/opf/linear/infeasibility.hpp"
#include "engine/simulations/opf/linear/opf_step.hpp"

namespace zelk {

namespace {

const Meanings of_water{
    {"nodal_balance_", "the water of a reservoir", name_in(&Assets::fluid_nodes), RowUnit::Water, -1.0},
    {"turbine_river_", "the water of the turbines at a reservoir", name_in(&Assets::fluid_nodes)},
    {"pump_river_", "the water of the pumps at a reservoir", name_in(&Assets::fluid_nodes)},
    {"level_", "the levels of a reservoir", name_in(&Assets::fluid_nodes)},
};

/// m³/s for each per unit of the generator's power; 0 where the data make no sense.
double hydro_coefficient(Logger& log, const std::string& kind, double flow_rate, double efficiency, double power_bound,
                         double Sbase) {
  const auto refuse = [&](const std::string& what, double value) {
    log.add_error("Invalid " + what + " for hydro OPF coefficient", "", zelk::format("{:f}", value), "0.000000");
    return 0.0;
  };
  const auto is_positive = [](double value) { return std::isfinite(value) && value > 0.0; };
  if (!std::isfinite(flow_rate) || flow_rate < 0.0) return refuse(kind + " flow rate", flow_rate);
  if (!is_positive(efficiency)) return refuse(kind + " efficiency", efficiency);
  if (!is_positive(power_bound)) return refuse(kind + " generator power bound", power_bound);
  return flow_rate / (efficiency * (power_bound / Sbase));
}

void add_reservoirs(OpfStep& step) {
  const FluidNodeData& nodes = step.nc.fluid_node_data;
  FluidNodeVars& vars = step.vars.fluid_node_vars;
  for (std::size_t i = 0; i < nodes.nelm; ++i) {
    const LpVarPtr spillage = step.add_var("NodeSpillage_", i, 0.0, lp_infinity);
    vars.spillage[i] = spillage;
    step.objective.addTerm(*spillage, step.per_unit(nodes.spillage_cost[i]));
    const double lowest = nodes.min_soc[i] * nodes.max_level[i];
    // A reservoir that begins below its lowest level may stay there.
    const LpVarPtr level =
        step.add_dependent_var("level_", i, std::min(lowest, step.last.stored().reservoirs[i]) / volume_unit,
                               nodes.max_soc[i] * nodes.max_level[i] / volume_unit);
    level->is_stored = true;
    vars.current_level[i] = volume_unit * level;
    if (nodes.min_level[i] > lowest) {
      step.log.add_error("Node SOC is below the allowed minimum level", nodes.names[i], zelk::format("{:f}", lowest),
                         zelk::format("{:f}", nodes.min_level[i]), "FluidNode");
    }
  }
}

void add_paths(OpfStep& step) {
  const FluidPathData& paths = step.nc.fluid_path_data;
  FluidNodeVars& vars = step.vars.fluid_node_vars;
  for (std::size_t i = 0; i < paths.nelm; ++i) {
    const LpVarPtr flow = step.add_var("hflow_", i, paths.min_flow[i], paths.max_flow[i]);
    step.vars.fluid_path_flow[i] = flow;
    if (paths.source[i] < 0 || paths.target[i] < 0) {
      step.log.add_error("Skipping fluid path with unresolved endpoint", paths.names[i]);
      continue;
    }
    vars.flow_in[paths.target[i]] += LpExp(flow);
    vars.flow_out[paths.source[i]] += LpExp(flow);
  }
}

struct PlantKind {
  const char* name;  // as messages have it
  const char* generator_name;
  bool draws_power;
  std::size_t first;  // its place among all injections
};

/// Ties the plants of a kind to their generators. `take` gets the reservoir and the flow of each.
void add_plants(OpfStep& step, const FluidInjectionData& plants, const PlantKind& kind,
                const std::function<void(std::size_t, const LpExp&)>& take) {
  const GeneratorData& generators = step.nc.generator_data;
  for (std::size_t i = 0; i < plants.nelm; ++i) {
    const arma::sword node = plants.plant_idx[i];
    const arma::sword generator = plants.generator_idx[i];
    if (node < 0 || generator < 0) {
      step.log.add_error(zelk::format("Skipping {} with unresolved plant or generator", kind.name), plants.names[i]);
      continue;
    }
    // A plant that draws power has a negative one. It moves the more fluid, the better it is.
    const double bound = kind.draws_power ? std::abs(generators.pmin[generator]) : generators.pmax[generator];
    const double efficiency = kind.draws_power ? 1.0 / plants.efficiency[i] : plants.efficiency[i];
    const double coefficient =
        hydro_coefficient(step.log, kind.name, plants.max_flow_rate[i], efficiency, bound, step.nc.Sbase);
    const LpExp flow = (kind.draws_power ? -coefficient : coefficient) * step.vars.gen_vars.p[generator].toExp();
    step.vars.fluid_injection_flow[kind.first + i] = flow;
    take(node, flow);
    const double wrong = kind.draws_power ? generators.pmax[generator] : -generators.pmin[generator];
    if (wrong > 0.0) {
      step.log.add_error(zelk::format("{} generator {} is not possible", kind.generator_name,
                                      kind.draws_power ? "pmax > 0" : "pmin < 0"),
                         generators.names[generator], zelk::format("{:f}", kind.draws_power ? wrong : -wrong),
                         "0.000000");
    }
  }
}

void add_balances(OpfStep& step) {
  const FluidNodeData& nodes = step.nc.fluid_node_data;
  FluidNodeVars& vars = step.vars.fluid_node_vars;
  for (std::size_t i = 0; i < nodes.nelm; ++i) {
    const auto at = [&](const LpAtoms& of) { return of[i].toExp(); };
    const LinearOpfVars* last = step.last.tied_vars();
    const LpExp before = last ? last->fluid_node_vars.current_level[i].toExp() : step.last.stored().reservoirs[i];
    const LpExp gain = nodes.inflow[i] + at(vars.flow_in) + at(vars.p2x_flow) - at(vars.spillage) - at(vars.flow_out);
    vars.node_balance[i] =
        step.add_cst("nodal_balance_", i, (at(vars.current_level) - before) / volume_unit == step.hours * gain);
  }
}

}  // namespace

void add_fluid_network(OpfStep& step) {
  const NumericalCircuit& nc = step.nc;
  FluidNodeVars& vars = step.vars.fluid_node_vars;
  add_reservoirs(step);
  add_paths(step);

  std::map<std::size_t, LpExp> turbined;
  add_plants(step, nc.fluid_turbine_data, {"turbine", "Turbine", false, 0},
             [&](std::size_t node, const LpExp& flow) { turbined[node] += flow; });
  for (const auto& [node, flow] : turbined) {
    step.add_cst("turbine_river_", node, vars.flow_out[node] - flow == 0.0);
  }
  std::map<std::size_t, LpExp> pumped;
  const std::size_t turbines = nc.fluid_turbine_data.nelm;
  add_plants(step, nc.fluid_pump_data, {"pump", "Pump", true, turbines},
             [&](std::size_t node, const LpExp& flow) { pumped[node] += flow; });
  for (const auto& [node, flow] : pumped) {
    step.add_cst("pump_river_", node, vars.flow_in[node] - flow == 0.0);
  }
  add_plants(step, nc.fluid_p2x_data, {"p2x", "P2X", true, turbines + nc.fluid_pump_data.nelm},
             [&](std::size_t node, const LpExp& flow) { vars.p2x_flow[node] += flow; });
  add_balances(step);
}

}  // namespace zelk

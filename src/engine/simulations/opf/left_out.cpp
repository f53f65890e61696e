/*
 * Tells the user which parts of a grid or of the options an optimal power flow ignores. There is
 * one entry point for the linear and one for the AC formulation, and both share the helpers for
 * water, negative poles and dark islands. They read the circuit and the options and write to the
 * log alone. The linear one stops early when the network is left out, since its remaining checks
 * concern what a network has.
 */
#include "engine/simulations/opf/left_out.hpp"

#include <algorithm>

#include "engine/simulations/power_flow/hvdc_links.hpp"

namespace zelk {

namespace {

// The linear side calls this only without a network, the AC side at each call.
void report_water(const NumericalCircuit& nc, Logger& log) {
  if (nc.fluid_node_data.nelm == 0) return;
  log.add_warning(
      "Water is left out, and turbines may use more than there is: the linear optimal power flow with a network "
      "counts it");
}

void report_negative_poles(const VscData& converters, Logger& log) {
  // An index of 0 or more means that the negative pole has a bus. Converters out of service don't
  // count.
  if (!arma::any(converters.F_dcn.elem(arma::find(converters.active)) >= 0)) return;
  log.add_warning("The negative poles of converters are left out: all power takes the positive ones");
}

/// A plan needs nothing that holds a voltage.
void report_dark_islands(const NumericalCircuit& nc, Logger& log) {
  const HvdcData& lines = nc.hvdc_data;
  const Flags joining = nc.get_joining_elements(lines);
  // Without a joining line there is nothing to tell, and the search for fed buses is spared.
  if (!arma::any(joining)) return;
  const Bits fed = find_fed_buses(nc);
  for (std::size_t k = 0; k < lines.nelm; ++k) {
    // Both ends have to be fed: one dark end is enough for a warning, which names the line.
    if (!joining[k] || (fed[lines.F[k]] && fed[lines.T[k]])) continue;
    log.add_warning("An HVDC line ends in an island without a voltage source: a power flow leaves it dark",
                    lines.names[k]);
  }
}

/// All that reaches a node with pumps is pumped, and all that leaves one with turbines drives these: a river between
/// such nodes does both, and one that ends beside a channel of the pumps flows as little as these lift.
void report_rivers(const NumericalCircuit& nc, Logger& log) {
  const FluidPathData& paths = nc.fluid_path_data;
  const auto has = [](const FluidInjectionData& plants, arma::sword node) {
    return arma::any(plants.plant_idx == node);
  };
  for (std::size_t i = 0; i < paths.nelm; ++i) {
    const arma::sword target = paths.target[i];
    // Only rivers with a node at both ends, and with pumps at the lower one, can be affected.
    if (paths.source[i] < 0 || target < 0 || !has(nc.fluid_pump_data, target)) continue;
    // The count includes this river itself, so 1 means that no other path ends here. Such a river
    // is fine unless turbines stand at its source; where two rivers reach the pumps, both are
    // reported.
    const bool is_alone = arma::accu(paths.target == target) == 1;
    if (is_alone && !has(nc.fluid_turbine_data, paths.source[i])) continue;
    log.add_warning(
        "A river that reaches a node with pumps carries what these lift: give the pumps a node of their own",
        paths.names[i]);
  }
}

bool loses_power(const HvdcData& lines) {
  constexpr double of_a_short_line = 1e-6;  // ohm; new lines have next to nothing
  return arma::any(lines.r.elem(arma::find(lines.active)) > of_a_short_line);
}

// The sum has to be evaluated first, because an unevaluated Armadillo expression has no `elem`.
bool loses_power(const VscData& converters) {
  return arma::any(
      (converters.alpha1 + converters.alpha2 + converters.alpha3).eval().elem(arma::find(converters.active)) > 0.0);
}

}  // namespace

void report_left_out_by_linear_opf(const NumericalCircuit& nc, const OptimalPowerFlowOptions& options, Logger& log) {
  const GeneratorData& generators = nc.generator_data;
  // Only units that are in service and free to be planned count, and a coefficient of 0 is no
  // curve.
  const arma::vec curves = generators.cost_2.elem(arma::find(generators.active != 0 && generators.dispatchable != 0));
  const bool has_curves = arma::any(curves) && !options.use_glsk_as_cost;
  // These two modes are asked about first: for them, the advice to set `quadratic_costs` in the
  // next branch would be of no help.
  if (has_curves && (options.dispatch_mode == OpfDispatchMode::InterAreaRedispatch ||
                     options.dispatch_mode == OpfDispatchMode::GenerationExpansionPlanning)) {
    log.add_warning("Quadratic costs are left out: this dispatch mode has none");
  } else if (has_curves && !options.quadratic_costs) {
    log.add_warning("Quadratic costs are left out: quadratic_costs=True counts them");
  }
  if (options.ramp_constraints && options.dispatch_mode == OpfDispatchMode::InterAreaRedispatch) {
    log.add_warning("Ramps are left out: this dispatch mode has none");
  }
  if (arma::any(nc.battery_data.cost_2)) log.add_warning("Quadratic costs of batteries are left out");
  // The elementwise product is nonzero only where a battery is both in service and a candidate.
  if (options.dispatch_mode == OpfDispatchMode::GenerationExpansionPlanning &&
      arma::any(nc.battery_data.active % nc.battery_data.investment_candidate)) {
    log.add_warning("Batteries that are candidates are used without being paid for: only generators are built");
  }
  // Costs, ramps and candidates matter with or without a network, so they are dealt with above.
  // Poles, islands, rivers and losses are skipped from here on.
  if (options.zonal_grouping != ZonalGrouping::NoGrouping) {
    report_water(nc, log);
    return;
  }
  report_negative_poles(nc.vsc_data, log);
  report_dark_islands(nc, log);
  report_rivers(nc, log);
  if (arma::any(nc.fluid_turbine_data.max_flow_rate == 0.0)) {
    log.add_warning("A turbine without `max_flow_rate` takes no water for its power");
  }
  if (loses_power(nc.hvdc_data) || loses_power(nc.vsc_data)) {
    log.add_info("Losses of HVDC lines and converters are left out: a power flow counts them");
  }
}

void report_left_out_by_ac_opf(const NumericalCircuit& nc, const OptimalPowerFlowOptions& options, Logger& log) {
  report_water(nc, log);
  report_negative_poles(nc.vsc_data, log);
  report_dark_islands(nc, log);
  if (arma::any(nc.battery_data.active)) {
    log.add_warning("Batteries keep their given power: the linear optimal power flow plans when they charge");
  }
  if (std::ranges::contains(nc.shunt_data.control_mode, ShuntControlMode::Discrete)) {
    log.add_info("Shunts in the mode Discrete keep their present step: a power flow switches them");
  }
  // Each entry pairs a condition with its message. They are independent of each other, so one call
  // may give several warnings.
  const std::pair<bool, const char*> asked_for[] = {
      {options.ramp_constraints, "Ramps are left out: each time step is planned by itself"},
      {options.consider_contingencies, "Contingencies are left out: the linear optimal power flow considers them"},
      {options.area_spinning_reserve, "Spinning reserves are left out: the linear optimal power flow holds them"},
      {options.dispatch_mode != OpfDispatchMode::Normal,
       "The dispatch mode is left out: the linear optimal power flow has others than Normal"},
      {options.zonal_grouping != ZonalGrouping::NoGrouping, "The network counts: the linear one can go without it"},
      {options.skip_generation_limits, "Units keep to their limits: the linear optimal power flow can skip them"},
      {options.use_glsk_as_cost, "Shift keys are left out: costs are those of the units"},
  };
  for (const auto& [is_asked_for, message] : asked_for) {
    if (is_asked_for) log.add_warning(message);
  }
  // Only the lines are asked about here, whereas the linear side includes the converters.
  if (loses_power(nc.hvdc_data)) log.add_info("Losses of HVDC lines are left out: a power flow counts them");
}

}  // namespace zelk

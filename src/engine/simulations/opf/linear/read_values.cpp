/*
 * Turns the solution of one step into column t of the results. Each series is evaluated from its
 * atoms and scaled from per unit by Sbase, or by 1 where the model already holds the final unit.
 * Prices come from the duals of the bus and fluid balances instead. Later parts build on earlier
 * ones: shutdowns need the states just read, and system totals need the filled results.
 */
#include "engine/simulations/opf/linear/read_values.hpp"

#include <algorithm>
#include <cmath>
#include <limits>
#include <stdexcept>

#include "engine/compiler/branch_data.hpp"

namespace zelk {

namespace {

/// What one more unit of load costs at a bus. Where all that its balance ties together rests at a limit, as a unit
/// alone does, every lower price would do as well.
double price_of(const LpAtom& balance, const LpResult& solution) {
  const double price = balance.eval(solution, true);
  // Only a balance that became a row has columns to look at; any other keeps the price it
  // evaluates to.
  const auto* row = std::get_if<LpCstPtr>(&balance.value);
  if (!row) return price;
  double missing = std::numeric_limits<double>::infinity();
  for (const auto& [column, factor] : (*row)->expr.coefficients) {
    // The reduced cost per unit of balance is how far the price may rise before this column moves.
    // With a price of 20 and quotients of 30 and 45, the smaller one lifts it to 50. A column
    // between its limits has a reduced cost of 0 and so leaves the price as it is.
    const double by_price = solution.col_dual[column] / factor;
    if (by_price >= 0.0) missing = std::min(missing, by_price);
  }
  // Without a quotient of 0 or more, missing is still infinite and must not be added.
  return std::isfinite(missing) ? price + missing : price;
}

}  // namespace

void read_linear_opf_values(const LinearOpfVars& vars, const LpResult& solution, double hours,
                            const UnitAssociations& associations, double Sbase, OptimalPowerFlowResults& results,
                            std::size_t t) {
  const auto at = [&](const LpAtoms& atoms, std::size_t i) { return atoms[i].eval(solution); };
  const auto read = [&](arma::mat& to, const LpAtoms& atoms, double unit) {
    // A list of another length would leave rows unwritten or write past the matrix.
    if (atoms.size() != to.n_rows) throw std::logic_error("A series of the dispatch names the wrong family of devices");
    for (std::size_t i = 0; i < atoms.size(); ++i) to(i, t) = unit * at(atoms, i);
  };
  const auto read_states = [&](arma::umat& to, const LpAtoms& atoms) {
    // Solvers meet integers only within a tolerance: a cast alone would turn 0.9999999 into 0.
    for (std::size_t i = 0; i < atoms.size(); ++i) to(i, t) = static_cast<arma::uword>(std::lround(at(atoms, i)));
  };

  const BusVars& buses = vars.bus_vars;
  for (std::size_t i = 0; i < buses.count; ++i) {
    results.voltage(i, t) = std::polar(at(buses.vm, i), at(buses.va, i));
    results.Sbus(i, t) = Sbase * at(buses.bus_injection, i);
    // The model counts costs for the whole step, so a dual of 100 over 2 hours is a price of 50.
    // Sbase cancels, as it divides both powers and costs.
    results.bus_shadow_prices(i, t) = price_of(buses.kirchhoff[i], solution) / hours;
  }
  read(results.nodal_capacity, vars.nodal_capacity, Sbase);
  read(results.load_power, vars.load_vars.p, Sbase);
  read(results.load_shedding, vars.load_vars.shedding, Sbase);
  read(results.load_shedding_cost, vars.load_vars.cost, Sbase);

  const GenerationVars& generators = vars.gen_vars;
  read(results.generator_power, generators.p, Sbase);
  read(results.generator_shedding, generators.shedding, Sbase);
  read(results.generator_reserve, generators.reserve, Sbase);
  read(results.generator_cost, generators.cost, Sbase);
  read_states(results.generator_producing, generators.producing);
  for (std::size_t i = 0; i < generators.count; ++i) {  // find_starts says which of them stop at this step
    // A state that is a constant was not the model's choice, so a unit fixed at 0 isn't marked.
    const bool may_stop = std::holds_alternative<LpVarPtr>(generators.producing[i].value);
    results.generator_shutting_down(i, t) = may_stop && results.generator_producing(i, t) == 0;
  }
  read_states(results.generator_invested, generators.invested);
  read(results.battery_power, vars.battery_vars.p, Sbase);
  read(results.battery_energy, vars.battery_vars.e, Sbase);

  const BranchVars& branches = vars.branch_vars;
  for (std::size_t i = 0; i < branches.count; ++i) {
    const double flow = Sbase * at(branches.flows, i);
    results.Sf(i, t) = flow;
    // The far end mirrors the near one, 80 and -80; losses have a series of their own.
    results.St(i, t) = -flow;
    results.loading(i, t) = flow / (branches.rates[i] + no_linear_rating);
    // One signed number for both directions: at an Sbase of 100, a slack of 0.1 gives 10 if
    // positive and -10 if negative.
    results.overloads(i, t) = Sbase * (at(branches.flow_slack_pos, i) - at(branches.flow_slack_neg, i));
  }
  read(results.losses, branches.losses, Sbase);
  read(results.tap_angle, branches.tap_angles, 1.0);
  read(results.overloads_cost, branches.overload_cost, Sbase);

  const auto read_links = [&](arma::mat& flow, arma::mat& loading, const ConverterVars& links) {
    read(flow, links.flows, Sbase);
    for (std::size_t i = 0; i < flow.n_rows; ++i) loading(i, t) = flow(i, t) / (links.rates[i] + no_linear_rating);
  };
  read_links(results.hvdc_Pf, results.hvdc_loading, vars.hvdc_vars);
  read_links(results.vsc_Pf, results.vsc_loading, vars.vsc_vars);

  const FluidNodeVars& nodes = vars.fluid_node_vars;
  read(results.fluid_node_current_level, nodes.current_level, 1.0);
  read(results.fluid_node_flow_in, nodes.flow_in, 1.0);
  read(results.fluid_node_flow_out, nodes.flow_out, 1.0);
  read(results.fluid_node_p2x_flow, nodes.p2x_flow, 1.0);
  read(results.fluid_node_spillage, nodes.spillage, 1.0);
  for (std::size_t i = 0; i < nodes.count; ++i) {
    // Costs in the model are divided by Sbase, which this factor undoes. Unlike bus prices, the
    // value isn't divided by hours.
    results.fluid_node_fluid_value(i, t) = -Sbase / volume_unit * nodes.node_balance[i].eval(solution, true);
  }
  read(results.fluid_path_flow, vars.fluid_path_flow, 1.0);
  read(results.fluid_injection_flow, vars.fluid_injection_flow, 1.0);
  // Gets no variables, only the results, so it has to come after all reads of this step.
  add_up_system(associations, results, t);
}

}  // namespace zelk

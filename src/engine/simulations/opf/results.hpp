/*
 * Holds what an optimal power flow finds, mostly as matrices with a row for each device and a
 * column for each time step. `series()` ties such a matrix to its names, its row count and its
 * description, and the constructor and `clear_step` work through that list. Members outside it,
 * such as `converged` and the two system costs, have to be sized and cleared by name. Once the
 * columns of units and loads are filled for a step, `add_up_system` derives the system values from
 * them, and the table functions read a single column.
 */
#pragma once

#include "engine/core/results.hpp"
#include "engine/simulations/results/series.hpp"

namespace zelk {

/// What an optimal power flow has found for each time step of a grid. Steps that were not asked for are zero.
class OptimalPowerFlowResults : public ResultsTemplate {
 public:
  // Row counts of the matrices come from here, through the pointers to members in `series()`.
  CircuitSizes sizes;

  // Complex, in per unit: the bus table takes modulus and angle from it when it is printed, so
  // neither is stored apart.
  arma::cx_mat voltage;
  arma::cx_mat Sbus;
  arma::mat bus_shadow_prices;
  arma::mat nodal_capacity;  // a row for each capacity node that the study was asked for
  // Both ends count power into the branch. With 100 MW entering at the from end and 98 MW leaving
  // at the to end, the real parts are 100 here and -98 in `St`, and their sum is the 2 MW lost.
  arma::cx_mat Sf;
  arma::cx_mat St;
  // A fraction, not a percentage: 0.85 is printed as 85 by the branch table. Take the absolute
  // value before comparing it with a limit, since it can carry a sign.
  arma::mat loading;
  arma::mat losses;
  // Stays in radians even in the branch table, while that of the buses turns the voltage angles
  // into degrees.
  arma::mat tap_angle;
  arma::mat tap_module;
  arma::mat overloads;
  arma::mat overloads_cost;
  // One value for each branch, the same for the whole study; that is why `clear_step` leaves it
  // alone.
  arma::vec rates;
  arma::vec contingency_rates;
  // These three lists are not in `series()` and have no column for a step, so `clear_step` does
  // not remove the entries of the step that it empties.
  std::vector<arma::vec> contingency_flows_list;
  std::vector<arma::uvec> contingency_indices_list;
  std::vector<arma::vec> contingency_flows_slacks_list;
  arma::mat hvdc_Pf;
  arma::mat hvdc_loading;
  // Positive where the converter draws from its DC bus. One that moves 50 MW to the AC side and
  // loses 1 MW has 50 here and -49 in `vsc_Pt`.
  arma::mat vsc_Pf;
  arma::mat vsc_Pt;
  arma::mat vsc_Qt;
  arma::mat vsc_It;
  arma::mat vsc_loading;
  // Counts what is received, the opposite direction to `generator_power`: a static generator that
  // feeds in 5 MW shows as -5.
  arma::mat load_power;
  arma::mat load_shedding;
  // Enters the total cost of the system together with `generator_cost`, so it must be filled
  // before `add_up_system` runs for the step.
  arma::mat load_shedding_cost;
  // Rows follow the order of the generators in the grid. `UnitAssociations` numbers its columns
  // the same way, and the products in `add_up_system` rely on it.
  arma::mat generator_power;
  arma::mat generator_reactive_power;
  arma::mat generator_shedding;
  arma::mat generator_reserve;
  arma::mat generator_cost;
  // The commitment and investment flags are unsigned integers rather than doubles, which is also
  // why the tables print them as 0 or 1 without decimals.
  arma::umat generator_producing;
  arma::umat generator_starting_up;
  arma::umat generator_shutting_down;
  arma::umat generator_invested;
  arma::mat shunt_like_reactive_power;
  // Counts towards `power_by_technology` but not towards the energy by which `system_energy_cost`
  // is divided. A charging battery lowers the power of its technology.
  arma::mat battery_power;
  arma::mat battery_energy;
  arma::umat battery_invested;
  // A volume, while the flows below are rates. A net inflow of 1 m³/s over a step of one hour
  // raises the level by 3600 m³.
  arma::mat fluid_node_current_level;
  arma::mat fluid_node_flow_in;
  arma::mat fluid_node_flow_out;
  arma::mat fluid_node_p2x_flow;
  arma::mat fluid_node_spillage;
  arma::mat fluid_node_fluid_value;
  arma::mat fluid_path_flow;
  arma::mat fluid_injection_flow;
  // 0 until a study sets it, so a step that was not asked for reads as not converged, and its
  // zeros can be told from a solution.
  arma::uvec converged;
  arma::mat system_fuel;
  arma::mat system_emissions;
  // Total cost over generator power: 5000 per hour at 100 MW gives 50. It is 0 where the
  // generators' sum is 0, instead of a division by zero.
  arma::vec system_energy_cost;        // per MWh
  // Generator costs plus the cost of shed load; values that are not finite are left out of the
  // sum.
  arma::vec system_total_energy_cost;  // per hour
  // Generators and batteries together, weighted by their shares in each technology. A unit with
  // shares of 0.5 in two technologies adds half its power to both rows.
  arma::mat power_by_technology;

  /// Of all time steps, or of the number `studied`: see `size_series`.
  OptimalPowerFlowResults(const CircuitSizes& sizes, const arma::vec& time_array,
                          const std::optional<ClusteringResults>& clustering_results = {},
                          std::optional<std::size_t> studied = {});

  // Counts the time stamps of the grid, not the steps that were studied; those may be fewer.
  std::size_t step_count() const { return time_array.n_elem; }

  /// Makes all values of a step zero, as if it hadn't been asked for.
  void clear_step(std::size_t t);

  // The one list that sizing, clearing and other generic code go through. An entry gives the
  // member's name, a second name in lower case, the matrix, the count that sets its rows, and a
  // text for users. The names are plain strings that the compiler does not compare with the
  // member, so a renamed member needs both looked at.
  static constexpr auto series() {
    using R = OptimalPowerFlowResults;
    using G = CircuitSizes;
    // A tuple rather than an array, because real, complex and unsigned matrices make entries of
    // different types. Code that visits them therefore needs a generic lambda, as in `clear_step`.
    return std::tuple{
        Series{"voltage", "bus_voltage", &R::voltage, &G::nbus,
               "Voltage of each bus (pu). In the linear optimal power flow, AC buses have 1 at their angle."},
        Series{"Sbus", "bus_sbus", &R::Sbus, &G::nbus,
               "What units feed in at each bus, less what loads and shunts draw (MVA)."},
        Series{"bus_shadow_prices", "bus_shadow_prices", &R::bus_shadow_prices, &G::nbus,
               "Price of each bus: what one more MWh there would cost. Without a network, the first bus has that of "
               "all. Those of the AC optimal power flow are up to 1 % off at the default tolerance: "
               "`ips_tolerance=1e-6` costs little."},
        Series{"Sf", "branch_sf", &R::Sf, &G::nbr, "Power into each branch at its from end (MVA)."},
        Series{"St", "branch_st", &R::St, &G::nbr, "Power into each branch at its to end (MVA)."},
        Series{
            "loading", "branch_loading", &R::loading, &G::nbr,
            "Loading of each branch at its from end: 1 at its rating, which limits both ends. The linear optimal power "
            "flow gives it the sign of `Sf`."},
        Series{"losses", "branch_losses", &R::losses, &G::nbr,
               "Losses of each branch (MW). The linear optimal power flow has them with `add_losses_approximation` "
               "alone."},
        Series{"tap_angle", "branch_tap_angle", &R::tap_angle, &G::nbr,
               "Phase shift of each branch (rad): a positive one makes the to end lag."},
        Series{"tap_module", "branch_tap_module", &R::tap_module, &G::nbr,
               "Tap ratio of each branch at its from end (pu). 0 in the linear optimal power flow."},
        Series{"overloads", "branch_overloads", &R::overloads, &G::nbr,
               "What each branch carries beyond its rating (MW): negative where power flows from its from end."},
        Series{"overloads_cost", "branch_overloads_cost", &R::overloads_cost, &G::nbr,
               "Cost of these overloads (per hour)."},
        Series{"hvdc_Pf", "hvdc_pf", &R::hvdc_Pf, &G::nhvdc, "Power into each HVDC line at its from end (MW)."},
        Series{"hvdc_loading", "hvdc_loading", &R::hvdc_loading, &G::nhvdc,
               "Loading of each HVDC line: 1 at its rating, with the sign of its power."},
        Series{"vsc_Pf", "vsc_pf", &R::vsc_Pf, &G::nvsc, "Power that each converter takes from its DC bus (MW)."},
        Series{"vsc_Pt", "vsc_pt", &R::vsc_Pt, &G::nvsc,
               "Power that each converter takes from its AC bus (MW). 0 in the linear optimal power flow."},
        Series{"vsc_Qt", "vsc_qt", &R::vsc_Qt, &G::nvsc,
               "Reactive power that each converter takes from its AC bus (MVAr)."},
        Series{"vsc_It", "vsc_it", &R::vsc_It, &G::nvsc, "Current of each converter on its AC side (pu)."},
        Series{
            "vsc_loading", "vsc_loading", &R::vsc_loading, &G::nvsc,
            "Loading of each converter: 1 at its rating. The linear optimal power flow gives it the sign of `vsc_Pf`."},
        Series{"load_power", "load_like_power", &R::load_power, &G::nload,
               "Power that each load receives (MW): negative for what feeds in, such as a static generator."},
        Series{"load_shedding", "load_like_shedding", &R::load_shedding, &G::nload,
               "Power that each load does not receive, or a static generator not feed in (MW)."},
        Series{"load_shedding_cost", "load_like_shedding_cost", &R::load_shedding_cost, &G::nload,
               "What that costs (per hour), by the `cost` of the load."},
        Series{"generator_power", "generator_power", &R::generator_power, &G::ngen,
               "Power that each generator feeds in (MW)."},
        Series{"generator_reactive_power", "generator_reactive_power", &R::generator_reactive_power, &G::ngen,
               "Reactive power that each generator feeds in (MVAr). 0 in the linear optimal power flow."},
        Series{"generator_shedding", "generator_shedding", &R::generator_shedding, &G::ngen,
               "What each generator without `enabled_dispatch` doesn't feed in of its `P` (MW)."},
        Series{"generator_reserve", "generator_reserve", &R::generator_reserve, &G::ngen,
               "Spinning reserve that each generator holds (MW)."},
        Series{
            "generator_cost", "generator_cost", &R::generator_cost, &G::ngen,
            "Cost of each generator (per hour), with what it costs to start and stop. In the linear optimal power flow "
            "`Cost2` counts with `quadratic_costs` alone."},
        Series{"generator_producing", "generator_producing", &R::generator_producing, &G::ngen,
               "With unit commitment: 1 where a generator runs."},
        Series{"generator_starting_up", "generator_starting_up", &R::generator_starting_up, &G::ngen,
               "With unit commitment: 1 where a generator starts. Before the first step all of them run."},
        Series{"generator_shutting_down", "generator_shutting_down", &R::generator_shutting_down, &G::ngen,
               "With unit commitment: 1 where a generator stops."},
        Series{"generator_invested", "generator_invested", &R::generator_invested, &G::ngen,
               "With expansion planning: 1 where a generator stands, 0 where it is a candidate that is not built."},
        Series{"shunt_like_reactive_power", "shunt_like_reactive_power", &R::shunt_like_reactive_power, &G::nshunt,
               "Reactive power that each controllable shunt feeds in (MVAr): positive for a capacitor. Fixed shunts "
               "have 0."},
        Series{"battery_power", "battery_power", &R::battery_power, &G::nbatt,
               "Power that each battery feeds in (MW); negative where it charges."},
        Series{"battery_energy", "battery_energy", &R::battery_energy, &G::nbatt,
               "Energy that each battery holds at the end of the step (MWh). 0 in the AC optimal power flow."},
        Series{"battery_invested", "battery_invested", &R::battery_invested, &G::nbatt,
               "Room for whether each battery is built. No study fills it."},
        Series{"fluid_node_current_level", "fluid_node_current_level", &R::fluid_node_current_level, &G::n_fluid_node,
               "Water in each reservoir at the end of the step (m³)."},
        Series{"fluid_node_flow_in", "fluid_node_flow_in", &R::fluid_node_flow_in, &G::n_fluid_node,
               "Water that reaches each reservoir through rivers and channels (m³/s)."},
        Series{"fluid_node_flow_out", "fluid_node_flow_out", &R::fluid_node_flow_out, &G::n_fluid_node,
               "Water that leaves it through them (m³/s)."},
        Series{"fluid_node_p2x_flow", "fluid_node_p2x_flow", &R::fluid_node_p2x_flow, &G::n_fluid_node,
               "What power-to-X plants add to it (m³/s)."},
        Series{"fluid_node_spillage", "fluid_node_spillage", &R::fluid_node_spillage, &G::n_fluid_node,
               "Water that it spills (m³/s)."},
        Series{"fluid_node_fluid_value", "fluid_node_fluid_value", &R::fluid_node_fluid_value, &G::n_fluid_node,
               "What one more m³ in it would be worth."},
        Series{"fluid_path_flow", "fluid_path_flow", &R::fluid_path_flow, &G::n_fluid_path,
               "Flow of each river and channel (m³/s)."},
        Series{"fluid_injection_flow", "fluid_injection_flow", &R::fluid_injection_flow, &G::n_fluid_injection,
               "Flow through each turbine, pump and power-to-X plant (m³/s)."},
        Series{"system_fuel", "system_fuel", &R::system_fuel, &G::nfuels,
               "Use of each fuel (per hour), in the unit that its associations count in."},
        Series{"system_emissions", "system_emissions", &R::system_emissions, &G::nemissions,
               "Emission of each gas (per hour), in the unit that its associations count in."},
        Series{"power_by_technology", "power_by_technology", &R::power_by_technology, &G::ntech,
               "Power that the units of each technology feed in (MW)."},
    };
  }
};

/// Throws std::out_of_range unless there is a time stamp of step `t`.
void require_step(std::uint64_t t, const arma::vec& time_array);

}  // namespace zelk

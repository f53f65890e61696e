#pragma once

#include <armadillo>

#include "engine/compiler/circuit_sizes.hpp"
#include "engine/lp/atom.hpp"

namespace zelk {

// The quantities of one step of a linear optimal power flow, with an entry for each device. It is a number until a
// block makes it a variable, an expression or a constraint: 0 for a device out of service. Powers are per unit, angles
// in radians.

using LpAtoms = std::vector<LpAtom>;

struct BusVars {
  std::size_t count;
  LpAtoms va = LpAtoms(count);             // angle of an AC bus
  LpAtoms vm = LpAtoms(count);             // voltage of a DC bus
  LpAtoms bus_injection = LpAtoms(count);  // what units and capacity nodes feed in, less what loads and shunts draw
  LpAtoms kirchhoff = LpAtoms(count);      // the row that all that enters the bus sums up to 0: its dual is the price
};

struct LoadVars {
  std::size_t count;
  LpAtoms shedding = LpAtoms(count);  // without a network, loads of one price shed the same share
  LpAtoms p = LpAtoms(count);         // what the load receives
  LpAtoms cost = LpAtoms(count);
};

struct GenerationVars {
  std::size_t count;
  LpAtoms p = LpAtoms(count);
  LpAtoms shedding = LpAtoms(count);
  LpAtoms reserve = LpAtoms(count);
  LpAtoms producing = LpAtoms(count);
  LpAtoms paid_starts = LpAtoms(count);  // of units that may stop, where starts cost something or jump a ramp
  LpAtoms cost = LpAtoms(count);
  LpAtoms invested = LpAtoms(count);
  arma::vec pmin = arma::vec(count, arma::fill::zeros);  // of units that may stand still
};

struct BatteryVars {
  std::size_t count;
  LpAtoms p = LpAtoms(count);
  LpAtoms producing = LpAtoms(count);
  LpAtoms e = LpAtoms(count);     // energy at the end of the step, MWh / Sbase
  LpAtoms ppos = LpAtoms(count);  // of those with a store: what they discharge
  LpAtoms pneg = LpAtoms(count);  // and charge
};

struct BranchVars {
  std::size_t count;
  LpAtoms flows = LpAtoms(count);  // from end to to end
  LpAtoms z_pos = LpAtoms(count);  // of those with losses: what flows from end to end
  LpAtoms z_neg = LpAtoms(count);  // and back
  LpAtoms z_row = LpAtoms(count);  // the row that says what both make together
  LpAtoms losses = LpAtoms(count);
  LpAtoms flow_slack_pos = LpAtoms(count);
  LpAtoms flow_slack_neg = LpAtoms(count);
  LpAtoms tap_angles = LpAtoms(count);
  LpAtoms overload_cost = LpAtoms(count);
  arma::vec rates = arma::vec(count, arma::fill::zeros);  // MW
};

/// HVDC lines or converters.
struct ConverterVars {
  std::size_t count;
  LpAtoms flows = LpAtoms(count);
  arma::vec rates = arma::vec(count, arma::fill::zeros);  // MW
};

inline constexpr double volume_unit = 3600.0;  // m³ for each unit of the balances of water
inline constexpr double power_noise = 1e-5;    // per unit: solving leaves no more of a power that should be 0

/// Flows in m³/s, levels in m³.
struct FluidNodeVars {
  std::size_t count;
  LpAtoms p2x_flow = LpAtoms(count);
  LpAtoms current_level = LpAtoms(count);
  LpAtoms spillage = LpAtoms(count);
  LpAtoms flow_in = LpAtoms(count);
  LpAtoms flow_out = LpAtoms(count);
  LpAtoms node_balance = LpAtoms(count);  // the balance of its water: its dual is the worth of that
};

/// All of them, in the positions of the circuit.
struct LinearOpfVars {
  CircuitSizes sizes;
  std::size_t n_capacity_nodes;
  BusVars bus_vars{sizes.nbus};
  LpAtoms nodal_capacity = LpAtoms(n_capacity_nodes);
  LoadVars load_vars{sizes.nload};
  GenerationVars gen_vars{sizes.ngen};
  BatteryVars battery_vars{sizes.nbatt};
  BranchVars branch_vars{sizes.nbr};
  ConverterVars hvdc_vars{sizes.nhvdc};
  ConverterVars vsc_vars{sizes.nvsc};
  FluidNodeVars fluid_node_vars{sizes.n_fluid_node};
  LpAtoms fluid_path_flow = LpAtoms(sizes.n_fluid_path);
  LpAtoms fluid_injection_flow = LpAtoms(sizes.n_fluid_injection);  // turbines, pumps, power-to-X plants
};

}  // namespace zelk

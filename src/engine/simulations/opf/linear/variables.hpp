#pragma once

#include <armadillo>

#include "engine/compiler/circuit_sizes.hpp"
#include "engine/lp/atom.hpp"

namespace zelk {

// The quantities of a linear optimal power flow: one row for each step of its model, one column for each device. A cell
// is a number until a block makes it a variable, an expression or a constraint. Powers are per unit, angles in radians.

struct BusVars {
  LpMat va;             // angle of an AC bus
  LpMat vm;             // voltage of a DC bus
  LpMat bus_injection;  // what units and capacity nodes feed in, less what loads and shunts draw
  LpMat kirchhoff;      // the row that says that all that enters the bus sums up to 0: its dual is the price

  BusVars(std::size_t nt, std::size_t n) : va(nt, n), vm(nt, n), bus_injection(nt, n), kirchhoff(nt, n) {}
};

struct LoadVars {
  LpMat shedding;
  LpMat p;  // what the load receives
  LpMat cost;

  LoadVars(std::size_t nt, std::size_t n) : shedding(nt, n), p(nt, n), cost(nt, n) {}
};

struct GenerationVars {
  LpMat p;
  LpMat dp;  // change by redispatch
  LpMat shedding;
  LpMat reserve;
  LpMat producing;
  LpMat starting_up;
  LpMat cost;
  LpMat invested;
  arma::mat pmin;  // of units that may stand still

  GenerationVars(std::size_t nt, std::size_t n)
      : p(nt, n),
        dp(nt, n),
        shedding(nt, n),
        reserve(nt, n),
        producing(nt, n),
        starting_up(nt, n),
        cost(nt, n),
        invested(nt, n),
        pmin(nt, n, arma::fill::zeros) {}
};

struct BatteryVars : GenerationVars {
  LpMat e;     // energy at the end of the step, MWh / Sbase
  LpMat ppos;  // of those with a store: what they discharge
  LpMat pneg;  // and charge

  BatteryVars(std::size_t nt, std::size_t n) : GenerationVars(nt, n), e(nt, n), ppos(nt, n), pneg(nt, n) {}
};

struct BranchVars {
  LpMat flows;  // from end to to end
  LpMat z_pos;  // of those with losses: what flows from end to end
  LpMat z_neg;  // and back
  LpMat z_row;  // the row that says what both make together
  LpMat losses;
  LpMat flow_slack_pos;
  LpMat flow_slack_neg;
  LpMat tap_angles;
  LpMat overload_cost;
  arma::mat rates;  // MW

  BranchVars(std::size_t nt, std::size_t n)
      : flows(nt, n),
        z_pos(nt, n),
        z_neg(nt, n),
        z_row(nt, n),
        losses(nt, n),
        flow_slack_pos(nt, n),
        flow_slack_neg(nt, n),
        tap_angles(nt, n),
        overload_cost(nt, n),
        rates(nt, n, arma::fill::zeros) {}
};

/// HVDC lines or converters.
struct ConverterVars {
  LpMat flows;
  arma::mat rates;  // MW

  ConverterVars(std::size_t nt, std::size_t n) : flows(nt, n), rates(nt, n, arma::fill::zeros) {}
};

inline constexpr double volume_unit = 3600.0;  // m³ for each unit of the balances of water

/// Flows in m³/s, levels in m³.
struct FluidNodeVars {
  LpMat p2x_flow;
  LpMat current_level;
  LpMat spillage;
  LpMat flow_in;
  LpMat flow_out;
  LpMat node_balance;  // the balance of its water: its dual is the worth of that

  FluidNodeVars(std::size_t nt, std::size_t n)
      : p2x_flow(nt, n), current_level(nt, n), spillage(nt, n), flow_in(nt, n), flow_out(nt, n), node_balance(nt, n) {}
};

/// All of them, in the positions of the circuit.
struct LinearOpfVars {
  BusVars bus_vars;
  LpMat nodal_capacity;
  LoadVars load_vars;
  GenerationVars gen_vars;
  BatteryVars battery_vars;
  BranchVars branch_vars;
  ConverterVars hvdc_vars;
  ConverterVars vsc_vars;
  FluidNodeVars fluid_node_vars;
  LpMat fluid_path_flow;
  LpMat fluid_injection_flow;  // turbines, pumps, power-to-X plants

  LinearOpfVars(std::size_t nt, const CircuitSizes& sizes, std::size_t n_capacity_nodes)
      : bus_vars(nt, sizes.nbus),
        nodal_capacity(nt, n_capacity_nodes),
        load_vars(nt, sizes.nload),
        gen_vars(nt, sizes.ngen),
        battery_vars(nt, sizes.nbatt),
        branch_vars(nt, sizes.nbr),
        hvdc_vars(nt, sizes.nhvdc),
        vsc_vars(nt, sizes.nvsc),
        fluid_node_vars(nt, sizes.n_fluid_node),
        fluid_path_flow(nt, sizes.n_fluid_path),
        fluid_injection_flow(nt, sizes.n_fluid_injection) {}
};

}  // namespace zelk

#pragma once

#include "engine/compiler/numerical_circuit.hpp"
#include "engine/simulations/power_flow/numeric_power_flow_results.hpp"
#include "engine/simulations/power_flow/power_flow_options.hpp"

namespace zelk {

// The power flow of unbalanced phases. The results have four entries for each bus and each branch: neutral, A, B and C.
// Voltages are per unit to earth, powers in MVA, and a conductor is loaded against a third of the rating.
//
// The slack bus has balanced voltages. Machines beside it deliver their set powers, a third on each phase, and hold no
// voltage. Levenberg-Marquardt and Powell's dog leg solve it when the options name them, else Newton-Raphson.

/// Solves every island of a circuit that was compiled with its three-phase data.
NumericPowerFlowResults multi_island_pf_nc_3ph(const NumericalCircuit& nc, const PowerFlowOptions& options);

/// Compiles a step of the grid and solves it. The entries of `logger` begin the log of the results.
NumericPowerFlowResults power_flow_3ph(const MultiCircuit& grid, const PowerFlowOptions& options, std::size_t t_idx = 0,
                                       const Logger& logger = {});

}  // namespace zelk

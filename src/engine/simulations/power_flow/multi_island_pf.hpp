#pragma once

#include "engine/compiler/compile.hpp"
#include "engine/simulations/power_flow/power_flow_options.hpp"
#include "engine/simulations/power_flow/power_flow_results.hpp"

namespace zelk {

/// Power flow of a grid at the given time steps, or at all of them. Below 1 thread means the machine's default. An
/// exception in one step reaches the caller once all threads have ended. The results' log goes on from `logger`.
PowerFlowResults multi_island_pf(const MultiCircuit& grid, const PowerFlowOptions& options, int n_threads = 0,
                                 const std::optional<std::vector<std::uint64_t>>& time_indices = {},
                                 const Logger& logger = {},
                                 const std::optional<ClusteringResults>& clustering_results = {});

// What other studies that solve power flows share with it.

/// How a grid is compiled for a power flow.
CompileOptions compile_options_for(const PowerFlowOptions& options);

/// The power flow of a step of the grid that was compiled that way, from the start that the options ask for.
NumericPowerFlowResults solve_compiled_step(const MultiCircuit& grid, const NumericalCircuit& nc,
                                            const PowerFlowOptions& options);

/// Voltages to start from, given a solution for each bus of the grid. Set points stay those of the circuit, and the
/// angles turn with its slack bus. A bus that was dead starts anew.
arma::cx_vec start_from(const NumericalCircuit& nc, const arma::cx_vec& solution);

}  // namespace zelk

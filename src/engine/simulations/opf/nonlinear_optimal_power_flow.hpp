#pragma once

#include "engine/grid/multi_circuit.hpp"
#include "engine/simulations/opf/options.hpp"
#include "engine/simulations/opf/results.hpp"

namespace zelk {

/// The cheapest operation of a grid at one time step, by the AC power flow: with voltages, reactive power and losses as
/// they are. The results have that one step.
OptimalPowerFlowResults nonlinear_optimal_power_flow(const MultiCircuit& grid,
                                                     const OptimalPowerFlowOptions& options = {},
                                                     std::uint64_t t_idx = 0, const Logger& logger = {},
                                                     const std::optional<ClusteringResults>& clustering_results = {});

}  // namespace zelk

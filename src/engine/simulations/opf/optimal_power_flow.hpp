#pragma once

#include "engine/grid/multi_circuit.hpp"
#include "engine/simulations/opf/options.hpp"
#include "engine/simulations/opf/results.hpp"

namespace zelk {

/// The cheapest dispatch of a grid over its time steps, by a linear model of the network.
///
/// Where anything ties two steps, such as a store, a ramp or the cost of a start, those that `time_grouping` names are
/// solved as one model; otherwise each has its own. Where the grid stores energy, the groups follow one another and
/// hand on what the stores hold; otherwise the threads share them.
OptimalPowerFlowResults optimal_power_flow(const MultiCircuit& grid, const OptimalPowerFlowOptions& options = {},
                                           int n_threads = 0,
                                           const std::optional<std::vector<std::uint64_t>>& time_indices = {},
                                           const Logger& logger = {},
                                           const std::optional<ClusteringResults>& clustering_results = {});

/// The steps in their order, each once, cut where the month, ISO week, day or hour (UTC) changes.
std::vector<std::vector<std::uint64_t>> group_steps(const arma::vec& time_array,
                                                    const std::vector<std::uint64_t>& time_indices,
                                                    TimeGrouping grouping);

}  // namespace zelk

#pragma once

#include "engine/grid/multi_circuit.hpp"
#include "engine/simulations/opf/options.hpp"
#include "engine/simulations/opf/results.hpp"

namespace zelk {

/// The cheapest dispatch of a grid over its time steps, by a linear model of the network.
///
/// Steps that `time_grouping` puts together are planned together. Where the grid stores energy, a group is one model,
/// and the groups follow one another and hand on what the stores hold. Otherwise each step has a model of its own,
/// which the threads share, and only those are solved as one between which a unit would break a ramp or pay for a
/// start.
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

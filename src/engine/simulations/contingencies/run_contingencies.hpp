#pragma once

#include "engine/simulations/contingencies/contingency_options.hpp"
#include "engine/simulations/contingencies/contingency_results.hpp"

namespace zelk {

// A contingency gives what the power flow of `pf_options` gives for the same grid with these devices switched off.
// Method PTDF computes it by linear changes of the flows before the outage, which with the solver DC are exact; method
// PowerFlow solves every outage, unless these changes are exact and the flows all that is asked for. What has no
// solution is named in the results' log, and changes nothing in them.

/// The worst of all contingencies at the given time steps, or at all of them. Below 1 thread means the machine's
/// default.
ContingencyAnalysisResults run_contingencies(const MultiCircuit& grid, const ContingencyAnalysisOptions& options,
                                             int n_threads = 0,
                                             const std::optional<std::vector<std::uint64_t>>& time_indices = {},
                                             const Logger& logger = {},
                                             const std::optional<ClusteringResults>& clustering_results = {});

/// Every contingency by itself at one time step.
ContingencySnapshotResults run_contingencies_at(const MultiCircuit& grid, const ContingencyAnalysisOptions& options,
                                                int n_threads = 0, std::uint64_t t_idx = 0, const Logger& logger = {});

}  // namespace zelk

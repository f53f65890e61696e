#pragma once

#include "engine/simulations/investments/options.hpp"
#include "engine/simulations/investments/results.hpp"

namespace zelk {

/// Scores combinations of the grid's investment groups, and finds the best compromise. The results' log goes on from
/// `logger`.
InvestmentsEvaluationResults investments_evaluation(const MultiCircuit& grid,
                                                    const InvestmentsEvaluationOptions& options,
                                                    const Logger& logger = {});

/// No group, all groups, each group alone, all but each one; and if asked the first, the first two and so on.
arma::mat build_screening_design(std::size_t n_groups, bool is_cumulative);

}  // namespace zelk

#pragma once

#include "engine/core/logger.hpp"
#include "engine/simulations/power_flow/numeric_power_flow_results.hpp"
#include "engine/simulations/power_flow/numerical_methods/island_problem.hpp"
#include "engine/simulations/power_flow/power_flow_options.hpp"

namespace zelk {

/// Solves one island, controls included, with the solver that the options name and, when they allow it, with the others
/// until one converges. The best result is returned with a report of the attempts. A solver's failure never leaves this
/// call. The magnitudes of `V0` are the set points of the buses that hold their voltage.
NumericPowerFlowResults limited_features_power_flow(const IslandProblem& problem, const LinkEnds& links,
                                                    const PowerFlowOptions& options, const arma::cx_vec& V0,
                                                    Logger& logger);

}  // namespace zelk

#pragma once

#include "engine/core/logger.hpp"
#include "engine/simulations/power_flow/formulations/island_problem.hpp"
#include "engine/simulations/power_flow/numeric_power_flow_results.hpp"
#include "engine/simulations/power_flow/power_flow_options.hpp"

namespace zelk {

/// Solves one island, controls included, with the method that the options name and, when they allow it, with others,
/// until one finds a state that a grid runs at. The best result is returned with a report of the attempts. A method's
/// failure never leaves this call. The magnitudes of `V0` are the set points of the buses that hold their voltage.
NumericPowerFlowResults island_power_flow(const IslandProblem& problem, const LinkEnds& links,
                                          const PowerFlowOptions& options, const arma::cx_vec& V0, Logger& logger);

}  // namespace zelk

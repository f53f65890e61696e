#pragma once

#include "engine/simulations/power_flow/numerical_methods/island_solvers.hpp"

namespace zelk {

/// Solves one island with the solver that the options name and, when they allow it, with the others until one
/// converges. The best result is returned with a report of the attempts. A solver's failure never leaves this call.
NumericPowerFlowResults limited_features_power_flow(const IslandProblem& problem, const arma::cx_vec& V0,
                                                    Logger& logger);

}  // namespace zelk

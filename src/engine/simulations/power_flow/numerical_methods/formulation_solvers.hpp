#pragma once

#include "engine/core/logger.hpp"
#include "engine/simulations/power_flow/formulations/pf_formulation_template.hpp"

namespace zelk {

// The solvers of a formulation's f(x) = 0. Each returns the results of the state that it ends with, converged or not;
// what stopped it goes to the logger. A negative iteration limit counts as 0.

/// Newton's method with a line search.
NumericPowerFlowResults newton_raphson(PfFormulationTemplate& formulation, int max_iter, Logger& logger,
                                       double tolerance, double trust_radius);

/// Damped Gauss-Newton steps on the normal equations.
NumericPowerFlowResults levenberg_marquardt(PfFormulationTemplate& formulation, int max_iter, Logger& logger);

/// Newton steps inside a trust region, steepest descent where they leave it.
NumericPowerFlowResults powell_dog_leg(PfFormulationTemplate& formulation, int max_iter, Logger& logger,
                                       double trust_radius);

}  // namespace zelk

#pragma once

#include "engine/core/logger.hpp"
#include "engine/simulations/power_flow/formulations/pf_formulation_template.hpp"
#include "engine/simulations/power_flow/numerical_methods/solver.hpp"

namespace zelk {

// The solvers of a formulation's f(x) = 0. Each starts from the formulation's state and leaves it at the last point,
// converged or not; what stopped it goes to the logger.

/// Newton's method with a line search.
SolverOutcome newton_raphson(PfFormulationTemplate& formulation, const SolverSettings& settings, Logger& logger);

/// Damped Gauss-Newton steps on the normal equations.
SolverOutcome levenberg_marquardt(PfFormulationTemplate& formulation, const SolverSettings& settings, Logger& logger);

/// Newton steps inside a trust region, steepest descent where they leave it.
SolverOutcome powell_dog_leg(PfFormulationTemplate& formulation, const SolverSettings& settings, Logger& logger);

}  // namespace zelk

#include "engine/simulations/opf/nonlinear/persistent_solver.hpp"

#include "engine/simulations/opf/nonlinear/relaxed_limits.hpp"

namespace zelk {

namespace {

/// Takes the fast way, else the careful ones.
IpsResult solve_carefully(NonlinearProgram& problem, const IpsSettings& settings, const arma::vec& start) {
  IpsSettings controlled = settings;
  controlled.step_control = true;
  IpsSettings steady = settings;
  steady.steady = true;
  IpsResult result;
  for (const IpsSettings& way : {settings, controlled, steady}) {
    result = ips_solve(problem, way, start);
    if (result.converged) break;
  }
  return result;
}

}  // namespace

PersistentResult solve_persistently(NonlinearProgram& problem, const IpsSettings& settings, const arma::vec& start) {
  constexpr double noise = 1e-5;
  PersistentResult result{solve_carefully(problem, settings, start), {}};
  if (result.converged || settings.max_iterations <= result.iterations) return result;

  RelaxedLimits relaxed(problem, start);
  const IpsResult nearest = solve_carefully(relaxed, {.tolerance = noise / 10.0}, relaxed.start());
  if (!nearest.converged) return result;
  const arma::vec breaches = relaxed.breaches(nearest.x);
  if (!breaches.is_empty() && breaches.max() > noise) {
    result.x = relaxed.variables(nearest.x);
    result.breaches = breaches;
    return result;
  }
  IpsSettings near = settings;
  near.warm_start = true;
  return {solve_carefully(problem, near, relaxed.variables(nearest.x)), {}};
}

}  // namespace zelk

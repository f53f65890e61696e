#include "engine/simulations/opf/nonlinear/persistent_solver.hpp"

#include "engine/simulations/opf/nonlinear/relaxed_limits.hpp"

namespace zelk {

namespace {

IpsResult solve_twice(NonlinearProgram& problem, IpsSettings settings, const arma::vec& start) {
  settings.step_control = false;
  IpsResult result = ips_solve(problem, settings, start);
  if (result.converged) return result;
  settings.step_control = true;
  return ips_solve(problem, settings, start);
}

}  // namespace

PersistentResult solve_persistently(NonlinearProgram& problem, const IpsSettings& settings, const arma::vec& start) {
  constexpr double noise = 1e-5;
  PersistentResult result{solve_twice(problem, settings, start), {}};
  if (result.converged || settings.max_iterations <= result.iterations) return result;

  RelaxedLimits relaxed(problem, start);
  const IpsResult nearest = solve_twice(relaxed, {.tolerance = noise / 10.0}, relaxed.start());
  if (!nearest.converged) return result;
  const arma::vec breaches = relaxed.breaches(nearest.x);
  if (!breaches.is_empty() && breaches.max() > noise) {
    result.breaches = breaches;
    return result;
  }
  IpsSettings near = settings;
  near.warm_start = true;
  return {solve_twice(problem, near, relaxed.variables(nearest.x)), {}};
}

}  // namespace zelk

/*
 * Tries ever more patient ways to solve a program, then asks by a relaxed program whether its
 * limits can be kept at all. Each attempt replaces the result of the one before, so a failure
 * returns the last attempt. Breaches are filled in only where the relaxed program converges and
 * still breaks a limit.
 */
#include "engine/simulations/opf/nonlinear/persistent_solver.hpp"

#include "engine/simulations/opf/nonlinear/relaxed_limits.hpp"

namespace zelk {

PersistentResult solve_persistently(NonlinearProgram& problem, const IpsSettings& settings, const arma::vec& start,
                                    const std::optional<arma::vec>& other_start) {
  constexpr double noise = 1e-5;  // a limit that is broken by less holds
  IpsSettings steady = settings;
  steady.steady = true;
  IpsSettings controlled = settings;
  controlled.step_control = true;
  PersistentResult result;
  const auto solves = [&](const IpsSettings& way, const arma::vec& from) {
    result = {ips_solve(problem, way, from), {}};
    return result.converged;
  };
  if (solves(settings, start) || solves(steady, start)) return result;
  if (other_start && solves(settings, *other_start)) return result;
  const arma::vec& last_start = other_start ? *other_start : start;
  if (solves(controlled, last_start)) return result;

  RelaxedLimits relaxed(problem, last_start);
  IpsResult nearest;
  for (const bool is_controlled : {false, true}) {  // a breach costs as much as it is large
    // Ten times finer than the noise, so that what the solver itself leaves open doesn't pass for
    // a breach.
    nearest = ips_solve(relaxed, {.tolerance = noise / 10.0, .price = 1.0, .step_control = is_controlled});
    if (nearest.converged) break;
  }
  if (!nearest.converged) return result;
  const arma::vec breaches = relaxed.breaches(nearest.x);
  if (!breaches.is_empty() && breaches.max() > noise) {
    result.x = relaxed.variables(nearest.x);
    result.breaches = breaches;
    return result;
  }
  for (IpsSettings way : {settings, steady}) {
    // The point found keeps all limits within the noise, so the original program goes on from it.
    way.warm_start = true;
    if (solves(way, relaxed.variables(nearest.x))) break;
  }
  return result;
}

}  // namespace zelk

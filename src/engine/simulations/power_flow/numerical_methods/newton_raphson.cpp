// Newton's method for f(x) = 0:
//
//     J(x) dx = -f(x)
//     x <- x + mu dx,   mu = mu0, mu0/4, mu0/16 ... until the error falls
//
// where mu0 = min(trust_radius, 1). Near the solution J hardly changes: an iteration goes on with its factors, which
// cost far more than a step, for as long as each step leaves only a small part of the error.

#include "engine/simulations/power_flow/numerical_methods/solver_loop.hpp"
#include "utils/sparse_lu.hpp"

namespace zelk {

SolverOutcome newton_raphson(PfFormulationTemplate& formulation, const SolverSettings& settings, Logger& logger) {
  constexpr double smallest_mu = 1e-6;
  constexpr double small_part = 0.05;
  SolverLoop loop(formulation, settings, logger, "Newton-Raphson");
  SparseLu<double> lu;
  return loop.run([&](const Point& at, const arma::sp_mat& J) -> std::optional<Point> {
    if (!lu.factorise(J)) return loop.give_up("Jacobian is singular");
    const arma::vec dx = lu.solve(-at.fx);
    if (!dx.is_finite()) return loop.give_up("update is not finite");
    double mu = std::min(settings.trust_radius, 1.0);
    Point trial = loop.point_at(at.x + mu * dx);
    while (!(trial.error < at.error) && mu > smallest_mu) {
      mu /= 4.0;
      trial = loop.point_at(at.x + mu * dx);
    }
    bool is_near = trial.error < small_part * at.error || trial.error <= settings.tolerance;
    while (is_near && trial.error > balanced) {
      Point next = loop.point_at(trial.x - lu.solve(trial.fx));
      is_near = next.error < small_part * trial.error;
      if (next.error < trial.error) trial = std::move(next);
    }
    return trial;
  });
}

}  // namespace zelk

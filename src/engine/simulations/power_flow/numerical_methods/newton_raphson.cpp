// Newton's method for f(x) = 0, with the natural monotonicity test:
//
//     J(x) dx = -f(x)
//     x_new   = x + mu dx,   mu = mu0, mu0/4, mu0/16 ... until  |dy| <= (1 - mu/4) |dx|
//     J(x) dy = -f(x_new)
//
// where mu0 = min(trust_radius, 1). dy is what the same J leaves to be done after the step. It tells how far away the
// solution is in units of x, whatever the units of f: a step may raise mismatches and be a good one. Where no mu is
// good J is singular on the way, and there is no solution to be had from here.
//
// Near the solution J hardly changes: an iteration goes on with its factors, which cost far more than a step, for as
// long as each step leaves only a small part.

#include "engine/simulations/power_flow/numerical_methods/solver_loop.hpp"
#include "utils/sparse_lu.hpp"

namespace zelk {

SolverOutcome newton_raphson(PfFormulationTemplate& formulation, const SolverSettings& settings, Logger& logger) {
  constexpr double smallest_mu = 1e-4;
  constexpr double small_part = 0.2;
  SolverLoop loop(formulation, settings, logger, "Newton-Raphson");
  SparseLu<double> lu;
  return loop.run([&](const Point& at, const arma::sp_mat& J) -> std::optional<Point> {
    if (!lu.factorise(J)) return loop.give_up("Jacobian is singular");
    const arma::vec dx = lu.solve(-at.fx);
    if (!dx.is_finite()) return loop.give_up("update is not finite");
    double length = arma::norm(dx);
    double mu = std::min(settings.trust_radius, 1.0);
    Point trial = loop.point_at(at.x + mu * dx);
    if (trial.error <= balanced) return trial;
    arma::vec dy = lu.solve(-trial.fx);
    while (!(arma::norm(dy) <= (1.0 - mu / 4.0) * length)) {
      mu /= 4.0;
      if (!(mu > smallest_mu)) return loop.give_up("steps lead nowhere");
      trial = loop.point_at(at.x + mu * dx);
      dy = lu.solve(-trial.fx);
    }
    while (trial.error > balanced && arma::norm(dy) < small_part * length) {
      Point next = loop.point_at(trial.x + dy);
      if (!(next.error < trial.error)) break;
      trial = std::move(next);
      length = arma::norm(dy);
      dy = lu.solve(-trial.fx);
    }
    return trial;
  });
}

}  // namespace zelk

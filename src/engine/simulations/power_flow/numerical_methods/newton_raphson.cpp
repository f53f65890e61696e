// Newton's method for f(x) = 0:
//
//     J(x) dx = -f(x)
//     x_new   = x + mu dx,   mu = mu0, mu0/4, mu0/16 ... until  max |f| falls  or  |dy| <= (1 - mu/4) |dx|
//     J(x) dy = -f(x_new)
//
// where mu0 = min(trust_radius, 1). dy is what the same J leaves to be done after the step. It tells how far away the
// solution is in units of x, whatever the units of f: a step may raise mismatches and be a good one by this natural
// monotonicity test. Where no mu is good J is singular on the way, and there is no solution to be had from here.
//
// Near the solution J hardly changes: an iteration goes on with its factors, which cost far more than a step, for as
// long as each step leaves only a small part. Broyden's method learns from each step s_i what J has become:
//
//     dy      <- dy + (s_i·dy / s_i·s_i) s_(i+1)     for all steps but the last, s
//     s_next   = dy / (1 - s·dy / s·s)
//
// See P. Deuflhard, "Newton Methods for Nonlinear Problems", 2004.

#include <cmath>

#include "engine/simulations/power_flow/numerical_methods/solver_loop.hpp"
#include "utils/sparse_lu.hpp"

namespace zelk {

namespace {

/// The norm that BLAS has guards against numbers that no step holds, which takes several times as long.
double length(const arma::vec& v) { return std::sqrt(arma::dot(v, v)); }

/// How much of dy points along s.
double part_along(const arma::vec& s, const arma::vec& dy) { return arma::dot(s, dy) / arma::dot(s, s); }

}  // namespace

SolverOutcome newton_raphson(PfFormulationTemplate& formulation, const SolverSettings& settings, Logger& logger) {
  constexpr double smallest_mu = 1e-4;  // with less, J is singular on the way
  constexpr double small_part = 0.2;    // of a step: with more to do, new factors pay
  SolverLoop loop(formulation, settings, logger, "Newton-Raphson");
  SparseLu<double> lu;
  return loop.run([&](const Point& at, const arma::sp_mat& J) -> std::optional<Point> {
    if (!lu.factorise(J)) return loop.give_up("Jacobian is singular");
    const arma::vec dx = lu.solve(-at.fx);
    if (!dx.is_finite()) return loop.give_up("update is not finite");
    double mu = std::min(settings.trust_radius, 1.0);
    Point trial = loop.point_at(at.x + mu * dx);
    if (trial.error <= balanced) return trial;
    arma::vec dy = lu.solve(-trial.fx);
    while (!(trial.error < at.error) && !(length(dy) <= (1.0 - mu / 4.0) * length(dx))) {
      mu /= 4.0;
      if (!(mu > smallest_mu)) return loop.give_up("steps lead nowhere");
      trial = loop.point_at(at.x + mu * dx);
      dy = lu.solve(-trial.fx);
    }
    std::vector<arma::vec> steps{mu * dx};
    while (length(dy) < small_part * length(steps.back())) {
      steps.push_back(dy / (1.0 - part_along(steps.back(), dy)));
      Point next = loop.point_at(trial.x + steps.back());
      if (!(next.error < trial.error)) break;
      trial = std::move(next);
      if (trial.error <= balanced) break;
      dy = lu.solve(-trial.fx);
      for (std::size_t i = 0; i + 1 < steps.size(); ++i) dy += part_along(steps[i], dy) * steps[i + 1];
    }
    return trial;
  });
}

}  // namespace zelk

// Newton's method for f(x) = 0:
//
//     J(x) dx = -f(x)
//     x <- x + mu dx,   mu = mu0, mu0/4, mu0/16 ... until the error falls
//
// where mu0 = min(trust_radius, 1).

#include "engine/simulations/power_flow/numerical_methods/solver_loop.hpp"
#include "utils/sparse_lu.hpp"

namespace zelk {

SolverOutcome newton_raphson(PfFormulationTemplate& formulation, const SolverSettings& settings, Logger& logger) {
  constexpr double smallest_mu = 1e-6;
  SolverLoop loop(formulation, settings, logger, "Newton-Raphson");
  SparseLu<double> lu;
  const SolverOutcome outcome = loop.run([&](const Point& at, const arma::sp_mat& J) -> std::optional<Point> {
    if (!lu.factorise(J)) return loop.give_up("Jacobian is singular");
    const arma::vec dx = lu.solve(-at.fx);
    if (!dx.is_finite()) return loop.give_up("update is not finite");
    double mu = std::min(settings.trust_radius, 1.0);
    Point trial = loop.point_at(at.x + mu * dx);
    while (!(trial.error < at.error) && mu > smallest_mu) {
      mu /= 4.0;
      trial = loop.point_at(at.x + mu * dx);
    }
    return trial;
  });
  // The last factors give one more step almost for nothing, which leaves far less open than the tolerance.
  if (outcome.iterations == 0 || !outcome.converged || outcome.error <= balanced) return outcome;
  return loop.improve(outcome, [&](const Point& at) -> arma::vec { return at.x - lu.solve(at.fx); });
}

}  // namespace zelk

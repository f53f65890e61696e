// Powell's dog leg for the least squares F = f·f / 2: inside a trust region of radius delta,
//
//     h_gn = -J⁻¹ f                       Newton step
//     h_sd = -alpha g,   g = Jᵀf,   alpha = |g|² / |J g|²     steepest descent
//
// take h_gn when it fits, else h_sd cut to the radius, else the point where the way from h_sd to h_gn leaves the
// region. The region grows after a step that lowers F by nearly what the linear model promised and shrinks after a poor
// one; a step that does not lower F is refused.
// See K. Madsen, H. B. Nielsen and O. Tingleff, "Methods for Non-Linear Least Squares Problems", 2004.

#include <algorithm>
#include <cmath>

#include "engine/simulations/power_flow/numerical_methods/solver_loop.hpp"
#include "utils/sparse_lu.hpp"

namespace zelk {

namespace {

struct Step {
  arma::vec h;
  double promised;  // reduction of F
};

Step dog_leg_step(const arma::vec& h_gn, const arma::vec& g, double alpha, double delta, double F) {
  if (arma::norm(h_gn) <= delta) return {h_gn, F};
  const arma::vec h_sd = -alpha * g;
  const double length = arma::norm(h_sd);
  if (length >= delta) return {delta / length * h_sd, delta * (2.0 * length - delta) / (2.0 * alpha)};

  const arma::vec way = h_gn - h_sd;
  const double c = arma::dot(h_sd, way);
  const double way2 = arma::dot(way, way);
  const double room = delta * delta - length * length;
  const double root = std::sqrt(c * c + way2 * room);
  const double beta = c <= 0.0 ? (root - c) / way2 : room / (c + root);
  return {h_sd + beta * way, 0.5 * alpha * (1.0 - beta) * (1.0 - beta) * arma::dot(g, g) + beta * (2.0 - beta) * F};
}

}  // namespace

SolverOutcome powell_dog_leg(PfFormulationTemplate& formulation, const SolverSettings& settings, Logger& logger) {
  SolverLoop loop(formulation, settings, logger, "Powell's dog leg");
  SparseLu<double> lu;
  double delta = settings.trust_radius;
  return loop.run([&](const Point& at, const arma::sp_mat& J) -> std::optional<Point> {
    if (!lu.factorise(J)) return loop.give_up("Jacobian is singular");
    const double F = 0.5 * arma::dot(at.fx, at.fx);
    const arma::vec g = J.t() * at.fx;
    const arma::vec Jg = J * g;
    const Step step = dog_leg_step(lu.solve(-at.fx), g, arma::dot(g, g) / arma::dot(Jg, Jg), delta, F);

    Point trial = loop.point_at(at.x + step.h);
    const double gain = (F - 0.5 * arma::dot(trial.fx, trial.fx)) / step.promised;
    if (gain > 0.75) {
      delta = std::max(delta, 3.0 * arma::norm(step.h));
    } else if (!(gain > 0.25)) {
      delta /= 2.0;
    }
    return gain > 0.0 ? trial : at;
  });
}

}  // namespace zelk

// Levenberg-Marquardt for the least squares F = f·f / 2:
//
//     (JᵀJ + mu D) dx = Jᵀf,   x <- x - dx,   D the diagonal of JᵀJ
//
// The gain compares how much a step lowers F with what the linear model promised, L = dx·(mu D dx + Jᵀf) / 2. The
// damping mu falls after a good step and grows after one that is refused because it does not lower F. It begins with
// next to nothing: most steps need none, and on a large grid it holds back for long what many buses have in common,
// such as the angles of an area. Where a step promises next to nothing, F has its minimum, and the grid no solution
// near.
// See K. Madsen, H. B. Nielsen and O. Tingleff, "Methods for Non-Linear Least Squares Problems", 2004.

#include <algorithm>
#include <cmath>

#include "engine/simulations/power_flow/numerical_methods/solver_loop.hpp"
#include "utils/sparse_lu.hpp"

namespace zelk {

SolverOutcome levenberg_marquardt(PfFormulationTemplate& formulation, const SolverSettings& settings, Logger& logger) {
  constexpr double first_growth = 8.0;  // of mu, where a step is refused
  constexpr double next_to_nothing = 1e-5;
  SolverLoop loop(formulation, settings, logger, "Levenberg-Marquardt");
  SparseLu<double> lu;
  double mu = 1e-12;
  double nu = first_growth;
  bool has_moved = true;
  arma::sp_mat H;
  arma::vec g, D;
  return loop.run([&](const Point& at, const arma::sp_mat& J) -> std::optional<Point> {
    if (has_moved) {
      H = J.t() * J;
      g = J.t() * at.fx;
      D = arma::vec(H.diag());
    }
    if (!lu.factorise(H + arma::diagmat(arma::sp_mat(mu * D)))) return loop.give_up("Jacobian is singular");
    const arma::vec dx = lu.solve(g);

    Point trial = loop.point_at(at.x - dx);
    const double promised = 0.5 * arma::dot(dx, mu * D % dx + g);
    const double F = 0.5 * arma::dot(at.fx, at.fx);
    if (promised < next_to_nothing * F) return std::nullopt;
    const double gain = (F - 0.5 * arma::dot(trial.fx, trial.fx)) / promised;
    has_moved = gain > 0.0;
    if (has_moved) {
      mu *= std::max(1.0 - std::pow(2.0 * gain - 1.0, 3), 0.1);
      nu = first_growth;
      return trial;
    }
    mu *= nu;
    nu *= 2.0;
    return at;
  });
}

}  // namespace zelk

// Levenberg-Marquardt for the least squares F = f·f / 2:
//
//     (JᵀJ + mu I) dx = Jᵀf,   x <- x - dx
//
// The damping mu falls while the steps bring what the linear model promised (gain near 1) and grows after a step that
// promised nothing. The gain compares the last step's reduction with the next one's promise: a point is never evaluated
// before it is taken.

#include <algorithm>
#include <cmath>

#include "engine/simulations/power_flow/numerical_methods/formulation_solvers.hpp"
#include "engine/simulations/power_flow/numerical_methods/solver_run.hpp"
#include "utils/sparse_lu.hpp"

namespace zelk {

namespace {

struct NormalEquations {
  arma::sp_mat H;
  arma::vec g;
  double F;

  NormalEquations(const arma::sp_mat& J, const arma::vec& f) : H(J.t() * J), g(J.t() * f), F(0.5 * arma::dot(f, f)) {}
};

}  // namespace

NumericPowerFlowResults levenberg_marquardt(PfFormulationTemplate& formulation, int max_iter, Logger& logger) {
  SolverRun run(formulation, logger, "Levenberg-Marquardt");
  if (formulation.get_x().is_empty()) return run.results(0);

  auto state = formulation.update_x(formulation.get_x(), 0.0);
  if (state.converged) return run.results(0);
  const arma::sp_mat* J = &formulation.compute_J();
  if (!run.is_solvable(*J, state.fx)) return run.results(0);

  NormalEquations equations(*J, state.fx);
  double mu = 1e-3 * arma::vec(equations.H.diag()).max();
  double nu = 2.0;
  double previous_F = 1e9;
  SparseLu<double> lu;
  arma::vec dx;
  bool has_new_equations = true;
  std::int64_t iteration = 0;
  while (!state.converged && iteration < max_iter) {
    ++iteration;
    if (has_new_equations) {
      const arma::sp_mat damped = equations.H + mu * arma::speye(arma::size(equations.H));
      if (!lu.factorise(damped)) {
        run.log_error("Levenberg-Marquardt's Jacobian is singular");
        break;
      }
      dx = lu.solve(equations.g);
    }
    const double reduction = previous_F - equations.F;
    const double promised = 0.5 * arma::dot(dx, mu * dx + equations.g);
    has_new_equations = promised > 0.0 && reduction != 0.0;
    if (!has_new_equations) {
      mu *= nu;
      nu *= 2.0;
      continue;
    }
    mu *= std::max(1.0 - std::pow(2.0 * reduction / promised - 1.0, 3), 1.0 / 3.0);
    nu = 2.0;
    state = formulation.update_x(state.x - dx, formulation.options.controls_start_tolerance);
    J = &formulation.compute_J();
    if (!run.is_solvable(*J, state.fx)) break;
    previous_F = equations.F;
    equations = NormalEquations(*J, state.fx);
  }
  return run.results(iteration);
}

}  // namespace zelk

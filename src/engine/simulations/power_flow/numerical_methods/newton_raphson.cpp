// Newton's method for f(x) = 0:
//
//     J(x) dx = -f(x)
//     x <- x + mu dx,   mu = mu0, mu0/4, mu0/16 ... until the error falls
//
// where mu0 = min(trust_radius, 1).

#include <cstdio>

#include "engine/simulations/power_flow/numerical_methods/formulation_solvers.hpp"
#include "engine/simulations/power_flow/numerical_methods/solver_run.hpp"
#include "utils/sparse_lu.hpp"

namespace zelk {

namespace {

void print_iteration_header(std::int64_t iteration) {
  const std::string line(59, '-');
  std::printf("%s\nIter %lld\n%s\n", line.c_str(), static_cast<long long>(iteration), line.c_str());
}

arma::vec search_along(const PfFormulationTemplate& formulation, const arma::vec& x, const arma::vec& dx, double error,
                       double mu, double smallest_mu) {
  arma::vec trial = x;
  double trial_error = error;
  while (mu > smallest_mu && !(trial_error < error)) {
    trial = x + mu * dx;
    trial_error = formulation.error_at_x(trial);
    mu /= 4.0;
  }
  return trial;
}

}  // namespace

NumericPowerFlowResults newton_raphson(PfFormulationTemplate& formulation, int max_iter, Logger& logger,
                                       double tolerance, double trust_radius) {
  SolverRun run(formulation, logger, "Newton-Raphson");
  if (formulation.get_x().is_empty()) return run.results(0);

  auto state = formulation.update_x(formulation.get_x(), 0.0);
  if (!state.fx.is_finite()) {
    run.log_error("Newton-Raphson's initial residual is not finite");
    return run.results(0);
  }
  const bool is_verbose = formulation.options.verbose > 1;
  if (is_verbose) {
    print_iteration_header(0);
    formulation.print_x(state.x, "\nx");
  }

  const double mu0 = std::min(trust_radius, 1.0);
  SparseLu<double> lu;
  std::int64_t iteration = 0;
  while (!state.converged && iteration < max_iter) {
    ++iteration;
    const arma::sp_mat& J = formulation.compute_J();
    if (!run.is_solvable(J, state.fx)) break;
    if (!state.fx.is_finite() || !J.is_finite()) {
      run.log_error("Newton-Raphson's linear system is not finite");
      break;
    }
    if (!lu.factorise(J)) {
      run.log_error("Newton-Raphson's Jacobian is singular");
      break;
    }
    const arma::vec dx = lu.solve(-state.fx);
    if (!dx.is_finite()) {
      run.log_error("Newton-Raphson's update is not finite");
      break;
    }
    const arma::vec trial = search_along(formulation, state.x, dx, state.error, mu0, tolerance);
    state = formulation.update_x(trial, formulation.options.controls_start_tolerance);
    if (is_verbose) {
      print_iteration_header(iteration);
      if (J.n_cols == formulation.n_unknowns()) formulation.print_J(J, "\nJ");
      formulation.print_fx(state.fx, "\nf");
      if (dx.n_elem == formulation.n_unknowns()) formulation.print_x(dx, "\ndx");
      formulation.print_x(state.x, "\nx");
    }
  }
  return run.results(iteration);
}

}  // namespace zelk

// Powell's dog leg: inside a trust region of radius delta,
//
//     h_gn = -J⁻¹ f                       Newton step
//     h_sd = -alpha g,   g = Jᵀf,   alpha = |g|² / |J g|²     steepest descent
//
// take h_gn when it fits, else h_sd cut to the radius, else the point where the way from h_sd to h_gn leaves the
// region. A step that does not lower the error halves the radius.

#include <cmath>
#include <stdexcept>

#include "engine/simulations/power_flow/numerical_methods/formulation_solvers.hpp"
#include "engine/simulations/power_flow/numerical_methods/solver_run.hpp"
#include "utils/sparse_lu.hpp"

namespace zelk {

namespace {

struct Step {
  arma::vec h;
  double promised;  // reduction of the error
};

Step dog_leg_step(const arma::vec& h_gn, const arma::vec& g, double alpha, double delta, double error) {
  if (arma::norm(h_gn) <= delta) return {h_gn, error};
  const arma::vec h_sd = -alpha * g;
  const double length = arma::norm(h_sd);
  if (length >= delta) return {delta / length * h_sd, delta * (2.0 * length - delta) / (2.0 * alpha)};

  const arma::vec way = h_gn - h_sd;
  const double c = arma::dot(h_sd, way);
  const double way2 = arma::dot(way, way);
  const double room = delta * delta - length * length;
  const double root = std::sqrt(c * c + way2 * room);
  const double beta = c <= 0.0 ? (root - c) / way2 : room / (c + root);
  return {h_sd + beta * way, 0.5 * alpha * (1.0 - beta) * (1.0 - beta) * arma::dot(g, g) + beta * (2.0 - beta) * error};
}

}  // namespace

NumericPowerFlowResults powell_dog_leg(PfFormulationTemplate& formulation, int max_iter, Logger& logger,
                                       double trust_radius) {
  SolverRun run(formulation, logger, "Powell's dog leg");
  if (formulation.get_x().is_empty()) return run.results(0);

  auto state = formulation.update_x(formulation.get_x(), 0.0);
  if (state.converged) return run.results(0);
  const arma::sp_mat* J = &formulation.compute_J();
  if (!run.is_solvable(*J, state.fx)) return run.results(0);

  arma::vec g = J->t() * state.fx;
  double error = state.error;
  double delta = trust_radius;
  SparseLu<double> lu;
  bool has_new_jacobian = true;
  std::int64_t iteration = 0;
  while (!state.converged && iteration < max_iter) {
    ++iteration;
    if (has_new_jacobian && !lu.factorise(*J)) {
      run.log_error("Powell's dog leg's Jacobian is singular");
      break;
    }
    const arma::vec Jg = *J * g;
    const double alpha = arma::dot(g, g) / arma::dot(Jg, Jg);
    const Step step = dog_leg_step(lu.solve(-state.fx), g, alpha, delta, error);
    state = formulation.update_x(state.x + step.h, formulation.options.controls_start_tolerance);

    const double gain = step.promised > 0.0 ? (error - state.error) / step.promised : 0.0;
    const bool has_new_unknowns = J->n_rows != state.fx.n_elem;
    if (std::isnan(gain) && !has_new_unknowns) throw std::runtime_error("Powell: Unhandled rho value");
    has_new_jacobian = gain > 0.0 || has_new_unknowns;
    if (!has_new_jacobian) {
      delta /= 2.0;
      continue;
    }
    J = &formulation.compute_J();
    if (!run.is_solvable(*J, state.fx)) break;
    g = J->t() * state.fx;
    error = state.error;
  }
  return run.results(iteration);
}

}  // namespace zelk

/*
 * The parts of the solver loop that need no template: evaluating a point, the checks before the
 * first step and before each linear solve, and the printed trace. A failed check logs its reason
 * and returns false, at which SolverLoop::run ends with the point it stands at.
 */
#include "engine/simulations/power_flow/numerical_methods/solver_loop.hpp"

#include <cstdio>

#include "engine/simulations/power_flow/formulations/power.hpp"

namespace zelk {

namespace {

void print_iteration_header(std::int64_t iteration) {
  const std::string line(59, '-');
  std::printf("%s\nIter %lld\n%s\n", line.c_str(), static_cast<long long>(iteration), line.c_str());
}

}  // namespace

// The argument is already moved from when fx is computed, hence this->x. The members x, fx and
// error must stay declared in this order, as each is made from the one before.
Point::Point(const PfFormulationTemplate& formulation, arma::vec x)
    : x(std::move(x)), fx(formulation.compute_fx(this->x)), error(infinity_norm(fx)) {}

bool SolverLoop::can_begin(const Point& at) {
  if (!at.fx.is_finite()) {
    give_up("initial residual is not finite");
    return false;
  }
  if (is_verbose()) {
    print_iteration_header(0);
    formulation_.print_x(at.x, "\nx");
  }
  return true;
}

bool SolverLoop::is_solvable(const arma::sp_mat& J, const arma::vec& f) {
  if (J.n_rows != J.n_cols) {
    log_error("Jacobian not square, check the controls!", std::to_string(J.n_rows), std::to_string(J.n_cols));
  } else if (J.n_cols != f.n_elem) {
    log_error("Jacobian and residuals have different sizes!", std::to_string(J.n_cols), std::to_string(f.n_elem));
  } else if (!f.is_finite() || !J.is_finite()) {
    give_up("linear system is not finite");
  } else {
    return true;
  }
  return false;
}

void SolverLoop::print(std::int64_t iteration, const arma::sp_mat& J, const Point& from, const Point& to) const {
  print_iteration_header(iteration);
  formulation_.print_J(J, "\nJ");
  formulation_.print_fx(to.fx, "\nf");
  formulation_.print_x(to.x - from.x, "\ndx");
  formulation_.print_x(to.x, "\nx");
}

}  // namespace zelk

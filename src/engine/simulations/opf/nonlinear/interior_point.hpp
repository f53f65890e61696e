#pragma once

#include "engine/simulations/opf/nonlinear/nonlinear_program.hpp"

namespace zelk {

struct IpsSettings {
  int max_iterations = 100;
  double tolerance = 1e-4;
  int verbose = 0;          // above 1: a line for each iteration
  bool warm_start = false;  // the start lies near the solution
  double price = 0.0;       // the highest at which limits may be exceeded

  // For programs that resist the fast way. Where many solutions lie side by side, or steps end at once at a limit,
  // `steady` finds one.
  bool steady = false;
  bool step_control = false;
  double trust_radius = 1.0;  // the part of a step that step control tries first
};

struct IpsResult {
  arma::vec x;
  double error = 0.0;
  double gamma = 0.0;
  arma::vec lam;
  arma::vec mu;
  arma::vec z;
  bool converged = false;
  int iterations = 0;
  arma::vec error_history;  // after each iteration
  std::string failure;      // why it has not converged
};

/// Solves a nonlinear program by a primal-dual interior-point method. interior_point.cpp begins with its equations.
IpsResult ips_solve(NonlinearProgram& problem, const IpsSettings& settings, const arma::vec& start);
inline IpsResult ips_solve(NonlinearProgram& problem, const IpsSettings& settings) {
  return ips_solve(problem, settings, problem.start());
}

}  // namespace zelk

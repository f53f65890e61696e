#pragma once

#include <optional>

#include "engine/core/logger.hpp"
#include "engine/simulations/power_flow/numerical_methods/island_problem.hpp"
#include "engine/simulations/power_flow/numerical_methods/solver.hpp"

namespace zelk {

// The solvers that work on an island's matrices. The iterative ones start from V and leave their last point there,
// converged or not; what stopped them goes to the logger.
SolverOutcome solve_gauss_seidel(const IslandProblem& problem, arma::cx_vec& V, const SolverSettings& settings,
                                 Logger& logger);
SolverOutcome solve_fast_decoupled(const IslandProblem& problem, arma::cx_vec& V, const SolverSettings& settings,
                                   Logger& logger);
/// Its iterations are terms of a series.
SolverOutcome solve_holomorphic_embedding(const IslandProblem& problem, arma::cx_vec& V, const SolverSettings& settings,
                                          Logger& logger);

struct DcSolution {
  arma::cx_vec V;
  arma::vec Pf;  // into each branch, per unit
};

// The linear ones give nothing when their system is singular.
std::optional<DcSolution> solve_dc_power_flow(const IslandProblem& problem, const arma::cx_vec& V0, int verbose = 0);
std::optional<arma::cx_vec> solve_lacpf(const IslandProblem& problem, const arma::cx_vec& V0, int verbose = 0);

/// How far voltages are from a solution of the AC equations, per unit, and where.
struct LargestMismatch {
  double error;
  arma::uword bus;
};
LargestMismatch ac_mismatch(const IslandProblem& problem, const arma::cx_vec& V);

}  // namespace zelk

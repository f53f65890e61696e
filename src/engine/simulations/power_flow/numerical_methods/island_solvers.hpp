#pragma once

#include <optional>

#include "engine/core/logger.hpp"
#include "engine/simulations/power_flow/formulations/island_problem.hpp"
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

/// What the linear methods see of an island: the susceptances of its branches, the conductances of DC branches, and the
/// active power of each bus, per unit.
struct LinearGrid {
  arma::vec b;  // of each branch
  LinearAdmittanceMatrices matrices;
  arma::vec P;    // injected, phase shifters included
  arma::vec tau;  // without whole turns
  arma::uvec F;
  arma::uvec T;

  /// Near these voltages.
  LinearGrid(const IslandProblem& problem, const arma::cx_vec& V);

  /// Power into each branch at these angles, or voltages of DC buses.
  arma::vec flows(const arma::vec& x) const { return b % (x(F) - x(T) - tau); }
};

// The linear ones give nothing when their system is singular.
std::optional<DcSolution> solve_dc_power_flow(const IslandProblem& problem, const arma::cx_vec& V0, int verbose = 0);
/// The same with converters and lines that follow the angles. Leaves their powers in the problem. Nothing, too, when
/// controls of a converter contradict each other; the log names it, and devices that miss their set points.
std::optional<DcSolution> solve_linear_ac_dc(IslandProblem& problem, const arma::cx_vec& V0, Logger& logger);
std::optional<arma::cx_vec> solve_lacpf(const IslandProblem& problem, const arma::cx_vec& V0, int verbose = 0);
/// Off-nominal taps can put its flows off by more than the largest of them: the log tells.
void report_linear_flows(const NumericalCircuit& circuit, NumericPowerFlowResults& results);

/// How far voltages are from a solution of the AC equations, per unit, and where.
struct Mismatch {
  double error;     // the largest
  arma::uword bus;  // where it stands
  double total;
};
Mismatch ac_mismatch(const IslandProblem& problem, const arma::cx_vec& V);

}  // namespace zelk

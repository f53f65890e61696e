#pragma once

#include <functional>
#include <memory>

#include "engine/simulations/power_flow/controls/control.hpp"
#include "engine/simulations/power_flow/numerical_methods/solver.hpp"
#include "engine/simulations/power_flow/power_flow_options.hpp"

namespace zelk {

class PfAcDcWithNegativePoles;

/// The controls of one island. They stand outside every solver: after each solution they look at it and change the
/// island's data, until nothing changes any more. So all solvers end at the same answer.
class OuterControls {
 public:
  /// V holds the voltages that the problem's bus types keep, and then those where its devices begin; `formulation`,
  /// which must outlive the controls, the state of the problem's devices, if it has any.
  OuterControls(IslandProblem& problem, arma::cx_vec& V, const LinkEnds& links, const PowerFlowOptions& options,
                PfAcDcWithNegativePoles* formulation = nullptr);

  /// For a solver that runs none of them: names those that it leaves out.
  static void warn_of_all(IslandProblem problem, arma::cx_vec V, const LinkEnds& links, const PowerFlowOptions& options,
                          Logger& logger);

  bool change_flows() const;

  bool are_active() const { return !controls_.empty(); }

  /// Mismatch, per unit, that the last solution may have.
  double tolerance() const { return tolerance_; }

  /// True when the problem has changed, and with it perhaps voltages in V.
  bool act(IslandProblem& problem, arma::cx_vec& V, double error, Logger& logger);

  /// A solver has failed. True when the problem has changed, so that it may begin again from where it came.
  bool retreat(IslandProblem& problem, arma::cx_vec& V);

  /// True when all devices stand by their rules in this last state; the logger hears of the others.
  bool agree(const IslandProblem& problem, const arma::cx_vec& V, Logger& logger) const;

  void mark(std::vector<SettledBus>& buses) const;

 private:
  std::vector<std::unique_ptr<Control>> controls_;
  double tolerance_;
};

/// Solves with controls. `solve(V, tolerance)` runs a solver on the problem from V and leaves its last point there.
SolverOutcome solve_with_controls(IslandProblem& problem, arma::cx_vec& V, OuterControls& controls,
                                  const PowerFlowOptions& options, Logger& logger,
                                  const std::function<SolverOutcome(arma::cx_vec& V, double tolerance)>& solve);

}  // namespace zelk

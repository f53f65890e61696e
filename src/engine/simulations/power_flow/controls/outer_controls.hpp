#pragma once

#include <functional>

#include "engine/simulations/power_flow/controls/reactive_limits.hpp"
#include "engine/simulations/power_flow/controls/shared_slack.hpp"
#include "engine/simulations/power_flow/controls/stepped_shunts.hpp"
#include "engine/simulations/power_flow/controls/voltage_droop.hpp"
#include "engine/simulations/power_flow/numerical_methods/solver.hpp"
#include "engine/simulations/power_flow/power_flow_options.hpp"

namespace zelk {

/// The controls of one island. They stand outside every solver: after each solution they look at it and change the
/// island's data, until nothing changes any more. So all solvers end at the same answer.
class OuterControls {
 public:
  /// `set_points` holds the voltages that the problem's bus types keep.
  OuterControls(IslandProblem& problem, const arma::cx_vec& set_points, const LinkEnds& links,
                const PowerFlowOptions& options);

  bool are_active() const;

  /// True when the problem has changed, and with it perhaps voltages in V.
  bool act(IslandProblem& problem, arma::cx_vec& V, double error, Logger& logger);

  /// No control has given up.
  bool agree() const { return !droop_.has_failed(); }

  const SteppedShunts& stepped_shunts() const { return stepped_shunts_; }
  double slack_per_installed_power() const { return slack_ ? slack_->per_installed_power() : 0.0; }

 private:
  ReactiveLimits limits_;
  VoltageDroop droop_;
  SteppedShunts stepped_shunts_;
  std::optional<SharedSlack> slack_;
};

/// Solves with controls. `solve(V, tolerance)` runs a solver on the problem from V and leaves its last point there.
SolverOutcome solve_with_controls(IslandProblem& problem, arma::cx_vec& V, OuterControls& controls,
                                  const PowerFlowOptions& options, Logger& logger,
                                  const std::function<SolverOutcome(arma::cx_vec& V, double tolerance)>& solve);

}  // namespace zelk

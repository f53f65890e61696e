#pragma once

#include <functional>

#include "engine/simulations/power_flow/controls/device_limits.hpp"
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
  /// `set_points` holds the voltages that the problem's bus types keep; `formulation`, which must outlive the controls,
  /// the state of the problem's devices, if it has any.
  OuterControls(IslandProblem& problem, const arma::cx_vec& set_points, const LinkEnds& links,
                const PowerFlowOptions& options, PfAcDcWithNegativePoles* formulation = nullptr);

  bool are_active() const;

  /// True when the problem has changed, and with it perhaps voltages in V.
  bool act(IslandProblem& problem, arma::cx_vec& V, double error, Logger& logger);

  /// A solver has failed. True when the problem has changed, so that it may begin again from where it came.
  bool retreat(IslandProblem& problem) { return device_limits_ && device_limits_->retreat(problem); }

  /// Says which devices have not reached their set points.
  void report(const IslandProblem& problem, Logger& logger) const;

  /// No control has given up.
  bool agree() const { return !droop_.has_failed(); }

  const SteppedShunts& stepped_shunts() const { return stepped_shunts_; }
  arma::vec slack_per_installed_power() const { return slack_ ? slack_->per_installed_power() : arma::vec(); }

 private:
  ReactiveLimits limits_;
  VoltageDroop droop_;
  SteppedShunts stepped_shunts_;
  std::optional<SharedSlack> slack_;
  std::optional<DeviceLimits> device_limits_;
};

/// Solves with controls. `solve(V, tolerance)` runs a solver on the problem from V and leaves its last point there.
SolverOutcome solve_with_controls(IslandProblem& problem, arma::cx_vec& V, OuterControls& controls,
                                  const PowerFlowOptions& options, Logger& logger,
                                  const std::function<SolverOutcome(arma::cx_vec& V, double tolerance)>& solve);

}  // namespace zelk

#include "engine/simulations/power_flow/controls/outer_controls.hpp"

#include <algorithm>

#include "engine/simulations/power_flow/no_load_voltages.hpp"
#include "engine/simulations/power_flow/numerical_methods/island_solvers.hpp"

namespace zelk {

OuterControls::OuterControls(IslandProblem& problem, const arma::cx_vec& set_points, const LinkEnds& links,
                             const PowerFlowOptions& options, PfAcDcWithNegativePoles* formulation)
    : limits_(problem, arma::abs(set_points), links, options.control_q),
      droop_(problem, set_points),
      stepped_shunts_(problem.circuit) {
  if (options.distributed_slack) slack_.emplace(problem, links.P);
  if (formulation) device_limits_.emplace(*formulation, problem);
}

bool OuterControls::are_active() const {
  return !limits_.is_empty() || !droop_.is_empty() || !stepped_shunts_.is_empty() || (slack_ && !slack_->is_empty()) ||
         device_limits_;
}

bool OuterControls::act(IslandProblem& problem, arma::cx_vec& V, double error, Logger& logger) {
  if (!are_active()) return false;
  const SolvedState state = solved_state(problem, V, error);
  // Each looks at the same state. Shunts wait until the machines have done what they can.
  const bool machines_move = limits_.act(problem, state, V, logger);
  const bool droop_moves = droop_.act(problem, state, logger);
  const bool devices_move = device_limits_ && device_limits_->act(problem, state, logger);
  const bool slack_moves = slack_ && slack_->act(problem, state);
  return machines_move || droop_moves || devices_move || slack_moves || stepped_shunts_.act(problem, state, logger);
}

void OuterControls::report(const IslandProblem& problem, Logger& logger) const {
  if (device_limits_) device_limits_->report(problem, logger);
}

SolverOutcome solve_with_controls(IslandProblem& problem, arma::cx_vec& V, OuterControls& controls,
                                  const PowerFlowOptions& options, Logger& logger,
                                  const std::function<SolverOutcome(arma::cx_vec& V, double tolerance)>& solve) {
  constexpr int most_rounds = 100;
  constexpr double finest_tolerance = 1e-10;
  const double final_tolerance = sensible_tolerance(options.tolerance);
  double tolerance = final_tolerance;
  if (controls.are_active()) tolerance = std::max(tolerance, options.controls_start_tolerance);
  std::int64_t iterations = 0;
  for (int round = 0; round < most_rounds; ++round) {
    arma::cx_vec start = V;
    SolverOutcome outcome = solve(V, tolerance);
    iterations += outcome.iterations;
    outcome.iterations = iterations;
    if (!outcome.converged && controls.retreat(problem)) {
      V = std::move(start);
      continue;
    }
    if (!outcome.converged) return outcome;
    if (controls.act(problem, V, std::max(outcome.error, final_tolerance), logger)) {
      // A machine that gives up a voltage may leave more power open than there is in the grid, and from such a point a
      // solver may go anywhere. Devices that are solved with the grid go on from where they are.
      Start next = problem.devices.is_empty() ? find_start(problem, V) : Start{V, ac_mismatch(problem, V).error};
      V = std::move(next.V);
      // However little has changed, the solver has to follow before the controls look again.
      tolerance = std::min(tolerance, std::max(finest_tolerance, 0.1 * next.error));
      continue;
    }
    outcome.converged = controls.agree();
    if (outcome.error <= final_tolerance || !outcome.converged) return outcome;
    tolerance = std::min(tolerance, final_tolerance);
  }
  logger.add_error("The controls do not settle");
  return {.error = ac_mismatch(problem, V).error, .iterations = iterations, .converged = false};
}

}  // namespace zelk

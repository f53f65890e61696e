/*
 * Alternates between a solver and the controls until a solution stands that no control wants to
 * change. OuterControls holds the controls that have something to do on this island and passes
 * each call on to them in the order in which they were added. `solve_with_controls` drives the
 * loop: it solves coarsely at first, lets the controls change the problem, solves again more
 * tightly, and has them retreat when the solver fails. Both `V` and the device unknowns `u` carry
 * over from round to round.
 */
#include "engine/simulations/power_flow/controls/outer_controls.hpp"

#include <algorithm>

#include "engine/simulations/power_flow/controls/device_moves.hpp"
#include "engine/simulations/power_flow/controls/reactive_limits.hpp"
#include "engine/simulations/power_flow/controls/shared_slack.hpp"
#include "engine/simulations/power_flow/controls/stepped_shunts.hpp"
#include "engine/simulations/power_flow/controls/voltage_droop.hpp"
#include "engine/simulations/power_flow/formulations/power.hpp"
#include "engine/simulations/power_flow/no_load_voltages.hpp"
#include "engine/simulations/power_flow/numerical_methods/island_solvers.hpp"
#include "engine/simulations/power_flow/odd_place.hpp"

namespace zelk {

OuterControls::OuterControls(IslandProblem& problem, arma::cx_vec& V, const LinkEnds& links,
                             const PowerFlowOptions& options, PfAcDcWithNegativePoles* formulation)
    : tolerance_(sensible_tolerance(options.tolerance)) {
  const auto add = [&](auto control) {
    if (!control->is_empty()) controls_.push_back(std::move(control));
  };
  // The order counts: in `act` a control that waits for others sees only the changes of those
  // added before it.
  add(std::make_unique<ReactiveLimits>(problem, V, links, options.control_q));
  add(std::make_unique<VoltageDroop>(problem, V));
  if (formulation) add(std::make_unique<DeviceMoves>(*formulation, problem));
  if (options.distributed_slack) {
    auto slack = std::make_unique<SharedSlack>(problem, V);
    Logger silent;
    // Applied once before the first solution, at voltages with linear angles, so that the solver
    // starts with the slack already shared. This can change the problem and V.
    slack->act(problem, solved_state(problem, at_linear_angles(problem, V), 0.0), V, silent);
    add(std::move(slack));
  }
  add(std::make_unique<SteppedShunts>(problem));
  // Controls that wait for others act only when the error is at most `control_noise`. With a
  // tolerance of 1e-4 they might never get their turn, so it becomes 1e-6 here.
  if (are_active()) tolerance_ = std::min(tolerance_, control_noise);
}

// Takes the problem and V by value because building the controls may change both.
void OuterControls::warn_of_all(IslandProblem problem, arma::cx_vec V, const LinkEnds& links,
                                const PowerFlowOptions& options, Logger& logger) {
  const OuterControls left_out(problem, V, links, options);
  for (const auto& control : left_out.controls_) {
    logger.add_warning(std::string("This solver does not heed ") + control->name(), problem.circuit.bus_data.names[0]);
  }
}

bool OuterControls::change_flows() const {
  return std::ranges::any_of(controls_, [](const auto& control) { return control->changes_flows(); });
}

bool OuterControls::act(IslandProblem& problem, arma::cx_vec& V, double error, Logger& logger) {
  if (!are_active()) return false;
  const SolvedState state = solved_state(problem, V, error);  // each looks at the same one
  bool has_changed = false;
  for (const auto& control : controls_) {
    if (control->waits_for_others() && (has_changed || state.noise > control_noise)) continue;
    // `act` stands before the `||`, so that an earlier change doesn't keep the later controls from
    // acting.
    has_changed = control->act(problem, state, V, logger) || has_changed;
  }
  return has_changed;
}

// Stops at the first control that changes something, so one failure of the solver undoes the work
// of one control only.
bool OuterControls::retreat(IslandProblem& problem, arma::cx_vec& V) {
  return std::ranges::any_of(controls_, [&](const auto& control) { return control->retreat(problem, V); });
}

bool OuterControls::agree(const IslandProblem& problem, const arma::cx_vec& V, Logger& logger) const {
  if (!are_active()) return true;
  constexpr double doubt = 10.0;  // the solution has moved a little since the controls looked at it
  const SolvedState state = solved_state(problem, V, doubt * control_noise);
  bool all = true;
  // `agrees` is called first, so that each control logs its complaints even after another has
  // failed.
  for (const auto& control : controls_) all = control->agrees(problem, state, logger) && all;
  return all;
}

void OuterControls::mark(std::vector<SettledBus>& buses) const {
  for (const auto& control : controls_) control->mark(buses);
}

SolverOutcome solve_with_controls(IslandProblem& problem, arma::cx_vec& V, OuterControls& controls,
                                  const PowerFlowOptions& options, Logger& logger,
                                  const std::function<SolverOutcome(arma::cx_vec& V, double tolerance)>& solve) {
  constexpr int most_rounds = 100;  // far more than controls take that ever settle
  double tolerance = controls.tolerance();
  if (controls.are_active()) tolerance = std::max(tolerance, options.controls_start_tolerance);
  std::int64_t iterations = 0;
  // What devices deliver at a collapsed state says nothing about their limits.
  const bool has_to_stand = controls.are_active() && !problem.may_collapse;
  // Returns the iterations of all runs so far, not only its own. A collapsed solution counts as
  // not converged when controls are active and the problem may not collapse.
  const auto run = [&] {
    SolverOutcome outcome = solve(V, tolerance);
    outcome.iterations = iterations += outcome.iterations;
    outcome.converged = outcome.converged && !(has_to_stand && has_collapsed(problem.circuit.bus_data, V));
    return outcome;
  };
  // A tuple of references: copying it into `first` or `start` saves the values, and assigning to
  // it writes them back.
  const auto state = [&] { return std::tie(V, problem.devices.u); };
  const std::tuple<arma::cx_vec, arma::vec> first = state();
  for (int round = 0; round < most_rounds; ++round) {
    const std::tuple<arma::cx_vec, arma::vec> start = state();
    SolverOutcome outcome = run();
    if (!outcome.converged && round > 0) {  // the last state may have led astray
      state() = first;
      outcome = run();
    }
    if (!outcome.converged) {
      // A retreat has to begin from where this round began, not from the values of the failed run.
      // If no control retreats, V gets the failed values back for the caller.
      const arma::cx_vec last = V;
      state() = start;
      if (controls.retreat(problem, V)) continue;
      V = last;
      return outcome;
    }
    // After a change the tolerance falls to a tenth of the new mismatch, but not below `balanced`:
    // 1e-3 left asks for 1e-4. It never rises again.
    if (controls.act(problem, V, outcome.error, logger)) {
      if (has_collapsed(problem.circuit.bus_data, V)) state() = first;  // no solver finds back from there
      // However little has changed, the solver has to follow before the controls look again.
      tolerance = std::min(tolerance, std::max(balanced, 0.1 * ac_mismatch(problem, V).error));
      continue;
    }
    // Nothing changed, but a coarse solution is not the end: the next round solves to the final
    // tolerance, and the controls look once more.
    if (outcome.error <= controls.tolerance()) return outcome;
    tolerance = std::min(tolerance, controls.tolerance());
  }
  logger.add_error("Not solved: the controls do not converge");
  return {.error = ac_mismatch(problem, V).error, .iterations = iterations, .converged = false};
}

}  // namespace zelk

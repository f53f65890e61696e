#pragma once

#include <algorithm>

#include "engine/core/logger.hpp"
#include "engine/simulations/power_flow/formulations/island_problem.hpp"
#include "engine/simulations/power_flow/formulations/power.hpp"
#include "engine/simulations/power_flow/numeric_power_flow_results.hpp"

namespace zelk {

/// What the controls look at after a solution. All per unit.
struct SolvedState {
  arma::vec Vm;
  arma::cx_vec Scalc;  // from each bus into branches and shunts
  double noise;        // power that counts as none
  arma::cx_vec V{};

  static constexpr double stiffness = 10.0;  // power that moves a voltage by 1, roughly
  double voltage_noise() const { return noise / stiffness; }
};

/// No control acts on less power, whatever the tolerance of the solver: a finer one changes no answer.
inline constexpr double control_noise = 1e-6;

/// With this mismatch left.
inline SolvedState solved_state(const IslandProblem& problem, const arma::cx_vec& V, double error) {
  return {arma::abs(V), compute_power(problem.admittances->Ybus, V), std::max(error, control_noise), V};
}

/// The rule of one kind of device. It stands outside every solver, as the data that these solve.
class Control {
 public:
  virtual ~Control() = default;

  /// No device of the island has this rule.
  virtual bool is_empty() const = 0;

  /// It looks at solutions only in which no other has anything left to do.
  virtual bool waits_for_others() const { return false; }

  /// Changes the problem, and with it perhaps voltages in V, where devices don't do what their rule asks of them at
  /// this solution. True when it has.
  virtual bool act(IslandProblem& problem, const SolvedState& state, arma::cx_vec& V, Logger& logger) = 0;

  /// A solver has failed. True when the problem has changed, so that it may begin again from where it came.
  virtual bool retreat(IslandProblem&, arma::cx_vec& /*V*/) { return false; }

  /// Every device stands by its rule in this last state: at its set point, on its droop, or at the limit that the rule
  /// asks for there. Names those that don't, with what they do and what their rule asks.
  virtual bool agrees(const IslandProblem&, const SolvedState&, Logger&) const { return true; }

  /// Tells what the outputs of the devices depend on, or are in this last state.
  virtual void leave(const IslandProblem& problem, const SolvedState& state,
                     NumericPowerFlowResults& results) const = 0;
};

}  // namespace zelk

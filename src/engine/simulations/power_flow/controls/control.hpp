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

/// The rule of one kind of device. It stands outside every solver, as the data that these solve. What follows from
/// given powers, and not from voltages, is no control: `complete` in compile.cpp works it out for all studies.
class Control {
 public:
  virtual ~Control() = default;

  /// What it is to solvers that leave it out.
  virtual const char* name() const = 0;

  /// No device of the island has this rule.
  virtual bool is_empty() const = 0;

  /// What fails may have it change flows in a way that linear outages don't foresee.
  virtual bool changes_flows() const { return true; }

  /// It looks only at exact solutions in which no other has anything left to do.
  virtual bool waits_for_others() const { return false; }

  /// Changes the problem, and with it perhaps voltages in V, where devices don't do what their rule asks of them at
  /// this solution. True when it has. What a device feeds in is changed by `problem.feed` alone.
  virtual bool act(IslandProblem& problem, const SolvedState& state, arma::cx_vec& V, Logger& logger) = 0;

  /// A solver has failed. True when the problem has changed, so that it may begin again from where it came.
  virtual bool retreat(IslandProblem&, arma::cx_vec& /*V*/) { return false; }

  /// Every device stands by its rule in this last state: at its set point, on its droop, or at the limit that the rule
  /// asks for there. Names those that don't, with what they do and what their rule asks.
  virtual bool agrees(const IslandProblem&, const SolvedState&, Logger&) const { return true; }

  /// Marks by what rule the devices of each bus share what it needs.
  virtual void mark(std::vector<SettledBus>&) const {}
};

}  // namespace zelk

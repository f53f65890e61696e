#pragma once

#include "engine/simulations/power_flow/controls/solved_state.hpp"

namespace zelk {

/// Shares what the slack buses deliver among the machines of the island by their installed power.
///
/// With the part s_i of the installed power that stands at bus i, every bus delivers s_i P beside what is specified,
/// and the slack buses, whose power is free, are to end at their own part of P:
///
///     P = Re(Scalc at the slack buses) + P sum(s_i at the others)
class SharedSlack {
 public:
  /// `P_links` is what HVDC lines feed into each bus, per unit: the slack delivers what they take from it.
  SharedSlack(const IslandProblem& problem, arma::vec P_links);

  bool is_empty() const { return parts_.is_empty(); }

  /// Takes the power over that the others still have to deliver. True when the problem has changed.
  bool act(IslandProblem& problem, const SolvedState& state);

  /// What each MW of installed power delivers beside its set point, in MW.
  double per_installed_power() const { return is_empty() ? 0.0 : P_ * Sbase_ / installed_; }

 private:
  arma::vec P_links_;
  arma::vec parts_;
  double Sbase_;
  double installed_ = 0.0;  // MW
  double P_ = 0.0;
  double last_P_ = 0.0;
  double last_missing_ = 0.0;
};

}  // namespace zelk

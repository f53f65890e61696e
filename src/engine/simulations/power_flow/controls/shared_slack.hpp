#pragma once

#include "engine/simulations/power_flow/controls/control.hpp"

namespace zelk {

/// Shares what the slack buses of each AC area deliver among its machines by their installed power.
///
/// With the part s_i of the area's installed power that stands at bus i, every bus delivers s_i P beside what is
/// specified, and the slack buses, whose power is free, are to end at their own part of P:
///
///     P = Re(Scalc at the slack buses) + P sum(s_i at the others)
class SharedSlack final : public Control {
 public:
  /// `P_links` is what HVDC lines feed into each bus, per unit: the slack delivers what they take from it.
  SharedSlack(const IslandProblem& problem, arma::vec P_links);

  bool is_empty() const override { return areas_.empty(); }

  /// Takes the power over that the others still have to deliver. True when the problem has changed.
  bool act(IslandProblem& problem, const SolvedState& state, arma::cx_vec& V, Logger& logger) override;
  bool agrees(const IslandProblem&, const SolvedState&, Logger&) const override { return true; }
  void leave(SettledControls& settled) const override;

 private:
  struct Area {
    arma::uvec buses;
    arma::uvec slack_buses;
    arma::vec parts;   // of its buses
    double installed;  // MW
    double P = 0.0;
    double last_P = 0.0;
    double last_missing = 0.0;

    bool act(IslandProblem& problem, const SolvedState& state, double delivered);
  };

  arma::vec P_links_;
  double Sbase_;
  std::vector<Area> areas_;
};

}  // namespace zelk

#pragma once

#include "engine/simulations/power_flow/controls/control.hpp"

namespace zelk {

/// The part of what is missing that each bus takes over, by its installed power in MW. Empty where there is none.
arma::vec slack_shares(const arma::vec& installed_power);

/// Shares what is missing in each AC area among its machines, by their installed power.
class SharedSlack final : public Control {
 public:
  /// For whoever asks for shares alone.
  explicit SharedSlack(const IslandProblem& problem);
  /// Shares what is missing at these voltages without losses.
  SharedSlack(IslandProblem& problem, const arma::cx_vec& V);

  const char* name() const override { return "the shared slack"; }
  bool changes_flows() const override { return false; }
  bool is_empty() const override { return areas_.empty(); }

  /// Lets all machines take over their part of what only the slack buses deliver so far.
  bool act(IslandProblem& problem, const SolvedState& state, arma::cx_vec& V, Logger& logger) override;
  void mark(std::vector<SettledBus>& buses) const override;

  /// Given what a MW more at each bus changes while the slack buses balance it, a row for each bus: makes it what that
  /// changes while all machines do. Losses stay as they are.
  void balance(arma::mat& changes) const;

 private:
  struct Area {
    arma::uvec buses;
    arma::vec shares;
    double installed;
    double shared = 0.0;
    double missing = 0.0;  // at the last solution
    double step = 0.0;     // what has been shared since
  };

  static void share(Area& area, double power, IslandProblem& problem);

  std::vector<Area> areas_;
};

}  // namespace zelk

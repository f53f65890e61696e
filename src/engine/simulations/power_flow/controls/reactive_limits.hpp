#pragma once

#include <utility>
#include <vector>

#include "engine/simulations/power_flow/controls/control.hpp"
#include "engine/simulations/power_flow/controls/voltage_support.hpp"

namespace zelk {

/// Where the devices of each voltage stand follows from the state alone, yet whoever moves may send others back. So
/// they move together first, and one at a time when that leads nowhere.
/// Usual term: PV-PQ switching.
class ReactiveLimits final : public Control {
 public:
  /// Continuous shunts always have their limits; machines and links have them where `machines_are_limited`.
  /// V holds the set points, and then the voltages where the devices begin.
  ReactiveLimits(IslandProblem& problem, arma::cx_vec& V, const LinkEnds& links, bool machines_are_limited);

  const char* name() const override { return "reactive limits"; }
  bool changes_flows() const override { return false; }
  bool is_empty() const override { return supports_.empty(); }
  bool act(IslandProblem& problem, const SolvedState& state, arma::cx_vec& V, Logger& logger) override;
  bool retreat(IslandProblem& problem, arma::cx_vec& V) override;
  bool agrees(const IslandProblem& problem, const SolvedState& state, Logger& logger) const override;
  void mark(std::vector<SettledBus>& buses) const override;

 private:
  void find_supports(const IslandProblem& problem, const arma::vec& set_points);
  void add_devices(const NumericalCircuit& circuit, const LinkEnds& links, bool machines_are_limited);
  void start_at_limits(IslandProblem& problem, arma::cx_vec& V);

  /// Where the move to a limit leaves no solution, or its voltage goes the other way, those at the opposite limit have
  /// led there: they take back their set points, once. False where there are none.
  bool release(VoltageSupport::At limit, IslandProblem& problem, arma::cx_vec& V);

  using Moves = std::vector<std::pair<VoltageSupport*, VoltageSupport::Move>>;

  std::vector<VoltageSupport> supports_;
  Moves moves_;     // the last ones
  int rounds_ = 0;  // of moves
  bool have_released_ = false;
};

}  // namespace zelk

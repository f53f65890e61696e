#pragma once

#include <algorithm>

#include "engine/core/logger.hpp"
#include "engine/simulations/power_flow/controls/control.hpp"
#include "engine/simulations/power_flow/formulations/pf_ac_dc_formulation.hpp"

namespace zelk {

/// Lets tap changers, converters and HVDC lines go to their set points and their limits, as many of them at a time as a
/// solver can follow.
class DeviceMoves final : public Control {
 public:
  /// Looks at the solutions that this formulation holds.
  DeviceMoves(PfAcDcWithNegativePoles& formulation, const IslandProblem& problem);

  const char* name() const override { return "taps and converters"; }
  bool changes_flows() const override { return false; }
  bool is_empty() const override { return releases_.empty(); }
  bool waits_for_others() const override {
    return std::ranges::any_of(releases_, [](int times) { return times > 1; });
  }

  /// Moves all devices that do something else than their rule asks for. True when the problem has changed.
  bool act(IslandProblem& problem, const SolvedState& state, arma::cx_vec& V, Logger& logger) override;

  /// Makes half of the moves that a solver could not follow. A device whose move alone is too much is left where it
  /// was.
  bool retreat(IslandProblem& problem, arma::cx_vec& V) override;

  /// Names the devices that have not reached their set points, and overloaded converters.
  bool agrees(const IslandProblem& problem, const SolvedState& state, Logger& logger) const override;

 private:
  struct Move {
    std::size_t device;
    int to;  // its next state
  };

  void make_moves(IslandProblem& problem, arma::cx_vec& V);

  PfAcDcWithNegativePoles& formulation_;
  std::vector<int> releases_;  // how often each device has left a limit
  // Where all stood at the last solution that was not the end, and what came next.
  std::vector<int> last_states_;
  double noise_ = 0.0;
  std::vector<Move> moves_;
};

}  // namespace zelk

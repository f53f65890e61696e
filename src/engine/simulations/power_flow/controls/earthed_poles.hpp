#pragma once

#include "engine/simulations/power_flow/controls/control.hpp"
#include "engine/simulations/power_flow/numerical_methods/solver.hpp"

namespace zelk {

/// Poles of DC grids whose voltage no converter holds.
///
/// What flows out of a converter at one pole comes back at the other. So the currents of loads add up to nothing over
/// both poles, and where there are none, any voltage of the second pole is a solution: it is held at one bus, as if
/// that were earthed. Where loads or cables differ from pole to pole, a current would flow to earth there. Then the bus
/// lets go, and the voltage follows from the loads.
class EarthedPoles final : public Control {
 public:
  explicit EarthedPoles(const IslandProblem& problem);

  bool is_empty() const override { return buses_.empty(); }
  double accuracy() const override { return balanced; }
  bool waits_for_others() const override { return true; }
  bool act(IslandProblem& problem, const SolvedState& state, arma::cx_vec& V, Logger& logger) override;

  /// Buses that have just let go hold their voltage again, as there seems to be no solution without.
  bool retreat(IslandProblem& problem, arma::cx_vec& V) override;
  bool agrees(const IslandProblem& problem, const SolvedState& state, Logger& logger) const override;

 private:
  std::vector<arma::uword> buses_;
  std::vector<arma::uword> let_go_;  // since the last solution
  bool has_failed_ = false;
};

}  // namespace zelk

#pragma once

#include "engine/core/logger.hpp"
#include "engine/simulations/power_flow/controls/control.hpp"

namespace zelk {

/// Shunts that are switched in steps: one up below their lower voltage limit, one down above their upper one, and the
/// other way round where the steps are reactors. What the steps add stands in the problem as a constant admittance,
/// beside the first step that Ybus holds.
class SteppedShunts final : public Control {
 public:
  explicit SteppedShunts(const NumericalCircuit& circuit);

  bool is_empty() const override { return shunts_.empty(); }

  /// The machines first do what they can.
  bool waits_for_others() const override { return true; }

  /// Where a shunt ends depends on the way: each solver has to see the same.
  double accuracy() const override { return 1e-4; }

  /// Each shunt takes one step at the most. True when the problem has changed.
  bool act(IslandProblem& problem, const SolvedState& state, arma::cx_vec& V, Logger& logger) override;
  bool agrees(const IslandProblem&, const SolvedState&, Logger&) const override { return true; }
  void leave(SettledControls& settled) const override;

 private:
  struct Shunt {
    std::size_t element;
    arma::uword bus;
    double vmin;
    double vmax;
    std::int64_t raising;                           // the move that raises the voltage: 1, of reactors -1
    std::vector<std::complex<double>> admittances;  // of each position
    std::int64_t position;                          // negative: none chosen yet
    std::complex<double> switched;                  // beside the first position, per unit
    std::int64_t last_move = 0;
    int reversals = 0;
  };

  double Sbase_;
  std::vector<Shunt> shunts_;
};

}  // namespace zelk

#pragma once

#include "engine/core/logger.hpp"
#include "engine/simulations/power_flow/controls/solved_state.hpp"

namespace zelk {

/// Shunts that are switched in steps: one up below their lower voltage limit, one down above their upper one, and the
/// other way round where the steps are reactors. What the steps add stands in the problem as a constant admittance,
/// beside the first step that Ybus holds.
class SteppedShunts {
 public:
  explicit SteppedShunts(const NumericalCircuit& circuit);

  bool is_empty() const { return shunts_.empty(); }

  /// Each shunt takes one step at the most. True when the problem has changed.
  bool act(IslandProblem& problem, const SolvedState& state, Logger& logger);

  /// Admittance that the steps have added to each shunt of the circuit, per unit.
  arma::cx_vec switched() const;

 private:
  struct Shunt {
    std::size_t element;
    arma::uword bus;
    double vmin;
    double vmax;
    std::int64_t raising;                           // the move that raises the voltage: 1, of reactors -1
    std::vector<std::complex<double>> admittances;  // of each position
    std::int64_t position;                          // negative: none chosen yet
    std::complex<double> switched;
    std::int64_t last_move = 0;
    int reversals = 0;
  };

  std::size_t count_;
  std::vector<Shunt> shunts_;
};

}  // namespace zelk

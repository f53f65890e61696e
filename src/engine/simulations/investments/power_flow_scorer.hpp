#pragma once

#include <cstdint>
#include <vector>

#include "engine/compiler/compile.hpp"
#include "engine/core/pool.hpp"
#include "engine/simulations/investments/options.hpp"
#include "engine/simulations/investments/planned_grid.hpp"
#include "engine/simulations/investments/scores.hpp"
#include "engine/simulations/investments/supply.hpp"
#include "utils/sparse_lu.hpp"

namespace zelk {

/// Scores combinations by power flows of the grid as it would stand, added up over time steps.
class PowerFlowScorer {
 public:
  /// Grid, options and groups have to last as long as the scorer.
  PowerFlowScorer(const MultiCircuit& grid, const InvestmentsEvaluationOptions& options,
                  const InvestmentGroupTable& groups, std::vector<std::uint64_t> steps);

  Score given;  // of the grid as it is: no combination may worsen the supply that it gives
  std::vector<Score> score(const std::vector<Combination>& combinations);

 private:
  struct Candidate;

  /// What a thread keeps from one combination to the next.
  struct Worker {
    PlannedGrid grid;
    LuMemory factors;
  };

  void run_steps(Candidate& candidate, std::size_t begin, std::size_t end);
  void run_step(Candidate& candidate, const MultiCircuit& grid, StepCompiler& compiler, std::size_t k);
  Score judge(const Candidate& candidate) const;

  const InvestmentsEvaluationOptions& options_;
  const InvestmentGroupTable& groups_;
  std::vector<std::uint64_t> steps_;
  Pool<Worker> workers_;
  std::vector<std::vector<Supply>> given_supply_;  // of each load at each step
};

}  // namespace zelk

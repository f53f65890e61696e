#pragma once

#include <cstdint>
#include <vector>

#include "engine/core/pool.hpp"
#include "engine/simulations/investments/options.hpp"
#include "engine/simulations/investments/planned_grid.hpp"
#include "engine/simulations/investments/scores.hpp"
#include "engine/simulations/investments/supply.hpp"
#include "engine/simulations/opf/results.hpp"

namespace zelk {

/// Scores combinations by the cheapest dispatch of the grid as it would stand.
class OpfScorer {
 public:
  /// Grid, options and groups have to last as long as the scorer.
  OpfScorer(const MultiCircuit& grid, const InvestmentsEvaluationOptions& options, const InvestmentGroupTable& groups,
            std::vector<std::uint64_t> steps);

  Score given;  // of the grid as it is
  std::vector<Score> score(const std::vector<Combination>& combinations);

 private:
  Score score_one(const Combination& combination, PlannedGrid& planned) const;
  /// Whether every customer who has power in the given grid has some here. The log tells of others.
  bool serves_all(const MultiCircuit& grid, const Combination& combination, Logger& logger) const;

  const InvestmentsEvaluationOptions& options_;
  const InvestmentGroupTable& groups_;
  std::vector<std::uint64_t> steps_;
  unsigned threads_;
  Pool<PlannedGrid> grids_;
  std::vector<std::vector<Supply>> given_supply_;  // of each load at each step
};

/// The objectives of a dispatch over these steps: the average price, weighted by what the loads receive; the cost of
/// building it; and the sums of its costs, of what loads and generators do without, and of its fuels.
arma::rowvec score_opf_results(const OptimalPowerFlowResults& results, const std::vector<std::uint64_t>& steps,
                               double capex);

}  // namespace zelk

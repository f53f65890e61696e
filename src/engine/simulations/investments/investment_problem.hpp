#pragma once

#include <functional>
#include <map>
#include <vector>

#include "engine/core/step_logs.hpp"
#include "engine/simulations/investments/nsga3/problem.hpp"
#include "engine/simulations/investments/planned_grid.hpp"
#include "engine/simulations/investments/scores.hpp"

namespace zelk {

/// Which investment groups to build: a variable for each one, and a group is built where it is at least 0.5.
///
/// A combination that no study solves, or that takes customers their supply, gets the penalty in all objectives, and
/// the log says why. Each combination is studied once, however often it is asked for.
class InvestmentProblem : public MultiObjectiveProblem {
 public:
  using Study = std::function<std::vector<Score>(const std::vector<Combination>&)>;

  /// `given` is the score of the grid as it is. The log goes on from `logger`. The groups have to last as long as the
  /// problem.
  InvestmentProblem(const InvestmentGroupTable& groups, Score given, Study study, const Logger& logger);

  void evaluate(const arma::mat& X, arma::mat& F, arma::mat& G) override;

  /// Every combination that was studied, in that order: the grid as it is comes first.
  const std::vector<Combination>& studied() const { return studied_; }

  /// What the studies have said, after the last one.
  Logger finish_log() { return logs_.finish(); }

 private:
  void remember(const Combination& combination, Score score);

  const InvestmentGroupTable& groups_;
  Study study_;
  std::map<Combination, arma::rowvec> objectives_;
  std::vector<Combination> studied_;
  StepLogs logs_;
};

}  // namespace zelk

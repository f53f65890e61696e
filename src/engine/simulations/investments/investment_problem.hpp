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
  /// Scores combinations. The first call asks for the grid as it is, alone: others are held against it.
  using Study = std::function<std::vector<Score>(const std::vector<Combination>&)>;

  /// The log goes on from `logger`. The groups have to last as long as the problem.
  InvestmentProblem(const InvestmentGroupTable& groups, Study study, const Logger& logger);

  void evaluate(const arma::mat& X, arma::mat& F, arma::mat& G) const override;

  /// Every combination that was studied, in that order: the grid as it is comes first.
  const std::vector<Combination>& studied() const { return studied_; }

  /// What the studies have said, after the last one.
  Logger finish_log() const { return logs_.finish(); }

 private:
  void study(const std::vector<Combination>& combinations) const;
  void remember(const Combination& combination, Score score) const;

  const InvestmentGroupTable& groups_;
  Study study_;
  mutable std::map<Combination, arma::rowvec> objectives_;
  mutable std::vector<Combination> studied_;
  mutable StepLogs logs_;
};

}  // namespace zelk

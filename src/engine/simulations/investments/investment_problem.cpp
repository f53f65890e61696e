/*
 * Keeps the scores of all combinations met so far, so that the study runs just for new ones, in
 * one batch per call. Each score goes into the map of objectives, the list of studied combinations
 * and the logs, and its position in that list is also its number in the logs.
 */
#include "engine/simulations/investments/investment_problem.hpp"

#include <algorithm>
#include <cmath>
#include <utility>

namespace zelk {

InvestmentProblem::InvestmentProblem(const InvestmentGroupTable& groups, Score given, Study study, const Logger& logger)
    : groups_(groups), study_(std::move(study)), logs_(logger) {
  n_var = groups.size();
  n_obj = 6;
  xl = arma::zeros(n_var);
  xu = arma::ones(n_var);
  remember(Combination(n_var), std::move(given));
}

void InvestmentProblem::remember(const Combination& combination, Score score) {
  // The penalty in all objectives is how a study reports failure, and it passes without this
  // warning. A single infinite or too large value turns the whole row into the penalty.
  const bool is_failure = arma::all(score.objectives == penalty);
  const auto is_good = [](double value) { return std::isfinite(value) && value < penalty; };
  if (!is_failure && !std::ranges::all_of(score.objectives, is_good)) {
    score.log.add_warning("An objective is not finite, or as large as the penalty of 1e12: choose a larger unit",
                          groups_.describe(combination));
    score.objectives.fill(penalty);
  }
  objectives_[combination] = score.objectives;
  logs_.add(studied_.size(), std::move(score.log));
  studied_.push_back(combination);
}

void InvestmentProblem::evaluate(const arma::mat& X, arma::mat& F, arma::mat& G) {
  std::vector<Combination> fresh;
  for (arma::uword i = 0; i < X.n_rows; ++i) {
    Combination combination = to_combination(X.row(i));
    // The empty row is entered at once, so a combination that occurs twice in X is studied once;
    // `remember` fills it in.
    if (objectives_.try_emplace(combination).second) fresh.push_back(std::move(combination));
  }
  if (!fresh.empty()) {
    std::vector<Score> scores = study_(fresh);
    // Scores are matched by position, so the study has to return one for each fresh combination,
    // in the same order.
    for (std::size_t i = 0; i < fresh.size(); ++i) remember(fresh[i], std::move(scores[i]));
  }

  F.set_size(X.n_rows, n_obj);
  G.set_size(X.n_rows, n_con);
  for (arma::uword i = 0; i < X.n_rows; ++i) F.row(i) = objectives_.at(to_combination(X.row(i)));
}

}  // namespace zelk

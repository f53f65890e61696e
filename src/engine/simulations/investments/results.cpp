#include "engine/simulations/investments/results.hpp"

#include <algorithm>
#include <set>
#include <stdexcept>

#include "engine/core/interrupt.hpp"
#include "engine/simulations/investments/planned_grid.hpp"
#include "engine/simulations/investments/scores.hpp"

namespace zelk {

namespace {

arma::uvec first_of_each_combination(const arma::mat& x) {
  std::set<Combination> seen;
  std::vector<arma::uword> rows;
  for (arma::uword i = 0; i < x.n_rows; ++i) {
    if (seen.insert(to_combination(x.row(i))).second) rows.push_back(i);
  }
  return rows;
}

/// The rows of combinations that can stand, or all when there are none.
arma::mat good_rows(const arma::mat& f) {
  const arma::uvec good = arma::find(arma::max(f, 1) < penalty);
  return good.is_empty() ? f : arma::mat(f.rows(good));
}

/// The difference of each objective that says nothing: a line that brings nothing is not to beat the grid without it by
/// 1e-8 of its overloads.
arma::rowvec noise_of(const arma::mat& f) { return solver_noise * arma::max(arma::abs(good_rows(f))); }

/// Values that noise alone tells apart become the smallest of them.
arma::mat without_noise(arma::mat f) {
  const arma::rowvec noise = noise_of(f);
  for (arma::uword k = 0; k < f.n_cols; ++k) {
    const arma::uvec order = arma::sort_index(f.col(k));
    for (arma::uword i = 1; i < order.n_elem; ++i) {
      const double smaller = f(order[i - 1], k);
      if (f(order[i], k) <= smaller + noise[k]) f(order[i], k) = smaller;
    }
  }
  return f;
}

/// Those first that none of the others dominates.
arma::uvec unbeaten_first(const arma::mat& objectives, const arma::uvec& rows) {
  const arma::mat f = without_noise(objectives);
  std::vector<arma::uword> sorted(rows.begin(), rows.end());
  std::ranges::stable_partition(sorted, [&](arma::uword row) {
    check_interrupt();
    return std::ranges::none_of(rows, [&](arma::uword other) { return dominates(f, other, row); });
  });
  return sorted;
}

/// Distance of each row from the best values, in ranges of the objectives.
arma::vec distances_from_ideal(const arma::mat& f) {
  const arma::rowvec no_range = noise_of(f);
  // Combinations that cannot stand would make all others look alike.
  const arma::mat scored = good_rows(f);
  const arma::rowvec ideal = arma::min(scored);
  const arma::rowvec range = arma::max(scored) - ideal;
  arma::vec squares(f.n_rows);
  for (arma::uword k = 0; k < f.n_cols; ++k) {
    if (range[k] > no_range[k]) squares += arma::square((f.col(k) - ideal[k]) / range[k]);
  }
  return squares;
}

}  // namespace

InvestmentsEvaluationResults::InvestmentsEvaluationResults()
    : ResultsTemplate("Investments evaluation", {}, StudyResultsType::InvestmentEvaluations) {}

void InvestmentsEvaluationResults::store_evaluations(const arma::mat& X, const arma::mat& F) {
  if (X.n_rows != F.n_rows) throw std::invalid_argument("Investment evaluation X/F row counts differ");
  x = arma::join_cols(x, X);
  f = arma::join_cols(f, F);
  eval_count = x.n_rows;
  max_eval = std::max(max_eval, eval_count);
}

void InvestmentsEvaluationResults::finalize() {
  if (f.n_rows == 0) return;
  sorting_indices = unbeaten_first(f, first_of_each_combination(x));
  const arma::vec distances = distances_from_ideal(f);
  const arma::uword best = sorting_indices[arma::vec(distances.elem(sorting_indices)).index_min()];
  best_combination = x.row(best).t();
  best_objectives = f.row(best).t();
}

}  // namespace zelk

/*
 * Searches for the investment groups worth building. A solver proposes combinations as rows of
 * groups, one InvestmentProblem scores them by power flow or optimal power flow, and the rows go
 * into the results with their objectives. Because that problem remembers what it has studied, the
 * stages of a search can repeat combinations without a new study. The results are finalised after
 * the search, and the warnings that judge the outcome follow.
 */
#include "engine/simulations/investments/investments_evaluation.hpp"

#include <algorithm>
#include <set>
#include <stdexcept>
#include <string>
#include <utility>

#include "engine/core/format.hpp"
#include "engine/simulations/investments/investment_problem.hpp"
#include "engine/simulations/investments/opf_scorer.hpp"
#include "engine/simulations/investments/power_flow_scorer.hpp"
#include "engine/simulations/time_steps.hpp"

namespace zelk {

namespace {

/// The steps that a combination is studied at.
std::vector<std::uint64_t> steps_to_study(const MultiCircuit& grid, const InvestmentsEvaluationOptions& options) {
  std::vector<std::uint64_t> steps = options.time_indices.empty() ? all_steps(grid) : options.time_indices;
  const bool is_series = options.objective_type == InvestmentsEvaluationObjectives::TimeSeriesPowerFlow ||
                         options.objective_type == InvestmentsEvaluationObjectives::TimeSeriesOptimalPowerFlow;
  // An objective that is not a time series keeps the first step alone: {5, 9} becomes {5}.
  if (!is_series && steps.size() > 1) steps.resize(1);
  return steps;
}

/// The grid as it is, then combinations in which each group is built or not with equal chances.
arma::mat draw_combinations(std::uint64_t count, std::uint64_t n_groups, std::uint64_t seed) {
  RandomEngine engine(seed);
  arma::mat X(std::max<std::uint64_t>(count, 1), n_groups);
  // Row 0 stays all zeros, which is the grid as it is. A count of 10 thus draws nine random rows,
  // and a count of 0 still gives the row of zeros.
  for (arma::uword i = 1; i < X.n_rows; ++i) {
    for (arma::uword j = 0; j < n_groups; ++j) X(i, j) = uniform01(engine) < 0.5 ? 1.0 : 0.0;
  }
  return X;
}

/// The optimiser's settings where the evaluation has a say in them.
Nsga3Options nsga3_options(const InvestmentsEvaluationOptions& options, std::uint64_t n_groups) {
  Nsga3Options settings = options.nsga3_options;
  // A population of 0 means that the number of groups decides, with 4 as the least: 3 groups give
  // 4, and 20 give 20.
  if (settings.population_size == 0) settings.population_size = std::max<std::uint64_t>(4, n_groups);
  settings.verbose = options.verbose;
  settings.seed = options.seed;
  return settings;
}

void evaluate_and_store(InvestmentProblem& problem, InvestmentsEvaluationResults& results, const arma::mat& X) {
  arma::mat F;
  arma::mat G;
  problem.evaluate(X, F, G);
  results.store_evaluations(X, F);
}

/// Stores what was studied on the way and is not among the results yet.
void store_rest(InvestmentProblem& problem, InvestmentsEvaluationResults& results) {
  std::set<Combination> stored;
  for (arma::uword i = 0; i < results.x.n_rows; ++i) stored.insert(to_combination(results.x.row(i)));
  std::vector<Combination> rest;
  // The comparison is by combination rather than by raw values, and the order of study is kept.
  // The grid as it is belongs to the studied ones even if no solver has proposed it.
  std::ranges::copy_if(problem.studied(), std::back_inserter(rest), [&](const auto& c) { return !stored.contains(c); });
  arma::mat X(rest.size(), problem.n_var);
  for (arma::uword i = 0; i < X.n_rows; ++i) {
    for (arma::uword j = 0; j < X.n_cols; ++j) X(i, j) = rest[i][j] ? 1.0 : 0.0;
  }
  // Every row here is known to the problem already, so this looks up objectives and starts no
  // study.
  evaluate_and_store(problem, results, X);
}

void run_nsga3(InvestmentProblem& problem, const InvestmentsEvaluationOptions& options,
               InvestmentsEvaluationResults& results) {
  results.moo = nsga3_optimize(problem, nsga3_options(options, problem.n_var), options.max_eval);
  // A run that did not complete stores nothing here; its message is logged once the search is
  // over.
  if (!results.moo.completed) return;
  // The optimiser works with numbers between 0 and 1, and a group is built from 0.5 on. Storing
  // 0.7 as 1 makes x show what was scored, and `store_rest` then finds these rows among the
  // results.
  results.store_evaluations(arma::conv_to<arma::mat>::from(results.moo.X >= 0.5), results.moo.F);
  store_rest(problem, results);
}

void search(InvestmentProblem& problem, const InvestmentsEvaluationOptions& options,
            InvestmentsEvaluationResults& results) {
  switch (options.solver) {
    using enum InvestmentEvaluationMethod;
    case NSGA3:
    case MixedVariableGA:
      return run_nsga3(problem, options, results);
    case Hyperopt:
    case MVRSM:
    case Random:
      return evaluate_and_store(problem, results, draw_combinations(options.max_eval, problem.n_var, options.seed));
    case PINT_TOOT_NSGA3:
      // The design is stored before the optimiser starts, so its rows remain even if that run
      // doesn't complete. The optimiser shares the problem and gets these combinations without a
      // new study, but it isn't given them as a starting population.
      evaluate_and_store(problem, results, build_screening_design(problem.n_var, false));
      return run_nsga3(problem, options, results);
    case Independent:
    case CBA_PINT_TOOT:
      return evaluate_and_store(problem, results, build_screening_design(problem.n_var, true));
    default:
      throw std::runtime_error("Unsupported investment evaluation method");
  }
}

InvestmentsEvaluationResults empty_results(const InvestmentGroupTable& groups,
                                           const InvestmentsEvaluationOptions& options) {
  InvestmentsEvaluationResults results;
  results.x_names = groups.group_names;
  results.f_names = objective_names(options.objective_type);
  // No rows yet, but the final number of columns, which also holds for a grid without groups,
  // where these results are returned as they are.
  results.x.set_size(0, results.x_names.size());
  results.f.set_size(0, results.f_names.size());
  // The largest screening design has 2 rows and 3 more for each group. For 10 groups that is 32,
  // and the last two terms allow 34.
  results.max_eval = std::max(options.max_eval, options.nsga3_options.population_size) + 3 * groups.size() + 4;
  const bool has_losses = is_scored_by_power_flow(options.objective_type);
  results.plot_x_idx = has_losses ? 4 : 1;
  results.plot_y_idx = has_losses ? 5 : 0;
  return results;
}

/// Random combinations build half of the groups. To get from there to the few that are worth their cost, a search needs
/// about a change for each group, and each is one of as many. With many groups even that may be too little.
void warn_of_short_search(const InvestmentsEvaluationOptions& options, InvestmentsEvaluationResults& results) {
  using enum InvestmentEvaluationMethod;
  // 20 groups make this 400. Independent and CBA_PINT_TOOT are exempt because they take their rows
  // from the screening design, whose size doesn't depend on max_eval.
  const std::uint64_t enough = results.x_names.size() * results.x_names.size();
  if (options.solver == Independent || options.solver == CBA_PINT_TOOT || options.max_eval >= enough) return;
  results.logger.add_warning(
      "max_eval is small for so many investment groups: the best combination may build too many of them. The solver "
      "Independent needs few tries, where a larger max_eval may not be enough",
      "", std::to_string(options.max_eval), std::to_string(enough));
}

/// The best compromise of all objectives counts some of them twice, or pays for a gain in one with a loss in another.
/// Whoever looks at money and the technical score alone may find a better one.
void warn_of_better_combination(const InvestmentGroupTable& groups, InvestmentsEvaluationResults& results) {
  const auto column = [&](const char* name) {
    return static_cast<arma::uword>(std::ranges::find(results.f_names, name) - results.f_names.begin());
  };
  const arma::uword money = column("financial score");
  const arma::uword technical = column("Technical score");
  // A name that isn't among the objectives gives the number of names, which is one past the last
  // column of f. So this also leaves where there is no technical score to compare.
  if (results.best_objectives.is_empty() || technical == results.f.n_cols) return;
  const arma::vec& best = results.best_objectives;
  // The margin is taken from the absolute value, so that it loosens the bound for negative
  // objectives too: for -50 the bound lies slightly above -50.
  const auto allowed = [&](arma::uword k) { return best[k] + solver_noise * std::abs(best[k]); };
  const arma::uvec as_good = arma::find(results.f.col(technical) <= allowed(technical));
  // index_min counts within as_good and has to be led back to a row of f: with as_good {2, 5, 9}
  // and position 1, the cheapest is row 5.
  const arma::uword cheapest = as_good[arma::vec(results.f.submat(as_good, arma::uvec{money})).index_min()];
  // It has to be cheaper by more than the noise, or the best combination itself and its near ties
  // would set off the warning.
  if (!(results.f(cheapest, money) < best[money] - solver_noise * std::abs(best[money]))) return;
  results.logger.add_warning("Another combination costs less than the best one and is technically as good",
                             groups.describe(to_combination(results.x.row(cheapest))),
                             zelk::format("{:.6g}", results.f(cheapest, money)), zelk::format("{:.6g}", best[money]));
}

void warn_of_no_solution(InvestmentsEvaluationResults& results) {
  // A failed combination has the penalty in all objectives, so a single value below it shows that
  // the best one was solved.
  if (results.best_objectives.is_empty() || arma::any(results.best_objectives < penalty)) return;
  results.logger.add_error("No combination has a solution: the best one is as bad as the others");
}

}  // namespace

arma::mat build_screening_design(std::size_t n_groups, bool is_cumulative) {
  const arma::mat each = arma::eye(n_groups, n_groups);
  // The rows are none, all, each group alone, and all but one. For 2 groups: 00, 11, 10, 01, 01,
  // 10.
  arma::mat design = arma::join_cols(arma::zeros(1, n_groups), arma::ones(1, n_groups), each, 1.0 - each);
  // Adds the first group, the first two and so on up to all, in the order of the groups: 10 and 11
  // for 2 groups. Rows may repeat others; the problem studies them once, but each is stored.
  if (is_cumulative) design = arma::join_cols(design, arma::trimatl(arma::ones(n_groups, n_groups)));
  return design;
}

InvestmentsEvaluationResults investments_evaluation(const MultiCircuit& grid,
                                                    const InvestmentsEvaluationOptions& options, const Logger& logger) {
  const InvestmentGroupTable groups(grid);
  InvestmentsEvaluationResults results = empty_results(groups, options);
  if (groups.size() == 0) return results;
  results.tic();
  const std::vector<std::uint64_t> steps = steps_to_study(grid, options);
  Logger log = logger;
  check_investments(grid, groups, log);
  if (steps.empty()) log.add_error("Nothing can be scored: the grid has no time steps");
  // The problem ends with this call and its study refers to the scorer, so the log has to be taken
  // out here, after the search. It replaces the logger of the results, which is why further
  // messages are added only later.
  const auto evaluate = [&](auto&& scorer) {
    InvestmentProblem problem(
        groups, std::move(scorer.given),
        [&](const std::vector<Combination>& combinations) { return scorer.score(combinations); }, log);
    search(problem, options, results);
    results.logger = problem.finish_log();
  };
  if (is_scored_by_power_flow(options.objective_type)) {
    evaluate(PowerFlowScorer(grid, options, groups, steps));
  } else {
    evaluate(OpfScorer(grid, options, groups, steps));
  }
  // `completed` is also false for solvers that never run NSGA-III; the empty message tells these
  // from a failed run.
  if (!results.moo.completed && !results.moo.message.empty()) results.logger.add_error(results.moo.message, "NSGA-III");
  // Has to come before the warnings, as two of them judge the best objectives.
  results.finalize();
  warn_of_short_search(options, results);
  warn_of_better_combination(groups, results);
  warn_of_no_solution(results);
  results.toc();
  return results;
}

}  // namespace zelk

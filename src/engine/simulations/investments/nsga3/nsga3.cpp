/*
 * Settles a private copy of the options, then breeds, scores and selects generation after
 * generation until the budget of evaluations is used up. Settings with a fault come back as a
 * message before the problem is asked to score anything. One random engine runs through
 * scattering, breeding and selection, so changing how many numbers a step draws changes what a
 * seed yields. Ranks must be current whenever children are bred, because parents are picked by
 * them.
 */
#include "engine/simulations/investments/nsga3/nsga3.hpp"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <iostream>
#include <optional>
#include <utility>

#include "engine/core/interrupt.hpp"
#include "engine/simulations/investments/nsga3/niches.hpp"
#include "engine/simulations/investments/nsga3/variation.hpp"

namespace zelk {

namespace {

std::optional<std::string> find_problem_fault(const MultiObjectiveProblem& problem) {
  if (problem.n_var == 0) return "The problem must expose at least one decision variable.";
  if (problem.n_obj == 0) return "The problem must expose at least one objective.";
  if (problem.xl.n_elem != problem.n_var || problem.xu.n_elem != problem.n_var) {
    return "The decision bounds do not match the number of decision variables.";
  }
  return {};
}

// The conditions are negated so that NaN, which fails each of these comparisons, is reported too.
// A mutation probability of 0 or less passes, since breeding replaces it by 1 / n_var.
std::optional<std::string> find_fault(const Nsga3Options& options) {
  if (!(options.normalization_epsilon > 0.0)) return "The normalization epsilon must be positive.";
  if (!(options.crossover_probability >= 0.0 && options.crossover_probability <= 1.0)) {
    return "The crossover probability must be in [0, 1].";
  }
  if (!(options.crossover_eta > 0.0)) return "The crossover distribution index must be positive.";
  if (!(options.mutation_probability <= 1.0)) {
    return "The mutation probability must be in [0, 1] when it is set explicitly.";
  }
  if (!(options.mutation_eta > 0.0)) return "The mutation distribution index must be positive.";
  return {};
}

/// Sets what the options leave open. Says what makes no sense.
std::optional<std::string> settle(Nsga3Options& options, const MultiObjectiveProblem& problem) {
  if (auto fault = find_problem_fault(problem)) return fault;
  arma::mat& directions = options.reference_directions;
  // The order matters: the size may come from the caller's directions, and missing directions are
  // made from the size. With 15 directions and both counts 0, both become 15. With 3 objectives,
  // size 92 and no directions, 105 are made, since the next smaller full set has only 91.
  if (options.population_size == 0) options.population_size = directions.n_rows;
  if (options.population_size == 0) return "The population size must be positive.";
  if (options.n_offsprings == 0) options.n_offsprings = options.population_size;
  if (directions.n_rows == 0) directions = generate_reference_directions(problem.n_obj, options.population_size);
  if (directions.n_cols != problem.n_obj) {
    return "The reference-direction dimensionality does not match the number of objectives.";
  }
  return find_fault(options);
}

class Search {
 public:
  // Both arguments are kept by reference and must outlive the search. `run` moves the result out,
  // so a search serves for one run.
  Search(MultiObjectiveProblem& problem, const Nsga3Options& options)
      : problem_(problem), options_(options), engine_(options.seed) {}

  Nsga3Result run(std::uint64_t budget) {
    result_.resize(options_.population_size, problem_.n_var, problem_.n_obj, problem_.n_con);
    scatter(result_.X);
    if (!score(result_)) return std::move(result_);
    result_.rank = non_dominated_sort(result_).rank;
    assign_niches(result_);
    trace("population", result_.size());
    // Checked only between generations, so the last one may overshoot: with 92 individuals, 92
    // children and a budget of 200 the count goes 92, 184, 276.
    while (result_.n_eval < budget) {
      check_interrupt();
      Population offspring = create_offspring(problem_, result_, options_, options_.n_offsprings, engine_);
      if (!score(offspring)) return std::move(result_);
      // Replaces only the population part; the counters in the derived part must survive.
      static_cast<Population&>(result_) = select(merge_populations(result_, offspring));
      ++result_.n_gen;
      trace("rank-0 size", arma::accu(result_.rank == 0));
    }
    result_.completed = true;
    result_.message = "NSGA-III optimization completed.";
    return std::move(result_);
  }

 private:
  void scatter(arma::mat& X) {
    for (arma::uword i = 0; i < X.n_rows; ++i) {
      for (arma::uword j = 0; j < X.n_cols; ++j) {
        const double width = problem_.xu[j] - problem_.xl[j];
        X(i, j) = problem_.xl[j] + (width > 0.0 ? width * uniform01(engine_) : 0.0);
      }
    }
  }

  /// False when the problem's answer cannot be used: the result then holds nothing but the reason.
  bool score(Population& population) {
    const Nsga3Status status = evaluate_population(problem_, population);
    if (status.ok) {
      result_.n_eval += population.size();
    } else {
      // For the first population, `population` is this very result and is emptied as well, so
      // nothing may read it afterwards.
      result_ = {};
      result_.message = status.message;
    }
    return status.ok;
  }

  Population select(Population merged) {
    const NonDominatedSorting sorting = non_dominated_sort(merged);
    merged.rank = sorting.rank;  // nobody's changes with those who go
    Population survivors =
        environmental_selection(merged, sorting, options_.population_size, options_.reference_directions, engine_,
                                options_.normalization_epsilon);
    // The niches carried over from the merge are stale: the parents' rest on an older scale and
    // the children's are still -1.
    assign_niches(survivors);
    return survivors;
  }

  void assign_niches(Population& population) const {
    population.assign_niches(options_.reference_directions, options_.normalization_epsilon);
  }

  void trace(const char* what, std::uint64_t size) const {
    if (options_.verbose <= 1) return;
    std::cout << "NSGA-III generation " << result_.n_gen << ", evaluations " << result_.n_eval << ", " << what << ' '
              << size << std::endl;
  }

  MultiObjectiveProblem& problem_;
  const Nsga3Options& options_;
  RandomEngine engine_;
  Nsga3Result result_;
};

}  // namespace

Nsga3Result nsga3_optimize(MultiObjectiveProblem& problem, const Nsga3Options& options, std::uint64_t max_evaluations) {
  const auto start = std::chrono::steady_clock::now();
  Nsga3Options settled = options;
  Nsga3Result result;
  if (const auto fault = settle(settled, problem)) {
    result.message = *fault;
  } else {
    result = Search(problem, settled).run(std::max(max_evaluations, options.population_size));
  }
  // Set last, since the result of `run` replaces the whole object.
  result.elapsed = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
  return result;
}

}  // namespace zelk

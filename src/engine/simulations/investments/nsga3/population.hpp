#pragma once

#include <armadillo>
#include <cstdint>
#include <string>
#include <vector>

#include "engine/simulations/investments/nsga3/problem.hpp"
#include "engine/simulations/investments/nsga3/random.hpp"

namespace zelk {

/// Whether row a of F is as good as row b in every objective and better in one.
bool dominates(const arma::mat& F, std::uint64_t a, std::uint64_t b);

/// Individuals, one a row.
struct Population {
  arma::mat X;                       // decisions
  arma::mat F;                       // objectives
  arma::mat G;                       // constraints
  arma::vec CV;                      // how far all violated constraints are violated together
  arma::ivec rank;                   // front: 0 for those that nobody dominates
  arma::ivec niche;                  // nearest reference direction, -1 for none
  arma::vec niche_distance;          // from that direction
  arma::Col<std::int32_t> feasible;  // 1 where all constraints hold

  void resize(std::uint64_t n, std::uint64_t n_var, std::uint64_t n_obj, std::uint64_t n_con);
  std::uint64_t size() const { return X.n_rows; }

  /// Finds `CV` and `feasible` from the constraints.
  void update_constraint_violation();

  /// Whether a is better than b: where both are feasible, whether its objectives dominate.
  bool constrained_dominates(std::uint64_t a, std::uint64_t b) const;

  /// The better one of two individuals taken at random.
  std::uint64_t binary_tournament(RandomEngine& engine) const;

  /// Finds the reference direction that each individual is nearest to.
  void assign_niches(const arma::mat& directions, double epsilon);

  /// These individuals, in this order.
  Population at(const arma::uvec& indices) const;
};

/// The individuals of both, those of the first in front.
Population merge_populations(const Population& first, const Population& second);

struct Nsga3Status {
  bool ok = false;
  std::string message;
};

/// Has the problem score the whole population. A problem whose answer has the wrong size is told so by the status.
Nsga3Status evaluate_population(MultiObjectiveProblem& problem, Population& population);

struct NonDominatedSorting {
  arma::ivec rank;
  std::vector<arma::uvec> fronts;  // the first one holds those that nobody dominates
};

/// Divides the individuals into fronts: whoever stands in one is dominated only by those of the fronts before it.
NonDominatedSorting non_dominated_sort(const Population& population);

}  // namespace zelk

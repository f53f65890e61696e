/*
 * Keeps individuals as parallel columns, where row i of each belongs to the same individual, and
 * compares and ranks them. Scoring fills the objectives and constraints and derives violation and
 * feasibility, which the tournament, the niches and the sorting all read, so it has to come first.
 * Sorting only returns the ranks; the caller must store them before a tournament can use them.
 */
#include "engine/simulations/investments/nsga3/population.hpp"

#include <utility>

#include "engine/core/interrupt.hpp"
#include "engine/simulations/investments/nsga3/niches.hpp"

namespace zelk {

// Equal rows do not dominate each other, and neither do rows that trade objectives, such as (1, 3)
// and (2, 2). A NaN on either side makes the answer false.
bool dominates(const arma::mat& F, std::uint64_t a, std::uint64_t b) {
  bool is_better = false;
  for (std::uint64_t k = 0; k < F.n_cols; ++k) {
    if (!(F(a, k) <= F(b, k))) return false;
    is_better = is_better || F(a, k) < F(b, k);
  }
  return is_better;
}

void Population::resize(std::uint64_t n, std::uint64_t n_var, std::uint64_t n_obj, std::uint64_t n_con) {
  X.zeros(n, n_var);
  F.zeros(n, n_obj);
  G.zeros(n, n_con);
  CV.zeros(n);
  rank.zeros(n);
  niche.set_size(n);
  niche.fill(-1);
  niche_distance.zeros(n);
  feasible.zeros(n);
}

void Population::update_constraint_violation() {
  constexpr double tolerance = 1e-12;  // rounding
  CV.zeros(size());
  feasible.set_size(size());
  for (std::uint64_t i = 0; i < size(); ++i) {
    for (std::uint64_t k = 0; k < G.n_cols; ++k) {
      // Slack in one constraint does not make up for another: (0.5, -2, 0.25) gives 0.75.
      if (G(i, k) > 0.0) CV[i] += G(i, k);
    }
    feasible[i] = CV[i] <= tolerance ? 1 : 0;
  }
}

// Objectives count only between two feasible individuals. Every feasible one beats every
// infeasible one, so no front mixes the two kinds; environmental_selection relies on this when it
// looks at just the first member of a front.
bool Population::constrained_dominates(std::uint64_t a, std::uint64_t b) const {
  if (feasible[a] != feasible[b]) return feasible[a] != 0;
  if (!feasible[a]) return CV[a] < CV[b];
  return dominates(F, a, b);
}

// The population must not be empty. Both draws may hit the same individual, and a tie costs a
// third random number.
std::uint64_t Population::binary_tournament(RandomEngine& engine) const {
  const std::uint64_t a = uniform_index(engine, size());
  const std::uint64_t b = uniform_index(engine, size());
  if (feasible[a] != feasible[b]) return feasible[a] ? a : b;
  const auto winner = [&](auto value_a, auto value_b) {
    if (value_a != value_b) return value_a < value_b ? a : b;
    return uniform01(engine) < 0.5 ? a : b;
  };
  return feasible[a] ? winner(rank[a], rank[b]) : winner(CV[a], CV[b]);
}

void Population::assign_niches(const arma::mat& directions, double epsilon) {
  // Only feasible individuals set the scale, though all get a niche. If the feasible values of an
  // objective run from 2 to 4, then 3 becomes 0.5 and an infeasible 100 becomes 49 without
  // squeezing the others.
  const arma::uvec good = arma::find(feasible);
  const Normalization normalization(good.is_empty() ? F : F.rows(good), epsilon);
  NicheAssignment assignment = associate(F, normalization, unit_directions(directions, epsilon));
  niche = std::move(assignment.niche);
  niche_distance = std::move(assignment.distance);
}

Population Population::at(const arma::uvec& indices) const {
  // The braces fill the members in the order of their declaration. Several share a type, so two
  // swapped entries would still compile; the same holds for merge_populations.
  return {X.rows(indices),
          F.rows(indices),
          G.rows(indices),
          CV.elem(indices),
          rank.elem(indices),
          niche.elem(indices),
          niche_distance.elem(indices),
          feasible.elem(indices)};
}

Population merge_populations(const Population& first, const Population& second) {
  return {arma::join_cols(first.X, second.X),
          arma::join_cols(first.F, second.F),
          arma::join_cols(first.G, second.G),
          arma::join_cols(first.CV, second.CV),
          arma::join_cols(first.rank, second.rank),
          arma::join_cols(first.niche, second.niche),
          arma::join_cols(first.niche_distance, second.niche_distance),
          arma::join_cols(first.feasible, second.feasible)};
}

Nsga3Status evaluate_population(MultiObjectiveProblem& problem, Population& population) {
  const std::uint64_t n = population.size();
  arma::mat F;
  arma::mat G;
  problem.evaluate(population.X, F, G);
  if (F.n_rows != n || F.n_cols != problem.n_obj) {
    return {false, "The objective matrix returned by the problem has invalid dimensions."};
  }
  population.F = std::move(F);
  if (problem.n_con == 0) {
    // Zero columns but n rows, so that rows can still be picked and joined like those of the other
    // matrices.
    population.G.set_size(n, 0);
  } else if (G.n_rows != n || G.n_cols != problem.n_con) {
    return {false, "The constraint matrix returned by the problem has invalid dimensions."};
  } else {
    population.G = std::move(G);
  }
  population.update_constraint_violation();
  return {true, "Population evaluated successfully."};
}

// Compares each pair once, then peels off front after front. For objectives (1, 1), (2, 2), (3, 3)
// the dominators start at 0, 1, 2; placing the first leaves 0 and 1 for the others, and the ranks
// become 0, 1, 2.
NonDominatedSorting non_dominated_sort(const Population& population) {
  const std::uint64_t n = population.size();
  std::vector<std::vector<std::uint64_t>> dominated(n);  // by each individual
  std::vector<std::uint64_t> dominators(n);              // how many are left that stand in no front yet
  std::vector<arma::uword> front;
  for (std::uint64_t i = 0; i < n; ++i) {
    check_interrupt();
    for (std::uint64_t j = i + 1; j < n; ++j) {
      if (population.constrained_dominates(i, j)) {
        dominated[i].push_back(j);
        ++dominators[j];
      } else if (population.constrained_dominates(j, i)) {
        dominated[j].push_back(i);
        ++dominators[i];
      }
    }
    // The count is final here: pairs with smaller indices were settled in earlier turns, those
    // with larger ones just now.
    if (dominators[i] == 0) front.push_back(i);
  }

  NonDominatedSorting sorting{arma::ivec(n), {}};
  while (!front.empty()) {
    std::vector<arma::uword> next;
    for (const arma::uword p : front) {
      sorting.rank[p] = static_cast<arma::sword>(sorting.fronts.size());
      for (const std::uint64_t q : dominated[p]) {
        // Dominance has no cycles, so each count reaches zero in the end and every individual gets
        // its rank once.
        if (--dominators[q] == 0) next.push_back(q);
      }
    }
    sorting.fronts.emplace_back(front);
    front = std::move(next);
  }
  return sorting;
}

}  // namespace zelk

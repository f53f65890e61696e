/*
 * Tests nsga3_optimize on small problems whose best solutions are known by formula, and
 * generate_reference_directions on sets that can be listed by hand. Problem turns plain functions
 * of one row into the matrices the optimizer asks for; a test sets bounds, constraints and
 * options, runs a search with a seed and checks the final population. Constraints follow the rule
 * that a value up to zero is met and a positive one is violated. Failures are read from completed
 * and message in the result, not from exceptions.
 */
#include "engine/simulations/investments/nsga3/nsga3.hpp"

#include <doctest/doctest.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <numbers>
#include <vector>

#include "engine/core/parallel.hpp"
#include "engine/simulations/investments/nsga3/niches.hpp"
#include "tests/console.hpp"

using namespace zelk;
using doctest::Approx;

namespace {

/// Variables between 0 and 1, scored row by row.
struct Problem : MultiObjectiveProblem {
  std::function<arma::rowvec(const arma::rowvec&)> objectives;
  // Left empty for a problem without constraints. A test that sets it must set n_con to the length
  // of the returned row as well, because evaluate sizes G by n_con.
  std::function<arma::rowvec(const arma::rowvec&)> constraints;

  Problem(std::uint64_t variables, std::uint64_t n_objectives,
          std::function<arma::rowvec(const arma::rowvec&)> objectives)
      : objectives(std::move(objectives)) {
    // The bounds take their length from n_var, so it has to be set before them. Tests narrow
    // single bounds afterwards.
    n_var = variables;
    n_obj = n_objectives;
    xl = arma::zeros(n_var);
    xu = arma::ones(n_var);
  }

  void evaluate(const arma::mat& X, arma::mat& F, arma::mat& G) override {
    F.set_size(X.n_rows, n_obj);
    G.set_size(X.n_rows, n_con);
    for (arma::uword i = 0; i < X.n_rows; ++i) {
      F.row(i) = objectives(X.row(i));
      if (constraints) G.row(i) = constraints(X.row(i));
    }
  }
};

/// DTLZ2 with three objectives: its best compromises are the sphere of radius 1 around the origin.
Problem sphere() {
  return {12, 3, [](const arma::rowvec& x) {
            constexpr double right_angle = std::numbers::pi / 2.0;
            const double a = x[0] * right_angle;
            const double b = x[1] * right_angle;
            // The last ten variables only set the distance from the origin. All at 0.5 give r = 1,
            // the best possible; the first two variables choose the place on the sphere. With both
            // at 0 that place is (1, 0, 0).
            const double r = 1.0 + arma::accu(arma::square(x.tail(10) - 0.5));
            return arma::rowvec{r * std::cos(a) * std::cos(b), r * std::cos(a) * std::sin(b), r * std::sin(a)};
          }};
}

Nsga3Result search_sphere(const Nsga3Options& options, std::uint64_t max_evaluations) {
  Problem problem = sphere();
  return nsga3_optimize(problem, options, max_evaluations);
}

/// Mean distance from the points to the nearest individual.
double inverted_generational_distance(const arma::mat& points, const arma::mat& F) {
  // Measured from the points to the population, so a crowd in one spot scores badly even if it
  // lies exactly on the sphere: the points far from it count too.
  double sum = 0.0;
  for (arma::uword i = 0; i < points.n_rows; ++i) {
    sum += arma::min(arma::vecnorm(F.each_row() - points.row(i), 2, 1));
  }
  return sum / static_cast<double>(points.n_rows);
}

}  // namespace

TEST_CASE("NSGA-III finds the whole sphere of the problem DTLZ2") {
  Problem problem = sphere();
  // Three objectives with 12 parts to share out give 14 * 13 / 2 = 91 directions, one for each
  // individual.
  const arma::mat directions = generate_reference_directions(3, 91);
  REQUIRE(directions.n_rows == 91);
  arma::vec distances(20);
  // The runs share one problem, which works because evaluate writes only to its arguments. Each
  // run has a seed and a slot in distances of its own, and the check waits until all are done.
  ParallelFor(0U, 20U, [&](unsigned k) {
    const Nsga3Options options{.population_size = 91, .n_offsprings = 91, .seed = k + 1};
    // The budget pays for the first population and 250 generations of 91.
    const Nsga3Result result = nsga3_optimize(problem, options, 91 * 251);
    // Scaled to length 1, the directions become points on the sphere and serve as the ideal
    // result.
    distances[k] = inverted_generational_distance(arma::normalise(directions, 2, 1), result.F);
  });
  CAPTURE(distances);
  // The median keeps single unlucky seeds from failing the test.
  CHECK(arma::median(distances) < 0.004);
}

TEST_CASE("NSGA-III keeps to constraints and bounds") {
  Problem problem(3, 2, [](const arma::rowvec& x) { return arma::rowvec{x[0], x[1]}; });
  problem.n_con = 1;
  // Met where x[0] + x[1] is at least 1.5, so the best compromises lie on the line where the sum
  // is exactly 1.5.
  problem.constraints = [](const arma::rowvec& x) { return arma::rowvec{1.5 - x[0] - x[1]}; };
  // A variable without any range must pass through crossover and mutation unchanged.
  problem.xl[2] = problem.xu[2] = 0.25;  // stands still
  const Nsga3Result result = nsga3_optimize(problem, {.population_size = 20, .n_offsprings = 21, .seed = 3}, 4000);
  CHECK(result.completed);
  CHECK(result.n_gen == 190);
  // After 189 generations 20 + 189 * 21 = 3989 evaluations are used, still below 4000. One more
  // generation runs in full, so the total of 4010 goes beyond the budget.
  CHECK(result.n_eval == 20 + 190 * 21);
  CHECK(arma::all(result.feasible));
  CHECK(arma::all(result.rank == 0));
  const arma::vec sums = result.F.col(0) + result.F.col(1);
  CHECK(sums.min() >= 1.5 - 1e-12);
  CHECK(sums.max() < 1.55);
  // With one variable at its upper bound of 1, the other can go down to 0.5.
  CHECK(result.F.min() < 0.51);  // the other variable ends at its bound
  CHECK(result.X.max() <= 1.0);
  CHECK(arma::all(result.X.col(2) == 0.25));
}

TEST_CASE("where all violate the constraints, those go first that violate them most") {
  Problem problem(1, 1, [](const arma::rowvec& x) { return arma::rowvec{-x[0]}; });
  problem.n_con = 2;
  // The first constraint is at least 1 within the bounds, so nothing is feasible; the second is
  // met with room to spare. The objective pulls x towards 1 and the violation towards 0, and the
  // violation has to win.
  problem.constraints = [](const arma::rowvec& x) { return arma::rowvec{x[0] + 1.0, -5.0}; };
  const Nsga3Result result = nsga3_optimize(problem, {.population_size = 8, .n_offsprings = 8}, 800);
  CHECK(!arma::any(result.feasible));
  CHECK(result.X.max() < 0.01);
  // Only violated constraints count. Were the -5 added as well, x = 0 would give -4 instead of 1.
  CHECK(arma::approx_equal(result.CV, 1.0 + result.X, "absdiff", 1e-15));
}

TEST_CASE("a seed repeats a search, and draws the same numbers everywhere") {
  const auto search = [](std::uint64_t seed) { return search_sphere({.seed = seed}, 500); };
  const Nsga3Result first = search(1);
  // A budget of 1 still evaluates the whole first population, but no generation follows, so X
  // holds the first draws of the seed. The fixed number would catch a random source that differs
  // between platforms.
  CHECK(search_sphere({.seed = 1}, 1).X(0, 0) == Approx(0.133876644).epsilon(1e-8));
  CHECK(arma::approx_equal(first.X, search(1).X, "absdiff", 0.0));
  CHECK(!arma::approx_equal(first.X, search(2).X, "absdiff", 0.0));
}

TEST_CASE("reference directions share whole parts out among the objectives") {
  const auto same = [](const arma::mat& a, const arma::mat& b) { return arma::approx_equal(a, b, "absdiff", 1e-15); };
  CHECK(same(generate_reference_directions(2, 4), {{0, 1}, {1.0 / 3, 2.0 / 3}, {2.0 / 3, 1.0 / 3}, {1, 0}}));
  CHECK(same(generate_reference_directions(3, 3), {{0, 0, 1}, {0, 1, 0}, {1, 0, 0}}));
  // One part gives only 3 directions, fewer than the 4 asked for, so two parts are shared out,
  // which gives 6.
  CHECK(same(generate_reference_directions(3, 4),
             {{0, 0, 1}, {0, 0.5, 0.5}, {0, 1, 0}, {0.5, 0, 0.5}, {0.5, 0.5, 0}, {1, 0, 0}}));
  CHECK(same(generate_reference_directions(1, 9), arma::ones(1, 1)));
  // The number is rounded up to the next full set: 12 parts give 91, 13 give 105. With six
  // objectives, 3 parts give 56 and 4 give 126.
  CHECK(generate_reference_directions(3, 92).n_rows == 105);
  CHECK(generate_reference_directions(6, 92).n_rows == 126);
}

TEST_CASE("NSGA-III says what is wrong with its settings, or with the problem's answers") {
  const auto message = [](const Nsga3Options& options, Problem problem = sphere()) {
    const Nsga3Result result = nsga3_optimize(problem, options, 200);
    // Bad settings are found before the first evaluation, so nothing is counted or returned but
    // the message.
    CHECK(!result.completed);
    CHECK(result.n_eval == 0);
    CHECK(result.X.is_empty());
    return result.message;
  };
  CHECK(message({.population_size = 0}) == "The population size must be positive.");
  CHECK(message({.reference_directions = arma::eye(2, 2)}) ==
        "The reference-direction dimensionality does not match the number of objectives.");
  CHECK(message({.normalization_epsilon = 0.0}) == "The normalization epsilon must be positive.");
  CHECK(message({.crossover_probability = 1.5}) == "The crossover probability must be in [0, 1].");
  CHECK(message({.crossover_eta = 0.0}) == "The crossover distribution index must be positive.");
  CHECK(message({.mutation_probability = 1.5}) ==
        "The mutation probability must be in [0, 1] when it is set explicitly.");
  // NaN is neither above nor below zero, so a mere test for values up to zero would let it
  // through.
  CHECK(message({.mutation_eta = arma::datum::nan}) == "The mutation distribution index must be positive.");

  const auto objectives = [](const arma::rowvec& x) { return x; };
  CHECK(message({}, Problem(0, 1, objectives)) == "The problem must expose at least one decision variable.");
  CHECK(message({}, Problem(1, 0, objectives)) == "The problem must expose at least one objective.");
  Problem unbounded(2, 2, objectives);
  unbounded.xu = arma::ones(1);
  CHECK(message({}, unbounded) == "The decision bounds do not match the number of decision variables.");

  struct Short : Problem {
    using Problem::Problem;
    // Gives two objective columns whatever n_obj says, and leaves G alone whatever n_con says.
    void evaluate(const arma::mat& X, arma::mat& F, arma::mat& /*G*/) override { F.zeros(X.n_rows, 2); }
  };
  Short constrained(2, 2, objectives);
  constrained.n_con = 1;
  // Called directly and not through message, which takes a Problem by value: the copy would lose
  // the evaluate of Short.
  CHECK(nsga3_optimize(constrained, {}, 1).message ==
        "The constraint matrix returned by the problem has invalid dimensions.");
  Short of_two(2, 3, objectives);
  CHECK(nsga3_optimize(of_two, {}, 1).message ==
        "The objective matrix returned by the problem has invalid dimensions.");
}

TEST_CASE("NSGA-III tells of each generation when asked") {
  const Captured output(std::cout);
  // The first population of 92 stays below the budget of 93, so exactly one generation follows and
  // ends at 184.
  const Nsga3Result result = search_sphere({.verbose = 2}, 93);
  CHECK(
      output.text().starts_with("NSGA-III generation 0, evaluations 92, population 92\n"
                                "NSGA-III generation 1, evaluations 184, rank-0 size "));
  CHECK(result.n_gen == 1);
}

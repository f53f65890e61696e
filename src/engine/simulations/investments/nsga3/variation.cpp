// How children come about.
//
// Simulated binary crossover takes two values y1 < y2 of a variable apart, or together, by the same spread that one
// point crossover of binary numbers would show:
//
//     c1 = (y1 + y2 - b1 (y2 - y1)) / 2,    c2 = (y1 + y2 + b2 (y2 - y1)) / 2
//
// The spread b is random. Its density falls with b^eta up to 1 and with b^-(eta + 2) above, and ends at the value that
// would reach the bound: a1 = 2 - (1 + 2 (y1 - xl) / (y2 - y1))^-(eta + 1) is what is left of it, and likewise a2.
//
// Polynomial mutation moves a value by d (xu - xl), where d has a density that falls with (1 - |d|)^eta and ends at the
// bounds.
// See K. Deb and R. B. Agrawal, "Simulated Binary Crossover for Continuous Search Space", 1995.

#include "engine/simulations/investments/nsga3/variation.hpp"

#include <cmath>
#include <utility>

namespace zelk {

namespace {

/// The spread of a random number `s` in [0, 1), where `room` is the way to the bound for a parents' distance of 1.
double spread(double s, double room, double eta) {
  const double a = 2.0 - std::pow(1.0 + 2.0 * room, -(eta + 1.0));
  return std::pow(s <= 1.0 / a ? s * a : 1.0 / (2.0 - s * a), 1.0 / (eta + 1.0));
}

/// Mixes each variable of the two with probability 1/2.
void cross(arma::rowvec& a, arma::rowvec& b, const arma::vec& xl, const arma::vec& xu, double eta,
           RandomEngine& engine) {
  constexpr double least_difference = 1e-14;  // rounding
  for (arma::uword j = 0; j < a.n_elem; ++j) {
    const bool is_mixed = uniform01(engine) <= 0.5;
    if (!is_mixed || std::abs(a[j] - b[j]) <= least_difference || xu[j] <= xl[j]) continue;
    const auto [y1, y2] = std::minmax({a[j], b[j]});
    const double d = y2 - y1;
    const double s = uniform01(engine);
    a[j] = std::clamp(0.5 * (y1 + y2 - spread(s, (y1 - xl[j]) / d, eta) * d), xl[j], xu[j]);
    b[j] = std::clamp(0.5 * (y1 + y2 + spread(s, (xu[j] - y2) / d, eta) * d), xl[j], xu[j]);
    if (uniform01(engine) <= 0.5) std::swap(a[j], b[j]);
  }
}

}  // namespace

Population create_offspring(const MultiObjectiveProblem& problem, const Population& population,
                            const Nsga3Options& options, std::uint64_t count, RandomEngine& engine) {
  const double mutation_probability =
      options.mutation_probability > 0.0 ? options.mutation_probability : 1.0 / static_cast<double>(problem.n_var);
  Population offspring;
  offspring.resize(count, problem.n_var, problem.n_obj, problem.n_con);
  for (std::uint64_t k = 0; k < count; k += 2) {
    arma::rowvec a = population.X.row(population.binary_tournament(engine));
    arma::rowvec b = population.X.row(population.binary_tournament(engine));
    if (uniform01(engine) <= options.crossover_probability) {
      cross(a, b, problem.xl, problem.xu, options.crossover_eta, engine);
    }
    polynomial_mutation(a, problem.xl, problem.xu, engine, mutation_probability, options.mutation_eta);
    polynomial_mutation(b, problem.xl, problem.xu, engine, mutation_probability, options.mutation_eta);
    offspring.X.row(k) = a;
    if (k + 1 < count) offspring.X.row(k + 1) = b;
  }
  return offspring;
}

void polynomial_mutation(arma::rowvec& child, const arma::vec& xl, const arma::vec& xu, RandomEngine& engine,
                         double probability, double eta) {
  const double m = eta + 1.0;
  for (arma::uword j = 0; j < child.n_elem; ++j) {
    if (uniform01(engine) > probability) continue;
    const double width = xu[j] - xl[j];
    if (width <= 0.0) {
      child[j] = xl[j];
      continue;
    }
    const double below = (child[j] - xl[j]) / width;
    const double above = (xu[j] - child[j]) / width;
    const double r = uniform01(engine);
    const double d = r < 0.5 ? std::pow(2.0 * r + (1.0 - 2.0 * r) * std::pow(1.0 - below, m), 1.0 / m) - 1.0
                             : 1.0 - std::pow(2.0 * (1.0 - r) + (2.0 * r - 1.0) * std::pow(1.0 - above, m), 1.0 / m);
    child[j] = std::clamp(child[j] + d * width, xl[j], xu[j]);
  }
}

}  // namespace zelk

#pragma once

#include <armadillo>
#include <cstdint>

#include "engine/simulations/investments/nsga3/options.hpp"
#include "engine/simulations/investments/nsga3/population.hpp"

namespace zelk {

/// Children of a population, not scored yet.
Population create_offspring(const MultiObjectiveProblem& problem, const Population& population,
                            const Nsga3Options& options, std::uint64_t count, RandomEngine& engine);

/// Changes each variable of a child with that probability, and mostly by little: the less, the higher `eta`.
void polynomial_mutation(arma::rowvec& child, const arma::vec& xl, const arma::vec& xu, RandomEngine& engine,
                         double probability, double eta);

}  // namespace zelk

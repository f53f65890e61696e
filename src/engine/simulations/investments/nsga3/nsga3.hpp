#pragma once

#include <cstdint>
#include <string>

#include "engine/simulations/investments/nsga3/options.hpp"
#include "engine/simulations/investments/nsga3/population.hpp"

namespace zelk {

/// The last population, and how it came about.
struct Nsga3Result : Population {
  std::uint64_t n_gen = 0;   // generations
  std::uint64_t n_eval = 0;  // individuals that were scored
  double elapsed = 0.0;      // s
  bool completed = false;
  std::string message;
};

/// Searches for the best compromises between many objectives by the genetic algorithm NSGA-III, until at least
/// `max_evaluations` individuals are scored. Settings that make no sense, and answers of the problem that have the
/// wrong size, end it without a population: the message says why.
/// See K. Deb and H. Jain, "An Evolutionary Many-Objective Optimization Algorithm", part I, 2014.
Nsga3Result nsga3_optimize(MultiObjectiveProblem& problem, const Nsga3Options& options, std::uint64_t max_evaluations);

}  // namespace zelk

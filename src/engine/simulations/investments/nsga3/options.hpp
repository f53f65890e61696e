#pragma once

#include <armadillo>
#include <cstdint>

namespace zelk {

struct Nsga3Options {
  std::uint64_t population_size = 92;    // 0: one individual for each reference direction
  std::uint64_t n_offsprings = 92;       // of a generation; 0: as many as the population has
  arma::mat reference_directions;        // one a row; none: spread evenly
  double normalization_epsilon = 1e-12;  // a length or range up to this counts as zero
  double crossover_probability = 1.0;    // that the children of two parents mix them
  double crossover_eta = 30.0;           // the higher, the more children resemble their parents
  double mutation_probability = 0.0;     // of each variable; 0 or less: one variable a child on average
  double mutation_eta = 20.0;            // the higher, the smaller the changes
  int verbose = 0;                       // above 1: a line for each generation
  std::uint64_t seed = 1;
};

}  // namespace zelk

#pragma once

// Reference directions point from the best values of all objectives into every corner of the objectives' space. An
// individual lives in the niche of the direction that its objectives are nearest to, and a population that fills all
// niches evenly shows every kind of compromise.
// See I. Das and J. E. Dennis, "Normal-Boundary Intersection", 1998.

#include <armadillo>
#include <cstdint>

#include "engine/simulations/investments/nsga3/population.hpp"

namespace zelk {

/// At least `n_points` directions spread evenly, one a row: all whole multiples of 1/p that sum to 1. With as many
/// objectives as points these are the axes.
arma::mat generate_reference_directions(std::uint64_t n_obj, std::uint64_t n_points);

/// The directions at length 1. One without length becomes the first axis.
arma::mat unit_directions(const arma::mat& directions, double epsilon);

/// Brings all objectives to one scale: 0 for the best value that occurs and 1 for the worst.
struct Normalization {
  arma::rowvec ideal;
  arma::rowvec range;  // 1 where the values do not differ by more than epsilon

  /// By the rows of F.
  Normalization(const arma::mat& F, double epsilon);
};

struct NicheAssignment {
  arma::ivec niche;    // position of the direction
  arma::vec distance;  // from it
};

/// The niche of every row of F, for directions of length 1.
NicheAssignment associate(const arma::mat& F, const Normalization& normalization, const arma::mat& directions);

/// The best `n_survivors` of a population: whole fronts, and of the front that does not fit those who live in the
/// emptiest niches.
Population environmental_selection(const Population& merged, const NonDominatedSorting& sorting,
                                   std::uint64_t n_survivors, const arma::mat& directions, RandomEngine& engine,
                                   double epsilon);

}  // namespace zelk

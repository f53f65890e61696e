#pragma once

#include <armadillo>
#include <cstdint>

namespace zelk {

/// Several objectives to be made as small as possible, by variables within bounds.
class MultiObjectiveProblem {
 public:
  std::uint64_t n_var = 0;  // decision variables
  std::uint64_t n_obj = 0;  // objectives
  std::uint64_t n_con = 0;  // constraints; one holds when its value is at most 0
  arma::vec xl;             // lower bound of each variable
  arma::vec xu;             // upper bound of each variable

  virtual ~MultiObjectiveProblem() = default;

  /// Scores the rows of X: a row of objectives F and a row of constraints G for each. Both come empty.
  virtual void evaluate(const arma::mat& X, arma::mat& F, arma::mat& G) = 0;
};

}  // namespace zelk

#pragma once

#include <armadillo>
#include <cstdint>
#include <string>
#include <vector>

#include "engine/core/results.hpp"
#include "engine/grid/multi_circuit.hpp"
#include "engine/simulations/investments/nsga3/nsga3.hpp"

namespace zelk {

/// The combinations of investment groups that were scored.
class InvestmentsEvaluationResults : public ResultsTemplate {
 public:
  arma::mat x;                       // one combination a row, one group a column: 1 where it is built
  arma::mat f;                       // its objectives
  std::vector<std::string> x_names;  // of the groups
  std::vector<std::string> f_names;  // of the objectives
  arma::uvec sorting_indices;        // rows without repeats, those first that no other one beats
  arma::vec best_combination;        // the best compromise
  arma::vec best_objectives;
  std::uint64_t eval_count = 0;  // rows
  std::uint64_t max_eval = 0;    // rows that were planned for
  int plot_x_idx = 0;            // columns of the objectives that show the choice best
  int plot_y_idx = 0;
  Nsga3Result moo;  // empty when no optimiser ran

  InvestmentsEvaluationResults();

  /// Appends combinations and their objectives.
  void store_evaluations(const arma::mat& X, const arma::mat& F);

  /// Sorts what is stored and finds the best compromise: the combination that comes nearest to the best value of every
  /// objective, each measured by the range of its values.
  void finalize();

  /// Writes the results as a zip archive of CSV files, with tables of the grid's investments. The grid is the one that
  /// was evaluated.
  void export_csv_zip(const std::string& zip_file_path, const MultiCircuit& grid) const;
};

}  // namespace zelk

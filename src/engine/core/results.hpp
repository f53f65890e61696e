#pragma once

#include <armadillo>
#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "engine/core/enumerations.hpp"
#include "engine/core/logger.hpp"

namespace zelk {

/// A time axis reduced to representative steps, each standing for a share of all steps.
struct ClusteringResults {
  std::vector<std::uint64_t> time_array;
  arma::ivec time_indices;
  arma::ivec original_sample_idx;  // numbered as before the reduction
  arma::vec sampled_probabilities;
};

/// What the results of every study have: its name, kind and time axis, what it has to say, and the seconds it took.
class ResultsTemplate {
 public:
  std::string name;
  arma::vec time_array;
  StudyResultsType study_results_type;
  std::optional<ClusteringResults> clustering_results;
  Logger logger;  // the caller's entries, then those of the run
  double elapsed = 0.0;

  ResultsTemplate(std::string name, arma::vec time_array, StudyResultsType study_results_type,
                  std::optional<ClusteringResults> clustering_results = std::nullopt)
      : name(std::move(name)),
        time_array(std::move(time_array)),
        study_results_type(study_results_type),
        clustering_results(std::move(clustering_results)) {}

  void tic() { tic_time_ = std::chrono::system_clock::now(); }

  /// Sets the seconds since `tic`, which may be asked for again.
  void toc() { elapsed = std::chrono::duration<double>(std::chrono::system_clock::now() - tic_time_).count(); }

 private:
  std::chrono::system_clock::time_point tic_time_{};
};

}  // namespace zelk

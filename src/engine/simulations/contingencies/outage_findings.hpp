#pragma once

#include "engine/core/logger.hpp"
#include "engine/simulations/contingencies/contingency_report.hpp"
#include "engine/simulations/contingencies/contingency_results.hpp"

namespace zelk {

/// What a worker finds out about some outages of a time step. Whoever merges the findings in the order of the outages
/// gets what a single worker would have found.
class OutageFindings {
 public:
  ContingencyResultsReport report;
  arma::vec srap_used_power;  // MW at each bus
  Logger log;

  OutageFindings(std::size_t nbr, std::size_t nbus)
      : srap_used_power(nbus, arma::fill::zeros), largest_(nbr, arma::fill::zeros) {}

  /// Keeps the branches that an outage loads more than all before.
  template <typename Flows>
  void raise(const Flows& flows, const Flows& loading) {
    for (std::size_t k = 0; k < largest_.n_elem; ++k) {
      const double size = std::abs(loading[k]);
      if (!(size > largest_[k])) continue;
      largest_[k] = size;
      raises_.push_back({k, flows[k], loading[k]});
    }
  }

  void add_to(ContingencyAnalysisResults& results, std::size_t t) const {
    for (const auto& [branch, flow, loading] : raises_) results.raise(t, branch, flow, loading);
    if (!srap_used_power.is_empty()) results.srap_used_power.col(t) += srap_used_power;
  }

 private:
  struct Raise {
    std::size_t branch;
    std::complex<double> flow;
    std::complex<double> loading;
  };

  arma::vec largest_;
  std::vector<Raise> raises_;
};

}  // namespace zelk

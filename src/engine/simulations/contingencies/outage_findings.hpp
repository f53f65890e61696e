#pragma once

#include "engine/core/logger.hpp"
#include "engine/simulations/contingencies/contingency_report.hpp"
#include "engine/simulations/contingencies/contingency_results.hpp"
#include "engine/simulations/contingencies/overloads.hpp"

namespace zelk {

/// What a worker finds out about some outages of a time step. Whoever merges the findings in the order of the outages
/// gets what a single worker would have found.
class OutageFindings {
 public:
  ContingencyResultsReport report;
  Logger log;

  explicit OutageFindings(std::size_t nbr) : largest_(nbr, arma::fill::zeros) {}

  /// Keeps what an outage overloads, and what buses shed for it.
  void judge(const OverloadJudge& judge, const OverloadJudge::Case& outage) {
    arma::vec shed(judge.available_power.n_elem, arma::fill::zeros);
    judge.judge(outage, report, shed);
    for (const auto bus : arma::uvec(arma::find(shed))) sheds_.push_back({bus, shed[bus]});
  }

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
    for (const auto& [bus, power] : sheds_) results.srap_used_power(bus, t) += power;
  }

 private:
  struct Raise {
    std::size_t branch;
    std::complex<double> flow;
    std::complex<double> loading;
  };

  /// Each one by itself: the last digits of sums would depend on who studies which outage.
  struct Shed {
    arma::uword bus;
    double power;  // MW
  };

  arma::vec largest_;
  std::vector<Raise> raises_;
  std::vector<Shed> sheds_;
};

}  // namespace zelk

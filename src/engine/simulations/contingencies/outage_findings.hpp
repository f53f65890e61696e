#pragma once

#include <mutex>

#include "engine/core/format.hpp"
#include "engine/core/logger.hpp"
#include "engine/simulations/contingencies/contingency_report.hpp"
#include "engine/simulations/contingencies/contingency_results.hpp"
#include "engine/simulations/contingencies/outages.hpp"
#include "engine/simulations/contingencies/overloads.hpp"

namespace zelk {

/// Loads that an outage leaves without power.
struct CutOff {
  std::size_t outage;
  double power;  // MW
};

/// The step at which each outage cuts off most. Any thread may add to it.
class LargestCutOffs {
 public:
  explicit LargestCutOffs(const std::vector<Outage>& outages) : outages_(outages), largest_(outages.size()) {}

  void add(const std::vector<CutOff>& found, std::size_t t) {
    const std::lock_guard lock(mutex_);
    for (const auto& [outage, power] : found) {
      Largest& largest = largest_[outage];
      if (power > largest.power || (power == largest.power && t < largest.t)) largest = {power, t};
    }
  }

  /// Names the outages in their order: a dead town overloads no line, and would pass for safe.
  void tell(Logger& log) const {
    for (std::size_t c = 0; c < largest_.size(); ++c) {
      const auto [power, t] = largest_[c];
      if (power == 0.0) continue;
      log.add_warning("An outage cuts off loads", zelk::format("{}@t={}", outages_[c].group->name, t),
                      zelk::format("{:.6g} MW", power));
    }
  }

 private:
  struct Largest {
    double power = 0.0;
    std::size_t t = 0;
  };

  const std::vector<Outage>& outages_;
  std::vector<Largest> largest_;
  std::mutex mutex_;
};

/// What a worker finds out about some outages of a time step. Whoever merges the findings in the order of the outages
/// gets what a single worker would have found.
class OutageFindings {
 public:
  ContingencyResultsReport report;
  Logger log;
  std::vector<CutOff> cut_offs;

  explicit OutageFindings(std::size_t nbr) : largest_(nbr, arma::fill::zeros) {}

  /// Keeps what an outage overloads, and what buses shed for it.
  void judge(const OverloadJudge& judge, const OverloadJudge::Case& outage) {
    arma::vec shed(outage.available_power.n_elem, arma::fill::zeros);
    judge.judge(outage, report, shed);
    for (const auto bus : arma::uvec(arma::find(shed))) sheds_.push_back({bus, shed[bus]});
  }

  /// Keeps what loads an outage cuts off, each outage once.
  void cut_off(std::size_t outage, double power) {
    constexpr double rounding = 1e-6;
    if (power > rounding) cut_offs.push_back({outage, power});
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

  arma::vec largest_;
  std::vector<Raise> raises_;
  // Each by itself: the last digits of sums would depend on who studies which outage.
  std::vector<Shed> sheds_;
};

}  // namespace zelk

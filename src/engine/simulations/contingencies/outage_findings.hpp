#pragma once

#include <array>
#include <mutex>

#include "engine/core/format.hpp"
#include "engine/core/logger.hpp"
#include "engine/core/unlimited.hpp"
#include "engine/simulations/contingencies/contingency_report.hpp"
#include "engine/simulations/contingencies/contingency_results.hpp"
#include "engine/simulations/contingencies/outages.hpp"
#include "engine/simulations/contingencies/overloads.hpp"

namespace zelk {

/// Power that an outage takes from loads, or lets slack buses feed in though their units don't have it.
struct Shortage {
  enum Kind { Loads, SlackUnits };

  std::size_t outage;
  Kind kind;
  double power;  // MW
};

/// The step at which each outage leaves the largest shortages. Any thread may add to it.
class LargestShortages {
 public:
  explicit LargestShortages(const std::vector<Outage>& outages) : outages_(outages), largest_(outages.size()) {}

  void add(const std::vector<Shortage>& found, std::size_t t) {
    const std::lock_guard lock(mutex_);
    for (const auto& [outage, kind, power] : found) {
      Largest& largest = largest_[outage][kind];
      if (power > largest.power || (power == largest.power && t < largest.t)) largest = {power, t};
    }
  }

  /// Names the outages in their order: a dead town overloads no line, nor does a plant whose slack bus goes on feeding
  /// in, and both would pass for safe.
  void tell(Logger& log) const {
    constexpr std::array messages{"An outage cuts off loads",
                                  "After an outage, the slack bus delivers what its units can't: "
                                  "distributed_slack shares it among all units"};
    for (std::size_t c = 0; c < largest_.size(); ++c) {
      for (std::size_t kind = 0; kind < messages.size(); ++kind) {
        const auto [power, t] = largest_[c][kind];
        if (power == 0.0) continue;
        log.add_warning(messages[kind], zelk::format("{}@t={}", outages_[c].group->name, t),
                        zelk::format("{:.6g} MW", power));
      }
    }
  }

 private:
  struct Largest {
    double power = 0.0;
    std::size_t t = 0;
  };

  const std::vector<Outage>& outages_;
  std::vector<std::array<Largest, 2>> largest_;
  std::mutex mutex_;
};

/// What a worker finds out about some outages of a time step. Whoever merges the findings in the order of the outages
/// gets what a single worker would have found.
class OutageFindings {
 public:
  ContingencyResultsReport report;
  Logger log;
  std::vector<Shortage> shortages;

  explicit OutageFindings(std::size_t nbr) : largest_(nbr, arma::fill::zeros) {}

  /// Keeps what an outage overloads, and what buses shed for it.
  void judge(const OverloadJudge& judge, const OverloadJudge::Case& outage) {
    arma::vec shed(outage.available_power.n_elem, arma::fill::zeros);
    judge.judge(outage, report, shed);
    for (const auto bus : arma::uvec(arma::find(shed))) sheds_.push_back({bus, shed[bus]});
  }

  /// Keeps what an outage lacks, once of each kind.
  void lack(const Shortage& shortage) {
    if (shortage.power > no_power) shortages.push_back(shortage);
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

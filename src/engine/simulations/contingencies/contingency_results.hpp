#pragma once

#include "engine/core/results.hpp"
#include "engine/simulations/contingencies/contingency_report.hpp"
#include "engine/simulations/power_flow/power_flow_results.hpp"
#include "engine/simulations/results/series.hpp"

namespace zelk {

/// The worst that the contingencies of each time step do to each branch.
class ContingencyAnalysisResults : public ResultsTemplate {
 public:
  CircuitSizes sizes;
  arma::cx_mat max_flows;
  arma::cx_mat max_loading;
  arma::mat overload_count;
  arma::mat srap_used_power;
  ContingencyResultsReport report;

  /// Of all time steps, or of the number `studied`: see `size_series`.
  ContingencyAnalysisResults(const CircuitSizes& sizes, const arma::vec& time_array,
                             const std::optional<ClusteringResults>& clustering_results = {},
                             std::optional<std::size_t> studied = {});

  std::size_t step_count() const { return time_array.n_elem; }

  /// Takes what a contingency of step `t` leaves on a branch if its loading exceeds all before.
  void raise(std::size_t t, std::size_t branch, std::complex<double> flow, std::complex<double> loading);

  /// The same for all branches. Refuses steps and branches beyond the results.
  void set_contingency(const arma::cx_vec& flows, const arma::cx_vec& loading, std::size_t t);

  static constexpr auto series() {
    using R = ContingencyAnalysisResults;
    using G = CircuitSizes;
    return std::tuple{
        Series{"max_flows", "branch_max_flows", &R::max_flows, &G::nbr,
               "Flow on each branch (MVA) in the contingency that loads it most: at the end that carries more, "
               "positive from "
               "-> to."},
        Series{"max_loading", "branch_max_loading", &R::max_loading, &G::nbr,
               "Largest loading of each branch in a contingency (pu): of its contingency rating with the method "
               "*PTDF*, of its rating with others. It is complex, as the flow is: `abs(max_loading) > 1` finds the "
               "overloads."},
        Series{"overload_count", "branch_overload_count", &R::overload_count, &G::nbr,
               "How many contingencies, in their order, loaded the branch more than all before."},
        Series{"srap_used_power", "bus_srap_used_power", &R::srap_used_power, &G::nbus,
               "Power that remedial actions shed at each bus, summed over branches and contingencies (MW)."},
    };
  }
};

/// The power flows of all contingencies at one time step. Matrices that the method does not fill have no entries.
class ContingencySnapshotResults : public PowerFlowSeries {
 public:
  CircuitSizes sizes;
  std::size_t ncon;
  arma::vec error_values;
  arma::Col<std::int32_t> converged_values;
  ContingencyResultsReport report;
  Logger logger;
  double elapsed = 0.0;

  ContingencySnapshotResults(const CircuitSizes& sizes, std::size_t ncon);

  void tic() { start_ = std::chrono::system_clock::now(); }
  void toc() { elapsed = std::chrono::duration<double>(std::chrono::system_clock::now() - start_).count(); }

  // Space for what a method fills. Afterwards any number of threads may store contingencies, each its own.
  void prepare_flows();
  void prepare_power_flows();

  // Refuse contingencies beyond the results, and values that do not fit them.
  void set_contingency(const NumericPowerFlowResults& results, std::size_t c);
  void set_contingency(const arma::vec& flows, const arma::vec& loading, std::size_t c);

 private:
  void check(std::size_t c) const;

  bool holds_flows_ = false;
  bool holds_power_flows_ = false;
  std::chrono::system_clock::time_point start_{};
};

}  // namespace zelk

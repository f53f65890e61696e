/*
 * Collects the power flows of single time steps into one set of series and sums up how they went.
 * The constructor makes room for each step, `set_at` files a step under its number, and the
 * remaining methods read the stored reports, judging each by its last attempt.
 */
#include "engine/simulations/power_flow/power_flow_results.hpp"

#include <algorithm>

namespace zelk {

PowerFlowResults::PowerFlowResults(const CircuitSizes& sizes, const arma::vec& time_array,
                                   const std::optional<ClusteringResults>& clustering_results,
                                   std::optional<std::size_t> studied)
    : ResultsTemplate("Power flow", time_array, StudyResultsType::PowerFlowTimeSeries, clustering_results),
      error_values(time_array.n_elem, arma::fill::zeros),
      converged_values(time_array.n_elem, arma::fill::zeros),
      reports(time_array.n_elem) {
  // Comes last, when the members of both base classes exist and can be given their size.
  size_series(*this, sizes, time_array.n_elem, studied);
}

// Setting a step again replaces its reports. A step that brings no report still counts as unset
// for `is_set`.
void PowerFlowResults::set_at(const NumericPowerFlowResults& step, std::size_t t) {
  if (t >= step_count()) {
    throw std::out_of_range("Time step " + std::to_string(t) + " is beyond the " + std::to_string(step_count()) +
                            " steps of the results");
  }
  store_step(*this, step, t);
  error_values[t] = step.norm_f;
  converged_values[t] = step.converged ? 1 : 0;
  reports[t].assign(step.reports.begin(), step.reports.end());
}

// Skips reports without attempts, so that `back()` is never called on an empty list.
template <typename F>
void PowerFlowResults::for_each_outcome(F&& f) const {
  for (const auto& step : reports) {
    for (const ConvergenceReport& report : step) {
      if (!report.attempts.empty()) f(report.attempts.back());
    }
  }
}

// Doesn't use `for_each_outcome`, which would pass over a report without attempts: here it counts
// as a failure. Steps without reports don't count against the result.
bool PowerFlowResults::converged() const {
  return std::ranges::all_of(reports, [](const auto& step) {
    return std::ranges::all_of(step, [](const ConvergenceReport& report) {
      return !report.attempts.empty() && report.attempts.back().converged;
    });
  });
}

// The largest error of any island in any step, and 0 when there are no attempts.
double PowerFlowResults::error() const {
  double largest = 0.0;
  for_each_outcome([&](const auto& attempt) { largest = std::max(largest, attempt.error); });
  return largest;
}

// The longest single attempt, not the time of the whole study.
double PowerFlowResults::longest_elapsed() const {
  double longest = 0.0;
  for_each_outcome([&](const auto& attempt) { longest = std::max(longest, attempt.elapsed); });
  return longest;
}

std::int64_t PowerFlowResults::iterations() const {
  std::int64_t most = 0;
  for_each_outcome([&](const auto& attempt) { most = std::max(most, attempt.iterations); });
  return most;
}

}  // namespace zelk

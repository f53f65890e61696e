#include "engine/simulations/power_flow/power_flow_results.hpp"

#include <algorithm>

namespace zelk {

PowerFlowResults::PowerFlowResults(const CircuitSizes& sizes, const arma::vec& time_array,
                                   const std::optional<ClusteringResults>& clustering_results)
    : ResultsTemplate("Power flow", time_array, StudyResultsType::PowerFlowTimeSeries, clustering_results),
      error_values(time_array.n_elem, arma::fill::zeros),
      converged_values(time_array.n_elem, arma::fill::zeros),
      reports(time_array.n_elem) {
  const auto make = [&](const auto& series) { (this->*series.matrix).zeros(sizes.*series.family, time_array.n_elem); };
  std::apply([&](const auto&... all) { (make(all), ...); }, series());
}

void PowerFlowResults::set_at(const NumericPowerFlowResults& step, std::size_t t) {
  if (t >= step_count()) {
    throw std::out_of_range("Time step " + std::to_string(t) + " is beyond the " + std::to_string(step_count()) +
                            " steps of the results");
  }
  const auto store = [&](const auto& series) {
    auto& matrix = this->*series.matrix;
    const auto& values = step.*series.of_step;
    using Stored = typename std::remove_reference_t<decltype(matrix)>::elem_type;
    using Given = typename std::remove_cvref_t<decltype(values)>::elem_type;
    if (matrix.empty()) return;  // the grid has none of these elements
    if constexpr (std::is_same_v<Stored, Given>) {
      matrix.col(t) = values;
    } else {
      matrix.col(t) = arma::real(values);
    }
  };
  std::apply([&](const auto&... all) { (store(all), ...); }, series());
  error_values[t] = step.norm_f;
  converged_values[t] = step.converged ? 1 : 0;
  reports[t] = step.reports;
}

template <typename F>
void PowerFlowResults::for_each_outcome(F&& f) const {
  for (const auto& step : reports) {
    for (const ConvergenceReport& report : step) {
      if (!report.attempts.empty()) f(report.attempts.back());
    }
  }
}

bool PowerFlowResults::converged() const {
  return std::ranges::all_of(reports, [](const auto& step) {
    return std::ranges::all_of(step, [](const ConvergenceReport& report) {
      return !report.attempts.empty() && report.attempts.back().converged;
    });
  });
}

double PowerFlowResults::error() const {
  double largest = 0.0;
  for_each_outcome([&](const auto& attempt) { largest = std::max(largest, attempt.error); });
  return largest;
}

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

/*
 * Gives the results of an optimal power flow their size, empties single steps and checks step
 * numbers. The matrices listed in `series()` are sized and cleared through that list, so a new
 * entry there needs no change here; what is not in the list is handled by name.
 */
#include "engine/simulations/opf/results.hpp"

#include <stdexcept>

#include "engine/core/format.hpp"
#include "engine/core/notes.hpp"

namespace zelk {

// The number of capacity nodes is not in `sizes`, so `nodal_capacity` starts without rows but with
// its columns, which `clear_step` needs.
OptimalPowerFlowResults::OptimalPowerFlowResults(const CircuitSizes& sizes, const arma::vec& time_array,
                                                 const std::optional<ClusteringResults>& clustering_results,
                                                 std::optional<std::size_t> studied)
    : ResultsTemplate("Optimal power flow", time_array, StudyResultsType::OptimalPowerFlowTimeSeries,
                      clustering_results),
      sizes(sizes),
      nodal_capacity(0, time_array.n_elem),
      rates(sizes.nbr, arma::fill::zeros),
      contingency_rates(sizes.nbr, arma::fill::zeros),
      converged(time_array.n_elem, arma::fill::zeros),
      system_energy_cost(time_array.n_elem, arma::fill::zeros),
      system_total_energy_cost(time_array.n_elem, arma::fill::zeros) {
  size_series(*this, sizes, time_array.n_elem, studied);
}

// `rates` and `contingency_rates` have no time axis and stay.
void OptimalPowerFlowResults::clear_step(std::size_t t) {
  for_each_series<OptimalPowerFlowResults>([&](const auto& series) { (this->*series.matrix).col(t).zeros(); });
  nodal_capacity.col(t).zeros();
  converged[t] = 0;
  system_energy_cost[t] = system_total_energy_cost[t] = 0.0;
}

void require_step(std::uint64_t t, const arma::vec& time_array) {
  // `t` is unsigned, so one comparison is enough: of 24 steps, 23 passes and 24 throws.
  if (t < time_array.n_elem) return;
  throw Noted(std::out_of_range("Mat::operator(): index out of bounds"),  // Promise: this text
              zelk::format("Time step {} is beyond the {} steps of the grid", t, time_array.n_elem));
}

}  // namespace zelk

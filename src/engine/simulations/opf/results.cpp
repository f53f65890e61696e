#include "engine/simulations/opf/results.hpp"

namespace zelk {

OptimalPowerFlowResults::OptimalPowerFlowResults(const CircuitSizes& sizes, const arma::vec& time_array,
                                                 const std::optional<ClusteringResults>& clustering_results)
    : ResultsTemplate("Optimal power flow", time_array, StudyResultsType::OptimalPowerFlowTimeSeries,
                      clustering_results),
      sizes(sizes),
      nodal_capacity(0, time_array.n_elem),
      rates(sizes.nbr, arma::fill::zeros),
      contingency_rates(sizes.nbr, arma::fill::zeros),
      converged(time_array.n_elem, arma::fill::zeros),
      system_energy_cost(time_array.n_elem, arma::fill::zeros),
      system_total_energy_cost(time_array.n_elem, arma::fill::zeros) {
  size_series(*this, sizes, time_array.n_elem);
}

}  // namespace zelk

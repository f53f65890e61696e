/*
 * Lays out the results of a curtailment over the time steps of a grid, with zeros to begin with,
 * then takes in the result of one step at a time.
 */
#include "engine/simulations/curtailment/curtailment_results.hpp"

#include "engine/grid/device_classes.hpp"

namespace zelk {

std::vector<std::string> codes_of_generators(const MultiCircuit& grid) {
  std::vector<std::string> codes;
  for (const auto& generator : grid.generators) codes.push_back(generator->code);
  return codes;
}

// time_array is declared before the two counters, so it is already filled when they take their
// length from it.
CurtailmentTimeSeriesResults::CurtailmentTimeSeriesResults(const MultiCircuit& grid, std::size_t studied)
    : time_array(grid.time_array),
      generator_codes(codes_of_generators(grid)),
      solved_values(time_array.n_elem, arma::fill::zeros),
      iterations_performed(time_array.n_elem, arma::fill::zeros) {
  size_series(*this, sizes_of(grid), time_array.n_elem, studied);
}

void CurtailmentTimeSeriesResults::set_at(const CurtailmentResults& step, std::size_t t) {
  store_step(*this, step, t);
  solved_values(t) = step.solved;
  iterations_performed(t) = step.iterations_performed;
}

}  // namespace zelk

/*
 * Gives blank results sized by the circuit's buses, branches, HVDC lines and converters.
 */
#include "engine/simulations/power_flow/numerical_methods/island_solvers.hpp"

namespace zelk {

NumericPowerFlowResults IslandProblem::empty_results() const {
  NumericPowerFlowResults results(circuit.bus_data.nbus, circuit.passive_branch_data.nelm, circuit.hvdc_data.nelm,
                                  circuit.vsc_data.nelm);
  // A neutral tap ratio is one, not zero.
  results.tap_module.ones();
  return results;
}

}  // namespace zelk

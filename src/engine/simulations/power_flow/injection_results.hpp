#pragma once

#include "engine/compiler/numerical_circuit.hpp"
#include "engine/simulations/power_flow/numeric_power_flow_results.hpp"

namespace zelk {

/// Works out what every generator, battery and shunt delivers at the solved state. `vd` are the slack buses of all
/// islands, those chosen for want of a marked one included.
void compute_injection_results(const NumericalCircuit& circuit, const std::vector<arma::uword>& vd,
                               NumericPowerFlowResults& results);

}  // namespace zelk

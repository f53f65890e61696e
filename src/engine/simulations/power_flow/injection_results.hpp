#pragma once

#include "engine/compiler/numerical_circuit.hpp"
#include "engine/simulations/power_flow/numeric_power_flow_results.hpp"

namespace zelk {

/// Works out what every generator, battery and shunt delivers at the solved state. `vd` are the slack buses of all
/// islands, those chosen for want of a marked one included; `shunt_Y` are the shunts' admittances, in MVA at 1 per unit
/// of voltage, as the solvers left them.
void compute_injection_results(const NumericalCircuit& circuit, const std::vector<arma::uword>& vd,
                               const arma::cx_vec& shunt_Y, NumericPowerFlowResults& results);

}  // namespace zelk

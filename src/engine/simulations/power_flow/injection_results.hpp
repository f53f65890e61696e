#pragma once

#include "engine/compiler/numerical_circuit.hpp"
#include "engine/simulations/power_flow/numeric_power_flow_results.hpp"
#include "engine/simulations/power_flow/power_flow_options.hpp"

namespace zelk {

/// Works out what every generator, battery, shunt and end of an HVDC line delivers at the solved state. At every bus
/// they balance with its loads and branches; what a bus without units cannot balance it feeds itself. The log names
/// slack units that can't deliver what they have to, and slack buses without any.
void compute_injection_results(const NumericalCircuit& circuit, const PowerFlowOptions& options,
                               NumericPowerFlowResults& results, Logger& logger);

}  // namespace zelk

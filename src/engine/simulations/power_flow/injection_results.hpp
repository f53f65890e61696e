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

/// What the log says of a unit that was made the slack of an island in which none is marked.
inline constexpr const char* unfit_slack =
    "The slack unit of an island without a marked one leaves its range: distributed_slack shares this among all units";

/// Says so where it has to deliver P MW and can't. One that stands still is switched off.
void check_chosen_slack(const GeneratorData& machines, std::size_t i, double P, int t, const char* kind, Logger& logger,
                        const std::string& outage = "");

}  // namespace zelk

#pragma once

#include "engine/compiler/numerical_circuit.hpp"
#include "engine/core/logger.hpp"
#include "engine/simulations/opf/options.hpp"

namespace zelk {

// What a time step has and an optimal power flow leaves out. No message names a value: so a study tells each of them
// once, however many of its steps say it.

void report_left_out_by_linear_opf(const NumericalCircuit& nc, const OptimalPowerFlowOptions& options, Logger& log);
void report_left_out_by_ac_opf(const NumericalCircuit& nc, const OptimalPowerFlowOptions& options, Logger& log);

}  // namespace zelk

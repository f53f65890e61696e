#pragma once

// The special remedial action scheme: after an outage, some buses that feed an overloaded branch most shed power.

#include "engine/simulations/contingencies/overloads.hpp"
#include "engine/simulations/curtailment/fleet.hpp"
#include "engine/simulations/power_flow/numeric_power_flow_results.hpp"
#include "engine/simulations/power_flow/power_flow_options.hpp"

namespace zelk {

/// Whether a machine may shed power after an outage.
bool may_shed(const GeneratorData& machines, const std::vector<GeneratorRole>& roles, std::size_t i);

/// Whether remedial actions bring all branches back to their ratings. `judge` knows these, and how much buses may do
/// together; `results` is the power flow of the circuit that the outage has left.
bool finds_remedial_action(OverloadJudge judge, NumericalCircuit circuit, NumericPowerFlowResults results,
                           const std::vector<GeneratorRole>& roles, const PowerFlowOptions& options);

}  // namespace zelk

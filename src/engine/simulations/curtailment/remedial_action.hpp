#pragma once

// The special remedial action scheme: after an outage, some buses that feed an overloaded branch most shed power.

#include "engine/simulations/curtailment/screening.hpp"

namespace zelk {

/// Whether a machine may shed power after an outage.
bool may_shed(const GeneratorData& machines, const std::vector<GeneratorRole>& roles, std::size_t i);

/// Whether remedial actions after an outage bring all branches back to their ratings. `branches` knows these; `results`
/// is the power flow of the circuit that the outage has left.
bool finds_remedial_action(const CurtailmentStudy& study, const StepCompiler& compiler, const Outage& outage,
                           const PassiveBranchData& branches, NumericalCircuit circuit,
                           NumericPowerFlowResults results);

}  // namespace zelk

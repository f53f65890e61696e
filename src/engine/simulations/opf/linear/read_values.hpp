#pragma once

#include "engine/simulations/opf/linear/variables.hpp"
#include "engine/simulations/opf/results.hpp"
#include "engine/simulations/opf/system_totals.hpp"

namespace zelk {

/// Writes what the variables of a step, which lasts so many hours, have become in a solution into step `t` of the
/// results.
void read_linear_opf_values(const LinearOpfVars& vars, const LpResult& solution, double hours,
                            const UnitAssociations& associations, double Sbase, OptimalPowerFlowResults& results,
                            std::size_t t);

}  // namespace zelk

#pragma once

#include "engine/simulations/opf/linear/variables.hpp"
#include "engine/simulations/opf/results.hpp"
#include "engine/simulations/opf/system_totals.hpp"

namespace zelk {

/// Writes what row `row` of the variables, which lasts so many hours, has become in a solution into step `t` of the
/// results.
void read_linear_opf_values(const LinearOpfVars& vars, const LpResult& solution, std::size_t row, double hours,
                            const UnitAssociations& associations, double Sbase, OptimalPowerFlowResults& results,
                            std::size_t t);

}  // namespace zelk

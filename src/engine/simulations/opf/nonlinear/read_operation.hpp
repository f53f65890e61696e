#pragma once

#include "engine/simulations/opf/nonlinear/island_operation.hpp"
#include "engine/simulations/opf/results.hpp"

namespace zelk {

/// Writes the operation of an island into the results of the whole grid, which have that one step.
void read_operation(const NumericalCircuit& island, const IslandOperation& operation, OptimalPowerFlowResults& results);

}  // namespace zelk

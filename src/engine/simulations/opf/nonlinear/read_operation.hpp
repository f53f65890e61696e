#pragma once

#include "engine/simulations/opf/nonlinear/island_operation.hpp"
#include "engine/simulations/opf/results.hpp"

namespace zelk {

/// Writes the operation of an island into step `t` of the results of the whole grid.
void read_operation(const NumericalCircuit& island, const IslandOperation& operation, OptimalPowerFlowResults& results,
                    std::size_t t);

}  // namespace zelk

#pragma once

#include "engine/core/logger.hpp"
#include "engine/grid/multi_circuit.hpp"
#include "engine/lp/model.hpp"

namespace zelk {

/// Says which rows of a model without a solution contradict each other, in the words of the grid. `time_indices` are
/// the steps of the model.
void explain_infeasibility(const LpModel& model, const MultiCircuit& grid,
                           const std::vector<std::uint64_t>& time_indices, Logger& log);

}  // namespace zelk

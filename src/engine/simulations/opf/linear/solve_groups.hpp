#pragma once

#include "engine/simulations/opf/linear/linear_opf.hpp"

namespace zelk {

/// Plans the steps of each group together and returns the parts that had a model each. The log of the results is
/// `before` and what there is to say of them.
std::vector<OpfPart> solve_groups(const LinearOpfStudy& study, const std::vector<std::vector<std::uint64_t>>& groups,
                                  const StepCompiler& compiler, int n_threads, Logger before,
                                  OptimalPowerFlowResults& results);

}  // namespace zelk

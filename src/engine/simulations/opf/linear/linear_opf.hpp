#pragma once

#include "engine/compiler/compile.hpp"
#include "engine/simulations/opf/linear/contingency_limits.hpp"
#include "engine/simulations/opf/linear/opf_step.hpp"
#include "engine/simulations/opf/linear/read_values.hpp"

namespace zelk {

/// What the groups of a study share.
struct LinearOpfStudy {
  const MultiCircuit& grid;
  const OptimalPowerFlowOptions& options;
  UnitAssociations associations;
  ContingencyLimits contingencies;  // before the first step

  LinearOpfStudy(const MultiCircuit& grid, const OptimalPowerFlowOptions& options);
};

/// How long a step lasts: as far as its nearest neighbour on the time axis of the grid, or an hour where there is none.
/// So a gap, be it in the axis or between the steps that a study picks, lengthens no step.
double step_hours(const arma::vec& time_array, std::uint64_t t);

/// Solves a group of time steps as one model and writes their results. Stores begin with `stored`, by default with what
/// the grid says, and leave there what they hold after the last step. Where the model has no solution they stay as they
/// were, and the log says why as far as one can tell.
///
/// With `only_untied` a step that something ties to another one is left unsolved. That alone is false.
bool solve_linear_opf_step(const LinearOpfStudy& study, const std::vector<std::uint64_t>& time_indices,
                           std::optional<StoredEnergy>& stored, StepCompiler& compiler, int solver_threads, Logger& log,
                           OptimalPowerFlowResults& results, bool only_untied = false);

}  // namespace zelk

#pragma once

#include <functional>
#include <optional>

#include "engine/compiler/compile.hpp"
#include "utils/sparse_lu.hpp"

namespace zelk {

std::vector<std::uint64_t> all_steps(const MultiCircuit& grid);

/// The given steps or all, ascending and each once: two workers must not write the same one.
std::vector<std::uint64_t> distinct_steps(const MultiCircuit& grid,
                                          const std::optional<std::vector<std::uint64_t>>& time_indices);

/// Hours that a step lasts: as far as its nearest neighbour on the time axis of the grid, or an hour where there is
/// none. So a gap, be it in the axis or between the steps that a study picks, lengthens no step.
double step_hours(const arma::vec& time_array, std::uint64_t t);

/// Hours from a step to a later one that a study picks, over which units change their power.
double hours_between(const arma::vec& time_array, std::uint64_t last, std::uint64_t t);

/// What a thread keeps from one step to the next.
struct StepWorker {
  StepCompiler compiler;
  LuMemory factors;          // in use while it studies a step
  NumericalCircuit circuit;  // to compile steps into
};

/// Studies a time step, and tells the log what there is to say about it. What holds for this step alone names it:
/// "L1@t=5".
using StudyStep = std::function<void(StepWorker& worker, std::uint64_t t, Logger& log)>;

/// Studies steps in any order on `n_threads` threads, each with a compiler of its own, and draws their progress.
/// Returns the log `before` with what the steps say, in their order.
Logger for_each_step(const std::vector<std::uint64_t>& steps, const std::function<StepCompiler()>& make_compiler,
                     unsigned n_threads, Logger before, const StudyStep& study);

}  // namespace zelk

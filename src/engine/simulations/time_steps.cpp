#include "engine/simulations/time_steps.hpp"

#include <algorithm>
#include <numeric>

#include "engine/core/parallel.hpp"
#include "engine/core/pool.hpp"
#include "engine/core/step_logs.hpp"

namespace zelk {

std::vector<std::uint64_t> distinct_steps(const MultiCircuit& grid,
                                          const std::optional<std::vector<std::uint64_t>>& time_indices) {
  std::vector<std::uint64_t> steps(grid.nt);
  std::iota(steps.begin(), steps.end(), 0);
  if (time_indices) steps = *time_indices;
  std::ranges::sort(steps);
  steps.erase(std::ranges::unique(steps).begin(), steps.end());
  return steps;
}

Logger for_each_step(const std::vector<std::uint64_t>& steps, const std::function<StepCompiler()>& make_compiler,
                     unsigned n_threads, Logger before, const StudyStep& study) {
  Pool<StepWorker> workers([&] { return StepWorker{make_compiler(), {}, {}}; });
  StepLogs logs(std::move(before));
  ProgressBar progress(steps.size());
  const auto study_step = [&](std::size_t i) {
    Logger log;
    workers.lend([&](StepWorker& worker) {
      const LuMemory::Use use(worker.factors);
      study(worker, steps[i], log);
    });
    logs.add(i, std::move(log));
    progress.tick();
  };
  ParallelFor(std::size_t{0}, steps.size(), study_step, n_threads);
  return logs.finish();
}

}  // namespace zelk

/*
 * Picks the time steps that a study works on, measures how long they last, and runs the study over
 * them in parallel. A thread borrows a worker, studies one step, and files its log under the
 * step's position in the list, so the order of the messages doesn't depend on which thread
 * finishes first.
 */
#include "engine/simulations/time_steps.hpp"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>

#include "engine/core/parallel.hpp"
#include "engine/core/pool.hpp"
#include "engine/core/step_logs.hpp"
#include "engine/core/units.hpp"

namespace zelk {

std::vector<std::uint64_t> all_steps(const MultiCircuit& grid) {
  std::vector<std::uint64_t> steps(grid.nt);
  std::iota(steps.begin(), steps.end(), 0);
  return steps;
}

std::vector<std::uint64_t> distinct_steps(const MultiCircuit& grid,
                                          const std::optional<std::vector<std::uint64_t>>& time_indices) {
  // An empty list stays empty and studies nothing; only a missing one stands for all steps.
  std::vector<std::uint64_t> steps = time_indices.value_or(all_steps(grid));
  std::ranges::sort(steps);
  steps.erase(std::ranges::unique(steps).begin(), steps.end());
  return steps;
}

double step_hours(const arma::vec& time_array, std::uint64_t t) {
  double seconds = std::numeric_limits<double>::infinity();
  // At t = 0, t - 1 wraps to the largest unsigned number and fails the range check below. Times of
  // 0, 3600 and 10800 s give step 1 the smaller gap, 1 hour.
  for (const std::uint64_t neighbour : {t - 1, t + 1}) {
    if (neighbour >= time_array.n_elem || time_array[neighbour] == time_array[t]) continue;
    seconds = std::min(seconds, std::abs(time_array[neighbour] - time_array[t]));
  }
  return std::isfinite(seconds) ? seconds / seconds_per_hour : 1.0;
}

double hours_between(const arma::vec& time_array, std::uint64_t last, std::uint64_t t) {
  const double hours = std::abs(time_array[t] - time_array[last]) / seconds_per_hour;
  // Equal times would give 0 hours, so the step's own length is used instead.
  return hours > 0.0 ? hours : step_hours(time_array, t);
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

/*
 * Runs curtail() for one time step or for many and gathers results and logs. Either way a study is
 * built from grid and options, and each worker takes a copy of its compiler, as compiling a step
 * needs one that can change. A single step gets the default number of threads for itself; a series
 * divides its threads among the steps.
 */
#include "engine/simulations/curtailment/curtailment.hpp"

#include "engine/core/parallel.hpp"
#include "engine/grid/device_classes.hpp"
#include "engine/simulations/time_steps.hpp"

namespace zelk {

CurtailmentLinearComputer::CurtailmentLinearComputer(const MultiCircuit& grid, const CurtailmentOptions& options,
                                                     const Logger& logger)
    : grid_(grid), options_(options), logger_(logger) {
  options_.check();
}

CurtailmentResults CurtailmentLinearComputer::solve_at(std::size_t t_idx, const std::optional<arma::vec>& subir) const {
  // Built anew in each call, so that changes made to the grid since the last answer count.
  const CurtailmentStudy study(grid_, options_);
  StepCompiler compiler = study.compiler;
  LuMemory factors;
  const LuMemory::Use use(factors);
  CurtailmentResults results = curtail(study, compiler, t_idx, subir, default_thread_count());
  // A copy, so that no answer's entries reach the next one. The caller's entries come first, then
  // the study's, then those of the step.
  Logger log = logger_;
  log.merge(study.log);
  log.merge(results.logger);
  results.logger = std::move(log);
  return results;
}

CurtailmentResults single_snapshot_curtailment(const MultiCircuit& grid, std::optional<std::uint64_t> t_idx,
                                               const CurtailmentOptions& options, const std::optional<arma::vec>& subir,
                                               const Logger& logger) {
  // With one time step or none, a missing index means step 0.
  if (!t_idx && grid.time_array.n_elem > 1) {
    throw std::invalid_argument(
        "single_snapshot_curtailment_pmin_implementation does not support t_idx=None on multi-timestep grids in ZELK. "
        "The Tarnwick base snapshot is stored separately from the time-series profiles, but ZELK collapses that state "
        "during import. Use an explicit t_idx or a true single-snapshot grid.");
  }
  return CurtailmentLinearComputer(grid, options, logger).solve_at(t_idx.value_or(0), subir);
}

CurtailmentTimeSeriesResults timeseries_curtailment(const MultiCircuit& grid, const CurtailmentOptions& options,
                                                    int n_threads,
                                                    const std::optional<std::vector<std::uint64_t>>& time_indices,
                                                    const std::optional<arma::vec>& subir, const Logger& logger) {
  const std::vector<std::uint64_t> steps = distinct_steps(grid, time_indices);
  CurtailmentTimeSeriesResults results(grid, steps.size());
  results.logger = logger;
  // Must come before the division by the number of steps below.
  if (steps.empty()) return results;

  const CurtailmentStudy study(grid, options);
  results.logger.merge(study.log);
  const unsigned threads = requested_threads(n_threads);
  // Threads beyond one a step go to the outages within it: 16 threads for 4 steps give 4 each,
  // while 3 for 10 give 0, raised to 1.
  const unsigned threads_of_step = std::max<unsigned>(threads / steps.size(), 1);
  const auto solve_step = [&](StepWorker& worker, std::uint64_t t, Logger& log) {
    CurtailmentResults step = curtail(study, worker.compiler, t, subir, threads_of_step);
    // Steps may run at once, but they are distinct, so no two workers store results for the same
    // t.
    results.set_at(step, t);
    log = std::move(step.logger);
  };
  results.logger = for_each_step(steps, [&] { return study.compiler; }, threads, results.logger, solve_step);
  return results;
}

}  // namespace zelk

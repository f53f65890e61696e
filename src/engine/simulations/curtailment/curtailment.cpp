#include "engine/simulations/curtailment/curtailment.hpp"

#include "engine/core/parallel.hpp"
#include "engine/core/pool.hpp"
#include "engine/core/step_logs.hpp"
#include "engine/grid/device_classes.hpp"
#include "engine/simulations/power_flow/multi_island_pf.hpp"
#include "utils/sparse_lu.hpp"

namespace zelk {

namespace {

/// What a thread keeps from one step to the next.
struct Worker {
  StepCompiler compiler;
  LuMemory factors;

  CurtailmentResults solve(const CurtailmentStudy& study, std::size_t t, const std::optional<arma::vec>& subir,
                           unsigned n_threads) {
    const LuMemory::Use use(factors);
    return curtail(study, compiler, t, subir, n_threads);
  }
};

}  // namespace

CurtailmentLinearComputer::CurtailmentLinearComputer(const MultiCircuit& grid, const CurtailmentOptions& options,
                                                     const Logger& logger)
    : grid_(grid), options_(options), logger_(logger) {
  options_.check();
}

CurtailmentResults CurtailmentLinearComputer::solve_at(std::size_t t_idx, const std::optional<arma::vec>& subir) const {
  const CurtailmentStudy study(grid_, options_);
  CurtailmentResults results = Worker{study.compiler, {}}.solve(study, t_idx, subir, default_thread_count());
  Logger log = logger_;
  log.merge(study.log);
  log.merge(results.logger);
  results.logger = std::move(log);
  return results;
}

CurtailmentResults single_snapshot_curtailment(const MultiCircuit& grid, std::optional<std::uint64_t> t_idx,
                                               const CurtailmentOptions& options, const std::optional<arma::vec>& subir,
                                               const Logger& logger) {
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
  if (steps.empty()) return results;

  const CurtailmentStudy study(grid, options);
  Pool<Worker> workers([&] { return Worker{study.compiler, {}}; });
  results.logger.merge(study.log);
  StepLogs logs(results.logger);
  ProgressBar progress(steps.size());
  const unsigned threads = requested_threads(n_threads);
  const unsigned threads_of_step = std::max<unsigned>(threads / steps.size(), 1);
  const auto solve_step = [&](std::size_t i) {
    CurtailmentResults step;
    workers.lend([&](Worker& worker) { step = worker.solve(study, steps[i], subir, threads_of_step); });
    results.set_at(step, steps[i]);
    logs.add(i, std::move(step.logger));
    progress.tick();
  };
  ParallelFor(std::size_t{0}, steps.size(), solve_step, threads);
  results.logger = logs.finish();
  return results;
}

}  // namespace zelk

#include "engine/simulations/curtailment/curtailment.hpp"

#include <utility>

#include "engine/core/parallel.hpp"
#include "engine/core/step_logs.hpp"
#include "engine/grid/device_classes.hpp"
#include "engine/simulations/power_flow/multi_island_pf.hpp"

namespace zelk {

CurtailmentLinearComputer::CurtailmentLinearComputer(const MultiCircuit& grid, const CurtailmentOptions& options,
                                                     const Logger& logger)
    : study_(grid, options), logger_(logger), workers_([this] { return Worker{study_.compiler, {}}; }) {
  logger_.merge(study_.log);
}

CurtailmentResults CurtailmentLinearComputer::solve_at(std::size_t t_idx, const std::optional<arma::vec>& subir) const {
  CurtailmentResults results = solve_step(t_idx, subir, default_thread_count());
  const Logger of_step = std::exchange(results.logger, logger_);
  results.logger.merge(of_step);
  return results;
}

CurtailmentResults CurtailmentLinearComputer::solve_step(std::size_t t_idx, const std::optional<arma::vec>& subir,
                                                         unsigned n_threads) const {
  CurtailmentResults results;
  workers_.lend([&](Worker& worker) {
    const LuMemory::Use use(worker.factors);
    results = curtail(study_, worker.compiler, t_idx, subir, n_threads);
  });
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
  CurtailmentTimeSeriesResults results(grid);
  results.logger = logger;
  if (steps.empty()) return results;

  const CurtailmentLinearComputer computer(grid, options, logger);
  StepLogs logs(computer.logger());
  ProgressBar progress(steps.size());
  const unsigned threads = requested_threads(n_threads);
  const unsigned threads_of_step = std::max<unsigned>(threads / steps.size(), 1);
  const auto solve_step = [&](std::size_t i) {
    CurtailmentResults step = computer.solve_step(steps[i], subir, threads_of_step);
    results.set_at(step, steps[i]);
    logs.add(i, std::move(step.logger));
    progress.tick();
  };
  ParallelFor(std::size_t{0}, steps.size(), solve_step, threads);
  results.logger = logs.finish();
  return results;
}

}  // namespace zelk

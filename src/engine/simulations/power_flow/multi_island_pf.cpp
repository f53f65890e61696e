#include "engine/simulations/power_flow/multi_island_pf.hpp"

#include <algorithm>
#include <numeric>

#include "engine/compiler/compile.hpp"
#include "engine/compiler/missing_numbers.hpp"
#include "engine/core/parallel.hpp"
#include "engine/core/pool.hpp"
#include "engine/core/step_logs.hpp"
#include "engine/devices/bus.hpp"
#include "engine/simulations/power_flow/power_flow.hpp"
#include "utils/sparse_lu.hpp"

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

CompileOptions compile_options_for(const PowerFlowOptions& options) {
  return {.use_stored_guess = options.use_stored_guess,
          .control_remote_voltage = options.control_remote_voltage,
          .apply_temperature = options.apply_temperature_correction,
          .branch_tolerance_mode = options.branch_impedance_tolerance_mode,
          .control_taps_modules = options.control_taps_modules,
          .control_taps_phase = options.control_taps_phase};
}

arma::cx_vec start_from(const NumericalCircuit& nc, const arma::cx_vec& solution) {
  const BusData& buses = nc.bus_data;
  const std::size_t slack = std::ranges::find(buses.bus_types, BusMode::Slack) - buses.bus_types.begin();
  const double turn = slack < buses.nbus ? std::arg(buses.Vbus[slack]) - std::arg(solution(slack)) : 0.0;

  arma::cx_vec V = buses.Vbus;
  for (std::size_t i = 0; i < buses.nbus; ++i) {
    if (buses.bus_types[i] == BusMode::Slack || solution(i) == 0.0) continue;
    V[i] = std::polar(std::abs(buses.is_vm_controlled[i] ? V[i] : solution[i]), std::arg(solution[i]) + turn);
  }
  return V;
}

namespace {

/// The voltages stored in the grid. Unlike a stored guess they replace no set point.
arma::cx_vec existing_solution(const MultiCircuit& grid, std::size_t t) {
  arma::cx_vec stored(grid.buses.size());
  for (std::size_t i = 0; i < stored.n_elem; ++i) stored[i] = grid.buses[i]->get_voltage_guess(true, t);
  return stored;
}

/// What a thread keeps from one step to the next.
struct Worker {
  StepCompiler compiler;
  LuMemory factors;
  NumericalCircuit circuit;
};

}  // namespace

PowerFlowResults multi_island_pf(const MultiCircuit& grid, const PowerFlowOptions& options, int n_threads,
                                 const std::optional<std::vector<std::uint64_t>>& time_indices, const Logger& logger,
                                 const std::optional<ClusteringResults>& clustering_results) {
  const std::vector<std::uint64_t> steps = distinct_steps(grid, time_indices);
  PowerFlowResults results(sizes_of(grid), grid.time_array, clustering_results, steps.size());
  results.tic();
  Pool<Worker> workers([&] { return Worker{StepCompiler(grid, compile_options_for(options)), {}, {}}; });
  StepLogs logs(logger);
  ProgressBar progress(steps.size());
  const auto solve_step = [&](std::size_t i) {
    workers.lend([&](Worker& worker) {
      const LuMemory::Use use(worker.factors);
      Logger log;
      const NumericalCircuit& nc = worker.circuit;
      worker.compiler.compile(log, steps[i], worker.circuit);
      std::optional<arma::cx_vec> V_guess;
      if (options.initialize_with_existing_solution) V_guess = start_from(nc, existing_solution(grid, steps[i]));
      const NumericPowerFlowResults step = multi_island_pf_nc(nc, options, V_guess);
      results.set_at(step, steps[i]);
      if (!step.converged) report_missing_number(nc, log);
      log.merge(step.logger);
      logs.add(i, std::move(log));
    });
    progress.tick();
  };

  ParallelFor(std::size_t{0}, steps.size(), solve_step, requested_threads(n_threads));
  results.logger = logs.finish();
  results.toc();
  return results;
}

}  // namespace zelk

/*
 * Runs a power flow for each requested time step and gathers the outcomes in one results object. A
 * worker compiles the grid for its step into a circuit it reuses, `solve_compiled_step` picks the
 * start voltages and solves it, and the outcome is stored under the step's time index.
 * `start_from` fits a known solution to the circuit's set points and slack angle.
 */
#include "engine/simulations/power_flow/multi_island_pf.hpp"

#include <algorithm>

#include "engine/compiler/missing_numbers.hpp"
#include "engine/core/parallel.hpp"
#include "engine/devices/bus.hpp"
#include "engine/simulations/power_flow/power_flow.hpp"
#include "engine/simulations/time_steps.hpp"

namespace zelk {

CompileOptions compile_options_for(const PowerFlowOptions& options) {
  return {.use_stored_guess = options.use_stored_guess,
          .control_remote_voltage = options.control_remote_voltage,
          .apply_temperature = options.apply_temperature_correction,
          .branch_tolerance_mode = options.branch_impedance_tolerance_mode,
          .control_taps_modules = options.control_taps_modules,
          .control_taps_phase = options.control_taps_phase};
}

// The first slack bus sets the turn; without one it is zero. If that bus is at 0 rad in the
// circuit and at 0.1 in the solution, a bus at 0.05 starts at -0.05, which keeps the angle
// differences. `solution` needs an entry for every bus of the circuit.
arma::cx_vec start_from(const NumericalCircuit& nc, const arma::cx_vec& solution) {
  const BusData& buses = nc.bus_data;
  const std::size_t slack = std::ranges::find(buses.bus_types, BusMode::Slack) - buses.bus_types.begin();
  const double turn = slack < buses.nbus ? std::arg(buses.Vbus[slack]) - std::arg(solution(slack)) : 0.0;

  arma::cx_vec V = buses.Vbus;
  for (std::size_t i = 0; i < buses.nbus; ++i) {
    // These buses keep the circuit's own voltage. A zero has no meaningful angle to take over.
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

}  // namespace

NumericPowerFlowResults solve_compiled_step(const MultiCircuit& grid, const NumericalCircuit& nc,
                                            const PowerFlowOptions& options) {
  // Stays empty unless the option is set. `nc.t_idx` selects the stored voltages, so the circuit
  // must have been compiled for the step being solved.
  std::optional<arma::cx_vec> V_guess;
  if (options.initialize_with_existing_solution) V_guess = start_from(nc, existing_solution(grid, nc.t_idx));
  return multi_island_pf_nc(nc, options, V_guess);
}

PowerFlowResults multi_island_pf(const MultiCircuit& grid, const PowerFlowOptions& options, int n_threads,
                                 const std::optional<std::vector<std::uint64_t>>& time_indices, const Logger& logger,
                                 const std::optional<ClusteringResults>& clustering_results) {
  const std::vector<std::uint64_t> steps = distinct_steps(grid, time_indices);
  PowerFlowResults results(sizes_of(grid), grid.time_array, clustering_results, steps.size());
  results.tic();
  const auto make_compiler = [&] { return StepCompiler(grid, compile_options_for(options)); };
  const auto solve_step = [&](StepWorker& worker, std::uint64_t t, Logger& log) {
    // Refers to the worker's circuit, so it shows what `compile` writes on the next line.
    const NumericalCircuit& nc = worker.circuit;
    worker.compiler.compile(log, t, worker.circuit);
    const NumericPowerFlowResults step = solve_compiled_step(grid, nc, options);
    results.set_at(step, t);
    if (!step.converged) report_missing_number(nc, log);
    log.merge(step.logger);
  };
  results.logger = for_each_step(steps, make_compiler, requested_threads(n_threads), logger, solve_step);
  results.toc();
  return results;
}

}  // namespace zelk

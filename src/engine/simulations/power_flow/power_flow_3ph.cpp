#include "engine/simulations/power_flow/power_flow_3ph.hpp"

#include <algorithm>
#include <cmath>

#include "engine/compiler/compile.hpp"
#include "engine/core/format.hpp"
#include "engine/core/parallel.hpp"
#include "engine/simulations/power_flow/formulations/pf_basic_formulation_3ph.hpp"
#include "engine/simulations/power_flow/formulations/power.hpp"
#include "engine/simulations/power_flow/multi_island_pf.hpp"
#include "engine/simulations/power_flow/numerical_methods/methods.hpp"
#include "engine/simulations/power_flow/phase_load_growth.hpp"
#include "engine/simulations/power_flow/results_completion.hpp"

namespace zelk {

namespace {

NumericPowerFlowResults empty_results_3ph(const NumericalCircuit& nc) {
  return {conductors * nc.bus_data.nbus, conductors * nc.passive_branch_data.nelm, 0, 0};
}

/// Whether the equations hold all that the circuit has. What they leave out goes to the log.
bool is_complete(const NumericalCircuit& nc, Logger& logger) {
  if (nc.passive_branch_data.Yff_3ph.size() != nc.passive_branch_data.nelm ||
      nc.load_data.S_star_3ph.size() != nc.load_data.nelm || nc.shunt_data.Y_3ph.size() != nc.shunt_data.nelm) {
    logger.add_error("Not solved: the circuit was compiled without its three-phase data");
    return false;
  }
  if (arma::any(nc.vsc_data.active) || arma::any(nc.hvdc_data.active) ||
      arma::any(nc.get_conducting_branches() != 0 && nc.passive_branch_data.dc != 0)) {
    logger.add_error("Not solved: the three-phase power flow supports neither DC grids nor converters");
    return false;
  }
  return true;
}

void warn_of_free_voltages(const NumericalCircuit& island, const std::vector<BusMode>& types, Logger& logger) {
  for (std::size_t i = 0; i < types.size(); ++i) {
    if (types[i] != BusMode::PV && types[i] != BusMode::PQV) continue;
    logger.add_warning("The three-phase power flow regulates no voltage but that of the slack bus",
                       island.bus_data.names[i]);
  }
}

/// Names the windings that carry back what their grid cannot: they are earthed in the equations alone.
void warn_of_missing_earth(const NumericalCircuit& island, const PhaseCircuit& circuit, const arma::cx_vec& V,
                           double tolerance, Logger& logger) {
  for (const auto& [bus, admittance] : circuit.earthings) {
    const arma::uword A = conductors * bus + 1;
    const double current = std::abs(arma::accu(V.subvec(A, A + 2))) * admittance;
    if (current <= 10.0 * tolerance) continue;
    logger.add_warning(
        "The loads behind a delta winding need a return path through the earth: the winding is solved as earthed",
        island.bus_data.names[bus], zelk::format("{:.6g}", current), "0", "Bus");
  }
}

/// The conductors of these buses or branches.
arma::uvec conductors_of(const arma::uvec& elements) {
  arma::uvec positions(conductors * elements.n_elem);
  for (std::size_t i = 0; i < positions.n_elem; ++i) {
    positions[i] = conductors * elements[i / conductors] + i % conductors;
  }
  return positions;
}

/// Fills what follows from the voltages.
void finish_results(NumericPowerFlowResults& results, const NumericalCircuit& island, const PhaseCircuit& circuit,
                    const arma::cx_vec& V) {
  const double base = island.Sbase / 3.0;
  const PassiveBranchData& branches = island.passive_branch_data;
  const arma::uvec F = conductors_of(arma::conv_to<arma::uvec>::from(branches.F));
  const arma::uvec T = conductors_of(arma::conv_to<arma::uvec>::from(branches.T));
  results.V = V.head(circuit.n_bus_nodes);
  for (std::size_t k = 0; k < branches.nelm; ++k) {
    const PhaseTwoPort& y = circuit.branches[k];
    const arma::span own(conductors * k, conductors * k + conductors - 1);
    const PhaseVector Vf = V(F(own));
    const PhaseVector Vt = V(T(own));
    results.If(own) = y.ff * Vf + y.ft * Vt;
    results.It(own) = y.tf * Vf + y.tt * Vt;
  }
  results.Sf = V(F) % arma::conj(results.If) * base;
  results.St = V(T) % arma::conj(results.It) * base;
  arma::vec ratings = arma::repelem(branches.rates / 3.0, conductors, 1);
  ratings.replace(0.0, arma::datum::inf);
  finish_branch_results(results, F, T, ratings);
}

/// The phase with the lowest voltage.
arma::uword lowest_phase(const PhaseCircuit& circuit, const arma::cx_vec& V) {
  return *std::ranges::min_element(
      circuit.free, {}, [&](arma::uword node) { return circuit.is_phase(node) ? std::abs(V[node]) : HUGE_VAL; });
}

/// The equations have solutions at voltages that no grid runs at.
void warn_of_collapse(const NumericalCircuit& island, const PhaseCircuit& circuit, const arma::cx_vec& V,
                      Logger& logger) {
  if (circuit.free.is_empty()) return;
  const arma::uword lowest = lowest_phase(circuit, V);
  if (std::abs(V[lowest]) >= lowest_ordinary_voltage) return;
  logger.add_warning("The solution found has a phase below half its nominal voltage",
                     island.bus_data.names[lowest / conductors], zelk::format("{:.3f}", std::abs(V[lowest])));
}

/// The conductor of a bus at which the mismatch is largest.
arma::uword find_worst_bus(const PhaseCircuit& circuit, const arma::vec& fx) {
  const arma::uword node = circuit.free[arma::index_max(arma::abs(fx)) % circuit.free.n_elem];
  return node < circuit.n_bus_nodes ? node : std::ranges::find(circuit.loads, node, &PhaseLoad::to)->from;
}

/// Newton's where the method that is asked for solves no formulation.
const Method& chosen_method(SolverType type) {
  return method_of(type).solve ? method_of(type) : method_of(SolverType::NR);
}

/// Solves from the start voltages or, where that leads nowhere, from those that the loads come to as they grow.
SolverOutcome solve_circuit(const NumericalCircuit& island, const PhaseCircuit& circuit, const Method& method,
                            const SolverSettings& settings, PfBasicFormulation3Ph& formulation, Logger& logger) {
  Logger log;  // of the solver, whose trouble does not count once it is over
  SolverOutcome outcome = method.solve(formulation, settings, log);
  if (outcome.converged) return outcome;
  const LoadGrowth growth = grow_loads(circuit, settings);
  if (growth.part == 1.0) {
    formulation.restart(growth.V);
    const std::int64_t iterations = outcome.iterations + growth.iterations;
    outcome = method.solve(formulation, settings, log);
    outcome.iterations += iterations;
    if (outcome.converged) return outcome;
  } else if (growth.part > 0.0) {
    log.add_error("Not solved: the voltages collapse at this share of the loads",
                  island.bus_data.names[lowest_phase(circuit, growth.V) / conductors],
                  zelk::format("{:.3f}", growth.part), "1", "Bus");
  }
  logger.merge(log);
  return outcome;
}

NumericPowerFlowResults solve_island(const NumericalCircuit& island, const SimulationIndices& buses,
                                     const PowerFlowOptions& options, Logger& logger) {
  NumericPowerFlowResults results = empty_results_3ph(island);
  results.tic();
  if (buses.vd.is_empty()) {
    logger.add_error("Not solving power flow because there is no slack bus", island.bus_data.names[0]);
    results.converged = true;  // a dead island has its answer, and does not count beside others
    results.reports.push_back({{{SolverType::NoSolver, true, 0, 0.0, 0.0}}});
    return results;
  }
  warn_of_free_voltages(island, buses.types, logger);
  const PhaseCircuit circuit = build_phase_circuit(island, buses.vd);
  for (const arma::uword bus : circuit.stranded) {
    logger.add_error("Not solved: an unearthed star takes power from one phase, and its current has no return path",
                     island.bus_data.names[bus], "", "", "Bus");
  }
  if (!circuit.stranded.empty()) return results;
  PfBasicFormulation3Ph formulation(circuit);
  SolverOutcome outcome{.converged = true};
  results.method = SolverType::NoSolver;
  if (!circuit.free.is_empty()) {
    const Method& method = chosen_method(options.solver_type);
    outcome = solve_circuit(island, circuit, method,
                            {.tolerance = options.tolerance,
                             .max_iter = options.max_iter,
                             .trust_radius = options.trust_radius,
                             .verbose = options.verbose},
                            formulation, logger);
    results.method = method.type;
  }
  finish_results(results, island, circuit, formulation.V());
  results.converged = outcome.converged;
  results.iterations = outcome.iterations;
  results.norm_f = outcome.error;
  results.toc();
  if (outcome.converged) {
    warn_of_collapse(island, circuit, formulation.V(), logger);
    warn_of_missing_earth(island, circuit, formulation.V(), options.tolerance, logger);
  } else {
    results.worst_bus = find_worst_bus(circuit, formulation.compute_fx(formulation.get_x()));
    logger.add_error("Not solved: the largest mismatch stands at",
                     zelk::format("{}@t={}", island.bus_data.names[results.worst_bus / conductors], island.t_idx),
                     zelk::format("{:.6g}", outcome.error), zelk::format("{:.6g}", options.tolerance), "Bus");
  }
  results.reports.push_back(
      {{{results.method, results.converged, results.iterations, results.norm_f, results.elapsed}}});
  return results;
}

}  // namespace

NumericPowerFlowResults multi_island_pf_nc_3ph(const NumericalCircuit& nc, const PowerFlowOptions& options) {
  NumericPowerFlowResults results = empty_results_3ph(nc);
  results.tic();
  const SingleThreadedBlas blas;
  Logger logger;
  if (is_complete(nc, logger)) {
    bool is_live = false;
    for (const NumericalCircuit& island : nc.islands(logger, options.ignore_single_node_islands, false)) {
      const SimulationIndices buses = island.get_simulation_indices();
      const NumericPowerFlowResults part = solve_island(island, buses, options, logger);
      results.apply_from_island(part, conductors_of(island.bus_data.original_idx),
                                conductors_of(island.passive_branch_data.original_idx), {}, {});
      results.iterations = std::max(results.iterations, part.iterations);
      if (part.method != SolverType::NoSolver) results.method = part.method;
      is_live = is_live || !buses.vd.is_empty();
    }
    results.converged = results.converged && is_live;
    for (std::size_t i = 0; i < nc.bus_map.size(); ++i) {
      for (arma::uword k = 0; k < conductors; ++k) {
        results.V[conductors * i + k] = results.V[conductors * nc.bus_map[i] + k];
      }
    }
  }
  results.toc();
  results.logger = std::move(logger);
  return results;
}

NumericPowerFlowResults power_flow_3ph(const MultiCircuit& grid, const PowerFlowOptions& options, std::size_t t_idx,
                                       const Logger& logger) {
  Logger log = logger;
  CompileOptions compile_options = compile_options_for(options);
  compile_options.fill_three_phase = true;
  const NumericalCircuit nc = compile(grid, log, t_idx, compile_options);
  NumericPowerFlowResults results = multi_island_pf_nc_3ph(nc, options);
  log.merge(results.logger);
  results.logger = std::move(log);
  return results;
}

}  // namespace zelk

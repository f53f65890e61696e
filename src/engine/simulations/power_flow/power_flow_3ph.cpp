/*
 * Solves the power flow of a circuit conductor by conductor, with each island solved by itself and
 * copied into results for the whole circuit. An island goes first through the ordinary power flow
 * of its balanced sum, whose voltages, turned into each phase, are the start of the solver proper.
 * Branch currents, powers and loadings follow from the voltages that the solver leaves. Everything
 * here counts in conductors: entry `conductors * bus + k` belongs to conductor k of a bus, and
 * dividing by `conductors` leads back to the bus. One log is handed down through all steps and
 * ends up in the results.
 */
#include "engine/simulations/power_flow/power_flow_3ph.hpp"

#include <algorithm>

#include "engine/compiler/compile.hpp"
#include "engine/core/format.hpp"
#include "engine/core/parallel.hpp"
#include "engine/simulations/power_flow/ac_dc_island.hpp"
#include "engine/simulations/power_flow/controls/outer_controls.hpp"
#include "engine/simulations/power_flow/formulations/pf_basic_formulation_3ph.hpp"
#include "engine/simulations/power_flow/island_power_flow.hpp"
#include "engine/simulations/power_flow/multi_island_pf.hpp"
#include "engine/simulations/power_flow/numerical_methods/methods.hpp"
#include "engine/simulations/power_flow/odd_place.hpp"
#include "engine/simulations/power_flow/phase_collapse.hpp"
#include "engine/simulations/power_flow/results_completion.hpp"
#include "utils/sparse_lu.hpp"

namespace zelk {

namespace {

// Room for all conductors of buses and branches, and for nothing else: the circuits that
// `is_complete` lets through have no active DC devices. `finish_results` writes into spans of
// these vectors, so they must have their size beforehand.
NumericPowerFlowResults empty_results_3ph(const NumericalCircuit& nc) {
  return {conductors * nc.bus_data.nbus, conductors * nc.passive_branch_data.nelm, 0, 0};
}

/// Whether the equations hold all that the circuit has. What they leave out goes to the log.
bool is_complete(const NumericalCircuit& nc, Logger& logger) {
  // The three-phase data count as present when there is one entry for each element. A circuit
  // without shunts, say, passes with an empty list.
  if (nc.passive_branch_data.Yff_3ph.size() != nc.passive_branch_data.nelm ||
      nc.load_data.S_star_3ph.size() != nc.load_data.nelm || nc.shunt_data.Y_3ph.size() != nc.shunt_data.nelm) {
    logger.add_error("Not solved: the circuit was compiled without its three-phase data");
    return false;
  }
  // A DC branch matters only while it conducts, a converter or HVDC line only while it is active.
  // Switched off, they don't keep the circuit from being solved.
  if (arma::any(nc.vsc_data.active) || arma::any(nc.hvdc_data.active) ||
      arma::any(nc.get_conducting_branches() != 0 && nc.passive_branch_data.dc != 0)) {
    logger.add_error("Not solved: the three-phase power flow supports neither DC grids nor converters");
    return false;
  }
  return true;
}

// Names the buses whose set voltage is given up. `solve_balanced` turns the same buses into PQ
// buses, so that the start fits the equations of the phases.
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
    // The neutral is conductor 0 of a bus, so phase A stands at 1 and the three phases are `A` to
    // `A + 2`: 13 to 15 for bus 3.
    const arma::uword A = conductors * bus + 1;
    // Balanced voltages add up to zero. What is left of the sum drives a current through the
    // earthing that exists in the equations alone.
    const double current = std::abs(arma::accu(V.subvec(A, A + 2))) * admittance;
    // A solution is only as exact as the tolerance, so a current of that size means nothing. With
    // a tolerance of 1e-6, it takes more than 1e-5 to get a warning.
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
    // Elements {2, 5} give 8 to 11 and 20 to 23: position 5 belongs to element 5 / 4 = 1 and is
    // its conductor 5 % 4 = 1, thus 5 * 4 + 1 = 21.
    positions[i] = conductors * elements[i / conductors] + i % conductors;
  }
  return positions;
}

/// Fills what follows from the voltages.
void finish_results(NumericPowerFlowResults& results, const NumericalCircuit& island, const PhaseCircuit& circuit,
                    const arma::cx_vec& V) {
  // Per-unit powers of a phase refer to a third of the circuit's base: at 100 MVA, 0.3 on one
  // conductor is 10 MVA.
  const double base = island.Sbase / 3.0;
  const PassiveBranchData& branches = island.passive_branch_data;
  const arma::uvec F = conductors_of(arma::conv_to<arma::uvec>::from(branches.F));
  const arma::uvec T = conductors_of(arma::conv_to<arma::uvec>::from(branches.T));
  // `V` may go on behind the buses with the inner nodes of loads. The results have no place for
  // those.
  results.V = V.head(circuit.n_bus_nodes);
  for (std::size_t k = 0; k < branches.nelm; ++k) {
    const PhaseTwoPort& y = circuit.branches[k];
    const arma::span own(conductors * k, conductors * k + conductors - 1);
    const PhaseVector Vf = V(F(own));
    const PhaseVector Vt = V(T(own));
    // The products need all four conductors of both ends at once, as the blocks of the two-port
    // couple the conductors with each other.
    results.If(own) = y.ff * Vf + y.ft * Vt;
    results.It(own) = y.tf * Vf + y.tt * Vt;
  }
  results.Sf = V(F) % arma::conj(results.If) * base;
  results.St = V(T) % arma::conj(results.It) * base;
  arma::vec ratings = arma::repelem(branches.rates / 3.0, conductors, 1);
  // A rating of 0 stands for none. As infinity it can be divided by, and no load comes near it.
  ratings.replace(0.0, arma::datum::inf);
  finish_branch_results(results, F, T, ratings);
}

/// Each phase as the ordinary power flow would see it.
std::optional<OddPlace> find_odd_phase(const NumericalCircuit& island, const PhaseCircuit& circuit,
                                       const arma::cx_vec& V) {
  const arma::uword n = circuit.n_bus_nodes;
  // Turning each phase back by its own angle makes the phases comparable: in a balanced grid, A, B
  // and C then have the same voltage.
  const arma::cx_vec unturned = V.head(n) % arma::conj(circuit.turns.head(n));
  // Reshaping gives a column for each bus, the transpose a row for each bus and a column for each
  // conductor. It has to be `st()`, as `t()` would conjugate the voltages too. The last three
  // columns leave out the neutral.
  const arma::cx_mat by_bus = arma::reshape(unturned, conductors, n / conductors).st();
  return find_odd_place(by_bus.tail_cols(3), island.active_branch_data.tap_angle, island, "phase");
}

/// The conductor of a bus at which the mismatch is largest.
arma::uword find_worst_bus(const PhaseCircuit& circuit, const arma::vec& fx) {
  // `fx` may be longer than `free`, with a further run of equations for the same nodes. The modulo
  // folds those back: with 6 free nodes, position 8 is node `free[2]`. `free` must not be empty,
  // which `solve_island` sees to.
  const arma::uword node = circuit.free[arma::index_max(arma::abs(fx)) % circuit.free.n_elem];
  // A node behind those of the buses is the inner end of a load, and is reported as the conductor
  // that the load hangs on. This relies on each such node being the `to` of some load. The result
  // is still a conductor, not a bus.
  return node < circuit.n_bus_nodes ? node : std::ranges::find(circuit.loads, node, &PhaseLoad::to)->from;
}

/// The ordinary power flow of the sum of the phases. Where they are balanced, it has the solution already.
NumericPowerFlowResults solve_balanced(const NumericalCircuit& island, const PhaseCircuit& circuit,
                                       std::vector<BusMode> types, const PowerFlowOptions& options, Logger& logger) {
  std::ranges::replace_if(types, [](BusMode type) { return type != BusMode::Slack; }, BusMode::PQ);
  // Takes its length from `types` before they are moved into the indices below.
  const arma::vec none(types.size(), arma::fill::zeros);
  IslandProblem problem{.circuit = island,
                        .admittances = island.share_admittance_matrices(),
                        .indices = SimulationIndices(std::move(types)),
                        .S = arma::cx_vec(none.n_elem, arma::fill::zeros),
                        .I = arma::cx_vec(none.n_elem, arma::fill::zeros),
                        .Y = island.get_admittance_injections_pu()};
  for (const PhaseLoad& load : circuit.loads) {
    // Loads are per unit of a phase's base, the ordinary power flow uses three times that. Three
    // phases with 0.3 each add up to 0.9, and a third of it is again 0.3. They are subtracted
    // because `S` is what a bus feeds in.
    problem.S[load.from / conductors] -= load.S / 3.0;
    // A current load draws power in proportion to the voltage across it, taken here from the
    // balanced turns. Between two phases of 1 pu, that voltage is 1.732.
    problem.I[load.from / conductors] -= load.I * std::abs(load.voltage_across(circuit.turns)) / 3.0;
  }
  const LinkEnds links{none, none, none};
  OuterControls::warn_of_all(problem, island.bus_data.Vbus, links, options, logger);
  // Swallows what the ordinary power flow logs, since its outcome is only a start. The warnings
  // about controls have gone to the real log just before.
  Logger silent;
  return island_power_flow(problem, links, options, island.bus_data.Vbus, silent);
}

// Spreads a voltage for each bus over its conductors, each turned by its own angle. Inner nodes of
// loads have no voltage in `V` and begin at their bare turns.
arma::cx_vec in_each_phase(const PhaseCircuit& circuit, const arma::cx_vec& V) {
  arma::cx_vec phases = circuit.turns;
  phases.head(circuit.n_bus_nodes) %= arma::repelem(V, conductors, 1);
  return phases;
}

// Expects `worst_bus`, a conductor, and `norm_f` to be set in the results. Conductor 30 is
// reported under the name of bus 30 / 4 = 7. A collapse, where one is found, is logged ahead of
// the mismatch, as it tells the cause.
void log_unsolved(const NumericalCircuit& island, const PhaseCircuit& circuit, const arma::cx_vec& V0,
                  const NumericPowerFlowResults& results, double tolerance, Logger& logger) {
  if (const auto collapse = find_collapse(circuit, V0)) {
    logger.add_error("Not solved: the voltages collapse at this share of the loads",
                     island.bus_data.names[collapse->bus], zelk::format("{:.3f}", collapse->share), "1", "Bus");
  }
  logger.add_error("Not solved: the largest mismatch stands at",
                   zelk::format("{}@t={}", island.bus_data.names[results.worst_bus / conductors], island.t_idx),
                   zelk::format("{:.6g}", results.norm_f), zelk::format("{:.6g}", tolerance), "Bus");
}

/// Solves from the balanced solution, which is near enough for every method.
void solve_phases(const NumericalCircuit& island, const PhaseCircuit& circuit, const std::vector<BusMode>& types,
                  PowerFlowOptions options, NumericPowerFlowResults& results, Logger& logger) {
  // A solver type without an iterative method of its own falls back to Newton-Raphson. This comes
  // first, so that the balanced power flow and the report get the same type.
  if (!method_of(options.solver_type).solve) options.solver_type = SolverType::NR;
  const NumericPowerFlowResults balanced = solve_balanced(island, circuit, types, options, logger);
  const arma::cx_vec V0 = in_each_phase(circuit, balanced.V);
  PfBasicFormulation3Ph formulation(circuit, V0);
  const SolverSettings settings{.tolerance = options.tolerance,
                                .max_iter = options.max_iter,
                                .trust_radius = options.trust_radius,
                                .verbose = options.verbose};
  const SolverOutcome outcome = method_of(options.solver_type).solve(formulation, settings, logger);
  // The results are filled before anyone asks for convergence: an unsolved island shows the
  // voltages at which the solver stopped.
  finish_results(results, island, circuit, formulation.V());
  results.method = options.solver_type;
  results.converged = outcome.converged;
  results.iterations = balanced.iterations + outcome.iterations;
  results.norm_f = outcome.error;
  if (!outcome.converged) {
    // Evaluates the mismatches once more at the last state, since the outcome has only their size
    // and not their place.
    results.worst_bus = find_worst_bus(circuit, formulation.compute_fx(formulation.get_x()));
    log_unsolved(island, circuit, V0, results, options.tolerance, logger);
    return;
  }
  if (const auto odd = find_odd_phase(island, circuit, formulation.V())) {
    logger.add_warning("The solution found " + odd->what, odd->device, zelk::format("{:.3f}", odd->value));
  }
  warn_of_missing_earth(island, circuit, formulation.V(), options.tolerance, logger);
}

// Solves one island, or tells why it can't be solved. The order matters: the phase circuit needs a
// slack bus, and the solver needs a circuit without stranded stars and with at least one free
// node.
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
  // Checked after the loop, so that every stranded bus has been named in the log.
  if (!circuit.stranded.empty()) return results;
  // With no free node, all voltages are given, as for a lone slack bus. There is nothing to
  // iterate, and the rest follows directly.
  if (circuit.free.is_empty()) {
    finish_results(results, island, circuit, in_each_phase(circuit, island.bus_data.Vbus));
    results.converged = true;
  } else {
    solve_phases(island, circuit, buses.types, options, results, logger);
  }
  results.toc();
  results.reports.push_back(
      {{{results.method, results.converged, results.iterations, results.norm_f, results.elapsed}}});
  return results;
}

}  // namespace

// An incomplete circuit skips the islands and returns its empty results along with the log that
// says why.
NumericPowerFlowResults multi_island_pf_nc_3ph(const NumericalCircuit& nc, const PowerFlowOptions& options) {
  NumericPowerFlowResults results = empty_results_3ph(nc);
  results.tic();
  // These three last until the function returns, and so span all islands. `memory` is declared
  // ahead of `use`, which refers to it and must be gone first.
  const SingleThreadedBlas blas;
  LuMemory memory;
  const LuMemory::Use use(memory);
  Logger logger;
  if (has_regulating_taps(nc, options)) logger.add_warning("Regulating transformers keep their present taps");
  if (is_complete(nc, logger)) {
    bool is_live = false;
    for (const NumericalCircuit& island : nc.islands(logger, options.ignore_single_node_islands, false)) {
      const SimulationIndices buses = island.get_simulation_indices();
      const NumericPowerFlowResults part = solve_island(island, buses, options, logger);
      // Positions are widened to conductors as well: the bus that was number 5 in the circuit
      // fills entries 20 to 23.
      results.apply_from_island(part, conductors_of(island.bus_data.original_idx),
                                conductors_of(island.passive_branch_data.original_idx), {}, {});
      // Islands are solved independently, so the count is that of the slowest one and not a sum: 4
      // and 7 iterations give 7.
      results.iterations = std::max(results.iterations, part.iterations);
      // A dead island must not replace the method by which a live one was solved.
      if (part.method != SolverType::NoSolver) results.method = part.method;
      is_live = is_live || !buses.vd.is_empty();
    }
    // Dead islands count as converged, so a circuit made up of them alone would seem solved. It
    // takes at least one slack bus.
    results.converged = results.converged && is_live;
    // Buses joined by closed switches get the voltage of the bus that stands for them: if bus 3
    // maps to 1, entries 12 to 15 are copied from 4 to 7. The copy is made in place, which needs a
    // bus that others map to to map to itself.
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

// The log keeps the order of events: the caller's entries, those of the compilation, then those of
// the solution. Hence the merge comes before the results' own log is replaced.
NumericPowerFlowResults power_flow_3ph(const MultiCircuit& grid, const PowerFlowOptions& options, std::size_t t_idx,
                                       const Logger& logger) {
  Logger log = logger;
  CompileOptions compile_options = compile_options_for(options);
  // Without it, `is_complete` refuses any circuit that has branches, loads or shunts.
  compile_options.fill_three_phase = true;
  const NumericalCircuit nc = compile(grid, log, t_idx, compile_options);
  NumericPowerFlowResults results = multi_island_pf_nc_3ph(nc, options);
  log.merge(results.logger);
  results.logger = std::move(log);
  return results;
}

}  // namespace zelk

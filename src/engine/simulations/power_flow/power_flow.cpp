/*
 * Solves the power flow of a whole circuit island by island and gathers the parts in one result.
 * multi_island_pf_nc prepares injections and starting voltages and logs what the chosen solver
 * leaves out; solve_islands then splits the circuit and sends each island through solve_island,
 * which settles bus types, regulation and devices before it builds an IslandProblem. That goes to
 * island_power_flow, or to solved_by_definition when nothing is unknown. Parts return to their
 * places by the original indices, and injection results follow once all islands are in. One logger
 * collects the messages along the way and moves into the results last.
 */
#include "engine/simulations/power_flow/power_flow.hpp"

#include <algorithm>

#include "engine/compiler/bus_types.hpp"
#include "engine/core/logger.hpp"
#include "engine/core/parallel.hpp"
#include "engine/simulations/power_flow/ac_dc_island.hpp"
#include "engine/simulations/power_flow/formulations/power.hpp"
#include "engine/simulations/power_flow/hvdc_links.hpp"
#include "engine/simulations/power_flow/injection_results.hpp"
#include "engine/simulations/power_flow/island_power_flow.hpp"
#include "engine/simulations/power_flow/numerical_methods/methods.hpp"
#include "engine/simulations/power_flow/remote_regulation.hpp"
#include "engine/simulations/power_flow/results_completion.hpp"
#include "engine/simulations/power_flow/single_method.hpp"
#include "utils/sparse_lu.hpp"

namespace zelk {

namespace {

// The guess is in the order of the grid, so original_idx picks this circuit's buses from it. A
// guess that is not sane is dropped as a whole, not bus by bus.
arma::cx_vec starting_voltage(const NumericalCircuit& nc, const std::optional<arma::cx_vec>& V_guess) {
  if (V_guess) {
    const arma::cx_vec V0 = V_guess->elem(nc.bus_data.original_idx);
    if (is_voltage_sane(V0)) return V0;
  }
  return nc.bus_data.Vbus;
}

/// What leaves a bus through lines is part of its power, as what leaves through branches.
void add_link_powers(const HvdcData& lines, NumericPowerFlowResults& results) {
  for (std::size_t k = 0; k < lines.nelm; ++k) {
    // A negative index means that the line has no bus at this end, so there is nothing to add to.
    if (lines.F[k] >= 0) results.Scalc(lines.F[k]) += results.Sf_hvdc[k];
    if (lines.T[k] >= 0) results.Scalc(lines.T[k]) += results.St_hvdc[k];
  }
}

// Clears the flags of the attempts along with that of the result, so that the reports do not claim
// a success that the result denies.
void mark_unsolved(NumericPowerFlowResults& results) {
  results.converged = false;
  for (ConvergenceReport& report : results.reports) {
    for (auto& attempt : report.attempts) attempt.converged = false;
  }
}

/// An island with nothing to solve: dead without a source, at its set voltages when all its buses are slack buses.
NumericPowerFlowResults solved_by_definition(const IslandProblem& problem, SolverType method, const arma::cx_vec& V0) {
  NumericPowerFlowResults results = empty_results(problem.circuit, problem.indices.types);
  const bool is_live = !problem.indices.vd.is_empty();
  // Even with every bus at a set voltage the linear method has flows of its own to report, hence
  // the separate path.
  if (is_live && method == SolverType::DC) {
    const auto dc = solve_dc_power_flow(problem, V0);
    finish_dc_results(results, problem.circuit, *problem.admittances, dc->V, dc->Pf);
  } else if (is_live) {
    finish_power_flow_results(results, problem.circuit, *problem.admittances, V0);
  }
  // A dead island counts as solved too. Whether the grid as a whole may be dead is decided in
  // solve_islands.
  results.converged = true;
  results.reports.push_back({{{SolverType::NoSolver, true, 0, 0.0, 0.0}}});
  return results;
}

// For an island whose bus types or devices could not be settled: it keeps its starting voltages
// and reports one failed attempt with the error not_solved.
NumericPowerFlowResults unsolved_island(const NumericalCircuit& island, const arma::cx_vec& V0) {
  NumericPowerFlowResults results = empty_results(island, island.bus_data.bus_types);
  results.V = V0;
  results.norm_f = not_solved;
  results.reports.push_back({{{SolverType::NoSolver, false, 0, not_solved, 0.0}}});
  return results;
}

/// DC buses know no reactive power.
void drop_reactive_power(const BusData& buses, IslandProblem& problem) {
  const arma::uvec dc_buses = arma::find(buses.is_dc);
  for (arma::cx_vec* injections : {&problem.S, &problem.I, &problem.Y}) {
    injections->elem(dc_buses) = arma::conv_to<arma::cx_vec>::from(arma::real(injections->elem(dc_buses)));
  }
}

bool is_dc_grid(const BusData& buses) { return arma::all(buses.is_dc != 0); }

/// The types of an island's buses with one reference for all of them. In a DC grid no machine beside the slack bus
/// holds a voltage: they feed their power in.
std::vector<BusMode> types_with_one_reference(const NumericalCircuit& island, const arma::vec& P, arma::cx_vec& V0,
                                              Logger& logger) {
  std::vector<BusMode> types = types_with_slack(island, P);
  // The error does not end the work: the types go back without a slack bus, and the island is
  // still given a result.
  if (!std::ranges::contains(types, BusMode::Slack)) {
    logger.add_error("Not solving power flow because there is no slack bus", island.bus_data.names[0]);
  }
  settle_new_slack(island, types, V0);
  const arma::uvec dc_buses = arma::find(island.bus_data.is_dc);
  if (is_dc_grid(island.bus_data)) {
    for (BusMode& type : types) type = type == BusMode::Slack ? type : BusMode::PQ;
  } else if (!dc_buses.is_empty() && island.vsc_data.nelm == 0) {
    logger.add_warning("A branch joins AC and DC buses: they are all solved as AC buses",
                       island.bus_data.names[dc_buses[0]], "", "", "Bus");
  }
  return types;
}

/// `with_devices`: its converters, taps and lines are solved together with the voltages. `grid_positions` tells where
/// its buses stand in the grid.
NumericPowerFlowResults solve_island(const NumericalCircuit& island, bool with_devices,
                                     const arma::uvec& grid_positions, const PowerFlowOptions& options, arma::cx_vec V0,
                                     arma::cx_vec S, const LinkEnds& links, arma::vec similar_Vm, Logger& logger) {
  const auto admittances = island.share_admittance_matrices();
  // Both ways end in an optional, but only the first can be empty: types_with_one_reference
  // returns a plain vector even after it has logged an error.
  auto types = with_devices ? types_with_references(island, *admittances, arma::real(S), is_linear(options.solver_type),
                                                    V0, logger)
                            : types_with_one_reference(island, arma::real(S), V0, logger);
  if (!types) return unsolved_island(island, V0);
  SimulationIndices buses(std::move(*types));
  arma::ivec regulated_bus = settle_regulation(island, admittances->Ybus, buses, V0, logger);
  // Starts with a default set of devices instead of an empty optional, so that an empty one can
  // only mean that find_ac_dc_devices has failed.
  std::optional<AcDcDevices> devices(std::in_place);
  if (with_devices) devices = find_ac_dc_devices(island, grid_positions, *admittances, V0, options, logger);
  if (!devices) return unsolved_island(island, V0);

  // The power of the links joins S only here; the bus types above were chosen by the power without
  // it.
  S += arma::conv_to<arma::cx_vec>::from(links.P);
  // buses, S and the devices are moved into the problem, so from here on they must be read through
  // it. V0 stays outside and is handed on beside it.
  IslandProblem problem{island,
                        admittances,
                        std::move(buses),
                        std::move(S),
                        island.get_current_injections_pu(),
                        island.get_admittance_injections_pu(),
                        std::move(*devices),
                        std::move(regulated_bus),
                        std::move(similar_Vm)};
  // An island that mixes AC and DC buses but is solved without devices keeps its reactive power,
  // as all its buses are then treated as AC buses.
  if (with_devices || is_dc_grid(island.bus_data)) drop_reactive_power(island.bus_data, problem);
  // Unknown voltages need both a bus that sets a voltage and one that is no slack. With devices
  // there is more to solve for than voltages, so such an island goes to the solver in any case.
  const bool has_unknowns = !problem.indices.vd.is_empty() && !problem.indices.no_slack.is_empty();
  return has_unknowns || with_devices ? island_power_flow(problem, links, options, V0, logger)
                                      : solved_by_definition(problem, options.solver_type, V0);
}

/// The start of an island's buses. What units beyond its borders asked for no longer counts.
arma::cx_vec island_start(const BusData& whole, const BusData& island, const arma::cx_vec& V0) {
  arma::cx_vec V = V0.elem(island.original_idx);
  take_new_set_points(whole.set_points.elem(island.original_idx), island.set_points, V);
  return V;
}

NumericPowerFlowResults solve_islands(const NumericalCircuit& nc, PowerFlowOptions options, const arma::cx_vec& V0,
                                      const std::optional<arma::cx_vec>& Sbus_input, const SimilarCircuit& similar,
                                      Logger& logger) {
  // options is a copy, so the caller keeps its own settings. This has to come before
  // needs_device_equations reads them for each island.
  if (options.solver_type == SolverType::DC) options.control_taps_modules = options.control_taps_phase = false;
  const bool moves = moves_devices(options);
  const HvdcLinks links(nc, moves, logger);
  // nc is const and is still needed unchanged for the results, so the lines are switched in a
  // copy, made only if some line joins islands. The copy keeps the bus numbering, and indices
  // found in it hold for nc as well.
  std::optional<NumericalCircuit> joined;  // with the lines alone that join islands
  if (arma::any(links.joining)) {
    joined = nc;
    // The lines that are active but do not join islands are about to be switched off in the copy;
    // this call is told which ones they are.
    keep_voltages_of(nc.hvdc_data, nc.hvdc_data.active - links.joining, joined->bus_data);
    joined->hvdc_data.active = links.joining;
  }
  const NumericalCircuit& circuit = joined ? *joined : nc;
  NumericPowerFlowResults results = empty_results(nc, nc.bus_data.bus_types);
  results.tap_module.zeros();  // of branches out of service, which are in no island
  results.tap_angle.zeros();
  results.has_stations = links.has_stations;
  bool is_live = false;
  const auto solve = [&](const NumericalCircuit& island) {
    const arma::uvec& buses = island.bus_data.original_idx;
    // Given injections are in the numbering of nc and are cut to the island; without them the
    // island supplies its own.
    arma::cx_vec S = Sbus_input ? arma::cx_vec(Sbus_input->elem(buses)) : island.get_power_injections_pu();
    // All three must hold: the method can move devices, the island has some to solve for, and a
    // source feeds it. An island without a source takes the plain way.
    const bool with_devices = moves && needs_device_equations(island, options) && has_source(island);
    // buses holds positions in nc, so nc's own original_idx is applied on top of it to get
    // positions in the grid. Without a similar solution the magnitudes are passed as an empty
    // vector.
    const NumericPowerFlowResults part =
        solve_island(island, with_devices, nc.bus_data.original_idx.elem(buses), options,
                     island_start(circuit.bus_data, island.bus_data, V0), std::move(S), links.at(buses),
                     similar.V ? arma::vec(arma::abs(similar.V->elem(buses))) : arma::vec(), logger);
    results.apply_from_island(part, buses, island.passive_branch_data.original_idx, island.hvdc_data.original_idx,
                              island.vsc_data.original_idx);
    // One island with a settled slack bus is enough to make the whole grid live.
    is_live = is_live || std::ranges::contains(part.settled, BusMode::Slack, &SettledBus::type);
  };
  // Islands handed in with a similar circuit were not split from the joined copy, so they are used
  // only when no line joins islands.
  if (similar.islands && !joined) {
    std::ranges::for_each(*similar.islands, solve);
  } else {
    std::ranges::for_each(circuit.islands(logger, options.ignore_single_node_islands, joined.has_value()), solve);
  }
  // A dead island does not count beside others, but a grid that is dead as a whole is no solution.
  if (!is_live) mark_unsolved(results);
  // No island was solved at all. The entry added here keeps the reports from being empty, and
  // is_live is still false, so the result is already marked unsolved.
  if (results.reports.empty()) {
    results.reports.push_back({{{SolverType::NoSolver, false, 0, 0.0, 0.0}}});
    logger.add_error("Not solved: no bus is in service");
  }
  links.write_to(results, nc);
  return results;
}

}  // namespace

// Also true when only a fallback could solve for devices, which a method that makes its own start
// does not count on. GAUSS gives true with retries and false without; HELM gives false either way;
// DC gives true by itself.
bool moves_devices(const PowerFlowOptions& options) {
  const Method& method = method_of(options.solver_type);
  return method.solves_devices || (method.needs_start && options.retry_with_other_methods);
}

// Adds each injection to the bus that its own bus was merged into, and leaves zero at the merged
// ones. With bus_map 0, 0, 2 the injections 1, 2, 3 become 3, 0, 3, so the length and numbering
// stay the same.
arma::cx_vec merge_injections(const NumericalCircuit& nc, const arma::cx_vec& Sbus) {
  if (!nc.branches_reduced) return Sbus;
  arma::cx_vec merged(Sbus.n_elem, arma::fill::zeros);
  for (std::size_t i = 0; i < Sbus.n_elem; ++i) merged(static_cast<arma::uword>(nc.bus_map.at(i))) += Sbus[i];
  return merged;
}

NumericPowerFlowResults multi_island_pf_nc(const NumericalCircuit& nc, const PowerFlowOptions& options,
                                           const std::optional<arma::cx_vec>& V_guess,
                                           const std::optional<arma::cx_vec>& Sbus_input,
                                           const SimilarCircuit& similar) {
  nc.check();
  const SingleThreadedBlas blas;
  LuMemory memory;  // the controls have similar systems solved again and again
  // Declared after memory and therefore destroyed before it, which the order of these two lines
  // must keep.
  const LuMemory::Use use(memory);
  Logger logger;
  // Stays empty without input, and solve_islands then takes the injections of each island itself.
  const auto S = Sbus_input.transform([&](const arma::cx_vec& Sbus) { return merge_injections(nc, Sbus); });
  if (nc.active_branch_data.any_pf_control && !moves_devices(options)) {
    logger.add_warning("This solver moves no taps, and its converters carry no power");
  } else if (options.solver_type == SolverType::DC && has_regulating_taps(nc, options)) {
    logger.add_warning("Regulating transformers keep their present taps");
  }
  for (std::size_t k = 0; k < nc.hvdc_data.nelm; ++k) {
    if (moves_devices(options) || !follows_angles(nc.hvdc_data, k)) continue;
    logger.add_warning("An HVDC line with angle droop keeps its set point: this solver does not control it",
                       nc.hvdc_data.names[k], "", "", "HVDC Line");
  }

  // The guess goes through starting_voltage first, so a bad one costs only a better start and not
  // the run.
  NumericPowerFlowResults results = solve_islands(nc, options, starting_voltage(nc, V_guess), S, similar, logger);
  // Without its converters' transfers a grid is not solved, however well the rest of it balances.
  if (arma::any(nc.vsc_data.active) && !moves_devices(options)) {
    mark_unsolved(results);
    logger.add_error("Not solved: this solver leaves out the power of converters");
  }
  // The devices are changed before the injection results are computed, and the powers of the lines
  // are added to Scalc after that.
  results.change_devices(nc);
  compute_injection_results(nc, options, results, logger);
  add_link_powers(nc.hvdc_data, results);
  // A slack bus balances whatever its loads ask for.
  const bool is_finite = results.gen_p.is_finite() && results.gen_q.is_finite() && results.battery_p.is_finite() &&
                         results.battery_q.is_finite();
  // Asks for converged first, so a run that has already failed does not get this error on top.
  if (results.converged && !is_finite) {
    mark_unsolved(results);
    logger.add_error("Not solved: a unit would have to deliver infinite power");
  }
  if (nc.branches_reduced) {
    for (std::size_t i = 0; i < nc.bus_map.size(); ++i) {
      // Gives each merged bus the voltage of the bus it was merged into: with bus_map 0, 0, 2 bus
      // 1 takes that of bus 0. This relies on a bus that others map to being mapped to itself, or
      // its voltage could be overwritten before it is read.
      results.V[i] = results.V[static_cast<std::size_t>(nc.bus_map[i])];
    }
  }
  // Has to stay behind the last message, since the local logger is moved from here.
  results.logger = std::move(logger);
  return results;
}

}  // namespace zelk

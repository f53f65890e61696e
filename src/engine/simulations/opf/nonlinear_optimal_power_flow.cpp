#include "engine/simulations/opf/nonlinear_optimal_power_flow.hpp"

#include <algorithm>
#include <limits>
#include <stdexcept>

#include "engine/compiler/compile.hpp"
#include "engine/compiler/missing_numbers.hpp"
#include "engine/core/format.hpp"
#include "engine/core/parallel.hpp"
#include "engine/core/step_logs.hpp"
#include "engine/devices/load.hpp"
#include "engine/simulations/opf/left_out.hpp"
#include "engine/simulations/opf/nonlinear/read_operation.hpp"
#include "engine/simulations/opf/system_totals.hpp"
#include "engine/simulations/power_flow/power_flow.hpp"
#include "utils/sparse_lu.hpp"

namespace zelk {

namespace {

/// Nothing runs in an island without units or a neighbouring grid that holds a voltage. A slack bus is no source.
bool is_live(const NumericalCircuit& island) {
  const LoadData& loads = island.load_data;
  return arma::any(island.generator_data.active) || arma::any(island.battery_data.active) ||
         arma::any((loads.controllable + loads.is_slack) % loads.active);
}

/// Nobody supplies the loads of an island without units.
void shed_loads(const NumericalCircuit& island, Logger& log, OptimalPowerFlowResults& results) {
  const LoadData& loads = island.load_data;
  const arma::uvec active = arma::find(loads.active);
  const arma::vec P = arma::real(loads.S.elem(active));
  if (!arma::any(P)) return;
  for (std::size_t k = 0; k < active.n_elem; ++k) {
    const std::size_t load = loads.original_idx[active[k]];
    results.load_shedding(load, 0) = std::abs(P[k]);
    results.load_shedding_cost(load, 0) = std::abs(P[k]) * loads.cost[active[k]];
  }
  log.add_warning("No unit supplies the loads of an island", island.bus_data.names[0],
                  zelk::format("{:.6g} MW", arma::accu(P)));
}

/// The start has an entry for each bus.
void check_start(const OptimalPowerFlowOptions& options, std::size_t buses) {
  for (const auto& [name, start] : {std::pair("acopf_v0", &options.acopf_v0), {"acopf_s0", &options.acopf_s0}}) {
    if (!*start || (*start)->n_elem == buses) continue;
    throw std::invalid_argument(
        zelk::format("{} has {} entries, but there are {} buses", name, (*start)->n_elem, buses));
  }
}

/// Whoever expects them to feed what is missing gets no operation, or a dark island.
void report_external_grids(const MultiCircuit& grid, std::uint64_t t_idx, Logger& log) {
  for (const auto& neighbour : grid.external_grids) {
    if (!neighbour->active.get(t_idx)) continue;
    log.add_warning("An external grid keeps its given power: give a generator where power can be bought",
                    neighbour->name);
  }
}

/// False where the grid, or one of its islands, has no solution.
bool optimise(const NumericalCircuit& nc, const OptimalPowerFlowOptions& options, Logger& log,
              OptimalPowerFlowResults& results) {
  const auto S0 = options.acopf_s0.transform([&](const arma::cx_vec& S) { return merge_injections(nc, S); });
  bool has_live_island = false;
  bool are_solved = true;
  for (const NumericalCircuit& island : nc.islands(log, false, true)) {
    if (!is_live(island)) {
      shed_loads(island, log, results);
      continue;
    }
    has_live_island = true;
    const IslandOperation operation = optimise_island(island, options, S0, log);
    read_operation(island, operation, results);
    are_solved = are_solved && operation.converged;
  }
  if (!has_live_island) log.add_error("Not solved: no unit is in service");
  return has_live_island && are_solved;
}

/// Buses that a closed switch has merged keep to the limits of each of them.
void join_voltage_limits(NumericalCircuit& nc) {
  if (!nc.branches_reduced) return;
  BusData& buses = nc.bus_data;
  const auto highest = [&](std::size_t bus) {
    return buses.Vmax[bus] > 0.0 ? buses.Vmax[bus] : std::numeric_limits<double>::infinity();
  };
  for (std::size_t bus = 0; bus < nc.bus_map.size(); ++bus) {
    const auto first = static_cast<std::size_t>(nc.bus_map[bus]);
    buses.Vmin[first] = std::max(buses.Vmin[first], buses.Vmin[bus]);
    buses.Vmax[first] = std::min(highest(first), highest(bus));
  }
}

/// Buses that a closed switch has merged have the voltage and the price of the one that stands for them.
void copy_to_merged_buses(const NumericalCircuit& nc, OptimalPowerFlowResults& results) {
  if (!nc.branches_reduced) return;
  for (std::size_t bus = 0; bus < nc.bus_map.size(); ++bus) {
    const auto first = static_cast<std::size_t>(nc.bus_map[bus]);
    results.voltage(bus, 0) = results.voltage(first, 0);
    results.bus_shadow_prices(bus, 0) = results.bus_shadow_prices(first, 0);
  }
}

}  // namespace

OptimalPowerFlowResults nonlinear_optimal_power_flow(const MultiCircuit& grid, const OptimalPowerFlowOptions& options,
                                                     std::uint64_t t_idx, const Logger& logger,
                                                     const std::optional<ClusteringResults>& clustering_results) {
  require_step(t_idx, grid.time_array);
  if (options.ips_init_with_pf) check_start(options, grid.buses.size());
  OptimalPowerFlowResults results(sizes_of(grid), {grid.time_array[t_idx]}, clustering_results);
  results.tic();
  const SingleThreadedBlas blas;
  LuMemory memory;  // one attempt after the other has the same pattern
  const LuMemory::Use use(memory);
  Logger log;
  NumericalCircuit nc = compile(grid, log, t_idx);
  using enum DeviceKindCode;
  require_limits(nc, {Bus, Branch, Hvdc, Vsc, Generator, Battery, Shunt});
  join_voltage_limits(nc);
  report_left_out_by_ac_opf(nc, options, log);
  results.converged[0] = optimise(nc, options, log, results);
  if (results.converged[0] == 0 || arma::any(results.load_shedding.col(0))) report_external_grids(grid, t_idx, log);
  copy_to_merged_buses(nc, results);
  add_up_system(UnitAssociations(grid), results, 0);
  // Without all costs an operation may be found, but it is not the cheapest; loads that nobody supplies take part in
  // none.
  const bool is_complete =
      results.generator_cost.is_finite() && results.load_shedding.is_finite() && results.Sf.is_finite();
  if (!is_complete) results.converged[0] = 0;
  if (results.converged[0] == 0) report_missing_number(nc, log);
  results.logger = logger;
  results.logger.merge(log);
  results.toc();
  return results;
}

}  // namespace zelk

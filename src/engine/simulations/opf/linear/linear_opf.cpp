/*
 * Turns a stretch of time steps into one linear program, solves it and writes the plan into the
 * results. Step by step, the grid is compiled and voltages, injections and network are added to a
 * shared PartModel, each building on what the earlier ones left in the OpfStep. Injections
 * therefore have to be complete before the network balances them. The solve then repeats, adding
 * contingency limits and corrections for burnt power, until a round finds nothing more to add.
 * Stored energy passes from one stretch to the next through `stored`, so stretches that share it
 * must run in order of time.
 */
#include "engine/simulations/opf/linear/linear_opf.hpp"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdlib>
#include <iostream>
#include <limits>
#include <mutex>
#include <stdexcept>

#include "engine/compiler/missing_numbers.hpp"
#include "engine/core/format.hpp"
#include "engine/core/interrupt.hpp"
#include "engine/core/notes.hpp"
#include "engine/simulations/opf/left_out.hpp"
#include "engine/simulations/opf/linear/branch_losses.hpp"
#include "engine/simulations/opf/linear/infeasibility.hpp"
#include "engine/simulations/time_steps.hpp"

namespace zelk {

namespace {

// These prefixes must match the names given to the columns and rows below, such as "Va_" in
// add_voltages. explain_infeasibility looks the text up by prefix, and a name that fits none is
// told as it is. The copper plate joins all buses, so it has no device to name.
const Meanings of_buses{
    {"copper_plate_", "the power balance of the grid", {}, RowUnit::Power},
    {"Va_", "the angles of a bus", name_in(&Assets::buses)},
    {"Vm_", "the voltages of a bus", name_in(&Assets::buses)},
};

/// Takes what stands at a bus out of service, or ends at one, out of service as well.
void switch_off_at_dead_buses(NumericalCircuit& nc) {
  // All three masks are replaced as a whole, before the injections are looked at one by one.
  nc.passive_branch_data.active = nc.get_conducting_branches();
  nc.hvdc_data.active = nc.get_joining_elements(nc.hvdc_data);
  nc.vsc_data.active = nc.get_joining_elements(nc.vsc_data);
  const auto switch_off = [&](auto& injections) {
    for (std::size_t i = 0; i < injections.nelm; ++i) {
      const arma::sword bus = injections.bus_idx[i];
      // The index is signed because an injection may have no bus. The test for a negative one has
      // to come first, or it would be used to read the bus data.
      if (bus < 0 || !nc.bus_data.active[bus]) injections.active[i] = 0;
    }
  };
  switch_off(nc.generator_data);
  switch_off(nc.battery_data);
  switch_off(nc.load_data);
  switch_off(nc.shunt_data);
}

/// The angles of an area, or its DC voltages, refer to one bus. A second one that stands still would force a flow
/// between them, as units alone balance the grid here.
void keep_one_reference(NumericalCircuit& nc) {
  BusData& buses = nc.bus_data;
  for (const arma::uvec& area : nc.get_areas()) {
    // A slack bus is preferred wherever it stands in the area. Without one, the first bus that
    // stands still takes its place. If buses 2, 5 and 7 all stand still and 5 is the slack, 2 and
    // 7 become PQ and 5 stays.
    auto reference = std::ranges::find(area, BusMode::Slack, [&](arma::uword bus) { return buses.bus_types[bus]; });
    for (auto bus = area.begin(); bus != area.end(); ++bus) {
      if (!stands_still(buses, *bus)) continue;
      if (reference == area.end()) reference = bus;
      if (bus != reference) buses.write_type(*bus, BusMode::PQ);
    }
  }
}

// Gives each bus in service a magnitude of 1.0 and replaces it with a column only for a DC bus
// whose voltage is free. AC buses keep the 1.0 and get an angle instead. With zones there are
// neither angles nor free voltages, as add_network then writes a single balance.
void add_voltages(OpfStep& step) {
  const BusData& buses = step.nc.bus_data;
  const bool has_network = step.options.zonal_grouping == ZonalGrouping::NoGrouping;
  for (std::size_t bus = 0; bus < buses.nbus; ++bus) {
    if (!buses.active[bus]) continue;
    const bool is_dc = buses.is_dc[bus];
    LpAtom& vm = step.vars.bus_vars.vm[bus];
    vm = 1.0;
    if (!has_network || (is_dc && stands_still(buses, bus))) continue;
    if (is_dc) {
      vm = step.add_dependent_var("Vm_", bus, buses.Vmin[bus], buses.Vmax[bus]);
    } else {
      step.vars.bus_vars.va[bus] = step.add_dependent_var("Va_", bus, buses.angle_min[bus], buses.angle_max[bus]);
    }
  }
}

/// Buses that a closed switch has merged have the voltage and the price of the one that stands for them.
void copy_to_merged_buses(OpfStep& step) {
  // Has to run after add_network, which sets the rows in `kirchhoff`. The entries are copied, so
  // merged buses share the columns and the row of the first one and the model does not grow.
  if (!step.nc.branches_reduced) return;
  BusVars& vars = step.vars.bus_vars;
  for (std::size_t bus = 0; bus < step.nc.bus_data.nbus; ++bus) {
    const std::size_t first = step.merged_bus(bus);
    for (LpAtoms* of : {&vars.va, &vars.vm, &vars.kirchhoff}) (*of)[bus] = (*of)[first];
  }
}

// Nodal capacity uses the same generators as the normal mode, and add_step adds its extra columns
// afterwards. Batteries join in every supported mode.
void add_units(OpfStep& step) {
  switch (step.options.dispatch_mode) {
    case OpfDispatchMode::Normal:
    case OpfDispatchMode::NodalCapacity:
      add_generators(step);
      break;
    case OpfDispatchMode::InterAreaRedispatch:
      if (!step.options.inter_aggregation_info) throw std::runtime_error("inter_aggregation_info has to be provided");
      add_generators_redispatch(step);
      break;
    case OpfDispatchMode::UnitCommitment:
      add_generators_uc(step);
      break;
    case OpfDispatchMode::GenerationExpansionPlanning:
      add_generators_expansion(step);
      break;
    default:
      throw std::runtime_error("Unsupported dispatch mode");
  }
  add_batteries(step);
}

/// How much more the capacity nodes could feed in, or draw. Nothing where a bus is out of service.
void add_nodal_capacity(OpfStep& step) {
  constexpr double most = 9999.9;  // Promise: no node has more (per unit)
  constexpr double worth = 100.0;  // more than any unit costs per MWh
  // The column itself stays at zero or above, and the sign decides whether it feeds in or draws.
  // With a sign of -1 and a capacity of 2, the bus gets -2 while the objective falls by 200, so
  // minimizing pushes the capacity up either way.
  const double sign = step.options.nodal_capacity_sign >= 0.0 ? 1.0 : -1.0;
  const arma::uvec nodes = step.options.capacity_nodes_idx_in.value_or(arma::uvec());
  for (std::size_t k = 0; k < nodes.n_elem; ++k) {
    if (nodes[k] >= step.nc.bus_data.nbus) {
      throw Noted(std::out_of_range("LpMat: index out of range"),  // Promise: this text
                  zelk::format("Capacity node {} is beyond the {} buses of the grid", nodes[k], step.nc.bus_data.nbus));
    }
    // Two nodes merged into one bus keep a column each, and both add to the same injection.
    // Results are stored under `k`, the place in the list of nodes, not under the bus.
    const std::size_t bus = step.merged_bus(nodes[k]);
    if (!step.nc.bus_data.active[bus]) continue;
    const LpVarPtr capacity = step.add_var("nodal_capacity_", k, 0.0, most);
    const LpExp power = sign * LpExp(capacity);
    step.objective.addTerm(*capacity, -worth);
    step.vars.nodal_capacity[k] = power;
    step.vars.bus_vars.bus_injection[bus] += power;
  }
}

void add_network(OpfStep& step) {
  const LpAtoms& injections = step.vars.bus_vars.bus_injection;
  // With zones, one row over all injections replaces the whole network. Its price is kept at bus
  // 0, and no branch, link or converter enters the model.
  if (step.options.zonal_grouping != ZonalGrouping::NoGrouping) {
    if (injections.empty()) return;
    LpExp balance;
    for (const LpAtom& injection : injections) balance += injection;
    step.vars.bus_vars.kirchhoff[0] = step.add_cst("copper_plate_", 0, std::move(balance) == 0.0);
    return;
  }
  require_limits(step.nc, {DeviceKindCode::Branch, DeviceKindCode::Hvdc, DeviceKindCode::Vsc});
  // The balances begin as a copy of the injections. A unit, load or capacity node added to
  // `bus_injection` after this would be missing from them.
  step.balances.assign(injections.begin(), injections.end());
  add_hvdc_links(step);
  add_vsc_converters(step);
  add_branches(step);
  add_nodal_balance(step);
  if (step.nc.fluid_node_data.nelm > 0) add_fluid_network(step);
}

std::string size_of(const LpModel& model) {
  std::size_t terms = 0;
  for (const LpCstPtr& row : model.constraints()) terms += row->expr.coefficients.size();
  return zelk::format(" rows={} cols={} nnz={}", model.constraints().size(), model.vars().size(), terms);
}

/// Prints how long the parts of a model take.
class Timing {
 public:
  explicit Timing(bool is_on) : is_on_(is_on) {}

  void start_part() { part_ = Clock::now(); }
  void print(const std::string& what, bool since_start = false, const std::string& more = "") const {
    if (!is_on_) return;
    const double seconds = std::chrono::duration<double>(Clock::now() - (since_start ? start_ : part_)).count();
    std::cout << "[opf] " << what << "=" << seconds << more << std::endl;
  }
  // Counting the terms walks through all rows, so it is left out when nothing is printed.
  void print(const std::string& what, bool since_start, const LpModel& model) const {
    if (is_on_) print(what, since_start, size_of(model));
  }
  std::string total() const {
    return zelk::format(" total_s={}", std::chrono::duration<double>(Clock::now() - start_).count());
  }

 private:
  using Clock = std::chrono::steady_clock;
  bool is_on_;
  Clock::time_point start_ = Clock::now();
  // Starts equal to `start_`, which has to be declared before it. A part printed before any
  // start_part counts from construction.
  Clock::time_point part_ = start_;
};

/// Writes the model where the environment asks for it.
void dump(const LpModel& model) {
  // Shared by all calls, since models solved in different threads would write to the same path.
  static std::mutex one_file;
  const char* path = std::getenv("ZELK_DUMP_OPF_LP");
  if (!path) return;
  const std::lock_guard lock(one_file);
  if (!model.writeLP(path)) std::cerr << "Error writing LP to " << path << std::endl;
}

/// What the grid says. A battery beyond its limits begins at them.
StoredEnergy stored_in(const NumericalCircuit& nc) {
  const BatteryData& batteries = nc.battery_data;
  // The product is taken battery by battery. With 100 of capacity, a charge of 0.95 and an upper
  // limit of 90, the battery begins at 90. The upper limit is applied last, so it wins if the two
  // limits cross.
  const arma::vec energy = batteries.enom % batteries.soc_0;
  return {.batteries = arma::min(arma::max(energy, batteries.e_min), batteries.e_max),
          .reservoirs = nc.fluid_node_data.initial_level};
}

/// The model of a part while it grows.
struct PartModel {
  LpModel model = LpModel();
  LpExp objective;
  std::vector<LinearOpfVars> steps;
  ContingencyLimits contingencies;

  /// Solves it, with the limits after contingencies that matter and without batteries or branches that burn power.
  LpResult solve(const OptimalPowerFlowOptions& options, int threads) {
    const auto solve_from = [&](const LpResult& before) {
      return model.solve(options.solver_type, options.verbose >= 1, threads, before);
    };
    // This solve uses the plain objective, without the detour cost, and has no earlier result to
    // start from.
    BranchLosses losses(steps, model, objective, [&] {
      model.minimize(objective);
      return solve_from(LpResult(0, 0));
    });
    LpResult result = losses.find_corner();
    while (true) {
      check_interrupt();
      // Set anew in every round, because add_broken is handed the objective along with the model
      // and the cost of detours comes on top. Adding that cost to `objective` itself would pile it
      // up round after round.
      model.minimize(objective + losses.detour_cost());
      dump(model);
      result = solve_from(result);
      if (!result.optimal) return result;
      const std::size_t broken = contingencies.add_broken(result, steps, model, objective);
      std::size_t burning = separate_charging(result, steps, model);
      if (burning == 0) burning = losses.correct(result);  // for good, so not by what a battery burns
      // Ends only when a round has found neither broken limits nor burnt power. Three broken
      // limits and no burning mean another solve, which starts from this result.
      if (broken + burning == 0) return result;
    }
  }
};

/// Adds step number `i` of a part to its model.
void add_step(PartModel& model, const LinearOpfStudy& study, OpfPart& part, std::size_t i, StepCompiler& compiler,
              std::optional<StoredEnergy>* stored, Timing& timing) {
  const auto& [grid, options, associations, contingencies, candidate_sizes] = study;
  // The place in the whole group, not in this part. A part that begins at 24 has its first step at
  // place 24 and takes the time since place 23, although that step is not in its model. `is_apart`
  // marks this case.
  const std::size_t place = part.begin + i;
  const std::uint64_t t = part.group[place];
  const std::string at_step = zelk::format("t={} ", i);
  timing.start_part();
  NumericalCircuit nc = compiler.compile(part.log, t);
  switch_off_at_dead_buses(nc);
  keep_one_reference(nc);
  report_left_out_by_linear_opf(nc, options, part.log);
  timing.print(at_step + "compile_s");
  // Without `stored` nothing is carried over. An empty one is filled from the grid at the first
  // step and then left alone, which also makes it valid to dereference below.
  if (stored && !*stored) *stored = stored_in(nc);
  LpExp hourly_cost;
  OpfStep step{.number = zelk::format("{}_", i),
               .hours = step_hours(grid.time_array, t),
               .hours_since_last = hours_between(grid.time_array, part.group[place > 0 ? place - 1 : 0], t),
               .is_apart = i == 0 && place > 0,
               .units_before = part.units_before,
               .last = LastStep(i > 0 ? &model.steps[i - 1] : nullptr, stored ? &**stored : nullptr, part.rules),
               .nc = nc,
               .options = options,
               .candidate_sizes = candidate_sizes,
               .model = model.model,
               .vars = model.steps[i],
               .objective = hourly_cost,
               .log = part.log};
  add_voltages(step);
  add_loads(step);
  add_shunts(step);
  timing.print(at_step + "loads_s");
  add_units(step);
  timing.print(at_step + "gen_s");
  if (options.area_spinning_reserve) add_spinning_reserves(step);
  if (options.dispatch_mode == OpfDispatchMode::NodalCapacity) add_nodal_capacity(step);
  add_network(step);
  copy_to_merged_buses(step);
  // Costs are gathered per hour and weighted here, so a cost of 30 in a step of two hours counts
  // as 60.
  model.objective.addExp(hourly_cost, step.hours);
  // With zones there are no branch flows that a contingency could overload.
  if (options.zonal_grouping == ZonalGrouping::NoGrouping) model.contingencies.add_step(step);
  timing.print(at_step + "physics_s", false, model.model);
}

/// A park is built for its best hour, whatever the wind allows in the others.
arma::vec find_candidate_sizes(const MultiCircuit& grid) {
  arma::vec sizes(grid.generators.size());
  for (std::size_t i = 0; i < sizes.n_elem; ++i) {
    const Generator& unit = *grid.generators[i];
    if (unit.build_status != BuildStatus::Candidate) continue;
    // A profile that varies starts from minus infinity, so its own values alone decide. Hours with
    // 0, 40 and 25 give 40, which is then divided by the unit's base.
    double highest = unit.Pmax.is_constant() ? unit.Pmax.default_value() : -lp_infinity;
    for (const double most : unit.Pmax.to_list()) highest = std::max(highest, most);
    sizes[i] = highest / unit_of(unit);
  }
  return sizes;
}

}  // namespace

// Works out once what all parts read. The structured bindings in add_step and
// solve_linear_opf_part take these five members by position, so a member added or moved has to be
// changed there too.
LinearOpfStudy::LinearOpfStudy(const MultiCircuit& grid, const OptimalPowerFlowOptions& options)
    : grid(grid),
      options(options),
      associations(grid),
      contingencies(grid, options),
      candidate_sizes(find_candidate_sizes(grid)) {}

void solve_linear_opf_part(const LinearOpfStudy& study, OpfPart& part, std::optional<StoredEnergy>* stored,
                           StepCompiler& compiler, int solver_threads, OptimalPowerFlowResults& results) {
  const auto& [grid, options, associations, contingencies, candidate_sizes] = study;
  const std::span<const std::uint64_t> steps = part.steps();
  Logger& log = part.log;
  Timing timing(options.verbose >= 1);
  // All steps get their place before the first is built. A step points to the variables of the one
  // before it, and a vector that grew would move them.
  PartModel model{.steps = std::vector(steps.size(), LinearOpfVars{results.sizes, results.nodal_capacity.n_rows}),
                  .contingencies = contingencies};
  for (std::size_t i = 0; i < steps.size(); ++i) {
    check_interrupt();
    add_step(model, study, part, i, compiler, stored, timing);
    // Such a trial stops once its first step is built, with nothing solved and the results
    // untouched.
    if (part.is_trial && part.rules.empty()) return;  // the first step tells
  }
  count_starts(model.steps, model.model);
  timing.print("formulation_total_s", true, model.model);

  timing.start_part();
  const LpResult result = model.solve(options, solver_threads);
  timing.print("solve_s", false, " status=" + result.status_name);
  const std::string first_step = zelk::format("t={}", steps[0]);
  log.add_info("Status", first_step, result.status_name);
  if (!result.optimal) {
    for (const std::uint64_t t : steps) results.clear_step(t);  // which alone may have had a plan
    log.add_error("The problem does not have an optimal solution", first_step, result.status_name);
    // Finding the clash can take up to two more solves, so a trial goes without it. `stored` keeps
    // the energy from the start of the part, since this path returns before it is updated.
    if (result.status == LpStatus::INFEASIBLE && !part.is_trial) explain_infeasibility(model.model, grid, steps, log);
    return;
  }
  log.add_info("Objective function", first_step + " (cost / Sbase)", zelk::format("{:f}", result.objective));
  part.overloads = model.contingencies.find_overloads(result);

  timing.start_part();
  for (std::size_t i = 0; i < steps.size(); ++i) {
    const std::uint64_t t = steps[i];
    read_linear_opf_values(model.steps[i], result, step_hours(grid.time_array, t), associations, grid.Sbase, results,
                           t);
    results.converged[t] = 1;
  }
  // Read back from the results, so it has to follow the loop that fills them. The levels after the
  // last step become the start of the next part.
  if (stored) {
    const std::uint64_t last = steps.back();
    *stored = {results.battery_energy.col(last), results.fluid_node_current_level.col(last)};
  }
  timing.print("extract_s", false, timing.total());
}

}  // namespace zelk

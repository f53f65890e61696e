// What a study forgets to fill is zero, and nobody sees that it is no answer. On these grids all its results have a
// value somewhere, but none where a device is out of service.

#include <doctest/doctest.h>

#include <algorithm>
#include <random>
#include <set>

#include "engine/simulations/contingencies/run_contingencies.hpp"
#include "engine/simulations/curtailment/curtailment.hpp"
#include "engine/simulations/opf/nonlinear_optimal_power_flow.hpp"
#include "engine/simulations/opf/optimal_power_flow.hpp"
#include "engine/simulations/power_flow/multi_island_pf.hpp"
#include "tests/grid/every_kind.hpp"

using namespace zelk;
using namespace zelk::test;

namespace {

/// Names the series that are zero in all of these results.
template <typename... Results>
std::string find_empty(const Results&... results) {
  std::string names;
  const auto add = [&](const auto& series) {
    // A series counts as filled when at least one of the results has a nonzero entry in it, so two
    // studies can fill it between them.
    const bool has_value = (arma::any(arma::vectorise(results.*series.matrix)) || ...);
    // The names come out in the order of for_each_series, separated by spaces. The tests compare
    // the whole text, so that order matters to them.
    if (!has_value) names += std::string(names.empty() ? "" : " ") + series.name;
  };
  for_each_series<std::common_type_t<Results...>>(add);
  return names;
}

/// Whether an element is out of service, or a bus that it needs.
bool is_off(const NumericalCircuit& nc, const auto& data, arma::uword i) {
  // A negative index stands for no bus and counts as dead, so a device without a bus is off.
  const auto is_dead = [&](arma::sword bus) { return bus < 0 || !nc.bus_data.active[bus]; };
  if (!data.active[i]) return true;
  // Devices with two ends need both buses and those with one need that one. The rest are judged by
  // their own flag alone.
  if constexpr (requires { data.F; }) return is_dead(data.F[i]) || is_dead(data.T[i]);
  if constexpr (requires { data.bus_idx; }) return is_dead(data.bus_idx[i]);
  return false;
}

/// Names the series in which a device that is out of service has a value, but for the energy that a battery holds.
template <typename Results>
std::set<std::string> find_ghosts(const MultiCircuit& grid, const Results& results) {
  std::set<std::string> names;
  StepCompiler compiler(grid);
  Logger log;
  for (std::size_t t = 0; t < grid.nt; ++t) {
    // Compiled anew for each step, because a device may be in service at one and not at another.
    const NumericalCircuit nc = compiler.compile(log, t);
    for_each_record([&](const auto& record) {
      const auto& data = nc.*record.data;
      if constexpr (requires { data.active; }) {
        for_each_series<Results>([&](const auto& series) {
          // The family of a series is matched with the size member of the record, so that row i of
          // the values belongs to device i of the data.
          if (series.family != record.size) return;
          const auto values = (results.*series.matrix).eval();
          // Results may have fewer columns than the grid has steps; the steps beyond the last
          // column are passed over.
          for (arma::uword i = 0; i < values.n_rows && t < values.n_cols; ++i) {
            // Going through complex lets one comparison serve real and complex series.
            if (is_off(nc, data, i) && std::abs(std::complex<double>(values(i, t))) > 0.0) names.insert(series.name);
          }
        });
      }
    });
  }
  names.erase("battery_energy");
  return names;
}

template <typename Results>
bool are_numbers(const Results& results) {
  bool all = true;
  // is_finite fails on NaN and on infinity, while zeros pass.
  for_each_series<Results>([&](const auto& series) { all = all && (results.*series.matrix).is_finite(); });
  return all;
}

/// Names the columns that have no value in any row.
std::string find_empty(const ContingencyResultsReport& report) {
  std::string names;
  const auto add = [&]<typename Value>(const ReportColumn<ContingencyTableEntry, Value>& column) {
    const bool is_empty =
        std::ranges::all_of(report.entries, [&](const auto& row) { return row.*column.value == Value(); });
    if (is_empty) names += std::string(names.empty() ? "" : " ") + column.name;
  };
  std::apply([&](const auto&... columns) { (add(columns), ...); }, ContingencyTableEntry::columns());
  return names;
}

/// A sunny valley in Spain sends 130 MW to the coast, over two lines of 100 MW that may trip.
MultiCircuit valley() {
  MultiCircuit grid = empty_grid(2);
  const auto site = add(grid.substations, grid.nt, "site");
  site->country = add(grid.countries, "España");
  const auto area = add(grid.areas, "south");
  const auto coast = add_bus(grid, {.name = "coast", .is_slack = true, .area = area, .substation = site});
  const auto valley = add_bus(grid, {.name = "valley", .area = area, .substation = site});
  add_generator(grid, {.bus = coast});
  add_generator(grid, {.bus = valley, .P = 130.0, .Pmax = 130.0, .tpe = "Solar"});
  for (int i = 0; i < 2; ++i) {
    // Two equal lines carry 65 MW each. When one trips, the other is left with 130 MW on a rate of
    // 100, so either outage leads to an overload.
    const auto line = add_line(grid, {.bus_from = valley, .bus_to = coast, .x = 0.01, .rate = 100.0});
    // A group of its own for each line makes them trip one at a time.
    add(grid.contingencies,
        ContingencyArgs{.device_idtag = line->idtag, .group = add(grid.contingency_groups, "trip")});
  }
  return grid;
}

/// All that an optimal power flow plans, over two hours of which the second needs more power.
MultiCircuit busy_island() {
  MultiCircuit grid = three_bus_ring(2);
  const auto coast = grid.buses[0];
  const auto town = grid.buses[1];
  const auto lake = grid.buses[2];
  coast->area = add(grid.areas, "island", "", "", 10.0);
  // In the second hour the 80 MW of coal, 10 MW of the battery and 10 MW of the turbine fall short
  // of these 120 MW, which leaves work for the gas unit.
  grid.loads[0]->P.set(1, 120.0);
  add_transformer(grid,
                  {.bus_from = coast, .bus_to = town, .rate = 5.0, .x = 0.1, .tap_module = 1.02, .tap_phase = -0.05});
  add(grid, grid.controllable_shunts, ControllableShuntArgs{.bus = town, .number_of_steps = 4, .b_per_step = 8.0});

  const auto coal = grid.generators[0];
  coal->Pmax.fill(80.0);
  coal->fuels.add_object(add(grid.fuels, "coal"), 0.4);
  coal->emissions.add_object(add(grid.emission_gases, "CO2"), 0.9);
  coal->technologies.add_object(add(grid.technologies, "steam"), 1.0);
  add_generator(grid, {.bus = coast, .name = "gas", .Pmin = 20.0, .Pmax = 200.0, .Cost = 50.0});
  add(grid, grid.batteries, BatteryArgs{.bus = town, .P = 5.0, .Enom = 50.0, .Pmin = -10.0, .Pmax = 10.0});

  add(grid, grid.hvdc_lines, HvdcLineArgs{.bus_from = coast, .bus_to = town, .rate = 10.0, .pset = 5.0, .r = 0.1});
  // Two DC buses, the line between them and a converter at each end make a path from coast to town
  // beside the AC one.
  const auto sender = add_bus(grid, {.name = "DC coast", .is_dc = true});
  const auto receiver = add_bus(grid, {.name = "DC town", .is_dc = true});
  add(grid, grid.dc_lines, DcLineArgs{.bus_from = sender, .bus_to = receiver, .r = 0.01, .rate = 100.0});
  add(grid, grid.vscs, VscArgs{.bus_from = sender, .bus_to = coast, .rate = 10.0});
  add(grid, grid.vscs,
      VscArgs{.bus_from = receiver,
              .bus_to = town,
              .rate = 10.0,
              .control2 = ConverterControlType::P_ac,
              .control2_val = -5.0});

  // Nobody is connected to a village, nor to a windmill that stands still in the second hour.
  add_load(grid, {.bus = add_bus(grid, {.name = "village"}), .P = 1.0});
  const auto wind = add_generator(grid, {.bus = add_bus(grid, {.name = "cape"}), .P = 5.0, .enabled_dispatch = false});
  wind->active.set(1, false);

  const auto add_node = [&](const char* name, double level, double inflow) {
    return add(grid, grid.fluid_nodes,
               FluidNodeArgs{.name = name, .max_level = 1.0, .current_level = level, .inflow = inflow});
  };
  const auto plant = [&](const std::shared_ptr<FluidNode>& node, double Pmin, double Pmax) {
    // Adds a generator at the lake on each call and hands back the arguments that tie it to the
    // node. With 0 to 10 it can only deliver, with -10 to 0 only consume.
    const auto unit = add_generator(grid, {.bus = lake, .Pmin = Pmin, .Pmax = Pmax, .Cost = 0.0});
    return FluidInjectionArgs{.max_flow_rate = 2.0, .plant = node, .generator = unit};
  };
  const auto reservoir = add_node("reservoir", 0.5, 0.0);
  const auto well = add_node("well", 0.0, 0.0);
  const auto sea = add_node("sea", 0.0, 0.0);
  // Already at its maximum level, with an inflow of 3 and no path out, so the water has to be
  // spilled.
  add_node("full pond", 1.0, 3.0);
  add(grid.fluid_paths, FluidPathArgs{.source = reservoir, .target = sea, .max_flow = 100.0});
  // The well starts empty and has no inflow, yet at least 1.0 must leave it, so its P2X unit has
  // to run.
  add(grid.fluid_paths, FluidPathArgs{.source = well, .target = sea, .min_flow = 1.0, .max_flow = 100.0});
  add(grid, grid.fluid_turbines, plant(reservoir, 0.0, 10.0));
  add(grid, grid.fluid_p2xs, plant(well, -10.0, 0.0));

  // Idle devices, so that a series of the wrong family is too long or too short.
  std::size_t count = grid.buses.size();
  const auto fill_up = [&](auto& list, const auto& args) {
    // A list that is already longer than count stays as it is and could then repeat the length of
    // another, which the check below would show.
    for (++count; list.size() < count;) add(grid, list, args);
  };
  fill_up(grid.hvdc_lines, HvdcLineArgs{});
  fill_up(grid.vscs, VscArgs{});
  fill_up(grid.loads, LoadArgs{});
  fill_up(grid.generators, GeneratorArgs{});
  fill_up(grid.batteries, BatteryArgs{});
  fill_up(grid.fluid_nodes, FluidNodeArgs{});
  fill_up(grid.fluid_paths, FluidPathArgs{});
  fill_up(grid.fuels, "fuel");
  fill_up(grid.emission_gases, "gas");
  fill_up(grid.technologies, "technology");
  fill_up(grid.shunts, ShuntArgs{});
  fill_up(grid.fluid_pumps, FluidInjectionArgs{});
  std::set<std::size_t> counts;
  for (const DeviceFamily& family : device_families(grid)) {
    CAPTURE(family.name);
    // insert gives false for a size that is already there, so two families of equal length fail
    // here.
    CHECK(counts.insert(family.idtags.size()).second);
  }
  return grid;
}

}  // namespace

TEST_CASE("Outages fill every series and every column of their report") {
  ContingencyAnalysisOptions options;
  options.use_srap = options.detailed_massive_report = true;
  const ContingencyAnalysisResults results = run_contingencies(valley(), options);
  CHECK(find_empty(results) == "");
  CHECK(find_empty(results.report) == "");
}

TEST_CASE("Power flows fill every series, but for negative poles that there are not") {
  const PowerFlowResults results = multi_island_pf(busy_island(), {});
  CHECK(results.converged());
  // An exact match works both ways: the test also fails when the series named here gets a value,
  // and the name then has to go.
  CHECK(find_empty(results) == "Pfn_vsc");
}

TEST_CASE("Curtailment fills every series") {
  CurtailmentOptions options;
  options.use_srap = false;
  options.verbose = 0;
  CHECK(find_empty(timeseries_curtailment(valley(), options)) == "");
}

TEST_CASE("Optimal power flows fill every series, but for what they do not know") {
  const MultiCircuit grid = busy_island();
  const auto commitment = optimal_power_flow(grid, {.dispatch_mode = OpfDispatchMode::UnitCommitment,
                                                    .area_spinning_reserve = true,
                                                    .add_losses_approximation = true});
  const auto expansion = optimal_power_flow(grid, {.dispatch_mode = OpfDispatchMode::GenerationExpansionPlanning});
  CHECK(arma::all(commitment.converged));
  CHECK(arma::all(expansion.converged));
  // Both studies are looked at together, so a series is on this list only when neither of them
  // fills it.
  CHECK(find_empty(commitment, expansion) ==
        "tap_module vsc_Pt vsc_Qt vsc_It generator_reactive_power shunt_like_reactive_power battery_invested");

  const auto alternating = nonlinear_optimal_power_flow(grid, {.acopf_mode = AcOpfMode::ACOPFslacks}, 1);
  CHECK(arma::all(alternating.converged));
  CHECK(find_empty(alternating) ==
        "generator_shedding generator_reserve generator_producing generator_starting_up "
        "generator_shutting_down generator_invested battery_energy battery_invested fluid_node_current_level "
        "fluid_node_flow_in fluid_node_flow_out fluid_node_p2x_flow fluid_node_spillage fluid_node_fluid_value "
        "fluid_path_flow fluid_injection_flow");
}

TEST_CASE("What is out of service has no results") {
  using Names = std::set<std::string>;
  MultiCircuit grid = busy_island();
  for (const auto& line : grid.lines) {
    add(grid.contingencies,
        ContingencyArgs{.device_idtag = line->idtag, .group = add(grid.contingency_groups, "trip")});
  }
  std::mt19937 random(1);
  for (int trial = 0; trial < 20; ++trial) {
    CAPTURE(trial);
    for_each_record([&](const auto& record) {
      const auto switch_some = [&](const auto& devices) {
        for (const auto& device : devices) {
          // Devices without an active profile are passed over.
          if constexpr (requires { device->active.set(0, true); }) {
            // Each step is drawn by itself with a chance of four in five to be in service, so a
            // device may come and go. The flags of the trial before are overwritten.
            for (std::size_t t = 0; t < grid.nt; ++t) device->active.set(t, random() % 5 > 0);
          }
        }
      };
      std::apply([&](const auto&... lists) { (switch_some(lists), ...); }, device_lists(grid, record));
    });
    CHECK(find_ghosts(grid, multi_island_pf(grid, {})) == Names{});
    CHECK(find_ghosts(grid, run_contingencies(grid, {})) == Names{});
    using enum OpfDispatchMode;
    for (const auto mode : {Normal, UnitCommitment, GenerationExpansionPlanning}) {
      CHECK(find_ghosts(grid, optimal_power_flow(grid, {.dispatch_mode = mode})) == Names{});
    }
    CHECK(find_ghosts(grid, nonlinear_optimal_power_flow(grid, {}, 0)) == Names{});
  }
}

TEST_CASE("Every study takes every kind of device") {
  const MultiCircuit grid = every_kind(2);
  // Runs through the members of the enum, so a solver added to them is tried here without a
  // change.
  for (const EnumMember& solver : enum_members<SolverType>()) {
    CAPTURE(solver.value);
    PowerFlowOptions options;
    options.solver_type = static_cast<SolverType>(solver.value);
    // Convergence is not asked for, only that no result is NaN or infinite.
    CHECK(are_numbers(multi_island_pf(grid, options)));
  }
  using enum OpfDispatchMode;
  for (const auto mode : {Normal, UnitCommitment, NodalCapacity, GenerationExpansionPlanning}) {
    CAPTURE(static_cast<int>(mode));
    CHECK(are_numbers(optimal_power_flow(grid, {.dispatch_mode = mode})));
  }
  CHECK(are_numbers(nonlinear_optimal_power_flow(grid, {}, 0)));
  for (const auto method : {ContingencyMethod::PTDF, ContingencyMethod::PowerFlow}) {
    ContingencyAnalysisOptions options;
    options.contingency_method = method;
    options.use_srap = true;
    CHECK(are_numbers(run_contingencies(grid, options)));
  }
  CurtailmentOptions options;
  options.verbose = 0;
  CHECK(are_numbers(timeseries_curtailment(grid, options)));
}

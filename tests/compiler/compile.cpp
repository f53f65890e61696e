/*
 * Compiles grids to circuits and checks the arrays that come out, by value for single devices and
 * by comparison for whole circuits. There are two ways in: `compile` starts afresh for one step,
 * while a `StepCompiler` is kept from step to step and has to give the same circuit and findings
 * whatever it compiled before. Expected indices follow from the order in which buses and devices
 * are added and the order of the families, so adding a device to a case can shift those after it.
 * Further cases go over all records and columns, to notice a device or column that nothing fills.
 */
#include "engine/compiler/compile.hpp"

#include <doctest/doctest.h>

#include <set>

#include "engine/compiler/compilation.hpp"
#include "engine/core/format.hpp"
#include "engine/devices/dc_line.hpp"
#include "engine/devices/fluid.hpp"
#include "engine/devices/series_reactance.hpp"
#include "engine/devices/switch.hpp"
#include "engine/devices/transformer_multi.hpp"
#include "engine/devices/upfc.hpp"
#include "engine/devices/vsc.hpp"
#include "tests/compiler/same_circuit.hpp"
#include "tests/grid/every_kind.hpp"

using namespace zelk;
using namespace zelk::test;
using doctest::Approx;
using Complex = std::complex<double>;

TEST_CASE("every family compiles at the step asked for") {
  MultiCircuit grid = empty_grid(2);
  // The buses are addressed by number further down: slack 0, bus 1, dc1 2, dc2 3, far 4, star 5
  // and joined 6.
  const auto slack = add_bus(grid, {.name = "slack", .is_slack = true});
  const auto bus = add_bus(grid, {.name = "bus"});
  const auto dc1 = add_bus(grid, {.name = "dc1", .is_dc = true});
  const auto dc2 = add_bus(grid, {.name = "dc2", .is_dc = true});
  const auto far = add_bus(grid, {.name = "far"});
  const auto star = add_bus(grid, {.name = "star"});
  const auto joined = add_bus(grid, {.name = "joined"});

  // The branches from here to the switch become 0 to 6 of the passive data. Each reactance differs
  // from the others, so a branch in the wrong place shows.
  const auto line = add_line(grid, {.bus_from = slack, .bus_to = bus, .x = 0.1, .rate = 50.0});
  const auto dc_line = add(grid, grid.dc_lines, DcLineArgs{.bus_from = dc1, .bus_to = dc2, .r = 0.02, .rate = 50.0});
  const auto transformer = add_transformer(grid, {.bus_from = slack, .bus_to = bus, .x = 0.2});
  const auto winding = add(grid, grid.windings, WindingArgs{.bus_from = bus, .bus_to = star, .x = 0.3});
  const auto upfc = add(grid, grid.upfcs, UpfcArgs{.bus_from = slack, .bus_to = bus, .xs = 0.4});
  const auto reactance =
      add(grid, grid.series_reactances, SeriesReactanceArgs{.bus_from = slack, .bus_to = bus, .x = 0.5});
  const auto closed = add(grid, grid.switches, SwitchArgs{.bus_from = bus, .bus_to = joined});
  // Devices that hold the same bus agree on its voltage, 1.04 at `far` and 1.05 at `star`, since
  // this case expects a log without findings.
  const auto hvdc = add(grid, grid.hvdc_lines,
                        HvdcLineArgs{.bus_from = bus, .bus_to = far, .pset = 10.0, .Vset_f = 1.01, .Vset_t = 1.04});
  const auto vsc = add(grid, grid.vscs,
                       VscArgs{.bus_from = dc1,
                               .bus_to = slack,
                               .control1 = ConverterControlType::Vm_dc,
                               .control2 = ConverterControlType::Q_ac,
                               .control1_val = 1.03,
                               .control2_val = 7.0});
  const auto load = add_load(grid, {.bus = far, .P = 1.0});
  const auto static_generator = add(grid, grid.static_generators, StaticGeneratorArgs{.bus = far, .P = 2.0});
  const auto external =
      add(grid, grid.external_grids,
          ExternalGridArgs{.bus = far, .Vm = 1.04, .Va = 90.0, .P = 3.0, .mode = ExternalGridMode::VD});
  const auto current = add(grid, grid.current_injections, CurrentInjectionArgs{.bus = far, .Ir = 4.0});
  const auto shunt = add_shunt(grid, {.bus = far, .B = 5.0});
  const auto controllable =
      add(grid, grid.controllable_shunts,
          ControllableShuntArgs{.bus = star, .number_of_steps = 3, .b_per_step = 10.0, .B = 6.0, .vset = 1.05});
  const auto generator = add_generator(grid, {.bus = star, .P = 7.0, .vset = 1.05});
  const auto battery =
      add(grid, grid.batteries, BatteryArgs{.bus = far, .P = 8.0, .is_controlled = false, .Enom = 10.0});
  const auto node = add(grid, grid.fluid_nodes, FluidNodeArgs{.name = "lake", .max_level = 2.0, .inflow = 9.0});
  add(grid, grid.fluid_turbines, FluidInjectionArgs{.plant = node, .generator = generator});
  add(grid, grid.fluid_paths, FluidPathArgs{.source = node, .target = node, .max_flow = 1.0});

  // Step 1 differs from step 0 in each family, so a family that ignored the step asked for would
  // be noticed.
  line->active.set(1, false);
  dc_line->rate().set(1, 60.0);
  transformer->tap_module.set(1, 0.95);
  winding->tap_phase.set(1, 0.1);
  upfc->active.set(1, false);
  reactance->monitor_loading.set(1, false);
  closed->active.set(1, false);
  hvdc->active.set(1, false);
  vsc->control2_val.set(1, 17.0);
  load->P.set(1, 11.0);
  static_generator->P.set(1, 12.0);
  external->active.set(1, false);
  current->Ir.set(1, 14.0);
  shunt->B.set(1, 15.0);
  controllable->step.set(1, 2);
  generator->P.set(1, 17.0);
  battery->P.set(1, 18.0);
  node->inflow.set(1, 19.0);

  Logger logger;
  const NumericalCircuit first = compile(grid, logger, 0);
  const NumericalCircuit second = compile(grid, logger, 1);
  CHECK_FALSE(logger.has_logs());

  StepCompiler compiler(grid);
  // Going to step 1, back to 0 and to 1 again shows that nothing of one step stays behind in the
  // next.
  for (const std::size_t t : {1, 0, 1}) check_same(compiler.compile(logger, t), t == 0 ? first : second);
  CHECK(second.passive_branch_data.names[6] == "Switch");
  CHECK(arma::all(first.passive_branch_data.X == arma::vec{0.1, 0.0, 0.2, 0.3, 0.4, 0.5, 0.0}));
  CHECK(first.passive_branch_data.R[1] == 0.02);
  CHECK(first.passive_branch_data.dc[1] == 1);
  CHECK(arma::all(first.passive_branch_data.active == 1));
  CHECK(arma::all(second.passive_branch_data.active == Flags{0, 1, 1, 1, 0, 1, 0}));
  CHECK(second.passive_branch_data.rates[1] == 60.0);
  CHECK(second.passive_branch_data.monitor_loading[5] == 0);
  CHECK(second.active_branch_data.tap_module[2] == 0.95);
  CHECK(second.active_branch_data.tap_angle[3] == 0.1);
  // The closed switch makes one bus of `bus` and `joined`. At step 1 it is open, and there is
  // nothing left to reduce.
  CHECK(first.branches_reduced);
  CHECK_FALSE(second.branches_reduced);

  const auto type = [](const NumericalCircuit& circuit, std::size_t i) { return circuit.bus_data.bus_types[i]; };
  CHECK(type(first, 1) == BusMode::PV);  // held by the HVDC line
  CHECK(first.bus_data.Vbus[1] == 1.01);
  CHECK(type(second, 1) == BusMode::PQ);
  CHECK(first.hvdc_data.active[0] == 1);
  CHECK(second.hvdc_data.active[0] == 0);
  CHECK(first.bus_data.Vbus[2] == 1.03);  // held by the converter
  CHECK(first.vsc_data.control1_bus_idx[0] == 2);
  CHECK(first.vsc_data.control2_branch_idx[0] == 0);
  CHECK(second.vsc_data.control2_val[0] == 17.0);
  CHECK(type(first, 4) == BusMode::Slack);  // the external grid's
  // 1.04 at 90 degrees is 1.04j. The tolerance is there because the cosine of 90 degrees comes out
  // as a tiny number, not as zero.
  CHECK(std::abs(first.bus_data.Vbus[4] - Complex(0.0, 1.04)) < 1e-12);
  CHECK(type(second, 4) == BusMode::PQ);

  // The 10 MW that the HVDC line brings to this bus aren't part of these sums. At step 1 the
  // external grid is off, so its 3 MW are missing too.
  CHECK(first.get_power_injections()[4] == 12.0);   // -1 + 2 + 3 + 8
  CHECK(second.get_power_injections()[4] == 19.0);  // -11 + 12 + 18
  CHECK(first.get_current_injections()[4] == 4.0);
  CHECK(second.get_current_injections()[4] == 14.0);
  CHECK(second.get_yshunt_bus_pu()[4] == Complex(0.0, 0.15));
  // The controllable shunt comes after the plain one, hence index 1. Its limit is that of all
  // steps, 3 * 10 = 30, not of the two switched in.
  CHECK(second.shunt_data.step[1] == 2);
  CHECK(second.shunt_data.qmax[1] == 30.0);
  CHECK(second.generator_data.p[0] == 17.0);
  CHECK(second.battery_data.e_max[0] == Approx(9.9));
  CHECK(second.fluid_node_data.inflow[0] == 19.0);
  // Levels are scaled by a million on their way into the circuit: 2.0 becomes 2e6.
  CHECK(second.fluid_node_data.max_level[0] == 2e6);
  CHECK(second.fluid_turbine_data.generator_idx[0] == 0);
}

TEST_CASE("branches and injections of every kind reach the circuit") {
  const MultiCircuit grid = every_kind();
  Logger logger;
  NumericalCircuit nc = compile(grid, logger);
  fill_idtags(grid, nc);
  std::set<std::string> compiled;
  // Gathers the idtags of all records that have such a column; the `requires` skips the others
  // while compiling.
  for_each_record([&](const auto& record) {
    const auto& data = nc.*record.data;
    if constexpr (requires { data.idtag; }) compiled.insert_range(data.idtag.to_list());
  });
  // Devices that are neither branches nor injections are passed over, so the list of kinds can be
  // gone through as a whole. A new kind of branch or injection in that list is thereby tested
  // without a change here.
  const auto look_for = [&]<typename Device>(const DeviceList<Device>& list) {
    if constexpr (std::derived_from<Device, BranchParent> || std::derived_from<Device, InjectionParent>) {
      for (const auto& device : list) CHECK_MESSAGE(compiled.contains(device->idtag), device->name);
    }
  };
#define KIND(list, Class, singular, words) look_for(grid.list);
#include "engine/grid/device_kinds.def"
}

TEST_CASE("each column has a device that fills it") {
  MultiCircuit grid = every_kind();
  // Loads and shunts in these two connections are added so that the columns by phase that belong
  // to them get filled as well.
  for (const auto conn : {ShuntConnectionType::Delta, ShuntConnectionType::FloatingStar}) {
    add_load(grid, {.bus = grid.buses[0]})->conn = add_shunt(grid, {.bus = grid.buses[0]})->conn = conn;
  }
  const auto compile_over = [&](int first) {
    // Each column is marked before the records are filled. Done twice with different marks, an
    // element that was filled is the same in both circuits, and one that was left alone differs.
    Compilation compilation(grid, {.fill_three_phase = true});
    for_each_record([&]<typename Data, typename Devices>(const Record<Data, Devices>& record) {
      for_each_field<Data>([&](const auto& field) { mark(compilation.circuit.*record.data.*field.column, first); });
    });
    Logger logger;
    compilation.fill_records(logger, 0);
    return compilation.circuit;
  };
  const NumericalCircuit a = compile_over(10);
  const NumericalCircuit b = compile_over(21);  // differs where nothing was filled in

  std::string forgotten;
  for_each_record([&]<typename Data, typename Devices>(const Record<Data, Devices>& record) {
    for_each_field<Data>([&]<typename F>(const F& field) {
      // Columns of these two sorts aren't expected to be filled by a device, so they are left out.
      if (F::holds == Holds::Origins || F::holds == Holds::BusTotals) return;
      const auto& column = a.*record.data.*field.column;
      const auto& other = b.*record.data.*field.column;
      bool is_filled = std::is_same_v<decltype(column), const TextColumn&>;  // names are there from the start
      // One equal element is enough for a column to count as filled. A column without elements
      // counts as forgotten, so `every_kind` has to bring a device for it.
      for (std::size_t i = 0; i < column.size(); ++i) is_filled = is_filled || same(column[i], other[i]);
      if (!is_filled) forgotten += zelk::format(" {}.{}", record.name, field.name);
    });
  });
  // The comparison is exact, including order and blanks. A new column that no device fills makes
  // the case fail until something fills it or it is named here.
  const std::string of_no_device_alone =
      " active_branch_data.m_taps active_branch_data.tau_taps hvdc_data.dc hvdc_data.Pt"
      " shunt_data.q_share vsc_data.dc bus_data.set_points";
  CHECK(forgotten == of_no_device_alone);
}

TEST_CASE("what regulates what may change with the step") {
  MultiCircuit grid = two_buses(2);
  const auto first = grid.buses[0];
  const auto second = grid.buses[1];
  const auto third = add_bus(grid, {.name = "B3"});
  // At step 0 the generator holds its own bus, B2, which is PV. At step 1 it holds B3 from afar:
  // B2 keeps its power alone and becomes P, and B3 becomes PQV.
  add_generator(grid, {.bus = second})->control_bus.set(1, third);
  const auto transformer = add_transformer(grid, {.bus_from = first, .bus_to = third, .x = 0.1});
  transformer->regulation_bus = third;
  transformer->tap_module_control_mode.set(1, TapModuleControl::Vm);
  Logger logger;
  using enum BusMode;
  CHECK(compile(grid, logger, 0).bus_data.bus_types == std::vector{Slack, PV, PQ});
  CHECK(compile(grid, logger, 1).bus_data.bus_types == std::vector{Slack, P, PQV});
  CHECK_FALSE(compile(grid, logger, 0).active_branch_data.any_pf_control);
  CHECK(compile(grid, logger, 1).active_branch_data.any_pf_control);
  // No other bus is made slack in its place.
  first->is_slack.set(1, false);
  CHECK(compile(grid, logger, 1).bus_data.bus_types[0] == PQ);
}

TEST_CASE("what is compiled step by step reports and forgets as a fresh start does") {
  MultiCircuit grid = three_bus_ring(3);
  // The devices below are chosen to change what is reported or who regulates bus 1 from step to
  // step: the transformer does so at step 1, and the last generator at step 2, having been off at
  // step 1.
  add_generator(grid, {.bus = grid.buses[1], .vset = 0.0})->use_kw = true;
  const auto regulator =
      add_transformer(grid, {.name = "T1", .bus_from = grid.buses[0], .bus_to = grid.buses[1], .x = 0.1, .vset = 1.03});
  regulator->tap_module_control_mode.set(1, TapModuleControl::Vm);
  const auto unit = add_generator(grid, {.bus = grid.buses[2], .P = 5.0});
  unit->active.set(1, false);
  unit->control_bus.set(2, grid.buses[1]);
  grid.loads[0]->P.set(2, 7.0);
  for (const CompileOptions& options :
       {CompileOptions{}, CompileOptions{.use_stored_guess = true, .fill_three_phase = true}}) {
    StepCompiler compiler(grid, options);
    // Backwards and then forwards, so that each step but the first follows a different one.
    for (const std::size_t t : {2, 1, 0, 1, 2}) {
      CAPTURE(t);
      Logger logger;
      Logger fresh;
      const NumericalCircuit expected = compile(grid, fresh, t, options);
      // A copy compiles the step first. If it shared state with the compiler it was made from, the
      // second compilation below could differ.
      check_same(StepCompiler(compiler).compile(logger, t), expected);
      logger.entries.clear();
      check_same(compiler.compile(logger, t), expected);
      // The findings must be neither repeated nor lost when the compiler has seen the step before.
      // The REQUIRE keeps the loop within both lists.
      REQUIRE(logger.entries.size() == fresh.entries.size());
      for (std::size_t i = 0; i < logger.entries.size(); ++i) CHECK(logger.entries[i].msg == fresh.entries[i].msg);
    }
  }
}

TEST_CASE("a step beyond the grid's last one is refused") {
  Logger logger;
  CHECK_THROWS_AS(compile(two_buses(2), logger, 2), std::out_of_range);
  // A grid without time steps still has step 0 to compile.
  CHECK_NOTHROW(compile(empty_grid(0), logger, 0));
}

TEST_CASE("devices without a bus of the grid do nothing") {
  MultiCircuit grid = two_buses();
  const auto elsewhere = std::make_shared<Bus>();
  // A missing bus and a bus of another place have to come out alike: index -1, no power and no
  // voltage held.
  for (const auto& bus : {std::shared_ptr<Bus>(), elsewhere}) {
    add_load(grid, {.bus = bus, .P = 1.0, .Q = 1.0});
    add_generator(grid, {.bus = bus, .P = 1.0, .vset = 1.1});
    add(grid, grid.external_grids, ExternalGridArgs{.bus = bus, .mode = ExternalGridMode::VD});
    add(grid, grid.controllable_shunts, ControllableShuntArgs{.bus = bus, .vset = 1.1});
  }
  add_transformer(grid, {.bus_to = grid.buses[1], .HV = 5.0, .LV = 5.0});
  add(grid, grid.hvdc_lines, HvdcLineArgs{.bus_from = grid.buses[1]});
  add(grid, grid.vscs, VscArgs{.bus_to = grid.buses[1]});

  Logger logger;
  const NumericalCircuit circuit = compile(grid, logger);
  // Four devices for each of the two buses are 8, and the transformer, the HVDC line and the
  // converter, each with one end missing, make 11.
  CHECK(logger.entries.size() == 11);  // one for each of them
  CHECK(arma::all(circuit.load_data.bus_idx == -1));
  CHECK(arma::all(circuit.generator_data.bus_idx == -1));
  CHECK(arma::all(circuit.get_power_injections() == Complex(0.0)));
  // The external grids in mode VD would make their bus slack, and the set points of 1.1 would show
  // in `Vbus`, if a device without a bus were placed anywhere.
  CHECK(circuit.bus_data.bus_types == std::vector{BusMode::Slack, BusMode::PQ});
  CHECK(arma::all(circuit.bus_data.Vbus == Complex(1.0)));
  CHECK(circuit.passive_branch_data.active[1] == 0);
  CHECK(circuit.hvdc_data.active[0] == 0);
  CHECK(circuit.vsc_data.active[0] == 0);

  add_line(grid, {.name = "stray", .bus_from = grid.buses[0], .bus_to = elsewhere});
  // A branch that ends at a bus outside the grid isn't turned off like one that lacks an end:
  // compiling throws.
  CHECK_THROWS_AS(compile(grid, logger), std::out_of_range);
}

TEST_CASE("powers in kW are brought to MW before they are summed") {
  MultiCircuit grid = two_buses();
  const auto bus = grid.buses[1];
  add_load(grid, {.bus = bus, .P = 1000.0, .Q = 500.0})->use_kw = true;
  add_generator(
      grid, {.bus = bus, .P = 2000.0, .Q = 100.0, .is_controlled = false, .Qmax = 3000.0, .Snom = 4000.0, .Cost = 5.0})
      ->use_kw = true;
  add(grid, grid.controllable_shunts,
      ControllableShuntArgs{.bus = bus, .b_per_step = 1000.0, .B = 1000.0, .control_mode = ShuntControlMode::Locked})
      ->use_kw = true;
  Logger logger;
  const NumericalCircuit circuit = compile(grid, logger);
  CHECK(circuit.load_data.S[0] == Complex(1.0, 0.5));
  CHECK(circuit.generator_data.p[0] == 2.0);
  CHECK(circuit.generator_data.qmax[0] == 3.0);
  // The cost isn't scaled along with the powers and stays at 5.
  CHECK(circuit.generator_data.cost_1[0] == 5.0);
  CHECK(circuit.shunt_data.b_steps[0] == std::vector{1.0});
  CHECK(circuit.bus_data.installed_power[1] == 4.0);
  CHECK(circuit.bus_data.srap_available_power[1] == 2.0);
  // The generator doesn't control its voltage, so its reactive power is fixed like that of the
  // load: 0.1 - 0.5 = -0.4. The locked shunt counts as fixed in the same way.
  CHECK(circuit.bus_data.q_fixed[1] == Approx(-0.4));
  CHECK(circuit.bus_data.b_fixed[1] == 1.0);
}

TEST_CASE("resistances follow temperature and tolerance") {
  MultiCircuit grid = two_buses();
  grid.lines[0]->R = 0.1;
  grid.lines[0]->alpha = 0.004;
  grid.lines[0]->temp_oper.fill(70.0);
  grid.lines[0]->tolerance = 10.0;
  struct Row {
    CompileOptions options;
    double R;
  };
  // 70 degrees are 50 above the base of 20, so R grows by 0.004 * 50 = 20 % to 0.12. The tolerance
  // of 10 % gives 0.1 * 0.9 = 0.09 at the lower end. Both together multiply: 0.12 * 1.1 = 0.132.
  for (const auto& [options, R] :
       {Row{{}, 0.1}, Row{{.apply_temperature = true}, 0.12},
        Row{{.branch_tolerance_mode = BranchImpedanceMode::Lower}, 0.09},
        Row{{.apply_temperature = true, .branch_tolerance_mode = BranchImpedanceMode::Upper}, 0.132}}) {
    Logger logger;
    CHECK(compile(grid, logger, 0, options).passive_branch_data.R[0] == Approx(R));
  }
}

TEST_CASE("a three-winding transformer that is off takes its windings along") {
  MultiCircuit grid = two_buses();
  const auto transformer = add(grid, grid.transformer_3ws,
                               Transformer3WArgs{.bus1 = grid.buses[0], .bus2 = grid.buses[1], .bus3 = grid.buses[1]});
  // The star and the windings are put into the grid by hand. The star becomes bus 2, and the
  // windings become branches 1 to 3 after the line of `two_buses`.
  grid.buses.push_back(transformer->bus0());
  for (const auto& winding : transformer->windings()) grid.windings.push_back(winding);
  transformer->winding2()->active.fill(false);
  Logger logger;
  CHECK(arma::all(compile(grid, logger).passive_branch_data.active == Flags{1, 1, 0, 1}));
  // The windings' own series stay as they are; the transformer's state overrides them. The star
  // goes off too, as no running winding ends at it.
  transformer->active = false;
  const NumericalCircuit circuit = compile(grid, logger);
  CHECK(arma::all(circuit.passive_branch_data.active == Flags{1, 0, 0, 0}));
  CHECK(arma::all(circuit.bus_data.active == Flags{1, 1, 0}));
}

TEST_CASE("a star is there at the steps at which a winding ends at it") {
  MultiCircuit grid = two_buses(3);
  const auto transformer =
      std::make_shared<TransformerNW>(TransformerNWArgs{.nt = 3, .buses = {grid.buses[0], grid.buses[1]}});
  grid.add_transformer_nw(transformer, true);
  for (const auto& winding : transformer->windings()) {
    winding->X = 0.1;
    winding->active.set(1, false);
  }
  StepCompiler compiler(grid, {});
  Logger logger;
  // The star is bus 2. It is off at step 1, when both windings are, and has to come back at step 2
  // although the same compiler has just turned it off.
  for (const std::size_t t : {0, 1, 2}) CHECK(compiler.compile(logger, t).bus_data.active[2] == (t == 1 ? 0 : 1));
}

TEST_CASE("per-phase data of loads and shunts") {
  MultiCircuit grid = two_buses();
  const auto bus = grid.buses[1];
  const auto balanced = add_load(grid, {.bus = bus, .P = 3.0});
  // A value by phase takes the place of the total: 2 on phase 1 and nothing on the others, not 3 /
  // 3 on each. The neutral, at index 0, carries the current back and gets -2.
  const auto single_phase = add_load(grid, {.bus = bus, .P = 3.0, .p1 = 2.0});
  single_phase->conn = ShuntConnectionType::NeutralStar;
  const auto delta = add_shunt(grid, {.bus = bus, .G = 9.0});
  delta->conn = ShuntConnectionType::Delta;

  Logger logger;
  const NumericalCircuit circuit = compile(grid, logger, 0, {.fill_three_phase = true});
  CHECK(std::ranges::equal(circuit.load_data.S_star_3ph[0], PhaseVector{0.0, 1.0, 1.0, 1.0}));
  CHECK(std::ranges::equal(circuit.load_data.S_star_3ph[1], PhaseVector{-2.0, 2.0, 0.0, 0.0}));
  const PhaseMatrix& Y = circuit.shunt_data.Y_3ph[0];
  // A total of 9 in delta makes 9 / 9 = 1 between each two phases, as each branch sees the square
  // root of 3 times the phase voltage. Two branches meet at a phase, which gives 2 on the diagonal
  // and -1 beside it. The neutral isn't connected.
  CHECK(Y(1, 1) == 2.0);
  CHECK(Y(1, 3) == -1.0);
  CHECK(arma::all(Y.col(0) == Complex(0.0)));
  CHECK(circuit.passive_branch_data.phA[0] == 1);
  CHECK(std::abs(circuit.passive_branch_data.Yft_3ph[0](1, 1) + 1.0 / Complex(0.01, 0.1)) < 1e-9);
  // Without the option the columns by phase stay empty, so they may not be read after a balanced
  // compilation.
  CHECK(compile(grid, logger).load_data.S_star_3ph.empty());
}

TEST_CASE("fluid limits are repaired and missing partners reported") {
  MultiCircuit grid = two_buses();
  const auto path = add(grid, grid.fluid_paths, FluidPathArgs{.name = "river", .min_flow = 2.0, .max_flow = 1.0});
  Logger logger;
  // The path's limits are already the wrong way round here, but without a reservoir the path isn't
  // compiled and so isn't reported either.
  CHECK(compile(grid, logger).fluid_path_data.nelm == 0);  // a grid without reservoirs has no fluid side
  CHECK_FALSE(logger.has_logs());

  const auto lake = add(grid, grid.fluid_nodes, FluidNodeArgs{.name = "lake", .min_level = 2.0, .max_level = 1.0});
  path->source = lake;
  add(grid, grid.fluid_pumps, FluidInjectionArgs{.name = "pump", .plant = lake});
  const NumericalCircuit circuit = compile(grid, logger);
  // In both repairs the upper limit is raised to the lower one, for the level as for the flow: 1
  // becomes 2, scaled by a million for the level. The pump without a generator gets -1.
  CHECK(circuit.fluid_node_data.max_level[0] == 2e6);
  CHECK(circuit.fluid_path_data.max_flow[0] == 2.0);
  CHECK(circuit.fluid_pump_data.generator_idx[0] == -1);
  std::vector<std::string> messages;
  for (const auto& entry : logger.entries) messages.push_back(entry.msg);
  // Nodes come first, then injections, then paths. The first compilation left the logger empty, so
  // these are the findings of the second alone.
  CHECK(messages == std::vector<std::string>{"Fluid node max_level lower than min_level",
                                             "Fluid injection generator not found", "Fluid path target not found",
                                             "Fluid path max_flow lower than min_flow"});
}

// A contingency gives what the power flow gives for the same grid with these devices switched off. Shown for every
// single device and many pairs, on small grids drawn at random.

#include <doctest/doctest.h>

#include <random>

#include "engine/core/format.hpp"
#include "engine/devices/dc_line.hpp"
#include "engine/devices/vsc.hpp"
#include "engine/simulations/contingencies/run_contingencies.hpp"
#include "engine/simulations/power_flow/multi_island_pf.hpp"
#include "engine/simulations/power_flow/power_flow.hpp"
#include "tests/simulations/power_flow/converter_controls.hpp"

using namespace zelk;
using namespace zelk::test;

namespace {

/// The set points that an event scales, which leaves a device part of its power.
template <typename Device>
std::vector<Profile<double>*> power_of(Device& device) {
  // Any type derived from these bases is covered too, and a device gets the set points of the
  // first match only.
  if constexpr (std::is_base_of_v<Generator, Device>) return {&device.P};
  if constexpr (std::is_base_of_v<LoadParent, Device>) return {&device.P, &device.Q};
  if constexpr (std::is_same_v<HvdcLine, Device>) return {&device.Pset};
  // Devices without such a set point have no half to lose, so add_group lets them fail as a whole.
  return {};
}

/// A meshed grid with double lines, spurs and several kinds of devices, and ways to switch each of them.
class RandomGrid {
 public:
  struct Device {
    std::string name;
    std::string idtag;
    // Points into the device that the grid owns, as do the set points below, so switching here
    // changes the grid itself.
    Profile<bool>* active;
    std::vector<Profile<double>*> power;
  };

  /// A device loses half its power, or all.
  struct Event {
    // Points into the list of devices, which must not grow once there are groups.
    const Device* device;
    bool leaves_half;

    void happen() const {
      // Takes the value of the first step for all steps, so it suits only profiles that are
      // constant. A device that fails entirely keeps its set points and is just switched off.
      for (Profile<double>* power : device->power) power->fill(power->get(0) * (leaves_half ? 0.5 : 1.0));
      if (!leaves_half) device->active->fill(false);
    }
    void end() const {
      // Halving and doubling are exact in binary floating point, so the grid gets back the very
      // same values. This holds even for a pair that drew one device twice: 8 MW go to 4 and 2,
      // then back to 4 and 8.
      for (Profile<double>* power : device->power) power->fill(power->get(0) * (leaves_half ? 2.0 : 1.0));
      device->active->fill(true);
    }
  };

  MultiCircuit grid = empty_grid();
  std::vector<Device> devices;

  explicit RandomGrid(unsigned seed) : random_(seed) {
    // Gives 4 to 8 buses. The code below counts on buses 0 to 3 being there.
    const std::size_t n = 4 + pick(5);
    for (std::size_t i = 0; i < n; ++i) {
      // One grid in five starts without this slack bus, so grids that have none at all get their
      // turn too.
      add_bus(grid, {.name = zelk::format("B{}", i), .is_slack = i == 0 && chance(0.8)});
      // Joining each bus to one before it leaves no bus apart. The connections that follow add the
      // meshes, and those buses that get none remain spurs.
      if (i > 0) connect(grid.buses[pick(i)], grid.buses[i]);
    }
    for (std::size_t i = 0; i < n / 2; ++i) connect(grid.buses[pick(n)], grid.buses[pick(n)]);
    for (const auto& bus : std::vector(grid.buses.begin(), grid.buses.end())) add_units(bus);
    // Makes sure that the first bus, which is mostly the slack bus, has a machine.
    add_machine(grid.buses[0]);
    if (chance(0.3)) add_closed_switch();
    if (chance(0.3)) add_link(grid.buses[3]);
    if (chance(0.2)) grid.buses[3]->is_slack.fill(true);
    if (chance(0.3)) add_island();
    // Comes last, so that any bus a machine picked to regulate is an AC bus.
    if (chance(0.3)) add_dc_grid();
  }

  /// Contingency groups of one device each, and of pairs.
  void add_groups(std::size_t pairs) {
    // Must run after the grid is complete, since the groups keep pointers to its devices.
    for (const Device& device : devices) add_group({&device});
    for (std::size_t i = 0; i < pairs; ++i) add_group({&devices[pick(devices.size())], &devices[pick(devices.size())]});
  }

  // Entry c belongs to contingency group c of the grid and to column c of the results, so groups
  // may be added by add_group only.
  std::vector<std::vector<Event>> groups;

 private:
  double between(double low, double high) {
    // The standard fixes the numbers of this generator, but not those of its distributions.
    // Scaling them by hand gives the same values with every standard library.
    return low + (high - low) * static_cast<double>(random_()) / static_cast<double>(std::mt19937::max());
  }
  bool chance(double probability) { return between(0.0, 1.0) < probability; }
  // The count must not be zero.
  std::size_t pick(std::size_t n) { return random_() % n; }

  template <typename Device>
  void note(const std::shared_ptr<Device>& device) {
    // The running number makes each name unique, which is needed to find an outage in the log by
    // its name.
    device->name = zelk::format("{}{}", device_type_to_text(device->device_type), devices.size());
    devices.push_back({device->name, device->idtag, &device->active, power_of(*device)});
  }

  void connect(const std::shared_ptr<Bus>& from, const std::shared_ptr<Bus>& to) {
    // Two random picks may hit the same bus, and such a draw is simply dropped.
    if (from == to) return;
    const double x = between(0.02, 0.2);
    if (chance(0.3)) {
      const auto transformer = add_transformer(grid, {.bus_from = from,
                                                      .bus_to = to,
                                                      .HV = chance(0.5) ? 10.0 : 10.3,
                                                      .LV = 10.0,
                                                      .r = x / 10,
                                                      .x = x,
                                                      .tap_module = between(0.95, 1.05),
                                                      .tap_phase = chance(0.3) ? 0.05 : 0.0});
      // Noted before the returns below, so that it can fail whatever it regulates.
      note(transformer);
      if (chance(0.2)) {
        transformer->tap_phase_control_mode.fill(any_mode<TapPhaseControl>(random_));
        transformer->Pset.fill(between(-10.0, 10.0));
      }
      // Four out of five transformers end here and keep their tap module fixed.
      if (!chance(0.2)) return;
      transformer->tap_module_control_mode.fill(any_mode<TapModuleControl>(random_));
      transformer->regulation_bus = to;
      transformer->vset.fill(1.01);
    } else {
      const int circuits = chance(0.3) ? 2 : 1;
      // Both circuits have the same data but are noted one by one, so either can fail while the
      // other carries on.
      for (int i = 0; i < circuits; ++i) note(add_line(grid, {.bus_from = from, .bus_to = to, .r = x / 10, .x = x}));
    }
  }

  void add_machine(const std::shared_ptr<Bus>& bus) {
    const auto machine = add_generator(grid, {.bus = bus,
                                              .P = between(0, 30),
                                              .Q = 5.0,
                                              .vset = between(0.99, 1.02),
                                              .Qmin = -50.0,
                                              .Qmax = 50.0,
                                              .Snom = between(10, 90),
                                              .control_mode = any_mode<GeneratorControlMode>(random_)});
    note(machine);
    // One machine in ten regulates a bus drawn from all that exist by now. It may be its own, or
    // one that an outage cuts off.
    if (chance(0.1)) machine->control_bus.fill(grid.buses[pick(grid.buses.size())]);
  }

  // Machines are added for as long as the draw succeeds, so a bus may have several of them: at
  // least one in 30 % of the cases, at least two in 9 %.
  void add_units(const std::shared_ptr<Bus>& bus) {
    if (chance(0.7)) {
      // Both parts that depend on the voltage are on or off together.
      const double by_voltage = chance(0.3) ? 3.0 : 0.0;
      note(add_load(grid, {.bus = bus, .G = by_voltage, .Ir = by_voltage, .P = between(0, 20), .Q = between(0, 5)}));
    }
    while (chance(0.3)) add_machine(bus);
    if (chance(0.2)) note(add_shunt(grid, {.bus = bus, .G = 2.0, .B = 3.0}));
    if (chance(0.1)) {
      note(add(grid, grid.controllable_shunts,
               ControllableShuntArgs{.bus = bus,
                                     .number_of_steps = 4,
                                     .b_per_step = 5.0,
                                     .vmin = 0.98,
                                     .vmax = 1.02,
                                     .control_mode = any_mode<ShuntControlMode>(random_)}));
    }
    if (chance(0.1)) {
      note(add(grid, grid.batteries,
               BatteryArgs{.bus = bus,
                           .P = 5.0,
                           .Qmin = -20.0,
                           .Qmax = 20.0,
                           .Snom = 20.0,
                           .Q = 2.0,
                           .control_mode = any_mode<GeneratorControlMode>(random_)}));
    }
    if (chance(0.1)) note(add(grid, grid.static_generators, StaticGeneratorArgs{.bus = bus, .P = 5.0}));
  }

  void add_closed_switch() {
    const auto behind = add_bus(grid, {.name = "behind"});
    // Drawn from buses 0 to 2, so it is never bus 3, where the other connection of the new bus
    // ends. With the switch open, that bus still has a way to the grid.
    const auto before = grid.buses[pick(3)];
    note(add(grid, grid.switches, SwitchArgs{.bus_from = before, .bus_to = behind}));
    if (chance(0.5)) connect(before, behind);
    connect(behind, grid.buses[3]);
    note(add_load(grid, {.bus = behind, .P = 7.0}));
  }

  /// An island that gets power over an HVDC line. It may have a source of its own, or several, or none.
  void add_island() {
    // Neither bus is a slack bus in 0.5 * 0.7 = 35 % of the cases, which leaves the island without
    // a reference of its own.
    const auto first = add_bus(grid, {.name = "C0", .is_slack = chance(0.5)});
    const auto second = add_bus(grid, {.name = "C1", .is_slack = chance(0.3)});
    connect(first, second);
    // The second connection keeps the island whole when a single branch fails.
    connect(first, second);
    add_units(first);
    add_units(second);
    // The only tie to the main grid, and no AC branch. Its outage leaves the island to its own
    // units.
    add_link(second);
  }

  void add_link(const std::shared_ptr<Bus>& to) {
    // The set point lies well below the rate, so half of it or all of it can be lost without the
    // limit playing a part.
    const HvdcLineArgs args{.bus_from = grid.buses[1],
                            .bus_to = to,
                            .rate = 50.0,
                            .pset = 8.0,
                            .r = 0.05,
                            .control_mode = any_mode<HvdcControlType>(random_),
                            .angle_droop = 2.0};
    note(add(grid, grid.hvdc_lines, args));
  }

  /// It takes power from one bus, and hands it on to one or two others.
  void add_dc_grid() {
    using enum ConverterControlType;
    const auto hub = add_bus(grid, {.name = "DC0", .is_dc = true});
    // The bound is drawn again before each pass. The passes for 0 and 1 always run, the one for 2
    // in half of the cases and the one for 3 never, so there are two or three converters.
    for (std::size_t i = 0; i < 2 + pick(2); ++i) {
      // The first converter stands at the hub itself, and each further one at a DC bus of its own
      // behind a cable.
      auto end = hub;
      if (i > 0) {
        end = add_bus(grid, {.name = zelk::format("DC{}", i), .is_dc = true});
        note(add(grid, grid.dc_lines, DcLineArgs{.bus_from = hub, .bus_to = end, .r = 0.01}));
      }
      const auto any = [&](ConverterSide side) {
        return any_control(side, random_, [&](double low, double high) { return between(low, high); });
      };
      // The first converter holds the DC voltage, so the DC grid has at least one that does. The
      // others take any control of the active side.
      const auto first = i == 0 ? ConverterControl{Vm_dc, 1.0} : any(ConverterSide::Active);
      const auto second = any(ConverterSide::Reactive);
      note(add(grid, grid.vscs,
               VscArgs{.bus_from = end,
                       .bus_to = grid.buses[pick(4)],
                       .control1 = first.type,
                       .control2 = second.type,
                       .control1_val = first.value,
                       .control2_val = second.value,
                       .control1_val_droop = 5.0,
                       .control2_val_droop = 5.0}));
    }
    if (chance(0.3)) note(add_load(grid, {.bus = hub, .P = 3.0}));
  }

  void add_group(const std::vector<const Device*>& members) {
    const auto group = add(grid.contingency_groups, "");
    // The reference stays valid because the list of groups doesn't grow again within this call.
    std::vector<Event>& events = groups.emplace_back();
    for (const Device* device : members) {
      events.push_back({device, !device->power.empty() && chance(0.3)});
      ContingencyArgs args{.device_idtag = device->idtag, .group = group};
      // These 50 % are what remains, and must match the factor of 0.5 by which the event scales
      // the set points.
      if (events.back().leaves_half) args.prop = ContingencyOperationTypes::PowerPercentage, args.value = 50.0;
      add(grid.contingencies, args);
      // Names end in a space, which is part of the name wherever the log is searched for it.
      group->name += (events.back().leaves_half ? "half " : "") + device->name + " ";
    }
  }

  std::mt19937 random_;
};

NumericPowerFlowResults solve(const MultiCircuit& grid, const PowerFlowOptions& options) {
  Logger logger;
  // The same options drive both the compilation and the solution, so the reference sees the grid
  // as a study with these options does.
  return multi_island_pf_nc(compile(grid, logger, 0, compile_options_for(options)), options);
}

NumericPowerFlowResults solve_after(const std::vector<RandomGrid::Event>& events, const MultiCircuit& grid,
                                    const PowerFlowOptions& options) {
  // The events change the grid through their own pointers, although it is const here. They must
  // belong to this very grid, and they are undone before the results return.
  for (const auto& event : events) event.happen();
  NumericPowerFlowResults results = solve(grid, options);
  for (const auto& event : events) event.end();
  return results;
}

/// Looks at every contingency of the results, and says where it differs from the power flow.
std::string find_difference(RandomGrid& random, const PowerFlowOptions& options,
                            const ContingencySnapshotResults& results, double tolerance) {
  for (std::size_t c = 0; c < random.groups.size(); ++c) {
    // The study has seen the whole grid and only its contingencies, while this compiles the grid
    // anew with the devices off or scaled down.
    const NumericPowerFlowResults expected = solve_after(random.groups[c], random.grid, options);
    const std::string& name = random.grid.contingency_groups[c]->name;
    // The log is where a study tells that an outage has no solution, under the name of the group
    // and the time step.
    const bool is_named = std::ranges::any_of(results.logger.entries, [&](const LogEntry& entry) {
      return entry.msg == "An outage has no solution" && entry.device == name + "@t=0";
    });
    // Equal values mean that the two disagree: either the study gave up where the power flow
    // converges, or it claims a solution where there is none.
    if (is_named == expected.converged) return zelk::format("{}converged: {}", name, expected.converged);
    // Both agree that there is no solution, so there are no flows to compare.
    if (!expected.converged) continue;
    // Looked at before the flows, since other voltages explain other flows and make the better
    // message. Linear studies leave the voltages empty.
    if (!results.voltage.empty() && arma::abs(expected.V - results.voltage.col(c)).max() > 1e-6) {
      return name + "ends at other voltages";
    }
    // Only active power is compared. Rows are branches and columns are contingencies.
    const arma::vec difference = arma::abs(arma::real(expected.Sf) - arma::real(results.Sf.col(c)));
    if (difference.max() > tolerance) {
      const auto k = difference.index_max();
      return zelk::format("{}: branch {} carries {} instead of {}", name, k, results.Sf(k, c).real(),
                          expected.Sf[k].real());
    }
    if (results.voltage.empty()) continue;
    const arma::vec apart = arma::abs(expected.V - results.voltage.col(c));
    if (apart.max() > tolerance) return zelk::format("{}: bus {} is {} pu away", name, apart.index_max(), apart.max());
  }
  return "";
}

/// The outages that cut off loads, or ask more of slack buses than their units can, with the power.
std::string name_shortages(const Logger& log) {
  std::string text;
  for (const LogEntry& entry : log.entries) {
    // The shortages are told apart by the text of their messages, so a change of wording there
    // would quietly empty this list.
    const bool is_shortage = entry.msg.contains("cuts off loads") || entry.msg.contains("the slack bus delivers");
    if (is_shortage) text += zelk::format("{} {}\n", entry.device, entry.value);
  }
  return text;
}

}  // namespace

TEST_CASE("A linear study gives what the DC power flow gives with the devices switched off") {
  ContingencyAnalysisOptions options;
  options.contingency_method = ContingencyMethod::PTDF;
  for (unsigned seed = 0; seed < 300; ++seed) {
    RandomGrid random(seed);
    // Adds 40 random pairs to the single outages. These may split the grid, or hit the same device
    // twice.
    random.add_groups(40);
    options.pf_options.distributed_slack = seed % 3 == 0;
    const auto results = run_contingencies_at(random.grid, options, 1);
    // Both sides solve linear equations, so they must agree down to rounding.
    const std::string difference = find_difference(random, options.pf_options, results, 1e-9);
    CHECK_MESSAGE(difference.empty(), "seed ", seed, ": ", difference);
  }
}

TEST_CASE("The worst of all outages of a DC power flow is that of power flows one by one") {
  ContingencyAnalysisOptions options;  // by default
  for (unsigned seed = 0; seed < 100; ++seed) {
    RandomGrid random(seed);
    random.add_groups(10);
    options.pf_options.distributed_slack = seed % 3 == 0;
    options.pf_options.ignore_single_node_islands = seed % 4 == 1;
    // Keeps the flows of each outage, so that the largest can be picked here, while the study
    // below returns only the largest.
    const auto each = run_contingencies_at(random.grid, options, 1);
    const auto worst = run_contingencies(random.grid, options, 1);
    // The maximum runs along each row, over all outages of a branch. Signs are dropped on both
    // sides, as only the size tells which flow is worst.
    const arma::vec difference = arma::max(arma::abs(each.Sf), 1) - arma::abs(worst.max_flows.col(0));
    CHECK_MESSAGE(arma::abs(difference).max() < 1e-9, "seed ", seed);
    // The texts must match in their order as well as in their content.
    CHECK_MESSAGE(name_shortages(each.logger) == name_shortages(worst.logger), "seed ", seed);
  }
}

// Where machines no longer hold a voltage, reactive power takes some active power with it. No linear method knows of
// it.
TEST_CASE("A linear study from an AC power flow comes near those with the devices switched off") {
  ContingencyAnalysisOptions options;
  options.contingency_method = ContingencyMethod::PTDF;
  options.pf_options.solver_type = SolverType::NR;
  std::size_t outages = 0;
  std::size_t off = 0;
  for (unsigned seed = 0; seed < 150; ++seed) {
    RandomGrid random(seed);
    // Single outages only.
    random.add_groups(0);
    const auto results = run_contingencies_at(random.grid, options, 1);
    // Counts those without a solution too, although they can't be off.
    outages += random.groups.size();
    for (std::size_t c = 0; c < random.groups.size(); ++c) {
      const NumericPowerFlowResults expected = solve_after(random.groups[c], random.grid, options.pf_options);
      const arma::vec difference = arma::abs(arma::real(expected.Sf) - arma::real(results.Sf.col(c)));
      // A deviation counts from 1 MW on, which leaves room for what a linear method can't see.
      if (expected.converged && difference.max() > 1.0) ++off;
    }
  }
  // Fewer than one outage in 50 may be off, for example at most 59 out of 3000.
  CHECK(off < outages / 50);
}

TEST_CASE("A study by power flows gives what they give with the devices switched off") {
  ContingencyAnalysisOptions options;
  options.pf_options.solver_type = SolverType::NR;
  for (unsigned seed = 0; seed < 100; ++seed) {
    RandomGrid random(seed);
    random.add_groups(10);
    // The options change with different remainders of the seed, so that they meet in many
    // combinations. Single buses are ignored for odd seeds only, hence never together with
    // control_q.
    options.pf_options.solver_type = seed % 5 == 1 ? SolverType::DC : SolverType::NR;
    options.pf_options.control_q = seed % 2 == 0;
    options.pf_options.distributed_slack = seed % 3 == 0;
    options.pf_options.ignore_single_node_islands = seed % 4 == 1;
    const auto results = run_contingencies_at(random.grid, options, 1);
    // Wider than for the linear study, because an iteration ends within a tolerance and the two
    // sides may start from different points.
    const std::string difference = find_difference(random, options.pf_options, results, 1e-4);
    CHECK_MESSAGE(difference.empty(), "seed ", seed, ": ", difference);
    const auto on_threads = run_contingencies_at(random.grid, options, 3);
    // Compared without any tolerance: how the work is split among threads must not show in a
    // single bit of the flows.
    CHECK_MESSAGE(std::ranges::equal(on_threads.Sf, results.Sf), "seed ", seed, ": threads change the flows");
  }
}

TEST_CASE("a unit holds the voltage of its own bus once an outage leaves no way to the one it regulates") {
  MultiCircuit grid = three_bus_ring();  // one bus holds its voltage by itself, and another one helps it
  add_generator(grid, {.bus = grid.buses[2], .vset = 1.0});
  // This unit stands at bus 1 but regulates bus 2, where the other unit asks for 1.0.
  add_generator(grid, {.bus = grid.buses[1], .P = 10.0, .vset = 1.03})->control_bus.fill(grid.buses[2]);
  const auto group = add(grid.contingency_groups, "the way");
  add(grid.contingencies, ContingencyArgs{.device_idtag = grid.lines[1]->idtag, .group = group});
  ContingencyAnalysisOptions options;
  options.pf_options.solver_type = SolverType::NR;
  const auto results = run_contingencies_at(grid, options, 1);
  // Row 1 is the bus where the unit stands. Its set point shows up there only if it has turned to
  // its own bus.
  CHECK(std::abs(results.voltage(1, 0)) == doctest::Approx(1.03));
}

TEST_CASE("slack buses that an outage leaves alone are ignored where single buses are") {
  MultiCircuit grid = three_bus_ring();
  // They become buses 3 and 4, an island of their own beside the ring.
  for (int i = 0; i < 2; ++i) add_bus(grid, {.name = "alone", .is_slack = true});
  const auto line = add_line(grid, {.bus_from = grid.buses[3], .bus_to = grid.buses[4], .r = 0.01, .x = 0.1});
  const auto group = add(grid.contingency_groups, "the line");
  add(grid.contingencies, ContingencyArgs{.device_idtag = line->idtag, .group = group});
  ContingencyAnalysisOptions options;
  options.pf_options.solver_type = SolverType::NR;
  options.pf_options.ignore_single_node_islands = true;
  const auto results = run_contingencies_at(grid, options, 1);
  // The ring must still be solved, or the zeros below would prove nothing.
  CHECK(results.voltage(2, 0) != 0.0);
  // Ignored buses get exactly zero, although each of them is a slack bus that could stand alone.
  CHECK(results.voltage(3, 0) == 0.0);
  CHECK(results.voltage(4, 0) == 0.0);
}

TEST_CASE("a step without a converter doesn't take over what its neighbour has found with it") {
  MultiCircuit grid = three_bus_ring(8);  // more than a thread studies one by one
  std::shared_ptr<Vsc> converter;
  std::shared_ptr<Bus> before;
  // Builds a DC link between buses 0 and 1. The first converter holds the DC voltage and the
  // second one sets the power, and each pass ties its station to the one before.
  for (std::size_t i = 0; i < 2; ++i) {
    const auto station = add_bus(grid, {.name = "DC", .is_dc = true});
    converter = add(grid, grid.vscs,
                    VscArgs{.bus_from = station,
                            .bus_to = grid.buses[i],
                            .control1 = ConverterControlType::Q_ac,
                            .control2 = i == 0 ? ConverterControlType::Vm_dc : ConverterControlType::P_ac,
                            .control1_val = 0.0,
                            .control2_val = i == 0 ? 1.0 : -10.0});
    if (before) add(grid, grid.dc_lines, DcLineArgs{.bus_from = before, .bus_to = station, .r = 0.01});
    before = station;
  }
  // After the loop this is the converter that sets the power. It is off in step 1 only, between
  // steps that have it.
  converter->active.set(1, false);
  const auto group = add(grid.contingency_groups, "L12");
  add(grid.contingencies, ContingencyArgs{.device_idtag = grid.lines[0]->idtag, .group = group});

  ContingencyAnalysisOptions options;
  options.contingency_method = ContingencyMethod::PTDF;
  options.pf_options.solver_type = SolverType::NR;
  const auto both = run_contingencies(grid, options, 1);
  // Studies step 1 alone, so there is no neighbour from which anything could be taken over.
  const auto second = run_contingencies(grid, options, 1, std::vector<std::uint64_t>{1});
  // Makes sure that there are real flows, since two columns of zeros would be equal as well.
  // Columns go by time step even when only one is studied.
  CHECK(std::abs(second.max_flows(1, 1)) > 1.0);
  CHECK(std::ranges::equal(arma::cx_vec(both.max_flows.col(1)), arma::cx_vec(second.max_flows.col(1))));
}

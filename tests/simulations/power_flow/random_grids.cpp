// Small grids with every kind of device and option, drawn at random. Whatever solver says that it has converged, at
// every bus the outputs balance, every control agrees with the state, and all solvers end at the same state.

#include <doctest/doctest.h>

#include <format>
#include <map>
#include <random>

#include "engine/compiler/compile.hpp"
#include "engine/core/format.hpp"
#include "engine/devices/dc_line.hpp"
#include "engine/devices/switch.hpp"
#include "engine/simulations/power_flow/formulations/power.hpp"
#include "engine/simulations/power_flow/power_flow.hpp"
#include "tests/grids.hpp"
#include "tests/simulations/power_flow/balance.hpp"

using namespace zelk;
using namespace zelk::test;
using Complex = std::complex<double>;

namespace {

/// A grid and how to build it again.
class RandomGrid {
 public:
  MultiCircuit grid = empty_grid();
  PowerFlowOptions options;
  CompileOptions compile_options;
  std::string text;

  // The seed alone decides the grid. The steps below draw from one generator in a fixed order, so
  // a draw that is added, dropped or moved changes what comes after it for the same seed. The
  // network has to stand first, since any_bus picks among the buses that exist.
  explicit RandomGrid(unsigned seed) : random_(seed) {
    text = zelk::format("seed {}\n", seed);
    choose_options();
    add_network();
    // The copy shares its buses with the grid, so devices land on the real ones. It includes the
    // bus behind the switch; the second island does not exist yet and gets its devices in
    // add_second_island.
    for (const auto& bus : std::vector(grid.buses.begin(), grid.buses.end())) add_devices(bus);
    if (chance(0.3)) add_second_island();
  }

 private:
  double between(double low, double high) {
    const double part = static_cast<double>(random_()) / static_cast<double>(std::mt19937::max());
    // Rounding to thousandths lets the text show the drawn value in full. From 0.97 to 1.03 there
    // are 61 possible values, and a part of 0.5 gives 1.0.
    return std::round(1000.0 * (low + part * (high - low))) / 1000.0;
  }
  // The draw comes in thousandths and the comparison is strict, so 0.3 is met by 0.000 to 0.299.
  bool chance(double probability) { return between(0.0, 1.0) < probability; }
  // Gives 0 to n - 1, so n must not be zero.
  std::size_t pick(std::size_t n) { return random_() % n; }
  std::shared_ptr<Bus> any_bus() { return grid.buses[pick(grid.buses.size())]; }

  template <typename... Args>
  void tell(std::format_string<Args...> format, Args&&... args) {
    text += zelk::format(format, std::forward<Args>(args)...) + "\n";
  }

  void choose_options() {
    options.retry_with_other_methods = chance(0.2);
    options.initialize_angles = chance(0.2);
    options.ignore_single_node_islands = chance(0.2);
    if (chance(0.5)) options.tolerance = 1e-10;
    options.control_q = chance(0.7);
    options.distributed_slack = chance(0.4);
    compile_options.control_remote_voltage = chance(0.8);
    compile_options.use_stored_guess = chance(0.1);
    tell("tolerance {}, control_q {}, distributed_slack {}", options.tolerance, options.control_q,
         options.distributed_slack);
    tell("retry_with_other_methods {}, initialize_angles {}, ignore_single_node_islands {}",
         options.retry_with_other_methods, options.initialize_angles, options.ignore_single_node_islands);
    tell("control_remote_voltage {}, use_stored_guess {}", compile_options.control_remote_voltage,
         compile_options.use_stored_guess);
  }

  // Resistance is a fifth of reactance, so x 0.1 comes with r 0.02. About one branch in five gets
  // a drawn tap, and the others use up no number for it.
  void connect(const std::shared_ptr<Bus>& from, const std::shared_ptr<Bus>& to) {
    const double x = between(0.02, 0.12);
    const double tap = chance(0.2) ? between(0.97, 1.03) : 1.0;
    add_transformer(grid, {.bus_from = from, .bus_to = to, .r = x / 5.0, .x = x, .b = 0.01, .tap_module = tap});
    tell("branch {} - {}, x {}, tap {}", from->name, to->name, x, tap);
  }

  void add_network() {
    // Gives 3 to 7 buses, where bus i is also entry i of the list and bears i as its name.
    const std::size_t n = 3 + pick(5);
    for (std::size_t i = 0; i < n; ++i) {
      // Bus 0 is slack without a draw. About one in twenty of the others joins it, which makes the
      // case of several slack buses that check_shares treats apart.
      const bool is_slack = i == 0 || chance(0.05);
      add_bus(grid, {.name = std::to_string(i), .is_slack = is_slack});
      if (is_slack) tell("slack bus {}", i);
      // pick(i) yields a bus from 0 to i - 1, so the new bus hangs on one that is already
      // connected and this network is in one piece whatever is drawn.
      if (i > 0) connect(grid.buses[pick(i)], grid.buses[i]);
    }
    connect(grid.buses[0], grid.buses[n - 1]);
    if (chance(0.3)) {
      const auto beside = any_bus();
      const auto bus = add_bus(grid, {.name = "behind"});
      add(grid, grid.switches, SwitchArgs{.bus_from = beside, .bus_to = bus});
      tell("closed switch {} - behind", beside->name);
    }
  }

  void add_machine(const std::shared_ptr<Bus>& bus) {
    const double range = between(5.0, 60.0);
    const double vset = between(0.99, 1.03);
    const double P = between(0.0, 30.0);
    const double Q = between(-10.0, 10.0);
    const double Snom = between(20.0, 100.0);
    const auto mode = any_mode<GeneratorControlMode>(random_);
    if (chance(0.25)) {
      add(grid, grid.batteries,
          BatteryArgs{.bus = bus,
                      .P = P,
                      .vset = vset,
                      .Qmin = -range,
                      .Qmax = range,
                      .Snom = Snom,
                      .Q = Q,
                      .control_mode = mode});
      tell("battery at {}: P {}, Q {} ±{}, V {}, Snom {}, mode {}", bus->name, P, Q, range, vset, Snom,
           static_cast<int>(mode));
      return;
    }
    const auto machine = add_generator(grid, {.bus = bus,
                                              .P = P,
                                              .Q = Q,
                                              .vset = vset,
                                              .Qmin = -range,
                                              .Qmax = range,
                                              .Snom = Snom,
                                              .Pmax = 100.0,
                                              .control_mode = mode,
                                              .k_droop = between(1.0, 100.0),
                                              .dead_band = 0.005});
    tell("generator at {}: P {}, Q {} ±{}, V {}, Snom {}, mode {}, droop {}", bus->name, P, Q, range, vset, Snom,
         static_cast<int>(mode), machine->k_droop);
    // Only generators that hold a voltage may look at another bus. The pick can also fall on their
    // own bus or, for a machine of the second island, on a bus of the first.
    if (mode == GeneratorControlMode::V && chance(0.2)) {
      const auto target = any_bus();
      machine->control_bus.fill(target);
      tell("  regulates {}", target->name);
    }
  }

  void add_shunt_at(const std::shared_ptr<Bus>& bus) {
    if (chance(0.5)) {
      const double B = between(-5.0, 15.0);
      add_shunt(grid, {.bus = bus, .G = 1.0, .B = B});
      tell("shunt at {}: G 1, B {}", bus->name, B);
      return;
    }
    const double step = between(5.0, 15.0);
    // At least one step wide, so that the B of one step given below lies in the range. A step of
    // 10 and a further 12.5 give ±22.5, although four steps would reach 40.
    const double range = step + between(0.0, 30.0);
    const double vset = between(0.99, 1.03);
    const auto mode = any_mode<ShuntControlMode>(random_);
    add(grid, grid.controllable_shunts,
        ControllableShuntArgs{.bus = bus,
                              .number_of_steps = 4,
                              .b_per_step = step,
                              .B = step,
                              .vset = vset,
                              .vmin = 0.97,
                              .vmax = 1.03,
                              .control_mode = mode,
                              .bmin = -range,
                              .bmax = range});
    tell("controllable shunt at {}: 4 times {}, 0.97 to 1.03, ±{}, V {}, mode {}", bus->name, step, range, vset,
         static_cast<int>(mode));
  }

  void add_devices(const std::shared_ptr<Bus>& bus) {
    if (chance(0.8)) {
      const double P = between(0.0, 40.0);
      const double Q = between(-5.0, 20.0);
      // One draw switches the four voltage-dependent parts together. Their values are fixed, so
      // the text below repeats them and has to follow when they change.
      const bool by_voltage = chance(0.3);
      add_load(grid, {.bus = bus,
                      .G = by_voltage ? 5.0 : 0.0,
                      .B = by_voltage ? -4.0 : 0.0,
                      .Ir = by_voltage ? 3.0 : 0.0,
                      .Ii = by_voltage ? 2.0 : 0.0,
                      .P = P,
                      .Q = Q});
      tell("load at {}: P {}, Q {}{}", bus->name, P, Q, by_voltage ? ", G 5, B -4, Ir 3, Ii 2" : "");
    }
    while (chance(0.4)) add_machine(bus);
    if (chance(0.3)) add_shunt_at(bus);
    if (chance(0.1)) {
      add(grid, grid.static_generators, StaticGeneratorArgs{.bus = bus, .P = 5.0, .Q = 2.0});
      tell("static generator at {}: P 5, Q 2", bus->name);
    }
    if (chance(0.1)) {
      add(grid, grid.current_injections, CurrentInjectionArgs{.bus = bus, .Ir = 4.0, .Ii = -3.0});
      tell("current injection at {}: Ir 4, Ii -3", bus->name);
    }
    if (chance(0.07)) {
      const double Vm = between(0.99, 1.03);
      const auto mode = any_mode<ExternalGridMode>(random_);
      add(grid, grid.external_grids, ExternalGridArgs{.bus = bus, .Vm = Vm, .P = 5.0, .mode = mode});
      tell("external grid at {}: P 5, V {}, mode {}", bus->name, Vm, static_cast<int>(mode));
    }
    if (chance(0.1)) add_hvdc_line(bus, any_bus());
  }

  void add_hvdc_line(const std::shared_ptr<Bus>& from, const std::shared_ptr<Bus>& to) {
    if (from == to) return;
    // At most 20 either way, while the rate is at least 20, so the set point stays within the
    // rate.
    const double P = between(-20.0, 20.0);
    const double rate = between(20.0, 60.0);
    const double V = between(0.99, 1.03);
    add(grid, grid.hvdc_lines,
        HvdcLineArgs{.bus_from = from, .bus_to = to, .rate = rate, .pset = P, .r = 0.05, .Vset_f = V, .Vset_t = V});
    tell("HVDC line {} - {}: P {}, rate {}, V {}", from->name, to->name, P, rate, V);
  }

  void add_second_island() {
    // Picked while the list holds the first island alone, so that the HVDC line below joins the
    // two islands.
    const auto beside = any_bus();
    const auto first = add_bus(grid, {.name = "far"});
    const auto second = add_bus(grid, {.name = "farther"});
    // Neither bus is marked as slack, and no AC branch leads to the first island. Both get a
    // machine for certain, so there is something to supply the load.
    connect(first, second);
    add_machine(first);
    add_machine(second);
    add_load(grid, {.bus = second, .P = 10.0, .Q = 5.0});
    tell("load at farther: P 10, Q 5");
    add_hvdc_line(beside, first);
  }

  std::mt19937 random_;
};

/// Looks at a solution as a planner would who trusts nobody.
class Checker {
 public:
  std::vector<std::string> complaints;

  // The checks run during construction. Circuit, options and results are kept by reference and
  // must outlive the checker, and Vm_ is filled before the body because the checks read it.
  Checker(const NumericalCircuit& nc, const PowerFlowOptions& options, const NumericPowerFlowResults& results)
      : nc_(nc), options_(options), results_(results), Vm_(arma::abs(results.V)) {
    check_balance();
    if (options.distributed_slack) check_shares();
    if (is_dc()) return;
    check_machines(nc.generator_data, results.gen_q);
    check_machines(nc.battery_data, results.battery_q);
    check_shunts();
  }

 private:
  template <typename... Args>
  void complain(std::format_string<Args...> format, Args&&... args) {
    complaints.push_back(zelk::format(format, std::forward<Args>(args)...));
  }

  /// The DC power flow knows no reactive power.
  bool is_dc() const { return options_.solver_type == SolverType::DC; }

  void check_balance() {
    arma::cx_vec left = power_left(nc_, results_);
    for (std::size_t i = 0; i < left.n_elem; ++i) {
      if (is_dc()) left[i].imag(0.0);
      // Negated so that NaN, for which the comparison is false, is a complaint too.
      if (!(std::abs(left[i]) < 1e-6)) {
        complain("bus {} is out of balance by {} + j{}", nc_.bus_data.names[i], left[i].real(), left[i].imag());
      }
    }
  }

  void check_machines(const GeneratorData& machines, const arma::vec& q) {
    for (std::size_t i = 0; i < machines.nelm; ++i) {
      const auto bus = machines.bus_idx[i];
      switch (machines.control_mode[i]) {
        case GeneratorControlMode::Q:
          check_reactive_power(machines, i, q[i], machines.q[i]);
          break;
        case GeneratorControlMode::QVDroop: {
          const double off = machines.v[i] - Vm_[bus];
          // Takes the dead band off the deviation and restores its sign. With a set point of 1.02,
          // a voltage of 1.00, a band of 0.005, a droop of 10 and a qmax of 40, 0.015 is left and
          // 10 * 0.015 * 40 = 6 is asked. At 1.017 the deviation is inside the band and nothing is
          // asked.
          const double beyond = std::copysign(std::max(std::abs(off) - machines.dead_band[i], 0.0), off);
          const double asked = machines.k_droop[i] * beyond * machines.qmax[i];
          check_reactive_power(machines, i, q[i], std::clamp(asked, machines.qmin[i], machines.qmax[i]));
          break;
        }
        case GeneratorControlMode::V:
          if (options_.control_q) check_voltage(machines, i, q[i]);
      }
    }
  }

  /// At a slack bus all machines deliver what is missing.
  void check_reactive_power(const GeneratorData& machines, std::size_t i, double q, double asked) {
    const auto bus = machines.bus_idx[i];
    if (nc_.bus_data.bus_types[bus] == BusMode::Slack || is_exempt(bus)) return;
    if (std::abs(q - asked) < 1e-3) return;
    complain("{} at bus {} gives {} in place of {}", machines.names[i], nc_.bus_data.names[bus], q, asked);
  }

  /// A machine gives up its voltage at the end of its range, and only on the side that the voltage leaves open.
  void check_voltage(const GeneratorData& machines, std::size_t i, double q) {
    const auto bus = machines.bus_idx[i];
    const BusMode type = nc_.bus_data.bus_types[bus];
    if ((type != BusMode::PV && type != BusMode::P) || is_exempt(bus)) return;
    // A machine at a PV bus answers for its own bus, one at a P bus for the bus that it controls,
    // and there only while that bus is PQV.
    const auto target = type == BusMode::P ? machines.controllable_bus_idx[i] : bus;
    if (target < 0 || (type == BusMode::P && nc_.bus_data.bus_types[target] != BusMode::PQV)) return;
    // Measured against the set point compiled for the bus, not the machine's own v, since machines
    // at one bus may differ in theirs.
    const double off = Vm_[target] - std::abs(nc_.bus_data.Vbus[target]);
    // The tolerance is per unit, so Sbase turns it into the unit of q. With 1e-10 and an Sbase of
    // 100 the margin is 2e-8.
    const double open = 2.0 * options_.tolerance * nc_.Sbase;
    const bool is_at_top = q > machines.qmax[i] - open;
    const bool is_at_bottom = q < machines.qmin[i] + open;
    const bool leaves_range = q > machines.qmax[i] + open || q < machines.qmin[i] - open;
    // Too low a voltage is accepted only at qmax, too high a one only at qmin. With a range of
    // ±40, a voltage 0.01 below its set point passes at q = 40 and is a complaint at 39.
    if (leaves_range || (off < -1e-6 && !is_at_top) || (off > 1e-6 && !is_at_bottom)) {
      complain("{} at bus {} gives {} of {} to {}, its voltage is off by {}", machines.names[i],
               nc_.bus_data.names[bus], q, machines.qmin[i], machines.qmax[i], off);
    }
  }

  /// The bus became slack for want of a marked one in its island, or the log says why it does not hold the voltage, or
  /// that a unit without influence has left it to others with their own set point.
  bool is_exempt(arma::sword bus) const {
    const std::string name = nc_.bus_data.names[bus];
    // The prefix covers both buses of the second island, so another bus named like this would be
    // exempt as well. Balance does not ask here and is demanded at these buses too.
    return name.starts_with("far") || std::ranges::any_of(results_.logger.entries, [&](const LogEntry& entry) {
             return entry.severity == LogSeverity::Warning && (entry.device == name || entry.expected_value == name);
           });
  }

  void check_shunts() {
    const ShuntData& shunts = nc_.shunt_data;
    for (std::size_t i = 0; i < shunts.nelm; ++i) {
      const auto bus = shunts.bus_idx[i];
      // Turns the delivered power back into a susceptance, as a shunt gives -B times the squared
      // voltage. For a B of 10 at 0.98, shunt_q is -9.604 and the division returns 10.
      const double B = -results_.shunt_q[i] / (Vm_[bus] * Vm_[bus]);
      switch (shunts.control_mode[i]) {
        case ShuntControlMode::Locked:
          if (std::abs(B - shunts.Y[i].imag()) > 1e-6) complain("{} does not stand still: {}", shunts.names[i], B);
          break;
        case ShuntControlMode::Continuous:
          // qmin and qmax limit the susceptance here, not the power at the present voltage.
          if (B > shunts.qmax[i] + 1e-6 || B < shunts.qmin[i] - 1e-6) {
            complain("{} at bus {} leaves its range: {}", shunts.names[i], nc_.bus_data.names[bus], B);
          }
          break;
        case ShuntControlMode::Discrete:
          check_step(i, B);
      }
    }
  }

  void check_step(std::size_t i, double B) {
    const ShuntData& shunts = nc_.shunt_data;
    const auto bus = shunts.bus_idx[i];
    const auto step = std::ranges::find_if(shunts.b_steps[i], [&](double b) { return std::abs(b - B) < 1e-6; });
    if (step == shunts.b_steps[i].end()) complain("{} stands on no step: {}", shunts.names[i], B);
    // This needs the steps in rising order: below vmin the bank must stand on the last, above vmax
    // on the first. With a vmin of 0.97, a voltage of 0.96 is a complaint while a higher step is
    // left.
    if ((Vm_[bus] < shunts.vmin[i] - 1e-6 && step + 1 != shunts.b_steps[i].end()) ||
        (Vm_[bus] > shunts.vmax[i] + 1e-6 && step != shunts.b_steps[i].begin())) {
      complain("{} at bus {} could do more: {} at {}", shunts.names[i], nc_.bus_data.names[bus], B, Vm_[bus]);
    }
  }

  /// Beyond its set point each machine of the first island delivers the same part of its size. So do several slack
  /// buses, but only together.
  void check_shares() {
    // Taken at the solved voltages, because the current and admittance parts change with them;
    // nominal values would look like a false share.
    const arma::cx_vec set_points =
        injections_at(nc_.get_power_injections(), nc_.get_current_injections(), nc_.get_admittance_injections(), Vm_);
    const bool has_one_slack = std::ranges::count(nc_.bus_data.bus_types, BusMode::Slack) == 1;
    // NaN means that no machine has been counted yet. The first one sets the share that the others
    // are compared with.
    double share = std::nan("");
    const auto check = [&](const GeneratorData& machines, const arma::vec& p) {
      for (std::size_t i = 0; i < machines.nelm; ++i) {
        const auto bus = machines.bus_idx[i];
        const bool is_free = nc_.bus_data.bus_types[bus] == BusMode::Slack && !has_one_slack;
        if (is_free || is_exempt(bus) || Vm_[bus] == 0.0) continue;
        // A machine with a set point of 20, an installed power of 100 and 24 delivered has a share
        // of 0.04.
        const double own = (p[i] - machines.p[i]) / machines.installed_p[i];
        if (std::isnan(share)) share = own;
        if (std::abs(own - share) > 1e-5) complain("machines share unevenly: {} and {}", own, share);
      }
    };
    check(nc_.generator_data, results_.gen_p);
    check(nc_.battery_data, results_.battery_p);
    double off = 0.0;
    const arma::cx_vec shunts = nc_.get_yshunt_bus_pu() * nc_.Sbase;
    for (std::size_t i = 0; i < nc_.bus_data.nbus; ++i) {
      if (nc_.bus_data.bus_types[i] != BusMode::Slack || !nc_.bus_data.active[i]) continue;
      // What a slack bus injects beyond its set points, plus what its shunt conductance takes,
      // less its part by the common share. Single buses may be off; only the sum has to vanish.
      off += (results_.Scalc[i] - set_points[i]).real() + Vm_[i] * Vm_[i] * shunts[i].real() -
             share * nc_.bus_data.installed_power[i];
    }
    if (std::abs(off) > 1e-3) complain("the slack buses are {} MW off their share", off);
  }

  const NumericalCircuit& nc_;
  const PowerFlowOptions& options_;
  const NumericPowerFlowResults& results_;
  arma::vec Vm_;
};

std::string joined(const std::vector<std::string>& lines) {
  std::string text;
  for (const std::string& line : lines) text += line + "\n";
  return text;
}

}  // namespace

TEST_CASE("every control and every solver give one answer on grids drawn at random") {
  constexpr unsigned grids = 150;
  // The order counts: the first solver that converges sets the voltages for the rest. DC stands
  // last, so it sets them only if none before it converged.
  const std::vector all_but_one{SolverType::NR,   SolverType::LM, SolverType::PowellDogLeg, SolverType::FASTDECOUPLED,
                                SolverType::HELM, SolverType::DC};
  std::map<SolverType, unsigned> solved;
  for (unsigned seed = 0; seed < grids; ++seed) {
    RandomGrid random(seed);
    Logger logger;
    const NumericalCircuit nc = compile(random.grid, logger, 0, random.compile_options);
    arma::cx_vec V;
    const auto solve_with = [&](SolverType solver) {
      // Has to be set before the checker is built, which reads from the same options whether this
      // is a DC run.
      random.options.solver_type = solver;
      random.options.max_iter = solver == SolverType::GAUSS ? 5000 : 100;
      const auto results = multi_island_pf_nc(nc, random.options);
      // A run that does not converge is no failure here, but it is missing from the counts checked
      // at the end.
      if (!results.converged) return;
      ++solved[solver];
      INFO(random.text, solver_type_to_text(solver));
      CHECK(joined(Checker(nc, random.options, results).complaints) == "");
      if (V.is_empty()) V = results.V;
      if (solver != SolverType::DC) CHECK(arma::abs(results.V - V).max() < 1e-5);
    };
    std::ranges::for_each(all_but_one, solve_with);
    solve_with(SolverType::GAUSS);
  }
  for (const SolverType solver : all_but_one) CHECK(solved[solver] == grids);
  CHECK(solved[SolverType::GAUSS] > 0.9 * grids);  // it has no step for remote regulation
}

// Small grids with investments in devices of every kind, drawn at random. Each combination is built by hand as a grid
// of its own and solved there: every objective has to be the same.

#include <doctest/doctest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <random>

#include "engine/simulations/investments/investments_evaluation.hpp"
#include "engine/simulations/opf/optimal_power_flow.hpp"
#include "engine/simulations/power_flow/multi_island_pf.hpp"
#include "tests/console.hpp"
#include "tests/grids.hpp"

using namespace zelk;
using namespace zelk::test;

namespace {

// Sets the length of the profiles, through the grid and through the `nt` of devices that ask for
// it, and the number of steps that `score` adds up.
constexpr std::size_t steps = 3;
constexpr std::size_t groups = 4;

/// A grid with four investment groups.
class RandomGrid {
 public:
  MultiCircuit grid = empty_grid(steps);

  // The same seed gives the same draws in the same order, so two objects made from one seed hold
  // the same grid. The tests rely on this: combinations found on one object are built on another.
  // Buses come first, as the later steps draw their ends from `grid.buses`.
  explicit RandomGrid(unsigned seed) : random_(seed) {
    for (std::size_t i = 0; i < groups; ++i) add(grid.investment_groups, "group " + std::to_string(i));
    add_network();
    for (const auto& bus : std::vector(grid.buses.begin(), grid.buses.end())) add_devices(bus);
    // Links come after the devices, so the star buses that they add get no loads or machines.
    for (int i = 0; i < 3; ++i) add_link();
  }

  /// Changes the grid to the one that stands after building this combination.
  void build(const arma::rowvec& combination) {
    // Changes run by group number and, within a group, in the order they were drawn. Where two of
    // them concern the same device, the later one wins: off in group 0 and on in group 2 leaves it
    // on. Nothing turns a change back, so a second combination needs a new object.
    for (std::size_t group = 0; group < groups; ++group) {
      if (combination[group] < 0.5) continue;
      for (const auto& change : changes_[group]) change();
    }
  }

 private:
  // Both ends can be drawn: 0 gives `low`, and the highest output of the generator gives `high`.
  double between(double low, double high) {
    return low + (high - low) * static_cast<double>(random_()) / static_cast<double>(std::mt19937::max());
  }
  bool chance(double probability) { return between(0.0, 1.0) < probability; }
  // `n` has to be above zero, as the remainder of a division is taken; `add_network` makes no such
  // call for the first bus.
  std::size_t pick(std::size_t n) { return random_() % n; }
  std::shared_ptr<Bus> any_bus() { return grid.buses[pick(grid.buses.size())]; }

  /// Lets some devices be switched by an investment or two, and some change their state over time.
  template <typename Device>
  void plan(const std::shared_ptr<Device>& device, double probability) {
    // Holds for devices whose `active` is a profile over time. One with a single flag for all
    // steps, like the three-winding transformer, skips the draw.
    if constexpr (requires { device->active.fill(true); }) {
      if (chance(0.2)) device->active.set(pick(steps), false);
    }
    // Draws investments until a chance fails, so a device may have none or several: at 0.5 one on
    // average, at 0.6 one and a half. A probability of 1 would not end.
    while (chance(probability)) {
      const std::size_t group = pick(groups);
      const bool status = chance(0.7);
      const bool is_planned = chance(0.7);
      const double capex = std::round(between(1.0, 100.0));
      // The device starts in the opposite state, so the investment has something to change. Where
      // this is skipped, building it may leave the grid as it was. A profile is overwritten at all
      // steps, the one switched off above included.
      if (is_planned) switch_device(*device, !status);
      add(grid.investments,
          InvestmentArgs{
              .device_idtag = device->idtag, .CAPEX = capex, .status = status, .group = grid.investment_groups[group]});
      // Copies the pointer and the status, so the change outlives this call and acts on the device
      // of this very grid.
      changes_[group].push_back([=] { switch_device(*device, status); });
    }
  }

  template <typename Device>
  static void switch_device(Device& device, bool status) {
    if constexpr (requires { device.active.fill(status); }) {
      device.active.fill(status);
    } else {
      device.active = status;
    }
  }

  void add_network() {
    const std::size_t n = 4 + pick(4);
    for (std::size_t i = 0; i < n; ++i) {
      // The upper limit lies below the highest set point that a generator can draw, 1.02, so
      // voltages can break it and `score` has something to count.
      const auto bus = add_bus(grid, {.name = std::to_string(i), .vmin = 0.98, .vmax = 1.01, .is_slack = i == 0});
      bus->angle_min = -0.02;
      bus->angle_cost = 3.0;
      // Joins each bus to an earlier one, which gives a tree without separate parts. The three
      // branches after the loop can add meshes and parallels to it.
      if (i > 0) add_branch(grid.buses[pick(i)], bus, 0.1);
      // The first bus is the slack and gets no investment, so no combination can switch it off.
      if (i > 0) plan(bus, 0.03);
    }
    for (int i = 0; i < 3; ++i) add_branch(any_bus(), any_bus(), 0.6);
  }

  void add_branch(const std::shared_ptr<Bus>& from, const std::shared_ptr<Bus>& to, double probability) {
    // Drawn before the kind is known, so each kind takes the same numbers up to here, though a
    // switch uses neither. Two of the six outcomes of `pick` end in the default, which makes lines
    // twice as likely as any other kind.
    const double x = between(0.02, 0.12);
    const double rate = between(0.0, 40.0);
    switch (pick(6)) {
      case 0:
        return plan(add_transformer(grid, {.bus_from = from, .bus_to = to, .rate = rate, .r = x / 5.0, .x = x}),
                    probability);
      case 1:
        return plan(add(grid, grid.switches, SwitchArgs{.bus_from = from, .bus_to = to}), probability);
      case 2:
        return plan(
            add(grid, grid.series_reactances,
                SeriesReactanceArgs{.nt = steps, .bus_from = from, .bus_to = to, .r = x / 5.0, .x = x, .rate = rate}),
            probability);
      case 3:
        return plan(add(grid, grid.upfcs,
                        UpfcArgs{.nt = steps, .bus_from = from, .bus_to = to, .rs = x / 5.0, .xs = x, .rate = rate}),
                    probability);
      default:
        return plan(add_line(grid, {.bus_from = from, .bus_to = to, .r = x / 5.0, .x = x, .rate = rate}), probability);
    }
  }

  void add_devices(const std::shared_ptr<Bus>& bus) {
    plan(add_load(grid, {.bus = bus, .P = between(0.0, 30.0), .Q = between(0.0, 10.0)}), 0.1);
    if (chance(0.4)) {
      const auto machine = add_generator(grid, {.bus = bus,
                                                .P = between(0.0, 30.0),
                                                .vset = between(0.99, 1.02),
                                                .Qmin = -50.0,
                                                .Qmax = 50.0,
                                                .control_mode = any_mode<GeneratorControlMode>(random_)});
      // A machine may be told to control some other bus, which an investment may switch off.
      if (chance(0.3)) machine->control_bus.fill(any_bus());
      plan(machine, 0.4);
    }
    if (chance(0.2)) {
      plan(add(grid, grid.batteries,
               BatteryArgs{.bus = bus,
                           .P = between(-10.0, 10.0),
                           .vset = 1.0,
                           .Qmin = -20.0,
                           .Qmax = 20.0,
                           .control_mode = any_mode<GeneratorControlMode>(random_)}),
           0.5);
    }
    if (chance(0.2)) {
      plan(add(grid, grid.static_generators, StaticGeneratorArgs{.nt = steps, .bus = bus, .P = between(0.0, 10.0)}),
           0.5);
    }
    if (chance(0.1)) {
      plan(add(grid, grid.external_grids,
               ExternalGridArgs{.bus = bus, .P = 5.0, .mode = any_mode<ExternalGridMode>(random_)}),
           0.5);
    }
    if (chance(0.1)) {
      plan(add(grid, grid.current_injections, CurrentInjectionArgs{.nt = steps, .bus = bus, .Ir = 5.0}), 0.5);
    }
    if (chance(0.3)) plan(add_shunt(grid, {.bus = bus, .B = between(5.0, 15.0)}), 0.5);
    if (chance(0.2)) {
      plan(add(grid, grid.controllable_shunts,
               ControllableShuntArgs{.bus = bus,
                                     .number_of_steps = 4,
                                     .b_per_step = 5.0,
                                     .vmin = 0.97,
                                     .vmax = 1.03,
                                     .control_mode = any_mode<ShuntControlMode>(random_)}),
           0.5);
    }
  }

  void add_link() {
    const auto from = any_bus();
    const auto to = any_bus();
    // A link needs two different buses, so a grid may end up with fewer than three links.
    if (from == to) return;
    if (chance(0.5)) {
      plan(add(grid, grid.hvdc_lines,
               HvdcLineArgs{.bus_from = from,
                            .bus_to = to,
                            .rate = 20.0,
                            .pset = between(-10.0, 10.0),
                            .r = 5.0,
                            .control_mode = any_mode<HvdcControlType>(random_),
                            .angle_droop = 2.0}),
           0.6);
      return;
    }
    const auto star = std::make_shared<Transformer3W>(Transformer3WArgs{
        .nt = steps, .bus1 = from, .bus2 = to, .bus3 = any_bus(), .x12 = 0.1, .x23 = 0.1, .x31 = 0.1, .rate12 = 20.0});
    grid.add_transformer_3w(star);
    // The star becomes a bus like the others: a later link may draw it as one of its ends, which
    // is what `is_bare_star` has to look for.
    grid.add_bus(star->bus0());
    for (const auto& winding : star->windings()) grid.add_winding(winding);
    plan(star, 0.6);
  }

  std::mt19937 random_;
  // Indexed like `grid.investment_groups` and like the columns of a combination.
  std::array<std::vector<std::function<void()>>, groups> changes_;
};

// Zero within the limits, else the distance to the limit that is broken: 1.03 between 0.98 and
// 1.01 gives 0.02.
double beyond(double value, double low, double high) { return std::max({low - value, value - high, 0.0}); }

/// Which loads have next to no voltage at a step.
arma::uvec dark_loads(const MultiCircuit& grid, const PowerFlowResults& results, std::size_t t) {
  arma::uvec is_dark(grid.loads.size());
  for (std::size_t i = 0; i < is_dark.n_elem; ++i) {
    const auto bus = std::ranges::find(grid.buses, grid.loads[i]->bus) - grid.buses.begin();
    is_dark[i] = grid.loads[i]->active.get(t) && std::abs(results.voltage(bus, t)) < 0.5;
  }
  return is_dark;
}

/// Whether a bus is the star of a transformer that is off, and nothing else ends there: nobody misses its voltage.
bool is_bare_star(const MultiCircuit& grid, const std::shared_ptr<Bus>& bus, std::size_t t) {
  bool is_star = false, is_reached = false;
  const auto reach = [&](const auto& device) {
    is_reached = is_reached || (device && device->active.get(t) && (device->bus_from == bus || device->bus_to == bus));
  };
  for (const auto& transformer : grid.transformer_3ws) {
    is_star = is_star || transformer->bus0() == bus;
    // The windings have an `active` of their own, which says nothing about the transformer, so
    // those of one that is off are left out here.
    if (!transformer->active) continue;
    for (const auto& winding : transformer->windings()) reach(winding);
  }
  // Branches of the network need no look: they are drawn before there is a star.
  for (const auto& line : grid.hvdc_lines) reach(line);
  return is_star && !is_reached;
}

/// The objectives of a grid that stands as it is, at all steps together. `given` is the grid before all changes.
arma::rowvec score(const MultiCircuit& grid, const MultiCircuit& given, const PowerFlowOptions& options) {
  const Captured progress(std::cout);
  const PowerFlowResults results = multi_island_pf(grid, options, 1);
  // A load that was dark before the changes is no failure of the combination. The comparison below
  // finds those that turned dark.
  const PowerFlowResults before = multi_island_pf(given, options, 1);
  arma::rowvec f(6);
  for (std::size_t t = 0; t < steps; ++t) {
    const bool is_cut_off = arma::any(dark_loads(grid, results, t) > dark_loads(given, before, t));
    // One step without a solution, or with a load cut off, spoils the whole combination. All six
    // entries get the same mark, and the test recognizes it by the first.
    if (results.converged_values[t] == 0 || is_cut_off) return arma::rowvec(6).fill(1e12);
    f[0] += arma::accu(arma::real(results.losses.col(t))) + arma::accu(results.losses_hvdc.col(t));
    // `k` counts through the branch lists one after the other, as the rows of `Sf` and `St` do.
    // The end with more power decides: 50 on a rating of 40 adds 0.25 times the cost of the
    // branch.
    for_each_device(grid.branch_lists(), [&](const auto& branch, std::size_t k) {
      const double most = std::max(std::abs(results.Sf(k, t)), std::abs(results.St(k, t)));
      const double loading = most / branch.rate().get(t);
      f[1] += std::max(loading - 1.0, 0.0) * branch.cost.get(t);
    });
    for (std::size_t i = 0; i < grid.buses.size(); ++i) {
      const Bus& bus = *grid.buses[i];
      if (!bus.active.get(t) || is_bare_star(grid, grid.buses[i], t)) continue;
      f[2] += beyond(std::abs(results.voltage(i, t)), bus.vmin, bus.vmax) * bus.Vm_cost;
      f[3] += beyond(std::arg(results.voltage(i, t)), bus.angle_min, bus.angle_max) * bus.angle_cost;
    }
  }
  // Entry 4, meant for the CAPEX, is still zero here. The test fills it in later and leaves the
  // total alone, so the total holds no CAPEX.
  f[5] = arma::accu(f);
  return f;
}

}  // namespace

TEST_CASE("combinations score as if each had been built as a grid of its own") {
  std::size_t solved = 0;
  std::size_t failed = 0;
  for (unsigned seed = 0; seed < 40; ++seed) {
    CAPTURE(seed);
    const RandomGrid given(seed);
    InvestmentsEvaluationOptions options{.solver = InvestmentEvaluationMethod::Independent,
                                         .objective_type = InvestmentsEvaluationObjectives::TimeSeriesPowerFlow};
    // Six seeds in a row meet all four pairs of these options: 0 has both, 1 neither, 2 the first
    // and 3 the second.
    options.pf_options.control_q = seed % 2 == 0;
    options.pf_options.distributed_slack = seed % 3 == 0;
    const auto results = investments_evaluation(given.grid, options);
    for (arma::uword i = 0; i < results.x.n_rows; ++i) {
      CAPTURE(results.x.row(i));
      RandomGrid built(seed);
      built.build(results.x.row(i));
      arma::rowvec expected = score(built.grid, given.grid, options.pf_options);
      const bool has_failed = expected[0] == 1e12;
      (has_failed ? failed : solved) += 1;
      // A failed combination keeps its mark in entry 4 too, so no CAPEX is added to it.
      if (!has_failed) {
        for (const auto& investment : given.grid.investments) {
          const auto group = std::ranges::find(given.grid.investment_groups, investment->group);
          expected[4] += results.x(i, group - given.grid.investment_groups.begin()) * investment->CAPEX;
        }
      }
      CAPTURE(expected);
      CAPTURE(results.f.row(i));
      // Absolute near zero and relative for large values: 1e-6 at 0, about 1e-3 at 1000.
      CHECK(arma::all(arma::abs(results.f.row(i) - expected) <= 1e-6 * (1.0 + arma::abs(expected))));
    }
  }
  // Without these counts the test would also pass if all combinations failed, as one mark equals
  // the other.
  CHECK(solved > 200);
  CHECK(failed > 50);
}

TEST_CASE("and so do their dispatches") {
  std::size_t solved = 0;
  for (unsigned seed = 0; seed < 10; ++seed) {
    const RandomGrid given(seed);
    const auto results = investments_evaluation(
        given.grid, {.solver = InvestmentEvaluationMethod::Independent,
                     .objective_type = InvestmentsEvaluationObjectives::TimeSeriesOptimalPowerFlow});
    for (arma::uword i = 0; i < results.x.n_rows; ++i) {
      // What the evaluation marks as failed is left out; the count at the end makes sure that
      // enough remains.
      if (results.f(i, 0) == 1e12) continue;
      CAPTURE(seed);
      CAPTURE(results.x.row(i));
      RandomGrid built(seed);
      built.build(results.x.row(i));
      // Solved afresh on the built grid, the dispatch has to give the sums over all steps that the
      // evaluation reports in columns 2 to 4.
      const OptimalPowerFlowResults dispatch = optimal_power_flow(built.grid, {}, 1);
      CHECK(arma::all(dispatch.converged));
      CHECK(results.f(i, 2) == doctest::Approx(arma::accu(dispatch.system_total_energy_cost)));
      CHECK(results.f(i, 3) == doctest::Approx(arma::accu(dispatch.load_shedding)));
      CHECK(results.f(i, 4) == doctest::Approx(arma::accu(dispatch.generator_shedding)));
      ++solved;
    }
  }
  CHECK(solved > 50);
}

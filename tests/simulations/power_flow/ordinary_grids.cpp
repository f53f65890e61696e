// Grids as engineers build them, drawn at random: plants hold the bus behind their transformers, the taps of
// substations a town, parks their places on its feeder. At first nothing is controlled, and each device stands
// somewhere in its range. Then it is asked for the voltage that its bus has there, or at a limit for a little beyond.
// So there is an ordinary state that suits all of them, and the controls have to find one.

#include <doctest/doctest.h>

#include "engine/compiler/compile.hpp"
#include "engine/simulations/power_flow/power_flow.hpp"
#include "tests/grids.hpp"

using namespace zelk;
using namespace zelk::test;

namespace {

using BusPointer = std::shared_ptr<Bus>;

class OrdinaryGrid {
 public:
  MultiCircuit grid = empty_grid();
  PowerFlowOptions options;

  explicit OrdinaryGrid(unsigned seed) : random_(seed) {
    options.control_q = pick(3) > 0;
    do draw();
    while (!take_set_points());
  }

 private:
  double between(double low, double high) {
    return low + (high - low) * static_cast<double>(random_()) / static_cast<double>(std::mt19937::max());
  }
  std::size_t pick(std::size_t n) { return random_() % n; }
  /// Where devices stand in their range: from -1 to 1, often at an end.
  double any_place() { return std::clamp(between(-1.5, 1.5), -1.0, 1.0); }
  /// How far their set point lies beyond what they reach there.
  static double beyond(double place) { return 0.02 * std::trunc(place); }
  BusPointer new_bus() { return add_bus(grid, {.name = std::to_string(grid.buses.size())}); }
  BusPointer new_bus_behind(const BusPointer& before, double x, double r_by_x) {
    const auto bus = new_bus();
    add_line(grid, {.bus_from = before, .bus_to = bus, .r = r_by_x * x, .x = x});
    return bus;
  }

  void add_town(const BusPointer& bus, double P) { add_load(grid, {.bus = bus, .P = P, .Q = between(0.1, 0.4) * P}); }

  void add_unit(const BusPointer& bus, double size, double place, const BusPointer& holds) {
    const double Q = between(0.2, 0.5) * size;
    const auto unit = add_generator(grid, {.bus = bus, .P = 0.7 * size, .Q = place * Q, .Qmin = -Q, .Qmax = Q});
    unit->control_mode = GeneratorControlMode::Q;
    unit->control_bus.fill(holds);
    unit->Vset.fill(options.control_q ? beyond(place) : 0.0);  // without limits, its transformer would not bear that
  }

  /// One to three plants of 2 to 100 MW, some with a small unit beside the large one, at a bus or a line away from it.
  void add_plants(const BusPointer& hub) {
    const double place = any_place();
    for (std::size_t plants = 1 + pick(3); plants > 0; --plants) {
      const bool is_large = plants == 1 && !options.control_q;  // without limits, one has to bear what taps ask
      const double size = std::pow(10.0, between(is_large ? 1.5 : 0.3, 2.0));
      const auto beside = pick(3) > 0 ? hub : new_bus_behind(hub, between(0.01, 0.1), 0.15);
      const auto terminal = new_bus();
      add_transformer(grid, {.bus_from = beside, .bus_to = terminal, .x = 10.0 / size});
      if (pick(2) > 0) add_unit(terminal, 0.05 * size, place, hub);
      add_unit(terminal, size, place, hub);
    }
  }

  /// The taps of one to three substations hold the first busbar, and parks stand on a feeder from the last.
  void add_substations(const std::vector<BusPointer>& region, double P) {
    const double place = any_place();
    const auto first = new_bus();
    auto bar = first;
    for (std::size_t k = 0, last = pick(3); k <= last; ++k) {
      if (k > 0) bar = new_bus_behind(bar, between(2.0, 10.0) / P, 1.4);
      const auto& above = region[pick(region.size())];
      const auto transformer = add_transformer(grid, {.bus_from = above, .bus_to = bar, .x = between(10.0, 30.0) / P});
      transformer->tap_module_min = 0.85;
      transformer->tap_module_max = 1.15;
      transformer->tap_module.fill(1.0 - 0.15 * place);
      transformer->vset.fill(beyond(place));
      transformer->regulation_bus = first;
      add_town(bar, between(0.6, 1.0) * P / static_cast<double>(last + 1));
    }
    for (std::size_t parks = pick(4); parks > 0; --parks) {
      bar = new_bus_behind(bar, between(2.0, 10.0) / P, 1.4);
      add_unit(bar, between(0.05, 0.2) * P, any_place(), bar);
    }
  }

  /// What the region needs beside its plants comes over its tie: next to nothing over a weak one.
  void draw() {
    grid = empty_grid();
    const double tie = pick(2) > 0 ? between(0.01, 0.1) : between(0.3, 1.0);
    std::vector region{new_bus_behind(add_bus(grid, {.name = "country", .is_slack = true}), tie, 0.1)};
    while (pick(3) > 0) region.push_back(new_bus_behind(region.back(), between(0.01, 0.1), 0.15));
    for (std::size_t k = 0; k < region.size() && (k == 0 || pick(2) > 0); ++k) add_plants(region[k]);
    double P = between(0.5, 2.0) / tie;
    for (const auto& unit : grid.generators) P += unit->P.get(0);
    const double town = between(0.1, 0.5) * P;
    add_substations(region, town);
    for (const auto& bus : region) add_town(bus, (P - town) / static_cast<double>(region.size()));
  }

  /// False where nobody would run the grid like that.
  bool take_set_points() {
    Logger logger;
    const auto results = multi_island_pf_nc(compile(grid, logger), options);
    const arma::vec Vm = arma::abs(results.V);
    if (!results.converged || Vm.min() < 0.92 || Vm.max() > 1.1) return false;
    const auto add_voltage = [&](Profile<double>& set_point, const BusPointer& bus) {
      set_point.fill(set_point.get(0) + Vm[std::ranges::find(grid.buses, bus) - grid.buses.begin()]);
    };
    for (const auto& unit : grid.generators) {
      unit->control_mode = GeneratorControlMode::V;
      add_voltage(unit->Vset, unit->control_bus.get(0));
    }
    for (const auto& transformer : grid.transformers) {
      if (!transformer->regulation_bus) continue;
      transformer->tap_module_control_mode.fill(TapModuleControl::Vm);
      transformer->tap_module.fill(1.0 + 0.15 * any_place());
      add_voltage(transformer->vset, transformer->regulation_bus);
    }
    return true;
  }

  std::mt19937 random_;
};

}  // namespace

TEST_CASE("controls find an ordinary state wherever there is one") {
  for (unsigned seed = 0; seed < 1000; ++seed) {
    CAPTURE(seed);
    const OrdinaryGrid drawn(seed);
    Logger logger;
    const NumericalCircuit nc = compile(drawn.grid, logger);
    const auto results = multi_island_pf_nc(nc, drawn.options);
    const arma::vec Vm = arma::abs(results.V);
    CHECK(results.converged);
    CHECK(arma::abs(Vm - 1.0).max() < 0.5);
    const auto check = [&](arma::sword bus, double set_point, double at, double lowest, double highest) {
      CAPTURE(bus);
      const double end = Vm[bus] > set_point ? lowest : highest;
      if (std::abs(at - end) > 1e-3) CHECK(Vm[bus] == doctest::Approx(set_point).epsilon(1e-4));
    };
    const GeneratorData& units = nc.generator_data;
    const double reach = drawn.options.control_q ? 1.0 : 1e9;
    for (std::size_t k = 0; k < units.nelm; ++k) {
      check(units.controllable_bus_idx[k], units.v[k], results.gen_q[k], reach * units.qmin[k], reach * units.qmax[k]);
    }
    const ActiveBranchData& taps = nc.active_branch_data;
    for (std::size_t k = 0; k < taps.nelm; ++k) {
      if (taps.tap_module_control_mode[k] != TapModuleControl::Vm) continue;
      check(taps.tap_controlled_buses[k], taps.vset[k], results.tap_module[k], 1.15, 0.85);
    }
  }
}

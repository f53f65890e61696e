/*
 * Builds a random but reproducible grid for tests that need many different ones. The constructor
 * does all the work: it first joins the buses into a connected mesh, then sizes units by the load
 * it has drawn, then adds optional devices and at last a DC grid. One generator feeds every draw,
 * so adding or moving a draw changes the grids of all seeds. Tests draw further values through
 * between, which continues the same sequence.
 */
#pragma once

#include <cmath>
#include <random>

#include "engine/core/format.hpp"
#include "engine/devices/dc_line.hpp"
#include "engine/devices/vsc.hpp"
#include "tests/grids.hpp"

namespace zelk::test {

// Chooses which optional parts are built. Without taps the transformers keep fixed taps; links
// adds two HVDC lines and converters a DC grid. The tests also fill it by position, so the order
// of the fields counts.
struct RandomGridKinds {
  bool taps = false;
  bool links = false;
  bool converters = false;
};

/// A meshed grid of a few buses whose limits leave some room, though not always enough.
class RandomOperation {
 public:
  RandomOperation(unsigned seed, RandomGridKinds kinds) : random_(seed) {
    // Two to seven buses.
    const std::size_t n = 2 + pick(6);
    for (std::size_t i = 0; i < n; ++i) {
      add_bus(grid,
              {.name = std::to_string(i), .vmin = between(0.92, 0.98), .vmax = between(1.02, 1.1), .is_slack = i == 0});
      // Each new bus is joined to one that already exists, so the AC grid is connected before the
      // next loop adds further branches. A draw of the same bus twice is dropped there.
      if (i > 0) connect(grid.buses[pick(i)], grid.buses[i], kinds);
    }
    for (std::size_t i = 0; i < n; ++i) {
      const std::size_t from = pick(n);
      const std::size_t to = pick(n);
      if (from != to) connect(grid.buses[from], grid.buses[to], kinds);
    }
    double demand = 0.0;
    for (std::size_t i = 0; i < n; ++i) {
      if (chance(0.3)) continue;
      const double P = between(5.0, 60.0);
      demand += P;
      add_load(grid, {.bus = grid.buses[i],
                      .G = chance(0.2) ? 3.0 : 0.0,
                      .Ir = chance(0.2) ? 4.0 : 0.0,
                      .P = P,
                      .Q = P * between(-0.1, 0.5)});
    }
    const std::size_t units = 1 + pick(3);
    for (std::size_t i = 0; i < units; ++i) {
      // Each unit gets its share of the demand times 1 to 2.5, plus 10: with 120 MW, three units
      // and a factor of 1.5 that is 60 + 10 = 70. Active power thus suffices before losses, while
      // voltages and ratings may still clash.
      const double Pmax = std::round(demand / static_cast<double>(units) * between(1.0, 2.5)) + 10.0;
      // The first unit stands at bus 0, the slack bus. The tests rely on it to balance the grid.
      add_generator(grid, {.bus = i == 0 ? grid.buses[0] : any_bus(),
                           .name = zelk::format("G{}", i),
                           .P = 0.4 * Pmax,
                           .Q = 0.05 * Pmax,
                           .Qmin = -Pmax * between(0.1, 0.6),
                           .Qmax = Pmax * between(0.3, 0.9),
                           .Snom = 1.2 * Pmax,
                           .Pmin = chance(0.3) ? 0.2 * Pmax : 0.0,
                           .Pmax = Pmax,
                           .Cost = between(5.0, 90.0),
                           .Cost2 = chance(0.5) ? between(0.01, 0.3) : 0.0,
                           .control_mode = any_mode<GeneratorControlMode>(random_)});
    }
    if (chance(0.4)) add_shunt(grid, {.bus = any_bus(), .G = 0.5, .B = between(-10.0, 20.0)});
    if (chance(0.3)) {
      add(grid, grid.controllable_shunts,
          ControllableShuntArgs{.bus = any_bus(),
                                .number_of_steps = 4,
                                .b_per_step = 8.0,
                                .control_mode = any_mode<ShuntControlMode>(random_)});
    }
    if (chance(0.3)) {
      add(grid, grid.batteries,
          BatteryArgs{.bus = any_bus(),
                      .P = between(-5.0, 5.0),
                      .Q = between(-3.0, 3.0),
                      .control_mode = any_mode<GeneratorControlMode>(random_)});
    }
    if (kinds.links) {
      add(grid, grid.hvdc_lines,
          HvdcLineArgs{.bus_from = any_bus(),
                       .bus_to = any_bus(),
                       .rate = between(10.0, 60.0),
                       .control_mode = any_mode<HvdcControlType>(random_)});
      // The second link carries a given power in either direction and can't be dispatched, unlike
      // the first.
      add(grid, grid.hvdc_lines,
          HvdcLineArgs{.bus_from = any_bus(), .bus_to = any_bus(), .pset = between(-9.0, 9.0), .dispatchable = false});
    }
    // Must stay last: any_bus picks among all buses present, so with DC buses added earlier, AC
    // devices could land on them.
    if (kinds.converters) add_dc_grid();
  }

  MultiCircuit grid = empty_grid();

  // Scales the raw output of the generator by hand, both ends included. The standard fixes the
  // sequence of std::mt19937 but not that of its distributions, so a seed gives the same values
  // with every standard library.
  double between(double low, double high) {
    const double part = static_cast<double>(random_()) / static_cast<double>(std::mt19937::max());
    return low + part * (high - low);
  }

 private:
  bool chance(double probability) { return between(0.0, 1.0) < probability; }
  // n must not be 0. The slight preference of the remainder for small numbers doesn't matter at
  // these sizes.
  std::size_t pick(std::size_t n) { return random_() % n; }
  std::shared_ptr<Bus> any_bus() { return grid.buses[pick(grid.buses.size())]; }

  void connect(const std::shared_ptr<Bus>& from, const std::shared_ptr<Bus>& to, RandomGridKinds kinds) {
    const double x = between(0.02, 0.25);
    const double rate = chance(0.5) ? std::round(between(20.0, 150.0)) : unlimited_rate;
    if (chance(0.6)) {
      add_line(
          grid,
          {.bus_from = from, .bus_to = to, .r = x * between(0.05, 0.4), .x = x, .b = between(0.0, 0.05), .rate = rate});
      return;
    }
    const auto module = kinds.taps ? any_mode<TapModuleControl>(random_) : TapModuleControl::fixed;
    // Nothing is drawn here while taps is off, so the same seed leads to different grids with and
    // without it.
    const auto phase = kinds.taps && chance(0.5) ? any_mode<TapPhaseControl>(random_) : TapPhaseControl::fixed;
    add_transformer(grid, {.bus_from = from,
                           .bus_to = to,
                           .HV = 10.0,
                           .LV = 10.0,
                           .rate = rate,
                           .r = x * 0.05,
                           .x = x,
                           .b = -0.001,
                           .tap_module = between(0.97, 1.03),
                           .tap_module_max = 1.1,
                           .tap_module_min = 0.9,
                           .tap_phase_max = 0.3,
                           .tap_phase_min = -0.3,
                           .tap_module_control_mode = module,
                           .tap_phase_control_mode = phase});
  }

  void add_dc_grid() {
    // Counted before the first DC bus is added, so that the converters below end at AC buses and
    // the index of the previous DC bus comes out right.
    const std::size_t n_ac = grid.buses.size();
    const std::size_t n = 2 + pick(2);
    for (std::size_t i = 0; i < n; ++i) {
      const auto bus = add_bus(grid, {.name = zelk::format("DC{}", i), .is_dc = true});
      const double rate = chance(0.7) ? between(20.0, 80.0) : unlimited_rate;
      // Each DC bus gets a converter of its own, with the DC side as its from end. GivenOperation
      // depends on that direction.
      add(grid, grid.vscs, VscArgs{.bus_from = bus, .bus_to = grid.buses[pick(n_ac)], .rate = rate});
      if (i > 0)
        add(grid, grid.dc_lines,
            DcLineArgs{.bus_from = grid.buses[n_ac + i - 1], .bus_to = bus, .r = between(0.005, 0.05), .rate = 100.0});
    }
  }

  std::mt19937 random_;
};

}  // namespace zelk::test

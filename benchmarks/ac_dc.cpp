// What regulating transformers, converters and a DC grid add to the power flow of a meshed grid of 2,000 buses.

#include <iostream>

#include "common.hpp"
#include "engine/compiler/compile.hpp"
#include "engine/core/format.hpp"
#include "engine/devices/dc_line.hpp"
#include "engine/devices/vsc.hpp"
#include "engine/simulations/power_flow/power_flow.hpp"
#include "utils/memory.hpp"

namespace {

using namespace zelk;
using namespace zelk::test;

/// The same grid twice: transformers at their present taps, or holding the voltages behind them.
MultiCircuit grid_with_transformers(int transformers, bool regulate) {
  constexpr int buses = 2000;
  MultiCircuit grid = meshed_grid(buses);
  for (int i = 0; i < transformers; ++i) {
    // Multiplying before dividing spreads the transformers evenly in whole numbers: 50 of them
    // start at buses 5, 45 and so on up to 1965. That stays below 2,000, so none starts at a bus
    // added by this loop.
    const auto beside = grid.buses[i * buses / transformers + 5];
    const auto behind = add_bus(grid, {.name = zelk::format("Behind {}", i)});
    const auto transformer = add_transformer(grid, {.bus_from = beside, .bus_to = behind, .r = 0.002, .x = 0.1});
    add_load(grid, {.bus = behind, .P = 5.0, .Q = 2.0});
    // Both variants have the same buses, transformers and loads by now, so the difference in time
    // comes from the control alone.
    if (!regulate) continue;
    transformer->tap_module_control_mode.fill(TapModuleControl::Vm);
    transformer->regulation_bus = behind;
    transformer->vset.fill(1.01);
  }
  return grid;
}

// Strings DC buses into an open chain and ties each to an AC bus by a converter. The first holds
// the DC voltage and so makes up the balance of the others: with ten, their set powers sum to -10.
// The grid needs a bus at index 190 * (converters - 1) + 7, which is 1717 for ten.
void add_converters(MultiCircuit& grid, int converters) {
  using enum ConverterControlType;
  std::shared_ptr<Bus> last;
  for (int i = 0; i < converters; ++i) {
    const auto bus = add_bus(grid, {.name = zelk::format("DC {}", i), .is_dc = true});
    if (last) add(grid, grid.dc_lines, DcLineArgs{.bus_from = last, .bus_to = bus, .r = 0.01});
    add(grid, grid.vscs,
        VscArgs{.bus_from = bus,
                .bus_to = grid.buses[i * 190 + 7],
                .rate = 100.0,
                .control1 = i == 0 ? Vm_dc : P_ac,
                .control2 = Q_ac,
                .control1_val = i == 0 ? 1.0 : (i % 2 == 0 ? 10.0 : -10.0),
                .control2_val = 0.0});
    last = bus;
  }
}

double solve(const char* name, const MultiCircuit& grid) {
  Logger logger;
  const NumericalCircuit nc = compile(grid, logger);
  const double time = middle_time([&] { (void)multi_island_pf_nc(nc, {}); });
  // The timed runs throw their results away, so one more run supplies the iterations, taken from
  // the last attempt of the first report.
  const auto results = multi_island_pf_nc(nc, {});
  std::cout << zelk::format("{:32}{:8.2f} ms, {} iterations, converged: {}\n", name, time,
                            results.reports.front().attempts.back().iterations, results.converged);
  return time;
}

}  // namespace

int main() {
  keep_freed_memory();  // as the Python module does when it is loaded
  const double plain = solve("50 transformers that stand still", grid_with_transformers(50, false));
  MultiCircuit grid = grid_with_transformers(50, true);
  const double regulated = solve("50 that regulate", grid);
  // The converters join the grid that already regulates, so the last time holds both effects.
  add_converters(grid, 10);
  const double all = solve("and 10 converters", grid);
  std::cout << zelk::format("{:.1f} and {:.1f} times the time without\n", regulated / plain, all / plain);
}

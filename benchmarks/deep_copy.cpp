// Deep copy of a grid with 10,000 buses and 40,000 other devices, and of 1,000 generators over the hours of a year;
// then adds and deletes on a long list. Target of a copy: a third of a second.

#include <chrono>
#include <iostream>

#include "engine/core/format.hpp"
#include "engine/grid/device_classes.hpp"
#include "engine/grid/multi_circuit.hpp"

using namespace zelk;

namespace {

template <typename Work>
void measure(const char* what, Work work) {
  // The work runs just once, which suits the adds below, as each repeat would lengthen the list.
  // The copies are temporaries, so freeing them counts in the time too.
  const auto start = std::chrono::steady_clock::now();
  work();
  const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
  std::cout << zelk::format("{:<60}{:>10.2f} ms\n", what, time.count());
}

MultiCircuit make_grid(std::size_t buses) {
  MultiCircuit grid(1, "grid", "", 100.0, 50.0);
  // All buses must exist before the lines, because each bus links to the next and the last one
  // back to bus 0. Four devices per bus make 40,000 for 10,000 buses.
  for (std::size_t i = 0; i < buses; ++i) grid.create_bus();
  for (std::size_t i = 0; i < buses; ++i) {
    const auto& from = grid.buses[i];
    const auto& to = grid.buses[(i + 1) % buses];
    grid.add_line(std::make_shared<Line>(LineArgs{.bus_from = from, .bus_to = to}));
    grid.add_transformer(std::make_shared<Transformer2W>(Transformer2WArgs{.bus_from = from, .bus_to = to}));
    grid.add_generator(std::make_shared<Generator>(GeneratorArgs{.bus = from}));
    grid.add_load(std::make_shared<Load>(LoadArgs{.bus = from}));
  }
  return grid;
}

}  // namespace

int main() {
  const MultiCircuit small = make_grid(1000);
  const MultiCircuit large = make_grid(10000);
  measure("deep copy, 1,000 buses and 4,000 devices", [&] { small.deep_copy(); });
  measure("deep copy, 10,000 buses and 40,000 devices", [&] { large.deep_copy(); });

  MultiCircuit year(8760, "year", "", 100.0, 50.0);
  for (int i = 0; i < 1000; ++i) {
    const auto bus = year.create_bus();
    // The generator takes its nt from the grid, so that its profiles cover the same 8,760 steps.
    year.add_generator(std::make_shared<Generator>(GeneratorArgs{.nt = year.nt, .bus = bus}));
    year.generators.back()->control_bus.fill(bus);
  }
  measure("deep copy, 1,000 generators over 8,760 steps", [&] { year.deep_copy(); });

  MultiCircuit grid(1, "list", "", 100.0, 50.0);
  // One bus serves for all the adds, so making a million of them stays out of the time.
  const auto bus = std::make_shared<Bus>();
  measure("1,000,000 adds", [&] {
    for (int i = 0; i < 1000000; ++i) grid.add_bus(bus);
  });
  // The bus given is a new one that was never added, and the adds must have run first for the list
  // to be long.
  measure("one delete from 1,000,000 entries", [&] { grid.delete_bus(std::make_shared<Bus>()); });
}

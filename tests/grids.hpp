#pragma once

#include "engine/devices/line.hpp"
#include "engine/grid/multi_circuit.hpp"

// Small grids whose answers can be worked out by hand.

namespace zelk::test {

inline MultiCircuit empty_grid(std::size_t nt = 1) { return {nt, "grid", "", 100.0, 50.0}; }

inline std::shared_ptr<Bus> add_bus(MultiCircuit& grid, BusArgs args) {
  args.nt = grid.nt;
  auto bus = std::make_shared<Bus>(std::move(args));
  grid.add_bus(bus);
  return bus;
}

inline std::shared_ptr<Line> add_line(MultiCircuit& grid, LineArgs args) {
  args.nt = grid.nt;
  auto line = std::make_shared<Line>(std::move(args));
  grid.add_line(line);
  return line;
}

/// A slack bus and a second bus at 10 kV, joined by one line of 0.01 + j0.1 per unit.
inline MultiCircuit two_buses(std::size_t nt = 1) {
  MultiCircuit grid = empty_grid(nt);
  const auto slack = add_bus(grid, {.name = "B1", .is_slack = true});
  const auto bus = add_bus(grid, {.name = "B2"});
  add_line(grid, {.name = "L12", .bus_from = slack, .bus_to = bus, .r = 0.01, .x = 0.1, .rate = 100.0});
  return grid;
}

}  // namespace zelk::test

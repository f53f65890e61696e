#pragma once

#include "engine/devices/generator.hpp"
#include "engine/devices/line.hpp"
#include "engine/devices/load.hpp"
#include "engine/devices/shunt.hpp"
#include "engine/devices/transformer.hpp"
#include "engine/grid/multi_circuit.hpp"

// Small grids whose answers can be worked out by hand.

namespace zelk::test {

inline MultiCircuit empty_grid(std::size_t nt = 1) { return {nt, "grid", "", 100.0, 50.0}; }

/// Builds a device with the grid's number of steps and lists it.
template <typename Device, typename Args>
std::shared_ptr<Device> add(const MultiCircuit& grid, std::deque<std::shared_ptr<Device>>& list, Args args) {
  if constexpr (requires { args.nt; }) args.nt = grid.nt;
  return list.emplace_back(std::make_shared<Device>(std::move(args)));
}

inline auto add_bus(MultiCircuit& grid, BusArgs args) { return add(grid, grid.buses, std::move(args)); }
inline auto add_line(MultiCircuit& grid, LineArgs args) { return add(grid, grid.lines, std::move(args)); }
inline auto add_transformer(MultiCircuit& grid, Transformer2WArgs args) {
  return add(grid, grid.transformers, std::move(args));
}
inline auto add_generator(MultiCircuit& grid, GeneratorArgs args) {
  return add(grid, grid.generators, std::move(args));
}
inline auto add_load(MultiCircuit& grid, LoadArgs args) { return add(grid, grid.loads, std::move(args)); }
inline auto add_shunt(MultiCircuit& grid, ShuntArgs args) { return add(grid, grid.shunts, std::move(args)); }

/// A slack bus and a second bus at 10 kV, joined by one line of 0.01 + j0.1 per unit.
inline MultiCircuit two_buses(std::size_t nt = 1) {
  MultiCircuit grid = empty_grid(nt);
  const auto slack = add_bus(grid, {.name = "B1", .is_slack = true});
  const auto bus = add_bus(grid, {.name = "B2"});
  add_line(grid, {.name = "L12", .bus_from = slack, .bus_to = bus, .r = 0.01, .x = 0.1, .rate = 100.0});
  return grid;
}

}  // namespace zelk::test

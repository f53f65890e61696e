#pragma once

#include <random>

#include "engine/grid/device_classes.hpp"
#include "engine/grid/multi_circuit.hpp"

// Small grids whose answers can be worked out by hand.

namespace zelk::test {

inline MultiCircuit empty_grid(std::size_t nt = 1) { return {nt, "grid", "", 100.0, 50.0}; }

/// Builds a device and lists it.
template <typename Device, typename... Args>
std::shared_ptr<Device> add(DeviceList<Device>& list, Args&&... args) {
  return list.emplace_back(std::make_shared<Device>(std::forward<Args>(args)...));
}

/// The same with the grid's number of steps.
template <typename Device, typename Args>
std::shared_ptr<Device> add(const MultiCircuit& grid, DeviceList<Device>& list, Args args) {
  if constexpr (requires { args.nt; }) args.nt = grid.nt;
  return add(list, std::move(args));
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

/// One of all the modes that there are, so that random grids have a new one at once.
template <typename Mode>
Mode any_mode(std::mt19937& random) {
  const auto modes = enum_members<Mode>();
  return static_cast<Mode>(modes[random() % modes.size()].value);
}

/// A slack bus and a second bus at 10 kV, joined by one line of 0.01 + j0.1 per unit.
inline MultiCircuit two_buses(std::size_t nt = 1) {
  MultiCircuit grid = empty_grid(nt);
  const auto slack = add_bus(grid, {.name = "B1", .is_slack = true});
  const auto bus = add_bus(grid, {.name = "B2"});
  add_line(grid, {.name = "L12", .bus_from = slack, .bus_to = bus, .r = 0.01, .x = 0.1, .rate = 100.0});
  return grid;
}

/// A ring of three such lines: a generator at the slack bus B1, a load of 50 + j20 MVA at B2, a shunt of 10 MVAr at B3.
inline MultiCircuit three_bus_ring(std::size_t nt = 1) {
  MultiCircuit grid = two_buses(nt);
  const auto b1 = grid.buses[0];
  const auto b2 = grid.buses[1];
  const auto b3 = add_bus(grid, {.name = "B3"});
  add_line(grid, {.name = "L23", .bus_from = b2, .bus_to = b3, .r = 0.01, .x = 0.1, .rate = 100.0});
  add_line(grid, {.name = "L31", .bus_from = b3, .bus_to = b1, .r = 0.01, .x = 0.1, .rate = 100.0});
  add_generator(grid, {.bus = b1, .name = "G1"});
  add_load(grid, {.bus = b2, .name = "D2", .P = 50.0, .Q = 20.0});
  add_shunt(grid, {.bus = b3, .name = "S3", .B = 10.0});
  return grid;
}

}  // namespace zelk::test

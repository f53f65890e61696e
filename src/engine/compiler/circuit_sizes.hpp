#pragma once

#include <cstdint>

namespace zelk {

class MultiCircuit;

/// How many elements of each kind a circuit has.
struct CircuitSizes {
  std::uint64_t nbus = 0;
  std::uint64_t nbr = 0;
  std::uint64_t nhvdc = 0;
  std::uint64_t nvsc = 0;
  std::uint64_t nload = 0;
  std::uint64_t ngen = 0;
  std::uint64_t nbatt = 0;
  std::uint64_t nshunt = 0;
  std::uint64_t n_fluid_node = 0;
  std::uint64_t n_fluid_path = 0;
  std::uint64_t n_fluid_turbine = 0;
  std::uint64_t n_fluid_pump = 0;
  std::uint64_t n_fluid_p2x = 0;

  // No elements of a circuit, but results have series of them.
  std::uint64_t n_fluid_injection = 0;  // turbines, pumps and power-to-X plants together
  std::uint64_t nfuels = 0;
  std::uint64_t nemissions = 0;
  std::uint64_t ntech = 0;
};

/// Of the circuit that a grid compiles into. Without reservoirs there is no fluid side.
CircuitSizes sizes_of(const MultiCircuit& grid);

}  // namespace zelk

#pragma once

#include <vector>

#include "engine/compiler/numerical_circuit.hpp"

namespace zelk {

/// What closed switches have made one.
struct MergedBuses {
  int n_branches = 0;              // closed switches
  std::vector<std::size_t> buses;  // those that stand for others now
};

/// Lets the first bus of each group that closed switches join stand for all of it. `given` follows, but types are not
/// found anew: see bus_types.hpp.
MergedBuses merge_buses(NumericalCircuit& circuit, std::vector<BusMode>& given);

}  // namespace zelk

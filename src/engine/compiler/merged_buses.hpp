#pragma once

#include "engine/compiler/numerical_circuit.hpp"

namespace zelk {

/// Lets the first bus of each group that closed switches join stand for all of it. Gives the number of the switches.
/// What holds the buses then is to be found anew: see bus_types.hpp.
int merge_buses(NumericalCircuit& circuit);

}  // namespace zelk

#pragma once

#include "engine/compiler/numerical_circuit.hpp"

namespace zelk {

/// Finds the types of the stale buses anew, from the devices in service that hold voltages. Slack buses stay.
void renew_bus_types(NumericalCircuit& circuit, const Bits& stale);

}  // namespace zelk

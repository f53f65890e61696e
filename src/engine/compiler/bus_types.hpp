#pragma once

#include "engine/compiler/numerical_circuit.hpp"

namespace zelk {

/// Finds the types of some buses anew, from the devices in service that hold voltages. Slack buses stay.
void renew_bus_types(NumericalCircuit& circuit, const Bits& buses);

}  // namespace zelk

#pragma once

#include "engine/compiler/numerical_circuit.hpp"

namespace zelk {

/// Which devices of a kind are in service.
Flags& active_flags(NumericalCircuit& circuit, DeviceKindCode kind);

/// Lets a device run at a share of its power. False for one without a constant power, such as a line: it stays as it
/// is.
bool scale_power(NumericalCircuit& circuit, const DevicePosition& device, double factor);

}  // namespace zelk

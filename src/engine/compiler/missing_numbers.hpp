#pragma once

#include <string>

#include "engine/compiler/numerical_circuit.hpp"

namespace zelk {

/// Says where a device in service has a NaN, as a gap in its time series leaves it; empty where none has.
std::string find_missing_number(const NumericalCircuit& nc);

}  // namespace zelk

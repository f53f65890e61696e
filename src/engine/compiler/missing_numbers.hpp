#pragma once

#include <string>

#include "engine/compiler/numerical_circuit.hpp"

namespace zelk {

/// Says where a device in service has a NaN, as a gap in its time series leaves it; empty where none has.
std::string find_missing_number(const NumericalCircuit& nc);

/// Logs what `find_missing_number` says, as the reason why a circuit has no solution.
void report_missing_number(const NumericalCircuit& nc, Logger& log);

}  // namespace zelk

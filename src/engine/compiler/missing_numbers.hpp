#pragma once

#include <initializer_list>
#include <string>

#include "engine/compiler/numerical_circuit.hpp"

namespace zelk {

/// Says where a device in service has a NaN, as a gap in its time series leaves it; empty where none has. Limits come
/// last: no study goes by all of them.
std::string find_missing_number(const NumericalCircuit& nc);

/// Logs what `find_missing_number` says, as the reason why a circuit has no solution.
void report_missing_number(const NumericalCircuit& nc, Logger& log);

/// What a power flow goes by where a link has a rating that nobody knows: it has none.
double rating_in_power_flow(double rating);

/// For a study that goes by the limits of these devices: refuses a NaN among them with std::domain_error.
void require_limits(const NumericalCircuit& nc, std::initializer_list<DeviceKindCode> kinds);

}  // namespace zelk

#pragma once

#include "engine/compiler/bus_types.hpp"
#include "engine/grid/multi_circuit.hpp"

namespace zelk {

/// Gives the buses the voltages that a solver starts from. The first set point that reaches a bus holds, and a device
/// that asks for another one is reported. Tap changers give way to the devices that hold a voltage themselves.
void set_start_voltages(NumericalCircuit& circuit, const BusControl& control, const MultiCircuit& grid, Logger& logger);

}  // namespace zelk

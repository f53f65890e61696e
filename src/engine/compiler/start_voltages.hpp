#pragma once

#include "engine/compiler/bus_types.hpp"
#include "engine/grid/multi_circuit.hpp"

namespace zelk {

/// Gives the buses the voltages that a solver starts from. The first set point that reaches a bus holds, and a device
/// that asks for another one is reported. Tap changers give way to the devices that hold a voltage themselves.
void set_start_voltages(NumericalCircuit& circuit, const BusControl& control, const MultiCircuit& grid, Logger& logger);

/// Nominal voltages that do not match a bus let it settle away from 1.
struct StartTap {
  double ratio = 1.0;
  arma::sword branch = -1;   // whose tap it is: where branches disagree, the last one decides
  bool is_disputed = false;  // another branch has another tap, and decides once this one is out
};

/// Of each bus: where it starts unless a device holds its voltage.
std::vector<StartTap> find_start_taps(const PassiveBranchData& branches);

}  // namespace zelk

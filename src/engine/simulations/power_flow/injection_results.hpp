#pragma once

#include "engine/compiler/numerical_circuit.hpp"
#include "engine/simulations/power_flow/numeric_power_flow_results.hpp"

namespace zelk {

/// How the islands of a circuit were solved, as far as the outputs of its devices depend on it.
struct SolvedControls {
  std::vector<BusMode> types;           // with the slack buses chosen for want of a marked one
  arma::cx_vec shunt_Y;                 // MVA at 1 per unit of voltage, as the controls left the shunts
  arma::vec slack_per_installed_power;  // at each bus: MW beside the set points, per MW installed
  Flags has_stations;                   // of each HVDC line: its ends can hold voltages
};

/// Works out what every generator, battery, shunt and end of an HVDC line delivers at the solved state. At every bus
/// they balance with its loads and branches; what a bus without units cannot balance it feeds itself.
void compute_injection_results(const NumericalCircuit& circuit, const SolvedControls& controls,
                               NumericPowerFlowResults& results);

}  // namespace zelk

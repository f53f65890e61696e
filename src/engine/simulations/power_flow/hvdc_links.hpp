#pragma once

#include "engine/compiler/numerical_circuit.hpp"
#include "engine/core/logger.hpp"
#include "engine/simulations/power_flow/formulations/island_problem.hpp"
#include "engine/simulations/power_flow/numeric_power_flow_results.hpp"

namespace zelk {

/// The buses that are in one AC area with a source. No HVDC line can take power out of the others, or bring them to
/// life.
Bits find_fed_buses(const NumericalCircuit& circuit);

/// The HVDC lines of a circuit as the power flow sees them: given powers between buses, whatever islands these are in,
/// and stations that hold voltages. The islands themselves solve lines that follow the voltage angles.
struct HvdcLinks {
  HvdcInjections injections;
  Flags has_stations;  // 1 where both ends are in service, if only at one bus behind closed switches
  LinkEnds ends;       // sums at each bus

  Flags joining;  // 1 for a line that makes one island of its ends, and is solved there

  /// Without `follow_angles` every line carries its set point.
  HvdcLinks(const NumericalCircuit& circuit, bool follow_angles, Logger& logger);

  LinkEnds at(const arma::uvec& buses) const { return {ends.P(buses), ends.Qmin(buses), ends.Qmax(buses)}; }

  /// Adds the lines that no island has solved.
  void write_to(NumericPowerFlowResults& results, const NumericalCircuit& circuit) const;
};

}  // namespace zelk

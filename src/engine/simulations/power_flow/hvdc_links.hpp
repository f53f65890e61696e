#pragma once

#include "engine/compiler/numerical_circuit.hpp"
#include "engine/core/logger.hpp"
#include "engine/simulations/power_flow/numeric_power_flow_results.hpp"
#include "engine/simulations/power_flow/numerical_methods/island_problem.hpp"

namespace zelk {

/// The HVDC lines of a circuit as the power flow sees them: given powers between buses, whatever islands these are in,
/// and stations that hold voltages.
struct HvdcLinks {
  HvdcInjections injections;
  Flags has_stations;  // 1 where both ends are in service, if only at one bus behind closed switches
  LinkEnds ends;       // sums at each bus

  HvdcLinks(const NumericalCircuit& circuit, Logger& logger);

  LinkEnds at(const arma::uvec& buses) const { return {ends.P(buses), ends.Qmin(buses), ends.Qmax(buses)}; }

  void write_to(NumericPowerFlowResults& results, const NumericalCircuit& circuit) const;
};

}  // namespace zelk

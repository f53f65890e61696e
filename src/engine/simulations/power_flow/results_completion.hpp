#pragma once

#include "engine/compiler/numerical_circuit.hpp"
#include "engine/simulations/power_flow/numeric_power_flow_results.hpp"

namespace zelk {

/// Fills what follows from the voltages: bus powers, branch currents, flows, losses and loading.
void finish_power_flow_results(NumericPowerFlowResults& results, const NumericalCircuit& circuit,
                               const AdmittanceMatrices& admittances, const arma::cx_vec& V);

/// The same for the DC power flow, whose branches carry the active powers `Pf` (per unit) without losses.
void finish_dc_results(NumericPowerFlowResults& results, const NumericalCircuit& circuit,
                       const AdmittanceMatrices& admittances, const arma::cx_vec& V, const arma::vec& Pf);

}  // namespace zelk

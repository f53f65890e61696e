#pragma once

#include "engine/compiler/numerical_circuit.hpp"
#include "engine/simulations/power_flow/numeric_power_flow_results.hpp"

namespace zelk {

/// Fills all that follows from what flows into the branches, whichever solver has found it: losses, loading (`ratings`
/// are in MVA) and the powers of the buses F and T at their ends.
void finish_branch_results(NumericPowerFlowResults& results, const arma::uvec& F, const arma::uvec& T,
                           const arma::vec& ratings);

/// Fills what follows from the voltages: the currents and powers into the branches, and the above.
void finish_power_flow_results(NumericPowerFlowResults& results, const NumericalCircuit& circuit,
                               const AdmittanceMatrices& admittances, const arma::cx_vec& V);

/// The same for the DC power flow, whose branches carry the active powers `Pf` (per unit) without losses.
void finish_dc_results(NumericPowerFlowResults& results, const NumericalCircuit& circuit,
                       const AdmittanceMatrices& admittances, const arma::cx_vec& V, const arma::vec& Pf);

}  // namespace zelk

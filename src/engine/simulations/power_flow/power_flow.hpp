#pragma once

#include <optional>

#include "engine/compiler/numerical_circuit.hpp"
#include "engine/simulations/power_flow/numeric_power_flow_results.hpp"
#include "engine/simulations/power_flow/power_flow_options.hpp"

namespace zelk {

/// What is known of a circuit with the same buses.
struct SimilarCircuit {
  const std::vector<NumericalCircuit>* islands = nullptr;
  /// Its solution. Units begin at the reactive limits where it has left them, and nobody looks for a solution that
  /// isn't near the start.
  const arma::cx_vec* V = nullptr;
};

/// Power flow of one compiled circuit: every island is solved by itself, the results cover the whole circuit.
///
/// `V_guess` is a voltage for each bus of the grid to start from, `Sbus_input` a power (per unit) for each bus of the
/// circuit in place of what its devices inject. Who solves a circuit again and again may keep its `islands`.
///
/// Look at `converged` first: without a solution, the voltages are those that it started from. Buses of dead islands
/// have none. Whoever compares two power flows marks a slack bus: else the strongest source is it, and may be another
/// one.
NumericPowerFlowResults multi_island_pf_nc(const NumericalCircuit& nc, const PowerFlowOptions& options,
                                           const std::optional<arma::cx_vec>& V_guess = {},
                                           const std::optional<arma::cx_vec>& Sbus_input = {},
                                           const SimilarCircuit& similar = {});

/// The solvers of a formulation move taps and converters, the DC power flow converters alone. Those of an island's
/// matrices leave them where they are; only where others may follow them do these solve the grid as it is.
bool moves_devices(const PowerFlowOptions& options);

/// Power given for each bus of the grid as the circuit has it, where closed switches have made one bus of several.
arma::cx_vec merge_injections(const NumericalCircuit& nc, const arma::cx_vec& Sbus);

}  // namespace zelk

#pragma once

#include "engine/compiler/bus_types.hpp"
#include "engine/core/logger.hpp"
#include "engine/simulations/power_flow/formulations/island_problem.hpp"

namespace zelk {

/// Whether a unit holds the voltage of another bus than its own.
bool regulates_another(const NumericalCircuit& circuit);

/// The bus whose voltage the reactive power of each bus of an island serves, -1: none; empty where each serves its own.
///
/// Reactive power reaches the voltage of another bus only by a way of buses whose voltages float, and a bus on it
/// serves one unit alone. Where there is none left a unit claims nothing there, and leaves the voltage to those that
/// can hold it: `buses` then has it hold the voltage of its own bus, which takes over the set point in `V0`.
arma::ivec settle_regulation(const NumericalCircuit& island, const arma::sp_cx_mat& Ybus, SimulationIndices& buses,
                             arma::cx_vec& V0, Logger& logger);

/// A bus that became slack for want of a marked one stands where the grid has it, wherever a guess does. The other
/// buses of its area turn with it.
void hold_reference(const NumericalCircuit& island, arma::uword bus, const arma::uvec& area, arma::cx_vec& V0);

/// So do the slack buses that an island has chosen. A unit cannot regulate such a bus, nor another from there: it holds
/// the voltage of its own.
void settle_new_slack(const NumericalCircuit& island, const std::vector<BusMode>& types, arma::cx_vec& V0);

}  // namespace zelk

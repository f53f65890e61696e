#pragma once

#include "engine/core/logger.hpp"
#include "engine/simulations/power_flow/formulations/island_problem.hpp"
#include "engine/simulations/power_flow/numeric_power_flow_results.hpp"
#include "engine/simulations/power_flow/power_flow_options.hpp"

namespace zelk {

/// Some device of the island has an equation of its own: a converter, a tap changer that regulates, or a line that
/// follows the voltage angles.
bool needs_device_equations(const NumericalCircuit& island, const PowerFlowOptions& options);

bool has_regulating_taps(const NumericalCircuit& circuit, const PowerFlowOptions& options);

/// Buses that branches join, without converters and lines between them: AC areas and DC grids.
std::vector<arma::uvec> find_areas(const arma::sp_cx_mat& Ybus);
/// Only some of the buses, and the branches between these.
std::vector<arma::uvec> find_areas(const arma::sp_cx_mat& Ybus, const Flags& some);

/// The types of an island's buses, with an angle reference in each AC area and a voltage reference in each DC grid.
/// `V0` turns negative on negative poles. Nothing when an area has no reference; the log then names it.
std::optional<std::vector<BusMode>> types_with_references(const NumericalCircuit& island,
                                                          const AdmittanceMatrices& admittances, const arma::vec& P,
                                                          bool is_linear, arma::cx_vec& V0, Logger& logger);

/// A bus that holds a pole's voltage feeds nothing. Where loads on the other pole ask for it, there is no solution.
void refuse_open_poles(NumericPowerFlowResults& results, const IslandProblem& problem);

/// Adds what converters and HVDC lines do to the results of their island.
void finish_device_results(NumericPowerFlowResults& results, const IslandProblem& problem);

}  // namespace zelk

#pragma once

#include "engine/simulations/power_flow/formulations/island_problem.hpp"
#include "engine/simulations/power_flow/numeric_power_flow_results.hpp"
#include "engine/simulations/power_flow/power_flow_options.hpp"

namespace zelk {

/// Solves an island with one method, controls included. V is where it starts; its magnitudes are the set points of the
/// buses that hold their voltage. What the method and the controls have to say stands in the results' logger.
NumericPowerFlowResults solve_by(SolverType method, IslandProblem problem, const LinkEnds& links,
                                 const PowerFlowOptions& options, arma::cx_vec V);

/// The error of results without a solution.
inline constexpr double not_solved = 1e20;

/// Results of the circuit's size, nothing solved. `types` are those of its buses, with the slack buses that it chose.
NumericPowerFlowResults empty_results(const NumericalCircuit& circuit, const std::vector<BusMode>& types);

}  // namespace zelk

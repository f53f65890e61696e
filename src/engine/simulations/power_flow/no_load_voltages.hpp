#pragma once

#include "engine/simulations/power_flow/formulations/island_problem.hpp"

namespace zelk {

/// The voltages that an island has about without load: held magnitudes and the angles of the slack buses as in V, and
/// what the taps make of them elsewhere.
arma::cx_vec no_load_voltages(const IslandProblem& problem, const arma::cx_vec& V);

/// The voltages without load, at the angles of the linear power flow where that has a solution.
arma::cx_vec at_linear_angles(const IslandProblem& problem, const arma::cx_vec& V);

}  // namespace zelk

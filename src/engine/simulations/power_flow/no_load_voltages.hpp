#pragma once

#include "engine/simulations/power_flow/formulations/island_problem.hpp"

namespace zelk {

/// The voltages that an island has about without load: held magnitudes, the angles of the slack buses and the voltages
/// of DC buses as in V, and what the taps make of them elsewhere.
arma::cx_vec no_load_voltages(const IslandProblem& problem, const arma::cx_vec& V);

/// A point to start from: V, or the voltages without load where V leaves more power open than they do.
arma::cx_vec find_start(const IslandProblem& problem, const arma::cx_vec& V);

}  // namespace zelk

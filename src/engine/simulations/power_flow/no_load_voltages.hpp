#pragma once

#include "engine/simulations/power_flow/formulations/island_problem.hpp"

namespace zelk {

/// The voltages that an island has about without load: held magnitudes, the angles of the slack buses and the voltages
/// of DC buses as in V, and what the taps make of them elsewhere.
arma::cx_vec no_load_voltages(const IslandProblem& problem, const arma::cx_vec& V);

/// The same at the angles of the linear power flow. Nothing where that has no solution.
std::optional<arma::cx_vec> voltages_at_linear_angles(const IslandProblem& problem, const arma::cx_vec& V);

/// A point to start from.
struct Start {
  arma::cx_vec V;
  double error;  // largest mismatch, per unit
};

/// V, or the voltages without load where V is that of a collapsed grid or leaves more power open than they do.
Start find_start(const IslandProblem& problem, arma::cx_vec V);

}  // namespace zelk

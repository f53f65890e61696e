#pragma once

#include "engine/simulations/power_flow/numerical_methods/island_problem.hpp"

namespace zelk {

/// The voltages that an island has about without load: held magnitudes and the angles of the slack buses as in V, and
/// what the taps make of them elsewhere.
arma::cx_vec no_load_voltages(const IslandProblem& problem, const arma::cx_vec& V);

/// A point to start from.
struct Start {
  arma::cx_vec V;
  double error;  // largest mismatch, per unit
};

/// V, or the voltages without load where V is that of a collapsed grid or leaves much more power open than they do.
/// Converters belong to the V that they were given, and regulating taps stand where the circuit has them.
Start find_start(const IslandProblem& problem, arma::cx_vec V);

}  // namespace zelk

#pragma once

#include <algorithm>

#include "engine/simulations/power_flow/formulations/power.hpp"
#include "engine/simulations/power_flow/numerical_methods/island_problem.hpp"

namespace zelk {

/// What the controls look at after a solution. All per unit.
struct SolvedState {
  arma::vec Vm;
  arma::cx_vec Scalc;  // from each bus into branches and shunts
  double noise;        // power that the solution leaves open: no control acts on less

  static constexpr double stiffness = 10.0;  // power that moves a voltage by 1, roughly
  double voltage_noise() const { return noise / stiffness; }
};

inline SolvedState solved_state(const IslandProblem& problem, const arma::cx_vec& V, double error) {
  return {arma::abs(V), compute_power(problem.admittances.Ybus, V), std::max(error, 1e-9)};
}

}  // namespace zelk

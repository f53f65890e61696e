#pragma once

#include "engine/core/enumerations.hpp"
#include "engine/simulations/power_flow/numerical_methods/formulation_solvers.hpp"
#include "engine/simulations/power_flow/numerical_methods/island_solvers.hpp"

namespace zelk {

/// What a method can do, for all who have to know. One that is not in the table of methods.cpp can do nothing;
/// island_power_flow.cpp says when each has its turn.
struct Method {
  SolverType type;
  bool is_linear = false;       // solves one linear system
  bool needs_start = true;      // else it makes its own
  bool solves_devices = false;  // converters, regulating taps and lines that follow the angles, with the voltages
  SolverOutcome (*solve)(PfFormulationTemplate&, const SolverSettings&, Logger&) = nullptr;
  SolverOutcome (*solve_island)(const IslandProblem&, arma::cx_vec& V, const SolverSettings&, Logger&) = nullptr;

  bool can_solve(bool has_devices) const {
    return (is_linear || solve || solve_island) && (solves_devices || !has_devices);
  }
};

const Method& method_of(SolverType type);

inline bool is_linear(SolverType type) { return method_of(type).is_linear; }

}  // namespace zelk

#pragma once

#include <cstdint>

namespace zelk {

/// What a solver is told beside the equations.
struct SolverSettings {
  double tolerance = 1e-6;      // largest mismatch of a solution, per unit
  int max_iter = 0;             // a negative limit counts as 0
  double trust_radius = 1.0;    // of the first step
  int verbose = 0;              // from 2 on the solver prints its state
  bool is_last_resort = false;  // where another one was asked for, any solution is welcome
};

/// A tolerance that makes no sense counts as 0: only an exact solution meets it.
inline double sensible_tolerance(double tolerance) { return tolerance > 0.0 ? tolerance : 0.0; }

/// Mismatch, per unit, that no output of a device shows any more.
inline constexpr double balanced = 5e-9;

/// How a solver has ended.
struct SolverOutcome {
  double error = 0.0;  // largest mismatch, per unit
  std::int64_t iterations = 0;
  bool converged = false;
};

}  // namespace zelk

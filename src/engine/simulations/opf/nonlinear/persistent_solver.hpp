#pragma once

#include "engine/simulations/opf/nonlinear/interior_point.hpp"

namespace zelk {

struct PersistentResult : IpsResult {
  /// By how much each limit has to give way where the program has no solution, as it does at x; empty where nobody
  /// knows.
  arma::vec breaches;
};

/// Solves a nonlinear program in one of three ways. `ips_solve` takes full steps, then careful ones. Where both fail,
/// it looks for the point that breaks the limits least: if that keeps them all, it goes on from there; if not, there is
/// no solution, as far as one can tell.
PersistentResult solve_persistently(NonlinearProgram& problem, const IpsSettings& settings, const arma::vec& start);

}  // namespace zelk

#pragma once

#include <optional>

#include "engine/simulations/opf/nonlinear/interior_point.hpp"

namespace zelk {

struct PersistentResult : IpsResult {
  /// By how much each limit has to give way where the program has no solution, as it does at x; empty where nobody
  /// knows.
  arma::vec breaches;
};

/// Solves a nonlinear program by `ips_solve`: the fast way, else the steady one, else with controlled steps. Another
/// start has its turn before these. Where all fail, it looks for the point that breaks the limits least: if that keeps
/// them all, it goes on from there; if not, there is no solution, as far as one can tell.
PersistentResult solve_persistently(NonlinearProgram& problem, const IpsSettings& settings, const arma::vec& start,
                                    const std::optional<arma::vec>& other_start = {});

}  // namespace zelk

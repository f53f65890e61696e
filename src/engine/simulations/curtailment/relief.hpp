#pragma once

// Relieves one overloaded branch. With e_b the MW by which its overload grows per MW that enters at bus b, a generator
// there that is lowered by Δ takes e_b Δ off it where e_b > 0, and one that is raised where e_b < 0. Whatever changes,
// the slack bus takes up.

#include "engine/simulations/curtailment/screening.hpp"

namespace zelk {

/// Lowers and raises the power `p` of generators until the excess of a congestion is gone, the most effective buses
/// first. Gives the MW that are left of it where that takes more than there is, otherwise 0.
double relieve(const Congestion& congestion, const std::vector<GeneratorRole>& roles, const CurtailmentOptions& options,
               Fleet& fleet, arma::vec& p);

}  // namespace zelk

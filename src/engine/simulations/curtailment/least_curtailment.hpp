#pragma once

// The least that has to be lowered to keep all flows below their limits at once. Where the relief of one branch loads
// another, relieving them one after the other may end with an overload that nobody can take off any more; this program
// sees all of them.
//
//     minimise    Σ w_i (lowered)_i + ε (raised)_i
//     subject to  |flow_m + Σ_i σ_mi (raised - lowered)_i| ≤ limit_m        for each branch m, intact or after an
//     outage

#include "engine/simulations/curtailment/screening.hpp"

namespace zelk {

/// The new power of each generator, if there is one that all flows bear. Generators may be lowered from their `initial`
/// power as relief lowers them, and raised up to what it has made of them in `fleet`. Where no dispatch does, overloads
/// may be left: then as little of them as the generators can help.
std::optional<arma::vec> find_least_curtailment(const std::vector<Congestion>& congestions, const Fleet& fleet,
                                                const arma::vec& initial, const std::vector<GeneratorRole>& roles,
                                                double ptdf_threshold, bool may_leave_overloads = false);

}  // namespace zelk

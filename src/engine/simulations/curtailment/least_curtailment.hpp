#pragma once

// The least that has to be lowered to keep all flows below their limits at once. Where the relief of one branch loads
// another, relieving them one after the other may end with an overload that nobody can take off any more; this program
// sees all of them.
//
//     minimise    Σ w_i (lowered)_i + ε (raised)_i + Σ c_m (overload)_m
//     subject to  |flow_m + Σ_i σ_mi (raised - lowered)_i| ≤ limit_m + (overload)_m    for each branch m, intact or
//     after an outage
//
// Each row has all generators, and few of them bind: only those enter that an answer without them breaks.

#include "engine/simulations/curtailment/screening.hpp"

namespace zelk {

/// The new power of each generator. They may be lowered from their `initial` power as relief lowers them, and raised up
/// to what it has made of them in `fleet`, or as far as they may where an overload stays otherwise. Only what they
/// cannot take off stays.
std::optional<arma::vec> find_least_curtailment(const std::vector<Congestion>& congestions, const Fleet& fleet,
                                                const arma::vec& initial, const std::vector<GeneratorRole>& roles,
                                                const CurtailmentOptions& options);

}  // namespace zelk

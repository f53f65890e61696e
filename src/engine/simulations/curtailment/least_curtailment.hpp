#pragma once

// The dispatch of the least merit, see curtail.cpp, if flows followed the generators as they do near the dispatches
// that were looked at. With p the power of each generator, p⁰ before curtailment and pᴸ the best one so far:
//
//     minimise    Σ_i (cost_i lowered_i + raised_i) + Σ_m price_m overload_m
//     subject to  p = p⁰ + raised - lowered
//                 size_mc(p) ≤ limit_mc + overload_m    for each branch m after each outage c, with an overload of its
//                                                       own in the intact grid
//                 |p_i - pᴸ_i| ≤ region
//                 p_i = 0 or p_i ≥ least_i              where p⁰_i = 0
//
// Few limits bind: only those enter that an answer without them breaks.

#include "engine/simulations/curtailment/screening.hpp"

namespace zelk {

struct Merit {
  double MW = 0.0;         // of redispatch that would be as bad
  double overloads = 0.0;  // their part of it
  std::size_t n_overloads = 0;

  /// The less the better: a grid without overloads comes first.
  std::pair<bool, double> rank() const { return {n_overloads > 0, MW}; }
};

Merit find_merit(const Congestions& congestions, const Fleet& fleet, const arma::vec& p);

/// From the dispatch `p` on, by `region` MW at most. Nothing when the solver finds no answer.
std::optional<arma::vec> find_least_curtailment(const Congestions& congestions, const Fleet& fleet,
                                                const CurtailmentOptions& options, const arma::vec& p, double region);

}  // namespace zelk

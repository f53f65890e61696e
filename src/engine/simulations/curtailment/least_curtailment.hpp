#pragma once

// The dispatch of the least merit, see curtail.cpp, if flows followed the generators as they do near the dispatch that
// was looked at last. With p the power of each generator, p⁰ before curtailment and pᴸ at that look:
//
//     minimise    Σ_i (cost_i lowered_i + raised_i) + Σ_m cost_m overload_m
//     subject to  p = p⁰ + raised - lowered
//                 size_mc(p) ≤ limit_mc + overload_m    for each branch m after each outage c, and apart from that
//                 intact |p_i - pᴸ_i| ≤ region p_i = 0 or p_i ≥ least_i              where p⁰_i = 0
//
// Few limits bind: only those enter that an answer without them breaks.

#include "engine/simulations/curtailment/screening.hpp"

namespace zelk {

struct Merit {
  double MW = 0.0;  // of redispatch that would be as bad
  std::size_t n_overloads = 0;
};

/// What a dispatch costs. A MW that a generator is raised costs 1.
struct Costs {
  arma::vec initial;      // MW of each generator before curtailment
  arma::vec lowered;      // of each generator, per MW
  double overload = 0.0;  // of a branch, per MVA of its worst one after an outage

  /// What is overloaded now costs more.
  double of_overload(const Congestion& congestion) const { return congestion.outage ? overload : 3.0 * overload; }
  Merit merit(const Congestions& congestions, const arma::vec& p) const;
};

/// Which generators may move, and how far, in MW.
struct Range {
  arma::vec lowest;
  arma::vec highest;
  arma::vec least;         // of those that start
  double threshold = 0.0;  // least effect on one of the flows
};

/// From the dispatch `p` on, by `region` MW at most. Nothing when the solver finds no answer.
std::optional<arma::vec> find_least_curtailment(const Congestions& congestions, const Costs& costs, const Range& range,
                                                const arma::vec& p, double region);

}  // namespace zelk

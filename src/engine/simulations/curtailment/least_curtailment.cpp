#include "engine/simulations/curtailment/least_curtailment.hpp"

#include <algorithm>
#include <cmath>
#include <ranges>

#include "engine/lp/model.hpp"

namespace zelk {

namespace {

/// What is overloaded now costs three times as much as after an outage, which may never come.
double price_of(const Congestion& congestion, const Fleet& fleet) {
  return (congestion.outage ? 1.0 : 3.0) * fleet.overload_cost;
}

/// The program with the limits that have been broken so far.
class LeastCurtailment {
 public:
  LeastCurtailment(const Congestions& congestions, const Fleet& fleet, const CurtailmentOptions& options,
                   const arma::vec& p, double region)
      : congestions_(congestions), fleet_(fleet), options_(options), p_(p), is_limited_(congestions.size()) {
    Bits helps(p.n_elem);  // changes the active power of one of the flows by the threshold or more per MW
    for (const Congestion& congestion : congestions) {
      for (auto slope = congestion.slopes->begin(); slope != congestion.slopes->end(); ++slope) {
        if (std::abs(*slope) >= options.ptdf_threshold * congestion.active_share) helps[slope.row()] = true;
      }
    }
    for (std::size_t i = 0; i < p.n_elem; ++i) {
      const double initial = fleet.initial[i];
      if (!(fleet.highest[i] > fleet.lowest[i]) || (!helps[i] && p[i] == initial)) continue;
      const double lowest = std::max(fleet.lowest[i], p[i] - region) - initial;
      const double highest = std::min(fleet.highest[i], p[i] + region) - initial;
      const LpVarPtr lowered = model_.add_var("lowered", std::max(-highest, 0.0), std::max(-lowest, 0.0));
      const LpVarPtr raised = model_.add_var("raised", std::max(lowest, 0.0), std::max(highest, 0.0));
      merit_ += fleet.cost[i] * lowered + raised;
      units_.push_back({i, lowered, raised});
    }
  }

  std::optional<arma::vec> solve() {
    if (units_.empty()) return p_;
    do {
      model_.minimize(merit_);
      result_ = model_.solve(MIPSolvers::HIGHS, false, 1, result_);
      if (!result_.optimal) return std::nullopt;
      for (const Unit& unit : units_) p_[unit.generator] = result_.getExpValue(power(unit));
    } while (add_broken_limits() || start_units());
    return p_;
  }

 private:
  struct Unit {
    std::size_t generator;
    LpVarPtr lowered;
    LpVarPtr raised;
    bool has_minimum = false;
  };

  LpExp power(const Unit& unit) const { return fleet_.initial[unit.generator] + unit.raised - unit.lowered; }

  /// Units that have started with less than their minimum shall do so with that at least, or not at all. False when
  /// there are none.
  bool start_units() {
    bool is_too_low = false;
    for (Unit& unit : units_) {
      const double least = fleet_.least[unit.generator];
      const bool starts = fleet_.initial[unit.generator] == 0.0 && p_[unit.generator] > no_power;
      if (unit.has_minimum || !starts || p_[unit.generator] >= least - no_power) continue;
      const LpVarPtr runs = model_.add_bin("runs");
      model_.add_cst(unit.raised - fleet_.highest[unit.generator] * runs <= 0.0);
      model_.add_cst(unit.raised - least * runs >= 0.0);
      unit.has_minimum = is_too_low = true;
    }
    return is_too_low;
  }

  /// Adds the limit of each branch that is broken most: whatever fails, about the same units relieve it. False when
  /// only limits that the program has are broken.
  bool add_broken_limits() {
    std::map<Congestion::State, std::pair<double, std::size_t>> broken;
    for (std::size_t k = 0; k < congestions_.size(); ++k) {
      const Congestion& congestion = congestions_[k];
      const auto overload = overloads_.find(congestion.state());
      const double allowed = overload == overloads_.end() ? 0.0 : result_.getPrimal(*overload->second);
      const double above = congestion.excess_at(p_) - allowed;
      if (!(above > no_power) || is_limited_[k]) continue;
      auto& worst = broken[congestion.state()];
      worst = std::max(worst, {above, k});
    }
    for (const auto& [above, k] : broken | std::views::values) add_limit(k);
    return !broken.empty();
  }

  void add_limit(std::size_t k) {
    const Congestion& congestion = congestions_[k];
    LpVarPtr& overload = overloads_[congestion.state()];
    if (!overload) {
      overload = model_.add_var("overload", 0.0);
      merit_.addTerm(*overload, price_of(congestion, fleet_));
    }
    LpExp size = congestion.size_at(p_);
    for (const Unit& unit : units_) {
      const double slope = (*congestion.slopes)[unit.generator];
      if (slope != 0.0) size += slope * (power(unit) - p_[unit.generator]);
    }
    model_.add_cst(size - overload <= congestion.limit);
    is_limited_[k] = true;
  }

  const Congestions& congestions_;
  const Fleet& fleet_;
  const CurtailmentOptions& options_;
  LpModel model_;
  LpExp merit_;
  std::vector<Unit> units_;
  std::map<Congestion::State, LpVarPtr> overloads_;
  arma::vec p_;  // the best dispatch so far
  LpResult result_{0, 0};
  Bits is_limited_;  // which congestions have their limit in the program
};

}  // namespace

Merit find_merit(const Congestions& congestions, const Fleet& fleet, const arma::vec& p) {
  std::map<Congestion::State, double> worst;
  for (const Congestion& congestion : congestions) {
    const double excess = congestion.excess_at(p);
    if (!(excess > no_power)) continue;
    double& price = worst[congestion.state()];
    price = std::max(price, price_of(congestion, fleet) * excess);
  }
  const arma::vec change = p - fleet.initial;
  const double redispatch = arma::accu(arma::max(change, -fleet.cost % change));
  const double overloads = std::ranges::fold_left(worst | std::views::values, 0.0, std::plus());
  return {redispatch + overloads, overloads, worst.size()};
}

std::optional<arma::vec> find_least_curtailment(const Congestions& congestions, const Fleet& fleet,
                                                const CurtailmentOptions& options, const arma::vec& p, double region) {
  return LeastCurtailment(congestions, fleet, options, p, region).solve();
}

}  // namespace zelk

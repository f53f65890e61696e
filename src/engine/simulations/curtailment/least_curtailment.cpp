#include "engine/simulations/curtailment/least_curtailment.hpp"

#include <cmath>

#include "engine/lp/model.hpp"

namespace zelk {

namespace {

/// Later tiers cost a little more, and so does raising: nothing is raised for nothing.
constexpr double cost_of_tier = 0.01;
constexpr double cost_of_raising = 0.001;
/// What nobody can take off an overload must not make all others give up: it may stay, at the price of the least
/// effective unit that would take part.
constexpr double highest_price_of_overload = 1e3;

/// A generator that may be redispatched.
struct Unit {
  std::size_t generator;
  LpVarPtr lowered;
  LpVarPtr raised;
};

bool takes_part(const std::vector<Congestion>& congestions, arma::sword bus, double threshold) {
  return bus >= 0 && std::ranges::any_of(congestions, [&](const Congestion& congestion) {
           return std::abs(congestion.sensitivity[bus]) >= threshold;
         });
}

}  // namespace

std::optional<arma::vec> find_least_curtailment(const std::vector<Congestion>& congestions, const Fleet& fleet,
                                                const arma::vec& initial, const std::vector<GeneratorRole>& roles,
                                                double ptdf_threshold, bool may_leave_overloads) {
  const double price_of_overload = 1.0 / std::max(ptdf_threshold, 1.0 / highest_price_of_overload);
  LpModel model;
  LpExp cost;
  std::vector<Unit> units;
  arma::vec start = fleet.p;
  for (std::size_t i = 0; i < roles.size(); ++i) {
    if (!fleet.is_in_service[i] || !takes_part(congestions, fleet.bus[i], ptdf_threshold)) continue;
    const double below = roles[i].tier == Tier::Never ? 0.0 : std::max(initial[i] - fleet.pmin[i], 0.0);
    const double above = std::max(fleet.p[i] - initial[i], 0.0);
    if (fleet.is_started[i] || (below == 0.0 && above == 0.0)) continue;
    start[i] = initial[i];
    units.push_back({i, model.add_var("lowered", 0.0, below), model.add_var("raised", 0.0, above)});
    cost.addTerm(*units.back().lowered, 1.0 + cost_of_tier * static_cast<double>(roles[i].tier));
    cost.addTerm(*units.back().raised, cost_of_raising);
  }
  for (const Congestion& congestion : congestions) {
    LpExp flow = congestion.flow;
    for (const auto& [i, lowered, raised] : units) {
      const double sensitivity = congestion.sensitivity[fleet.bus[i]];
      flow.offset += sensitivity * (start[i] - fleet.p[i]);
      flow.addTerm(*raised, sensitivity);
      flow.addTerm(*lowered, -sensitivity);
    }
    const bool is_reverse = congestion.flow < 0.0;
    if (may_leave_overloads) {
      const LpVarPtr overload = model.add_var("overload", 0.0);
      flow.addTerm(*overload, is_reverse ? 1.0 : -1.0);
      cost.addTerm(*overload, price_of_overload);
    }
    model.add_cst(is_reverse ? std::move(flow) >= -congestion.limit : std::move(flow) <= congestion.limit);
  }
  model.minimize(std::move(cost));
  const LpResult result = model.solve(MIPSolvers::HIGHS, false, 1);
  if (!result.optimal) return std::nullopt;
  arma::vec p = std::move(start);
  for (const auto& [i, lowered, raised] : units) p[i] += result.getPrimal(*raised) - result.getPrimal(*lowered);
  return p;
}

}  // namespace zelk

#include "engine/simulations/curtailment/least_curtailment.hpp"

#include <cmath>
#include <map>

#include "engine/lp/model.hpp"

namespace zelk {

namespace {

/// Later tiers cost a little more, and so does raising: nothing is raised for nothing.
constexpr double cost_of_tier = 0.01;
constexpr double cost_of_raising = 0.001;
/// MW that are lowered to take 1 MW off an overload, if need be. What stays even so is worth the effort of the least
/// effective unit that takes part, and no more.
constexpr double price_of_overload = 1e4;
constexpr double nothing = 1e-6;  // MW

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
                                                const CurtailmentOptions& options) {
  LpModel model;
  LpExp cost;
  std::vector<Unit> units;
  arma::vec start = fleet.p;
  for (std::size_t i = 0; i < roles.size(); ++i) {
    if (!fleet.is_in_service[i] || !takes_part(congestions, fleet.bus[i], options.ptdf_threshold)) continue;
    const double below = roles[i].tier == Tier::Never ? 0.0 : std::max(initial[i] - fleet.pmin[i], 0.0);
    const double above = std::max(fleet.p[i] - initial[i], 0.0);
    if (fleet.is_started[i] || (below == 0.0 && above == 0.0)) continue;
    start[i] = initial[i];
    units.push_back({i, model.add_var("lowered", 0.0, below), model.add_var("raised", 0.0, above)});
    cost.addTerm(*units.back().lowered, 1.0 + cost_of_tier * static_cast<double>(roles[i].tier));
    cost.addTerm(*units.back().raised, cost_of_raising);
  }
  std::vector<LpVarPtr> overloads;
  for (const Congestion& congestion : congestions) {
    LpExp flow = congestion.flow;
    for (const auto& [i, lowered, raised] : units) {
      const double sensitivity = congestion.sensitivity[fleet.bus[i]];
      flow.offset += sensitivity * (start[i] - fleet.p[i]);
      flow.addTerm(*raised, sensitivity);
      flow.addTerm(*lowered, -sensitivity);
    }
    const bool is_reverse = congestion.flow < 0.0;
    overloads.push_back(model.add_var("overload", 0.0));
    flow.addTerm(*overloads.back(), is_reverse ? 1.0 : -1.0);
    model.add_cst(is_reverse ? std::move(flow) >= -congestion.limit : std::move(flow) <= congestion.limit);
  }

  const auto solve = [&](const std::vector<double>& prices) {
    LpExp total = cost;
    for (std::size_t m = 0; m < overloads.size(); ++m) total.addTerm(*overloads[m], prices[m]);
    model.minimize(std::move(total));
    return model.solve(MIPSolvers::HIGHS, false, 1);
  };
  std::vector<double> prices(overloads.size(), price_of_overload);
  LpResult result = solve(prices);
  if (!result.optimal) return std::nullopt;
  // A branch that stays overloaded does so after many outages: together they are worth one effort.
  std::map<arma::uword, std::vector<std::size_t>> rest;
  for (std::size_t m = 0; m < overloads.size(); ++m) {
    if (result.getPrimal(*overloads[m]) > nothing) rest[congestions[m].branch].push_back(m);
  }
  const double effort = options.revert_blocked ? 0.0 : 1.0 / std::max(options.ptdf_threshold, 1e-3);
  for (const auto& [branch, of_branch] : rest) {
    for (const auto m : of_branch) prices[m] = effort / static_cast<double>(of_branch.size());
  }
  if (!rest.empty()) result = solve(prices);
  if (!result.optimal) return std::nullopt;
  arma::vec p = std::move(start);
  for (const auto& [i, lowered, raised] : units) p[i] += result.getPrimal(*raised) - result.getPrimal(*lowered);
  return p;
}

}  // namespace zelk

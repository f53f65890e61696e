#include "engine/simulations/curtailment/least_curtailment.hpp"

#include <algorithm>
#include <cmath>
#include <map>
#include <ranges>

#include "engine/lp/model.hpp"

namespace zelk {

namespace {

/// Later tiers cost a little more, and so does raising: nothing is raised for nothing.
constexpr double cost_of_tier = 0.01;
constexpr double cost_of_raising = 0.001;
/// MW that are lowered to take 1 MW off an overload, if need be. What stays even so is worth the effort of the least
/// effective unit that takes part, and no more.
constexpr double price_of_overload = 1e4;
/// Relief of the intact grid may load branches after many outages: what is overloaded now comes first.
constexpr double price_of_intact_overload = 1e6;
constexpr double nothing = 1e-6;  // MW

/// A way in which a generator may be redispatched.
struct Move {
  std::size_t generator;
  double direction;  // 1 up, -1 down
  LpVarPtr power;    // MW
  double most;       // MW, where need be
};

/// The generators that have an effect of `threshold` or more on a congestion.
Bits find_helpers(const std::vector<Congestion>& congestions, std::size_t n_generators, double threshold) {
  Bits helps(n_generators);
  for (const Congestion& congestion : congestions) {
    for (auto effect = congestion.sensitivities->begin(); effect != congestion.sensitivities->end(); ++effect) {
      if (std::abs(*effect) >= threshold) helps[effect.row()] = true;
    }
  }
  return helps;
}

/// The program with the limits that have been broken so far: the few that bind keep most others.
class LeastCurtailment {
 public:
  LeastCurtailment(const std::vector<Congestion>& congestions, const Fleet& fleet, const arma::vec& initial,
                   const std::vector<GeneratorRole>& roles, const CurtailmentOptions& options)
      : congestions_(congestions), fleet_(fleet), start_(fleet.p), is_limited_(congestions.size()) {
    const Bits helps = find_helpers(congestions, roles.size(), options.ptdf_threshold);
    for (std::size_t i = 0; i < roles.size(); ++i) {
      if (!fleet.is_in_service[i] || !helps[i]) continue;
      const double below = roles[i].tier == Tier::Never ? 0.0 : std::max(initial[i] - fleet.pmin[i], 0.0);
      const double above = std::max(fleet.p[i] - initial[i], 0.0);
      const double most = std::max(fleet.top(i, roles[i], options) - initial[i], above);
      const double cost_of_lowering = 1.0 + cost_of_tier * static_cast<double>(roles[i].tier);
      if (below > 0.0) add_move({i, -1.0, model_.add_var("lowered", 0.0, below), below}, cost_of_lowering);
      if (most > 0.0) add_move({i, 1.0, model_.add_var("raised", 0.0, above), most}, cost_of_raising);
      if (below > 0.0 || most > 0.0) start_[i] = initial[i];
    }
  }

  const arma::vec& p() const { return p_; }

  /// False when the solver finds no answer.
  bool solve() {
    do {
      if (!solve_once()) return false;
    } while (add_broken_limits() || start_units());
    return true;
  }

  /// Lets units rise above what relief has made of them. False when nothing is overloaded, or nobody can.
  bool raise_more() {
    const auto is_left = [&](const Limit& limit) { return result_.getPrimal(*limit.overload) > nothing; };
    if (std::ranges::none_of(limits_, is_left)) return false;
    bool may_rise = false;
    for (const Move& move : moves_) {
      if (!(move.most > move.power->ub)) continue;
      model_.set_var_bounds(*move.power, move.power->lb, move.most);
      may_rise = true;
    }
    return may_rise;
  }

  /// What stays overloaded after outages is worth no more than `effort`. A branch that does so after one does it after
  /// many, which are worth one effort together. False when nothing stays.
  bool give_in(double effort) {
    std::map<std::pair<bool, arma::uword>, std::vector<Limit*>> rest;
    for (Limit& limit : limits_) {
      const Congestion& congestion = congestions_[limit.congestion];
      if (result_.getPrimal(*limit.overload) <= nothing) continue;
      rest[{congestion.outage.has_value(), congestion.branch}].push_back(&limit);
    }
    constexpr double intact_comes_first = price_of_intact_overload / price_of_overload;
    for (const auto& [where, of_branch] : rest) {
      const double price = where.first ? effort : intact_comes_first * effort;
      for (Limit* limit : of_branch) limit->price = price / static_cast<double>(of_branch.size());
    }
    return !rest.empty();
  }

 private:
  struct Limit {
    std::size_t congestion;
    LpVarPtr overload;
    double price;
  };

  void add_move(Move move, double cost) {
    cost_.addTerm(*move.power, cost);
    moves_.push_back(std::move(move));
  }

  bool solve_once() {
    LpExp total = cost_;
    for (const Limit& limit : limits_) total.addTerm(*limit.overload, limit.price);
    model_.minimize(std::move(total));
    result_ = model_.solve(MIPSolvers::HIGHS, false, 1, result_);
    if (!result_.optimal) return false;
    p_ = start_;
    for (const Move& move : moves_) p_[move.generator] += move.direction * result_.getPrimal(*move.power);
    return true;
  }

  /// Who stands still starts with its minimum at least. False when all do.
  bool start_units() {
    bool is_too_low = false;
    for (const Move& move : moves_) {
      const double power = result_.getPrimal(*move.power);
      const double least = std::min(fleet_.pmin[move.generator], move.power->ub);
      if (start_[move.generator] != 0.0 || power <= nothing || power >= least - nothing) continue;
      model_.set_var_bounds(*move.power, least, move.power->ub);
      is_too_low = true;
    }
    return is_too_low;
  }

  /// Adds the limits of each branch that are broken most: whatever fails, about the same units relieve it. Each time
  /// they are twice as many, as nothing may help some branches. False when only limits that the program has are broken.
  bool add_broken_limits() {
    const arma::vec change = p_ - fleet_.p;
    std::map<arma::uword, std::vector<std::pair<double, std::size_t>>> broken;
    for (std::size_t m = 0; m < congestions_.size(); ++m) {
      const double above = is_limited_[m] ? 0.0 : congestions_[m].excess_after(change);
      if (above > nothing) broken[congestions_[m].branch].emplace_back(-above, m);
    }
    for (auto& [branch, of_branch] : broken) {
      std::ranges::sort(of_branch);
      for (const auto& [above, m] : of_branch | std::views::take(most_of_branch_)) add_limit(m);
    }
    most_of_branch_ *= 2;
    return !broken.empty();
  }

  void add_limit(std::size_t m) {
    const Congestion& congestion = congestions_[m];
    LpExp flow = congestion.flow_after(start_ - fleet_.p);
    for (const Move& move : moves_) {
      const double sensitivity = congestion.sensitivity(move.generator);
      if (sensitivity != 0.0) flow.addTerm(*move.power, move.direction * sensitivity);
    }
    const bool is_reverse = congestion.flow < 0.0;
    limits_.push_back(
        {m, model_.add_var("overload", 0.0), congestion.outage ? price_of_overload : price_of_intact_overload});
    flow.addTerm(*limits_.back().overload, is_reverse ? 1.0 : -1.0);
    model_.add_cst(is_reverse ? std::move(flow) >= -congestion.limit : std::move(flow) <= congestion.limit);
    is_limited_[m] = true;
  }

  const std::vector<Congestion>& congestions_;
  const Fleet& fleet_;
  LpModel model_;
  LpExp cost_;
  std::vector<Move> moves_;
  arma::vec start_;
  arma::vec p_;  // the best dispatch so far
  LpResult result_{0, 0};
  std::vector<Limit> limits_;
  Bits is_limited_;  // whether the program has the limit of a congestion
  std::size_t most_of_branch_ = 1;
};

}  // namespace

std::optional<arma::vec> find_least_curtailment(const std::vector<Congestion>& congestions, const Fleet& fleet,
                                                const arma::vec& initial, const std::vector<GeneratorRole>& roles,
                                                const CurtailmentOptions& options) {
  LeastCurtailment program(congestions, fleet, initial, roles, options);
  if (!program.solve()) return std::nullopt;
  if (program.raise_more() && !program.solve()) return std::nullopt;
  const double effort = options.revert_blocked ? 0.0 : 1.0 / std::max(options.ptdf_threshold, 1e-3);
  if (program.give_in(effort) && !program.solve()) return std::nullopt;
  return program.p();
}

}  // namespace zelk

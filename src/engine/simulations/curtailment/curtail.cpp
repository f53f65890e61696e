// A dispatch has a merit, the less the better: what it redispatches, and a price for the worst overload of each branch
// m, in MVA of the apparent power at the end that carries more:
//
//     merit = MW lowered and raised + price Σ_m (3 (overload in the intact grid) + (worst overload after an outage))
//
// A look at the grid, by AC power flows of it and of every outage, tells the merit of a dispatch. Relief of one
// congestion after the other, see relief.hpp, decides the first one. From there sequential linear programming goes on:
//
//     program   the dispatch of the least merit within a region of MW around the best one so far, if flows followed
//               the generators as they do there: see least_curtailment.hpp
//     step      a look at it. Where its merit falls by a fair share of what the program has promised, it becomes the
//               best one, and the region grows; else the region shrinks
//     end       the program promises next to nothing
//
// Each dispatch that is taken has less merit than the one before, so that nothing swings.
// Usual term: sequential linear programming with a trust region.

#include "engine/simulations/curtailment/curtail.hpp"

#include <algorithm>
#include <format>

#include "engine/compiler/missing_numbers.hpp"
#include "engine/grid/device_classes.hpp"
#include "engine/simulations/curtailment/least_curtailment.hpp"
#include "engine/simulations/curtailment/relief.hpp"
#include "engine/simulations/curtailment/trace.hpp"

namespace zelk {

namespace {

constexpr double nothing = 1e-6;  // MW

/// An MVA of overload costs somewhat more than the least effective unit that takes part gives for it, as relief of one
/// branch may load another. Grids that nobody can save keep more overload at once that much, and at five times that
/// much give up a tenth more power for next to nothing.
Costs find_costs(const CurtailmentStudy& study, const arma::vec& initial) {
  constexpr double cost_of_tier = 0.01;  // later tiers cost a little more
  constexpr double price = 1.5;
  constexpr double least_effect = 1e-3;
  Costs costs{initial, initial, price / std::max(study.options.ptdf_threshold, least_effect)};
  for (std::size_t i = 0; i < initial.n_elem; ++i) {
    costs.lowered[i] = 1.0 + cost_of_tier * static_cast<double>(study.roles[i].tier);
  }
  return costs;
}

Range find_range(const Fleet& fleet, const CurtailmentStudy& study) {
  Range range{fleet.p, fleet.p, fleet.pmin, study.options.ptdf_threshold};
  for (std::size_t i = 0; i < fleet.p.n_elem; ++i) {
    if (!fleet.is_in_service[i]) continue;
    if (study.roles[i].tier != Tier::Never) range.lowest[i] = std::min(fleet.p[i], fleet.pmin[i]);
    range.highest[i] = std::max(fleet.p[i], fleet.top(i, study.roles[i], study.options));
  }
  return range;
}

class Curtailment {
 public:
  Curtailment(const CurtailmentStudy& study, StepCompiler& compiler, const NumericalCircuit& nc, Fleet fleet,
              unsigned n_threads, CurtailmentResults& results)
      : study_(study),
        options_(study.options),
        screening_(study, compiler, nc, n_threads),
        loads_(nc, options_.balance_dispatch),
        branches_(nc.passive_branch_data),
        start_(std::move(fleet)),
        costs_(find_costs(study, start_.p)),
        results_(results),
        trace_(study, nc) {}

  void run() {
    if (options_.balance_dispatch) trace_.tell_balance(loads_, loads_.follow(start_));
    take(look(start_.p));
    if (is_unsafe()) relieve_one_by_one();
    if (loads_.restore()) {  // the loads that the grid has count in the end
      const auto before = std::exchange(best_, std::nullopt);
      take(look(before ? before->p : start_.p));
    }
    if (best_) descend();
    results_.solved = best_ && !is_unsafe();
    results_.redispatched_p = best_ ? best_->p : start_.p;
    if (is_unsafe()) trace_.tell_blocked(best_->congestions);
    if (!results_.solved) tell_what_stays();
    trace_.summarise(start_.p, results_.redispatched_p, loads_);
  }

 private:
  struct Look {
    arma::vec p;
    Congestions congestions;
  };

  bool is_unsafe() const { return best_ && !is_safe(best_->congestions); }

  /// Nothing where the intact grid has no solution under the dispatch, or `max_iter` allows no other look.
  std::optional<Look> look(const arma::vec& p) {
    if (best_) trace_.tell_changes(best_->p, p);
    is_stopped_ = results_.iterations_performed >= options_.max_iter;
    if (is_stopped_) return std::nullopt;
    ++results_.iterations_performed;
    auto congestions = screening_.look_at(p, start_.is_in_service, loads_.factor());
    if (!congestions) return std::nullopt;
    trace_.tell_findings(results_.iterations_performed - 1, *congestions);
    return Look{p, std::move(*congestions)};
  }

  /// An outage without a solution counts more than any overload.
  double merit(const Look& look) const {
    constexpr double unsolved = 1e9;
    const auto has_no_solution = [](const Congestion& congestion) { return !congestion.branch; };
    return costs_.merit(look.congestions, look.p).MW +
           unsolved * static_cast<double>(std::ranges::count_if(look.congestions, has_no_solution));
  }

  /// Takes a dispatch for the best one where its merit is less by more than `least`. Of others only those flows count
  /// that have never been too high before.
  bool take(std::optional<Look> next, double least = 0.0) {
    if (!next) return false;
    const bool is_as_safe = is_unsafe() || is_safe(next->congestions);
    if (!best_ || (is_as_safe && merit(*best_) - merit(*next) > least)) {
      best_ = std::move(next);
      flows_ = best_->congestions;
      return true;
    }
    for (Congestion& flow : next->congestions) {
      if (!flow.is_new) continue;
      flow.limit = std::max(flow.limit, flow.size_at(best_->p));  // which the best one keeps
      flows_.push_back(std::move(flow));
    }
    return false;
  }

  /// The first dispatch: relieves the congestions in the order of their rank.
  void relieve_one_by_one() {
    Fleet fleet = start_;
    std::vector<const Congestion*> open;
    for (const Congestion& congestion : best_->congestions) open.push_back(&congestion);
    std::size_t reliefs = 20 * open.size();  // each may undo a part of another
    while (!open.empty() && reliefs-- > 0) {
      const auto worst = std::ranges::max_element(open, {}, [&](const Congestion* c) { return rank(*c, fleet.p); });
      const Congestion& congestion = **worst;
      if (!(congestion.excess_at(fleet.p) > nothing)) break;
      trace_.tell_relief(congestion, fleet.p);
      Fleet relieved = fleet;
      const double left = relieve(congestion, study_.roles, options_, relieved);
      trace_.tell_outcome(congestion, left);
      if (left > 0.0) open.erase(worst);
      if (left == 0.0 || !options_.revert_blocked) fleet = std::move(relieved);
    }
    if (arma::approx_equal(fleet.p, start_.p, "absdiff", nothing)) return;
    loads_.follow(fleet);
    take(look(fleet.p));
  }

  std::pair<bool, double> rank(const Congestion& congestion, const arma::vec& p) const {
    const double excess = congestion.excess_at(p);
    const bool is_relative = options_.rank_by == "relative" && congestion.rating > 0.0;
    return {options_.base_first && !congestion.outage && excess > nothing,
            is_relative ? excess / congestion.rating : excess};
  }

  /// Sequential linear programming from the first dispatch. Where that is safe, what was too much is given back.
  void descend() {
    constexpr double fair_share = 0.1;
    constexpr double worthwhile = 0.01;  // share of the merit, unless a branch is freed
    Range range = find_range(start_, study_);
    if (!is_unsafe()) {
      range.lowest = arma::min(start_.p, best_->p);
      range.highest = arma::max(start_.p, best_->p);
    }
    double region = arma::datum::inf;
    while (true) {
      const auto p = find_least_curtailment(flows_, costs_, range, best_->p, region);
      if (!p) return;
      const Merit present = costs_.merit(flows_, best_->p);
      const Merit planned = costs_.merit(flows_, *p);
      const double promised = present.MW - planned.MW;
      const bool frees_branch = planned.n_overloads < present.n_overloads;
      const double step = arma::norm(*p - best_->p, "inf");
      if (!(step > nothing && promised > (frees_branch ? nothing : worthwhile * present.MW))) return;

      const std::size_t known = flows_.size();
      if (take(look(*p), fair_share * promised)) {
        region = std::max(region, 2.0 * step);
      } else if (flows_.size() == known) {
        region = step / 4.0;
      }
      if (is_stopped_) return;
    }
  }

  void tell_what_stays() {
    const auto at = [&](const std::string& name) { return std::format("{}@t={}", name, results_.time_index); };
    const auto outage = [&](std::size_t c) -> const std::string& { return study_.outages[c].group->name; };
    Logger& log = results_.logger;
    if (options_.max_iter == 0) return log.add_error("Nothing is relieved: max_iter is 0", at(""));
    if (!best_ && !is_stopped_) {
      return log.add_error("Nothing is relieved: the power flow of the intact grid has no solution", at(""));
    }
    if (is_stopped_) {
      log.add_error("Security is not confirmed: the relief has reached max_iter", at(""),
                    std::to_string(options_.max_iter));
    }
    if (std::ranges::none_of(study_.roles, &GeneratorRole::is_in_country)) {
      log.add_error("No generator may be redispatched: none has a substation in the country", "", "",
                    options_.country_name);
    }
    if (!best_) return;
    for (const Congestion& congestion : best_->congestions) {
      if (!congestion.is_overload) continue;
      if (!congestion.branch) {
        log.add_error("An outage has no solution", at(outage(*congestion.outage)));
        continue;
      }
      const std::string when = congestion.outage ? "after " + outage(*congestion.outage) : "in the intact grid";
      log.add_error(
          is_stopped_
              ? "A branch was still overloaded when the relief ended"
              : "A branch stays overloaded: no redispatch was found that relieves it further and harms no other",
          at(branches_.names[*congestion.branch]), std::format("{:.2f} MVA {}", congestion.size, when),
          std::format("{:.2f} MVA", congestion.rating), "Branch", "", when);
    }
  }

  const CurtailmentStudy& study_;
  const CurtailmentOptions& options_;
  Screening screening_;
  BalancedLoads loads_;
  const PassiveBranchData& branches_;
  const Fleet start_;
  const Costs costs_;
  CurtailmentResults& results_;
  CurtailmentTrace trace_;
  std::optional<Look> best_;  // has the least merit
  Congestions flows_;         // what the program goes by
  bool is_stopped_ = false;   // by max_iter
};

}  // namespace

CurtailmentResults curtail(const CurtailmentStudy& study, StepCompiler& compiler, std::size_t t,
                           const std::optional<arma::vec>& shift, unsigned n_threads) {
  CurtailmentResults results;
  const NumericalCircuit nc = compiler.compile(results.logger, t);
  require_limits(nc, {DeviceKindCode::Branch, DeviceKindCode::Generator});
  Fleet fleet(nc.generator_data);
  if (shift) fleet.shift(*shift);
  fleet.keep_running(nc.generator_data);
  results.time_index = t;
  results.time_value = t < study.grid.time_array.n_elem ? study.grid.time_array[t] : 0.0;
  results.generator_codes = codes_of_generators(study.grid);
  results.initial_dispatched_p = fleet.p;
  Curtailment(study, compiler, nc, std::move(fleet), n_threads, results).run();
  results.displacements = results.redispatched_p - results.initial_dispatched_p;
  return results;
}

}  // namespace zelk

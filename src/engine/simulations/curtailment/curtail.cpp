#include "engine/simulations/curtailment/curtail.hpp"

#include <algorithm>
#include <cmath>
#include <format>
#include <ranges>
#include <utility>

#include "engine/compiler/missing_numbers.hpp"
#include "engine/grid/device_classes.hpp"
#include "engine/simulations/curtailment/least_curtailment.hpp"
#include "engine/simulations/curtailment/relief.hpp"
#include "engine/simulations/curtailment/trace.hpp"

namespace zelk {

namespace {

constexpr double nothing = 1e-6;  // MW

/// The flow after a change of the dispatch.
double flow_after(const Congestion& congestion, const Fleet& fleet, const arma::vec& change) {
  double flow = congestion.flow;
  for (std::size_t i = 0; i < change.n_elem; ++i) {
    if (change[i] != 0.0) flow += congestion.sensitivity[fleet.bus[i]] * change[i];
  }
  return flow;
}

void follow(std::vector<Congestion>& congestions, const Fleet& fleet, const arma::vec& change) {
  for (Congestion& congestion : congestions) congestion.flow = flow_after(congestion, fleet, change);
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
        start_(fleet),
        fleet_(std::move(fleet)),
        results_(results),
        trace_(study, nc) {}

  void run() {
    if (options_.balance_dispatch) trace_.tell_balance(loads_, loads_.follow(fleet_));
    bool may_go_on = true;
    while (may_go_on && results_.iterations_performed < options_.max_iter) {
      ++results_.iterations_performed;
      may_go_on = iterate();
    }
    results_.solved = safe_.has_value();
    if (!safe_ && best_) last_ = best_;
    if (safe_ || best_) fleet_.p = safe_ ? *safe_ : best_->p;
    if (!results_.solved) tell_what_stays(may_go_on);
    results_.redispatched_p = fleet_.p;
    trace_.summarise(start_.p, fleet_.p, loads_);
  }

 private:
  /// Looks at the grid and changes the dispatch for the better. False when there is nothing left to do.
  bool iterate() {
    const bool has_failed = relieves_at_once_ && !was_at_once_;  // to relieve one by one: there is little to hope for
    Findings findings = screening_.look_at(fleet_, loads_.factor(), !has_failed);
    if (!findings.is_solved && last_) {
      fleet_.p = last_->p;  // what has no solution relieves nothing
      loads_.follow(fleet_);
      relieves_at_once_ = true;
      return (!was_at_once_ && relieve_all()) || start_anew();
    }
    last_ = {fleet_.p, std::move(findings)};
    trace_.tell_findings(results_.iterations_performed - 1, last_->findings);
    if (!last_->findings.is_solved) return start_anew();
    compare_with_best();
    const bool is_done = last_->findings.is_safe() || !relieve_all();
    trace_.tell_changes(last_->p, fleet_.p);
    return !is_done || start_anew() || (last_->findings.is_safe() && settle());
  }

  /// What counts in the end are the loads that the grid has. False when it has them.
  bool start_anew() {
    if (!loads_.restore()) return false;
    if (!last_->findings.is_safe()) fleet_ = start_;
    relieves_at_once_ = false;
    best_.reset();
    return true;
  }

  /// Relief that does more harm than good sees too little of the grid.
  void compare_with_best() {
    constexpr double worthwhile = 0.01;  // share of the overloads
    using Harm = std::pair<std::size_t, double>;
    const Harm harm = last_->findings.harm();
    const Harm least = best_ ? best_->findings.harm() : Harm(-1, 0.0);
    rounds_in_vain_ = harm < Harm(least.first, (1.0 - worthwhile) * least.second) ? 0 : rounds_in_vain_ + 1;
    if (harm > least) relieves_at_once_ = true;
    if (harm < least) best_ = last_;
  }

  /// After a safe dispatch. False when there is nothing to make better.
  bool settle() {
    constexpr int most_returns = 5;
    safe_ = fleet_.p;
    rounds_in_vain_ = 0;
    return returns_++ < most_returns && give_back();
  }

  bool relieve_all() {
    constexpr int most_rounds_in_vain = 3;
    was_at_once_ = false;
    if (!relieves_at_once_ && relieve_one_by_one()) {
      loads_.follow(fleet_);
      return true;
    }
    relieves_at_once_ = was_at_once_ = true;
    if (rounds_in_vain_ > most_rounds_in_vain) return false;
    const auto p = find_least_curtailment(last_->findings.congestions, fleet_, start_.p, study_.roles, options_);
    if (!p || !is_worth_a_look(*p)) {
      trace_.tell_blocked(last_->findings);
      return false;
    }
    fleet_.p = *p;
    return true;
  }

  /// Whether a new dispatch changes what is curtailed, or what is overloaded, by more than next to nothing.
  bool is_worth_a_look(const arma::vec& p) const {
    constexpr double worthwhile = 0.01;
    const arma::vec change = p - fleet_.p;
    const double shifted = arma::accu(arma::abs(change));
    const double curtailed = arma::accu(arma::clamp(start_.p - p, 0.0, arma::datum::inf));
    const auto is_relieved = [&](const Congestion& congestion) {
      const double left = std::abs(flow_after(congestion, fleet_, change)) - congestion.limit;
      return congestion.is_overload && left < (1.0 - worthwhile) * congestion.excess();
    };
    return shifted > nothing &&
           (shifted > worthwhile * curtailed || std::ranges::any_of(last_->findings.congestions, is_relieved));
  }

  /// Relieves the congestions in the order of their rank. False when that changes nothing.
  bool relieve_one_by_one() {
    std::vector<Congestion> congestions = last_->findings.congestions;
    std::vector<Congestion*> open;
    for (Congestion& congestion : congestions) open.push_back(&congestion);
    std::size_t reliefs = 20 * open.size();  // each may undo a part of another
    while (!open.empty() && reliefs-- > 0) {
      const auto worst = std::ranges::max_element(open, {}, [&](const Congestion* c) { return rank(*c); });
      Congestion& congestion = **worst;
      if (!(congestion.excess() > nothing)) break;
      trace_.tell_relief(congestion);
      Fleet relieved = fleet_;
      const double left = relieve(congestion, study_.roles, options_, relieved);
      trace_.tell_outcome(congestion, left);
      if (left > 0.0) {
        open.erase(worst);
        relieves_at_once_ = true;  // what may be done about it is found with all others in view
        continue;
      }
      follow(congestions, fleet_, relieved.p - fleet_.p);
      fleet_ = std::move(relieved);
    }
    return !arma::approx_equal(fleet_.p, last_->p, "absdiff", nothing);
  }

  std::pair<bool, double> rank(const Congestion& congestion) const {
    const bool is_relative = options_.rank_by == "relative" && congestion.rating > 0.0;
    return {options_.base_first && !congestion.outage && congestion.excess() > nothing,
            is_relative ? congestion.excess() / congestion.rating : congestion.excess()};
  }

  /// Several congestions may have lowered more than all of them need together: gives that back, what was lowered last
  /// first. False when it is not worth another look at the grid.
  bool give_back() {
    constexpr double worthwhile = 0.005;  // share of what is curtailed
    std::vector<Congestion> congestions = last_->findings.congestions;
    double lowered = 0.0;
    Bits is_done(start_.p.n_elem);
    arma::vec change(start_.p.n_elem, arma::fill::zeros);
    for (const auto i : fleet_.lowered | std::views::reverse) {
      double power = start_.p[i] - fleet_.p[i];
      if (is_done[i] || !(power > 0.0)) continue;
      is_done[i] = true;
      lowered += power;
      for (const Congestion& congestion : congestions) {
        const double effect = congestion.effect(fleet_.bus[i]);
        if (effect > 0.0) power = std::min(power, std::max(-congestion.excess(), 0.0) / effect);
      }
      arma::vec of_unit(start_.p.n_elem, arma::fill::zeros);
      of_unit[i] = power;
      follow(congestions, fleet_, of_unit);
      change += of_unit;
    }
    if (!(arma::accu(change) > worthwhile * lowered)) return false;
    fleet_.p += change;
    return true;
  }

  void tell_what_stays(bool was_stopped) {
    const auto at = [&](const std::string& name) { return std::format("{}@t={}", name, results_.time_index); };
    const auto outage = [&](std::size_t c) -> const std::string& { return study_.outages[c].group->name; };
    Logger& log = results_.logger;
    if (options_.max_iter == 0) return log.add_error("Nothing is relieved: max_iter is 0", at(""));
    if (!last_->findings.is_solved) {
      return log.add_error("Nothing is relieved: the power flow of the intact grid has no solution", at(""));
    }
    if (was_stopped) {
      log.add_error("Not known to be safe: max_iter has ended the relief", at(""), std::to_string(options_.max_iter));
    }
    if (std::ranges::none_of(study_.roles, &GeneratorRole::is_in_country)) {
      log.add_error("No generator may be redispatched: none has a substation in the country", "", "",
                    options_.country_name);
    }
    for (const auto c : last_->findings.unsolved) log.add_error("An outage has no solution", at(outage(c)));
    for (const Congestion& congestion : last_->findings.congestions) {
      if (!congestion.is_overload) continue;
      const bool is_hopeless = congestion.limit == 0.0;
      const std::string when = congestion.outage ? "after " + outage(*congestion.outage) : "in the intact grid";
      log.add_error(
          is_hopeless ? "A branch stays overloaded: its reactive power alone exceeds the rating"
          : was_stopped
              ? "A branch was still overloaded when the relief ended"
              : "A branch stays overloaded: no redispatch was found that relieves it further and harms no other",
          at(branches_.names[congestion.branch]), std::format("{:.2f} MVA {}", congestion.size, when),
          std::format("{:.2f} MVA", congestion.rating), "Branch", "", when);
    }
  }

  struct Look {
    arma::vec p;
    Findings findings;
  };

  const CurtailmentStudy& study_;
  const CurtailmentOptions& options_;
  Screening screening_;
  BalancedLoads loads_;
  const PassiveBranchData& branches_;
  const Fleet start_;
  Fleet fleet_;
  CurtailmentResults& results_;
  CurtailmentTrace trace_;
  std::optional<Look> last_;       // the last dispatch whose power flow has a solution, if there is any
  std::optional<Look> best_;       // the one that leaves least to wish for, with the loads that the grid has
  std::optional<arma::vec> safe_;  // the last one that overloads nothing
  bool relieves_at_once_ = false;  // one by one has come to its end
  bool was_at_once_ = false;       // the last relief
  int returns_ = 0;
  int rounds_in_vain_ = 0;  // since the best dispatch
};

}  // namespace

CurtailmentResults curtail(const CurtailmentStudy& study, StepCompiler& compiler, std::size_t t,
                           const std::optional<arma::vec>& shift, unsigned n_threads) {
  CurtailmentResults results;
  const NumericalCircuit nc = compiler.compile(results.logger, t);
  require_limits(nc, {DeviceKindCode::Branch, DeviceKindCode::Generator});
  Fleet fleet(nc.generator_data);
  if (shift) fleet.shift(*shift);
  results.time_index = t;
  results.time_value = t < study.grid.time_array.n_elem ? study.grid.time_array[t] : 0.0;
  results.generator_codes = codes_of_generators(study.grid);
  results.initial_dispatched_p = fleet.p;
  Curtailment(study, compiler, nc, std::move(fleet), n_threads, results).run();
  results.displacements = results.redispatched_p - results.initial_dispatched_p;
  return results;
}

}  // namespace zelk

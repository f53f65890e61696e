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

void follow(std::vector<Congestion>& congestions, const arma::vec& change) {
  for (Congestion& congestion : congestions) congestion.flow = congestion.flow_after(change);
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
    results_.solved = relieve_all();
    if (!is_stopped_ && loads_.restore()) {  // what counts in the end are the loads that the grid has
      if (!results_.solved) fleet_ = start_;
      last_ = best_ = std::nullopt;
      results_.solved = relieve_all();
    }
    if (results_.solved) give_back();
    if (best_) fleet_.p = best_->p;
    if (!results_.solved) tell_what_stays();
    results_.redispatched_p = fleet_.p;
    trace_.summarise(start_.p, fleet_.p, loads_);
  }

 private:
  /// Relieves one congestion after the other as long as that makes the grid better, then all that is left at once.
  /// False when the best dispatch is not safe.
  bool relieve_all() {
    if (!look()) return false;
    bool goes_on = true;
    while (goes_on && !last_->findings.is_safe()) {
      const bool relieves_all = relieve_one_by_one();
      if (arma::approx_equal(fleet_.p, last_->p, "absdiff", nothing)) break;
      loads_.follow(fleet_);
      goes_on = look(relieves_all) && relieves_all && rounds_in_vain() == 0;
    }
    relieve_at_once();
    return best_->findings.is_safe();
  }

  void relieve_at_once() {
    constexpr std::uint64_t most_rounds_in_vain = 3;
    constexpr int most_steps_back = 2;
    while (!last_->findings.is_safe() && rounds_in_vain() <= most_rounds_in_vain) {
      const auto p = find_least_curtailment(last_->findings.congestions, fleet_, start_.p, study_.roles, options_);
      if (!p || !is_worth_a_look(*p)) return trace_.tell_blocked(last_->findings);
      fleet_.p = *p;
      if (!look(true, most_steps_back)) return;
    }
  }

  /// Several congestions may have lowered more than all of them need together.
  void give_back() {
    constexpr int most_returns = 5;
    for (int i = 0; i < most_returns && last_->findings.is_safe() && raise_what_was_lowered() && look(); ++i) {
      relieve_at_once();
    }
  }

  /// Looks at the grid under the dispatch at hand. Where it has no solution, half of the way from the last one may do,
  /// or half of that: so many `steps_back` are tried. Otherwise false, and back to the last one. False as well when
  /// `max_iter` allows no other look.
  bool look(bool tries_all_methods = true, int steps_back = 0) {
    if (last_) trace_.tell_changes(last_->p, fleet_.p);
    is_stopped_ = results_.iterations_performed >= options_.max_iter;
    if (is_stopped_) return false;
    ++results_.iterations_performed;
    Findings findings = screening_.look_at(fleet_, loads_.factor(), tries_all_methods);
    if (!findings.is_solved) {
      const bool goes_on = last_ && steps_back > 0;
      fleet_.p = goes_on ? half_way_back() : last_ ? last_->p : start_.p;
      loads_.follow(fleet_);
      return goes_on && look(tries_all_methods, steps_back - 1);
    }
    last_ = {fleet_.p, std::move(findings), results_.iterations_performed};
    trace_.tell_findings(results_.iterations_performed - 1, last_->findings);
    if (!best_ || last_->findings.harm() <= best_->findings.harm()) best_ = last_;
    return true;
  }

  /// Who stands still at the last dispatch is not started with less than its minimum.
  arma::vec half_way_back() const {
    arma::vec p = 0.5 * (last_->p + fleet_.p);
    p.elem(arma::find(last_->p == 0.0 && p < fleet_.pmin)).zeros();
    return p;
  }

  std::uint64_t rounds_in_vain() const { return results_.iterations_performed - best_->iteration; }

  /// Whether a new dispatch changes what is curtailed, or what is overloaded, by more than next to nothing.
  bool is_worth_a_look(const arma::vec& p) const {
    constexpr double worthwhile = 0.01;
    const arma::vec change = p - fleet_.p;
    const double shifted = arma::accu(arma::abs(change));
    const double curtailed = arma::accu(arma::clamp(start_.p - p, 0.0, arma::datum::inf));
    const auto is_relieved = [&](const Congestion& congestion) {
      const double left = std::abs(congestion.flow_after(change)) - congestion.limit;
      return congestion.is_overload && left < (1.0 - worthwhile) * congestion.excess();
    };
    return shifted > nothing &&
           (shifted > worthwhile * curtailed || std::ranges::any_of(last_->findings.congestions, is_relieved));
  }

  /// Relieves the congestions in the order of their rank. False when some of them stay.
  bool relieve_one_by_one() {
    bool relieves_all = true;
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
        relieves_all = false;  // what may be done about it is found with all others in view
        continue;
      }
      follow(congestions, relieved.p - fleet_.p);
      fleet_ = std::move(relieved);
    }
    return relieves_all;
  }

  std::pair<bool, double> rank(const Congestion& congestion) const {
    const bool is_relative = options_.rank_by == "relative" && congestion.rating > 0.0;
    return {options_.base_first && !congestion.outage && congestion.excess() > nothing,
            is_relative ? congestion.excess() / congestion.rating : congestion.excess()};
  }

  /// As far as no congestion is in the way, what was lowered last first. False when it is not worth another look.
  bool raise_what_was_lowered() {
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
        const double effect = congestion.effect(i);
        if (effect > 0.0) power = std::min(power, std::max(-congestion.excess(), 0.0) / effect);
      }
      arma::vec of_unit(start_.p.n_elem, arma::fill::zeros);
      of_unit[i] = power;
      follow(congestions, of_unit);
      change += of_unit;
    }
    if (!(arma::accu(change) > worthwhile * lowered)) return false;
    fleet_.p += change;
    return true;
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
    for (const auto c : best_->findings.unsolved) log.add_error("An outage has no solution", at(outage(c)));
    for (const Congestion& congestion : best_->findings.congestions) {
      if (!congestion.is_overload) continue;
      const bool is_hopeless = congestion.limit == 0.0;
      const std::string when = congestion.outage ? "after " + outage(*congestion.outage) : "in the intact grid";
      log.add_error(
          is_hopeless ? "A branch stays overloaded: its reactive power alone exceeds the rating"
          : is_stopped_
              ? "A branch was still overloaded when the relief ended"
              : "A branch stays overloaded: no redispatch was found that relieves it further and harms no other",
          at(branches_.names[congestion.branch]), std::format("{:.2f} MVA {}", congestion.size, when),
          std::format("{:.2f} MVA", congestion.rating), "Branch", "", when);
    }
  }

  struct Look {
    arma::vec p;
    Findings findings;
    std::uint64_t iteration;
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
  std::optional<Look> last_;
  std::optional<Look> best_;  // leaves least to wish for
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

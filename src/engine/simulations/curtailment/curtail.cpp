// A dispatch has a merit, the less the better: what it redispatches, and a price for the worst overload of each branch
// m, in MVA of the apparent power at the end that carries more:
//
//     merit = MW lowered and raised + price Σ_m (3 (overload in the intact grid) + (worst overload after an outage))
//
// A look at the grid, by AC power flows of it and of every outage, tells the merit of a dispatch. Relief of one
// congestion after the other, see relief.hpp, decides the first one. Sequential linear programming with a trust region
// goes on from there:
//
//     program   the dispatch of the least merit within a region of MW around the best one so far, if flows followed
//               the generators as they do there: see least_curtailment.hpp
//     step      a look at it. Where it is better, it becomes the best one, and the region grows; else the next program
//               knows the flows that this dispatch has congested, and the region shrinks if it would still take it
//     slopes    of a flow leave out what taps and inverters answer. While the best dispatch p is safe, they change by
//                   (flow under another dispatch q - what they promised there) (q - p) / |q - p|²
//               which is the least that makes them right about both: Broyden's method
//     end       the program promises next to nothing, and relief that goes further gives no outage a solution
//
// Fewer outages without a solution, and then a grid without overloads, come before any merit. Each dispatch that is
// taken is better than the one before, so that nothing swings.

#include <algorithm>

#include "engine/compiler/missing_numbers.hpp"
#include "engine/grid/device_classes.hpp"
#include "engine/simulations/curtailment/curtailment.hpp"
#include "engine/simulations/curtailment/least_curtailment.hpp"
#include "engine/simulations/curtailment/relief.hpp"
#include "engine/simulations/curtailment/trace.hpp"

namespace zelk {

namespace {

class Curtailment {
 public:
  Curtailment(const CurtailmentStudy& study, StepCompiler& compiler, const NumericalCircuit& nc, const Fleet& fleet,
              unsigned n_threads, CurtailmentResults& results)
      : study_(study),
        options_(study.options),
        fleet_(fleet),
        screening_(study, compiler, nc, n_threads),
        results_(results),
        trace_(study, nc, results) {}

  void run(const NumericalCircuit& nc) {
    const double load_factor = options_.balance_dispatch ? balance(nc) : 1.0;
    take(look(fleet_.initial, load_factor));
    const arma::vec first = relieve_one_by_one();
    if (load_factor != 1.0) best_ = look(fleet_.initial);  // the loads that the grid has count in the end
    if (!is_solved() && arma::norm(first - fleet_.initial, "inf") > no_power) take(look(first));
    if (rises_first_) held_.lowest = arma::min(first, fleet_.initial);
    if (!rises_first_) held_.highest = arma::max(first, fleet_.initial);
    if (best_) settle();
    if (best_ && !is_solved()) insist();
    results_.solved = is_solved();
    if (best_) results_.displacements = best_->p - fleet_.initial;
    results_.displacements.clean(no_power);
    results_.redispatched_p = fleet_.initial + results_.displacements;
    if (!best_ && !is_stopped_) report_missing_number(nc, results_.logger);
    if (!results_.solved) trace_.tell_what_stays(best_ ? &best_->congestions : nullptr, is_stopped_);
    trace_.summarise();
  }

 private:
  struct Look {
    arma::vec p;
    Congestions congestions;
  };

  bool is_solved() const { return best_ && is_safe(best_->congestions); }

  /// What the loads are scaled by to match what is generated, where that differs little: a dispatch from another source
  /// than the loads need not burden the slack bus.
  double balance(const NumericalCircuit& nc) {
    constexpr double largest_imbalance = 0.1;  // share of the demand
    const auto sum = [](const arma::vec& p, const Flags& active) {
      return arma::dot(p, arma::conv_to<arma::vec>::from(active));
    };
    const double demand = sum(arma::real(nc.load_data.S), nc.load_data.active);
    const double imbalance =
        sum(fleet_.initial, fleet_.is_in_service) + sum(nc.battery_data.p, nc.battery_data.active) - demand;
    const bool is_accepted = demand > 0.0 && std::abs(imbalance) <= largest_imbalance * demand;
    trace_.tell_balance(imbalance, demand, is_accepted);
    return is_accepted ? 1.0 + imbalance / demand : 1.0;
  }

  /// Nothing where the intact grid has no solution under the dispatch, or `max_iter` allows no other look.
  std::optional<Look> look(const arma::vec& p, double load_factor = 1.0) {
    if (best_) trace_.tell_changes(best_->p, p);
    is_stopped_ = results_.iterations_performed >= options_.max_iter;
    if (is_stopped_) return std::nullopt;
    ++results_.iterations_performed;
    auto congestions = screening_.look_at(p, fleet_.is_in_service, load_factor);
    if (!congestions) return std::nullopt;
    trace_.tell_findings(*congestions);
    return Look{p, std::move(*congestions)};
  }

  Merit merit(const arma::vec& p) const { return find_merit(best_->congestions, fleet_, p); }

  /// The less the better: outages without a solution, then whether there are overloads, then the merit.
  std::pair<std::size_t, std::pair<bool, double>> rank(const Look& look) const {
    return {count_unsolved(look), find_merit(look.congestions, fleet_, look.p).rank()};
  }

  /// Under the dispatch that was looked at, not only under another one.
  static bool has_no_solution(const Congestion& congestion) { return !congestion.branch && congestion.is_overload; }
  static std::size_t count_unsolved(const Look& look) {
    return std::ranges::count_if(look.congestions, has_no_solution);
  }

  /// Takes a dispatch for the best one where it is better. What the other has congested stays known.
  bool take(std::optional<Look> next) {
    if (!next) return false;
    const bool is_better = !best_ || rank(*next) < rank(*best_);
    if (is_better) std::swap(best_, next);
    if (next) learn(std::move(*next));
    return is_better;
  }

  /// Adds what another dispatch has congested, and mends the slopes of the flows that are known. Where an outage has a
  /// solution here and none there, the boundary is looked for halfway between.
  void learn(Look other) {
    const arma::sp_vec way(other.p - best_->p);
    for (Congestion& congestion : other.congestions) {
      const double size = congestion.size_at(best_->p);
      congestion.is_overload = false;
      if (!congestion.branch) congestion.limit = 0.5 * (std::max(size, 0.0) + congestion.size);
      congestion.limit = std::max(congestion.limit, size);
      if (!is_solved() || !congestion.branch) continue;
      for (Congestion& known : std::ranges::equal_range(best_->congestions, congestion.key(), {}, &Congestion::key)) {
        known.grow(best_->p, way, congestion.size_at(other.p) - known.size_at(other.p));
      }
    }
    Congestions all;
    std::ranges::set_union(best_->congestions, other.congestions, std::back_inserter(all), {}, &Congestion::key,
                           &Congestion::key);
    best_->congestions = std::move(all);
  }

  /// The first dispatch: relieves the congestions in the order of their rank.
  arma::vec relieve_one_by_one() {
    Fleet fleet = fleet_;
    arma::vec p = fleet.initial;
    if (!best_) return p;
    std::vector<const Congestion*> open;
    for (const Congestion& congestion : best_->congestions) open.push_back(&congestion);
    std::size_t reliefs = 20 * open.size();  // each may undo a part of another
    while (!open.empty() && reliefs-- > 0) {
      const auto worst = std::ranges::max_element(open, {}, [&](const Congestion* c) { return urgency(*c, p); });
      const Congestion& congestion = **worst;
      const double excess = congestion.excess_at(p);
      if (!(excess > no_power)) break;
      arma::vec relieved = p;
      const double left = relieve(congestion, study_.roles, options_, fleet, relieved);
      trace_.tell_relief(congestion, excess, left);
      if (left > 0.0) open.erase(worst);
      if (left == 0.0 || !options_.revert_blocked) p = std::move(relieved);
    }
    return p;
  }

  std::pair<bool, double> urgency(const Congestion& congestion, const arma::vec& p) const {
    const double excess = congestion.excess_at(p);
    const bool is_relative = options_.rank_by == "relative" && congestion.rating > 0.0;
    return {options_.base_first && !congestion.outage && excess > no_power,
            is_relative ? excess / congestion.rating : excess};
  }

  /// Goes on until neither finds a better dispatch.
  void settle() {
    do descend();
    while (reach_solution());
  }

  /// What the program promises. No price makes it lower units first, as a slightly better effect outweighs any. So
  /// nobody rises further than in the first dispatch unless that takes more off the overloads, or others rise less.
  std::optional<arma::vec> propose(double region) const {
    const auto free = find_least_curtailment(best_->congestions, fleet_, options_, best_->p, region);
    if (!free) return free;
    if (arma::all(*free <= held_.highest + no_power) && arma::all(*free >= held_.lowest - no_power)) return free;
    const auto held = find_least_curtailment(best_->congestions, held_, options_, best_->p, region);
    const bool is_enough = held && merit(*free).overloads >= (1.0 - worthwhile) * merit(*held).overloads;
    const auto moved_last = [&](const arma::vec& p) {  // MW raised, or lowered where units shall rise first
      return arma::accu(arma::max(rises_first_ ? fleet_.initial - p : p - fleet_.initial, arma::zeros(p.n_elem)));
    };
    return is_enough && moved_last(*free) > moved_last(*held) + no_power ? held : free;
  }

  /// A plant that starts may cost more than the overload that it takes off, and remedial actions may take less than
  /// they seem to. What is done about either counts where it solves the grid.
  void insist() {
    const std::optional<Look> before = best_;
    held_.overload_cost = fleet_.overload_cost *= 100.0;  // a tenth of an MVA pays for any plant
    descend(true);
    if (!is_solved() && options_.use_srap) {
      screening_.forget_srap();
      if (best_ = look(before->p); best_) settle();
    }
    if (!is_solved()) best_ = before;
  }

  /// Sequential linear programming from the best dispatch so far.
  void descend(bool must_solve = false) {
    double region = arma::datum::inf;
    while (!is_stopped_) {
      const auto p = propose(region);
      if (!p) return;
      const Merit present = merit(best_->p);
      const Merit planned = merit(*p);
      const double least = planned.n_overloads < present.n_overloads ? no_power : worthwhile * present.MW;
      const double step = arma::norm(*p - best_->p, "inf");
      if (!(step > no_power && present.MW - planned.MW > least) || (must_solve && planned.n_overloads > 0)) return;

      if (take(look(*p))) {
        region = std::max(region, 2.0 * step);
      } else if (merit(*p).rank() < present.rank()) {
        region = step / 4.0;
      }
    }
  }

  /// Machines at their limits may leave more power open than it seems. Where outages still have no solution, relief
  /// goes twice as far again and again, and the others keep theirs. False where that helps none.
  bool reach_solution() {
    const std::size_t unsolved = count_unsolved(*best_);
    arma::vec last = best_->p;
    while (unsolved > 0) {
      for (Congestion& congestion : best_->congestions) {
        const double size = congestion.size_at(best_->p);
        if (!congestion.branch) congestion.limit = has_no_solution(congestion) ? 2.0 * congestion.limit - size : size;
      }
      const auto p = find_least_curtailment(best_->congestions, fleet_, options_, best_->p, arma::datum::inf);
      if (!p || !(arma::norm(*p - last, "inf") > no_power)) return false;
      last = *p;
      std::optional<Look> next = look(*p);
      if (!next) return false;
      if (count_unsolved(*next) < unsolved) return take(std::move(next));
      learn(std::move(*next));
    }
    return false;
  }

  static constexpr double worthwhile = 0.01;  // share of a merit. To free a branch always is, or some hours stay unsafe
  const CurtailmentStudy& study_;
  const CurtailmentOptions& options_;
  const bool rises_first_ = options_.bag_buses && options_.within_band == "alleviate_first";
  Fleet fleet_;
  Fleet held_ = fleet_;  // as far as the first dispatch
  Screening screening_;
  CurtailmentResults& results_;
  CurtailmentTrace trace_;
  std::optional<Look> best_;  // has the least merit
  bool is_stopped_ = false;   // by max_iter
};

}  // namespace

CurtailmentResults curtail(const CurtailmentStudy& study, StepCompiler& compiler, std::size_t t,
                           const std::optional<arma::vec>& shift, unsigned n_threads) {
  CurtailmentResults results;
  NumericalCircuit nc = compiler.compile(results.logger, t);
  require_limits(nc, {DeviceKindCode::Branch, DeviceKindCode::Generator});
  if (const auto& factor = study.options.line_contingency_factor) {
    PassiveBranchData& branches = nc.passive_branch_data;
    for_each_device(study.grid.branch_lists(), [&]<typename Branch>(const Branch&, std::size_t k) {
      if (std::is_same_v<Branch, Line>) branches.contingency_rates[k] = *factor * branches.rates[k];
    });
  }
  const Fleet fleet(nc.generator_data, study.roles, study.options, shift);
  results.time_index = t;
  results.time_value = t < study.grid.time_array.n_elem ? study.grid.time_array[t] : 0.0;
  results.generator_codes = codes_of_generators(study.grid);
  results.initial_dispatched_p = results.redispatched_p = fleet.initial;
  results.displacements.zeros(fleet.initial.n_elem);
  Curtailment(study, compiler, nc, fleet, n_threads, results).run(nc);
  return results;
}

}  // namespace zelk

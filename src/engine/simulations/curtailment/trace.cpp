/*
 * Turns the course of one time step's curtailment into console text and log errors. The text
 * gathers in one buffer that is printed in the destructor, while errors go straight into the
 * logger of the results, whatever the verbosity. The iteration number and the time index are read
 * from those results at each call, so the caller has to keep them current. The study, the results
 * and the circuit whose names are used are held by reference and have to outlive the trace.
 */
#include "engine/simulations/curtailment/trace.hpp"

#include <iostream>
#include <map>
#include <ranges>

#include "engine/core/format.hpp"
#include "engine/grid/device_classes.hpp"

namespace zelk {

CurtailmentTrace::CurtailmentTrace(const CurtailmentStudy& study, const NumericalCircuit& nc,
                                   CurtailmentResults& results)
    : study_(study),
      branch_names_(nc.passive_branch_data.names),
      generator_names_(nc.generator_data.names),
      results_(results) {
  // With badbit set each << has no effect, so the buffer stays empty and the destructor prints
  // nothing.
  if (study.options.verbose <= 0) text_.setstate(std::ios::badbit);  // takes nothing
}

CurtailmentTrace::~CurtailmentTrace() {
  if (!text_.view().empty()) std::cout << text_.view() << std::flush;
}

void CurtailmentTrace::tell_balance(double imbalance, double demand, bool is_accepted) {
  if (is_accepted) text_ << "Initial imbalance " << imbalance << " MW corrected\n";
  // A refusal with a demand of 0 gives the BALANCE_REFUSED line alone, without the comparison to
  // the load.
  if (!is_accepted && demand > 0.0) {
    text_ << "Balance refused: imbalance " << imbalance << " MW exceeds 10% of load (" << demand << " MW).\n";
  }
  if (!is_accepted) text_ << "BALANCE_REFUSED count=1\n";
}

void CurtailmentTrace::tell_changes(const arma::vec& before, const arma::vec& after) {
  // Both vectors go by generator index, and `after` needs at least as many elements as `before`.
  // The comparison is exact, so even the smallest shift is told.
  for (std::size_t i = 0; i < before.n_elem; ++i) {
    if (after[i] != before[i]) text_ << generator_names_[i] << " " << after[i] - before[i] << "\n";
  }
}

void CurtailmentTrace::tell_findings(const Congestions& congestions) {
  // Outages without a solution count here, but `list` leaves them out, so the number can exceed
  // the lines that follow.
  const auto count = std::ranges::count_if(congestions, &Congestion::is_overload);
  text_ << "Iteration " << results_.iterations_performed - 1 << ". " << count << " congestions remaining.\n";
  if (count == 0) text_ << "No more congestions to be resolved!\n";
  list(congestions);
}

void CurtailmentTrace::list(const Congestions& congestions) {
  for (const Congestion& congestion : congestions) {
    if (!congestion.is_overload || !congestion.branch) continue;
    // The intact grid prints outage number 0, just as the first outage does; the name "Base" tells
    // them apart. The last number is the excess over the limit that relief aims at, not over the
    // rating.
    text_ << branch_names_[*congestion.branch] << " "
          << (congestion.outage ? study_.outages[*congestion.outage].group->name : "Base") << " " << *congestion.branch
          << " " << congestion.outage.value_or(0) << " " << congestion.size - congestion.limit << "\n";
  }
}

void CurtailmentTrace::tell_relief(const Congestion& congestion, double excess, double left) {
  // Without a branch the congestion is an outage that has no solution, so its `outage` has to be
  // set.
  const std::string place = congestion.branch ? zelk::format("branch {}", *congestion.branch)
                                              : "outage " + study_.outages[*congestion.outage].group->name;
  text_ << "Trying to reduce " << excess << " at " << place << "\n";
  // An excess of 12 with 3 left reads "not solved. 3 remaining"; 0 or less left counts as cleared.
  if (left > 0.0) {
    text_ << "Overload at " << place << " not solved. " << left << " remaining.\n";
  } else {
    text_ << "Congestion at " << place << " cleared!\n";
  }
}

void CurtailmentTrace::tell_what_stays(const Congestions* congestions, bool is_stopped) {
  const auto at = [&](const std::string& name) { return zelk::format("{}@t={}", name, results_.time_index); };
  Logger& log = results_.logger;
  if (study_.options.max_iter == 0) return log.add_error("Nothing is relieved: max_iter is 0", at(""));
  // Null congestions end the report here unless the relief was stopped. In that case the errors
  // about max_iter and the country still come, and the return further down guards the list.
  if (!congestions && !is_stopped) {
    return log.add_error("Nothing is relieved: the power flow of the intact grid has no solution", at(""));
  }
  if (is_stopped) {
    log.add_error("Security is not confirmed: the relief has reached max_iter", at(""),
                  std::to_string(study_.options.max_iter));
  }
  if (std::ranges::none_of(study_.roles, &GeneratorRole::is_in_country)) {
    log.add_error("No generator may be redispatched: none has a substation in the country", "", "",
                  study_.options.country_name);
  }
  if (!congestions) return;
  text_ << "All lines blocked!\n";
  list(*congestions);
  // Groups by branch and by whether an outage is involved. A branch overloaded in the intact grid
  // and after three outages gives two errors: one for the intact grid and one for the worst of the
  // three. The pointers refer to the caller's congestions, which stay unchanged meanwhile.
  std::map<Congestion::State, std::vector<const Congestion*>> overloads;
  for (const Congestion& congestion : *congestions) {
    if (!congestion.is_overload) continue;
    if (congestion.branch) {
      overloads[congestion.state()].push_back(&congestion);
    } else {
      log.add_error("An outage has no solution", at(study_.outages[*congestion.outage].group->name));
    }
  }
  for (const auto& states : overloads | std::views::values) {
    const Congestion& worst = *std::ranges::max(states, {}, &Congestion::size);
    std::string when = worst.outage ? "after " + study_.outages[*worst.outage].group->name : "in the intact grid";
    if (states.size() > 1) when += zelk::format(", the most of {} outages", states.size());
    log.add_error(is_stopped ? "A branch was still overloaded when the relief ended"
                             : "A branch stays overloaded: no redispatch was found that is worth its cost",
                  at(branch_names_[*worst.branch]), zelk::format("{:.2f} MVA {}", worst.size, when),
                  zelk::format("{:.2f} MVA", worst.rating), "Branch", "", when);
  }
}

void CurtailmentTrace::summarise() {
  const arma::vec& change = results_.displacements;
  double up = 0.0, down = 0.0;
  // Raises come first and cuts last, and equal changes keep the order of the generators. `down`
  // keeps its sign: changes of 30, -10 and -20 end as "-30 MW down and 30 MW up".
  for (const auto i : arma::uvec(arma::stable_sort_index(change, "descend"))) {
    if (change[i] == 0.0) continue;
    text_ << study_.grid.generators[i]->code << " " << change[i] << "\n";
    (change[i] > 0.0 ? up : down) += change[i];
  }
  text_ << "Total of " << down << " MW down and " << up << " MW up\n";
}

}  // namespace zelk

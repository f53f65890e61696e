#include "engine/simulations/curtailment/trace.hpp"

#include <iostream>

#include "engine/grid/device_classes.hpp"

namespace zelk {

CurtailmentTrace::~CurtailmentTrace() {
  if (!text_.view().empty()) std::cout << text_.view() << std::flush;
}

void CurtailmentTrace::tell_balance(const BalancedLoads& loads, bool is_accepted) {
  if (is_silent()) return;
  if (is_accepted) {
    text_ << "Initial imbalance " << loads.imbalance() << " MW corrected\n";
  } else if (loads.demand() > 0.0) {
    text_ << "Balance refused: imbalance " << loads.imbalance() << " MW exceeds 10% of load (" << loads.demand()
          << " MW).\n";
  }
}

std::string CurtailmentTrace::place_of(const Congestion& congestion) const {
  if (congestion.branch) return "branch " + std::to_string(*congestion.branch);
  return "outage " + study_.outages[*congestion.outage].group->name;
}

void CurtailmentTrace::list(const Congestions& congestions) {
  for (const Congestion& congestion : congestions) {
    if (!congestion.is_overload || !congestion.branch) continue;
    text_ << branch_names_[*congestion.branch] << " "
          << (congestion.outage ? study_.outages[*congestion.outage].group->name : "Base") << " " << *congestion.branch
          << " " << congestion.outage.value_or(0) << " " << congestion.size - congestion.limit << "\n";
  }
}

void CurtailmentTrace::tell_findings(std::uint64_t iteration, const Congestions& congestions) {
  if (is_silent()) return;
  const auto count = std::ranges::count_if(congestions, &Congestion::is_overload);
  text_ << "Iteration " << iteration << ". " << count << " congestions remaining.\n";
  if (is_safe(congestions)) text_ << "No more congestions to be resolved!\n";
  list(congestions);
}

void CurtailmentTrace::tell_blocked(const Congestions& congestions) {
  if (is_silent()) return;
  text_ << "All lines blocked!\n";
  list(congestions);
}

void CurtailmentTrace::tell_relief(const Congestion& congestion, const arma::vec& p) {
  if (is_silent()) return;
  text_ << "Trying to reduce " << congestion.excess_at(p) << " at " << place_of(congestion) << "\n";
}

void CurtailmentTrace::tell_outcome(const Congestion& congestion, double left) {
  if (is_silent()) return;
  if (left > 0.0) {
    text_ << "Overload at " << place_of(congestion) << " not solved. " << left << " remaining.\n";
  } else {
    text_ << "Congestion at " << place_of(congestion) << " cleared!\n";
  }
}

void CurtailmentTrace::tell_changes(const arma::vec& before, const arma::vec& after) {
  if (is_silent()) return;
  for (std::size_t i = 0; i < before.n_elem; ++i) {
    if (after[i] != before[i]) text_ << generator_names_[i] << " " << after[i] - before[i] << "\n";
  }
}

void CurtailmentTrace::summarise(const arma::vec& initial, const arma::vec& final, const BalancedLoads& loads) {
  if (is_silent()) return;
  if (loads.refusals() > 0) text_ << "BALANCE_REFUSED count=" << loads.refusals() << "\n";
  const arma::vec change = final - initial;
  double up = 0.0;
  double down = 0.0;
  for (const auto i : arma::uvec(arma::stable_sort_index(change, "descend"))) {
    if (change[i] == 0.0) continue;
    text_ << study_.grid.generators[i]->code << " " << change[i] << "\n";
    (change[i] > 0.0 ? up : down) += change[i];
  }
  text_ << "Total of " << down << " MW down and " << up << " MW up\n";
}

}  // namespace zelk

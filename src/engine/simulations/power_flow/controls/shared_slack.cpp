// What is missing in an AC area are its losses, and its loads beyond the set points S of its machines. Each bus takes
// over the part s of it that it has of the installed power:
//
//     missing = sum(Re(Scalc - S))      over all buses of the area
//     S      += s missing / arrived
//
// Whoever delivers more changes the losses, so that only a part of it arrives: the last two solutions tell which.
// The slack buses, whose power is free, are then left with their own part. Several of them share it as the angles ask.
// So that these needn't deliver it alone at first, all share what is missing without losses, with Scalc = 0, and then
// the losses of the linear power flow.
// Usual terms: distributed slack, participation factors.

#include "engine/simulations/power_flow/controls/shared_slack.hpp"

#include <algorithm>
#include <utility>

#include "engine/core/unlimited.hpp"
#include "engine/simulations/power_flow/ac_dc_island.hpp"

namespace zelk {

arma::vec slack_shares(const arma::vec& installed_power) {
  const double total = arma::accu(installed_power);
  return total > no_power ? arma::vec(installed_power / total) : arma::vec();
}

SharedSlack::SharedSlack(const IslandProblem& problem) {
  const arma::vec& installed = problem.circuit.bus_data.installed_power;
  const auto is_slack = [&](arma::uword bus) {
    return problem.indices.types[bus] == BusMode::Slack && !is_earthed_pole(problem, bus);
  };
  for (arma::uvec& buses : find_areas(problem.admittances->Ybus)) {
    arma::vec shares = slack_shares(installed(buses));
    if (shares.is_empty() || std::ranges::none_of(buses, is_slack)) continue;
    const double total = arma::accu(installed(buses)) / problem.circuit.Sbase;
    areas_.push_back({std::move(buses), std::move(shares), total});
  }
}

SharedSlack::SharedSlack(IslandProblem& problem, const arma::cx_vec& V) : SharedSlack(problem) {
  const arma::vec specified = arma::real(injections_at(problem.S, problem.I, problem.Y, arma::abs(V)));
  for (Area& area : areas_) share(area, -arma::accu(specified(area.buses)), problem);
}

bool SharedSlack::act(IslandProblem& problem, const SolvedState& state, arma::cx_vec&, Logger&) {
  constexpr double most = 2.0;  // other controls act at the same time, so that this is no more than a hint
  const arma::vec open = arma::real(state.Scalc - injections_at(problem.S, problem.I, problem.Y, state.Vm));
  bool has_changed = false;
  for (Area& area : areas_) {
    const double before = std::exchange(area.missing, arma::accu(open(area.buses)));
    if (std::abs(area.missing) <= state.noise) continue;
    const double arrived = area.step != 0.0 ? (before - area.missing) / area.step : 1.0;
    area.step = area.missing / std::clamp(arrived, 1.0 / most, most);
    share(area, area.step, problem);
    has_changed = true;
  }
  return has_changed;
}

void SharedSlack::share(Area& area, double power, IslandProblem& problem) {
  area.shared += power;
  problem.S.elem(area.buses) += arma::conv_to<arma::cx_vec>::from(area.shares * power);
}

void SharedSlack::mark(std::vector<SettledBus>& buses) const {
  for (const Area& area : areas_) {
    for (const arma::uword bus : area.buses) buses[bus].slack_per_installed_power = area.shared / area.installed;
  }
}

void SharedSlack::balance(arma::mat& changes) const {
  for (const Area& area : areas_) {
    const arma::mat in_area = changes.rows(area.buses);
    changes.rows(area.buses) = in_area.each_row() - area.shares.t() * in_area;
  }
}

}  // namespace zelk

// What is missing in an AC area are its losses, and its loads beyond the set points S of its machines. Each bus takes
// over the part s of it that it has of the installed power:
//
//     missing = sum(Re(Scalc - S))      over all buses of the area
//     S      += s missing
//
// The slack buses, whose power is free, are then left with their own part. Several of them share it as the angles ask.

#include "engine/simulations/power_flow/controls/shared_slack.hpp"

#include <cmath>
#include <format>

#include "engine/simulations/power_flow/ac_dc_island.hpp"

namespace zelk {

arma::vec slack_shares(const arma::vec& installed_power) {
  constexpr double nothing = 1e-6;  // MW: more than sums keep by rounding when unlimited machines leave them
  const double total = arma::accu(installed_power);
  return total > nothing ? arma::vec(installed_power / total) : arma::vec();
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

namespace {

/// Power that leaves each bus beyond what is specified there.
arma::vec open_power(const IslandProblem& problem, const SolvedState& state) {
  return arma::real(state.Scalc - injections_at(problem.S, problem.I, problem.Y, state.Vm));
}

}  // namespace

bool SharedSlack::act(IslandProblem& problem, const SolvedState& state, arma::cx_vec&, Logger&) {
  const arma::vec open = open_power(problem, state);
  bool has_changed = false;
  for (Area& area : areas_) {
    const double missing = arma::accu(open(area.buses));
    if (std::abs(missing) <= state.noise) continue;
    // Losses change with the flows. What the last step has covered per unit tells how large this one has to be.
    const double covered = (area.missing - missing) / area.step;
    area.step = missing / (covered > 0.5 && covered < 2.0 ? covered : 1.0);
    area.missing = missing;
    area.shared += area.step;
    problem.S.elem(area.buses) += arma::conv_to<arma::cx_vec>::from(area.shares * area.step);
    has_changed = true;
  }
  return has_changed;
}

bool SharedSlack::agrees(const IslandProblem& problem, const SolvedState& state, Logger& logger) const {
  constexpr double next_to_nothing = 1e-5;
  const arma::vec open = open_power(problem, state);
  bool all = true;
  for (const Area& area : areas_) {
    const double missing = arma::accu(open(area.buses));
    if (std::abs(missing) <= next_to_nothing) continue;
    logger.add_error("Not solved: the slack buses do not share the imbalance as they should in the area of",
                     problem.circuit.bus_data.names[area.buses[0]],
                     std::format("{:.4f} MW beyond it", missing * problem.circuit.Sbase), "0 MW", "Bus");
    all = false;
  }
  return all;
}

void SharedSlack::leave(SettledControls& settled) const {
  for (const Area& area : areas_) settled.slack_per_installed_power.elem(area.buses).fill(area.shared / area.installed);
}

void SharedSlack::balance(arma::mat& changes) const {
  for (const Area& area : areas_) {
    const arma::mat in_area = changes.rows(area.buses);
    changes.rows(area.buses) = in_area.each_row() - area.shares.t() * in_area;
  }
}

}  // namespace zelk

#include "engine/simulations/power_flow/controls/shared_slack.hpp"

#include <cmath>

#include "engine/simulations/power_flow/ac_dc_island.hpp"

namespace zelk {

SharedSlack::SharedSlack(const IslandProblem& problem, arma::vec P_links)
    : P_links_(std::move(P_links)), Sbase_(problem.circuit.Sbase) {
  arma::vec installed(problem.S.n_elem, arma::fill::zeros);
  const auto add = [&](const GeneratorData& machines) {
    for (std::size_t i = 0; i < machines.nelm; ++i) {
      if (machines.active[i] && machines.bus_idx[i] >= 0) installed(machines.bus_idx[i]) += machines.installed_p[i];
    }
  };
  add(problem.circuit.generator_data);
  add(problem.circuit.battery_data);
  for (const arma::uvec& buses : find_areas(problem.admittances->Ybus)) {
    const double total = arma::accu(installed(buses));
    arma::uvec slack_buses = arma::intersect(buses, problem.indices.vd);
    if (slack_buses.is_empty() || is_earthed_pole(problem, slack_buses[0]) || !(total > 0.0) || !std::isfinite(total))
      continue;
    areas_.push_back({buses, std::move(slack_buses), installed(buses) / total, total});
  }
}

bool SharedSlack::act(IslandProblem& problem, const SolvedState& state, arma::cx_vec&, Logger&) {
  arma::vec delivered = arma::real(state.Scalc) - P_links_;
  if (!problem.devices.is_empty()) delivered -= arma::real(problem.devices.injected);
  bool has_changed = false;
  for (Area& area : areas_) {
    has_changed = area.act(problem, state, arma::accu(delivered(area.slack_buses))) || has_changed;
  }
  return has_changed;
}

bool SharedSlack::Area::act(IslandProblem& problem, const SolvedState& state, double delivered) {
  double own_part = 0.0;
  for (std::size_t i = 0; i < buses.n_elem; ++i) {
    if (problem.indices.types[buses[i]] == BusMode::Slack) own_part += parts[i];
  }
  const double missing = delivered - P * own_part;
  if (std::abs(missing) <= state.noise) return false;

  // Losses change with P. The secant through the last two points foresees it.
  const double slope = (missing - last_missing) / (P - last_P);
  const double step = missing / (slope > -2.0 && slope < -0.5 ? -slope : 1.0);
  last_P = P;
  last_missing = missing;
  P += step;
  problem.S.elem(buses) += arma::conv_to<arma::cx_vec>::from(parts * step);
  return true;
}

void SharedSlack::leave(SettledControls& settled) const {
  for (const Area& area : areas_) {
    settled.slack_per_installed_power.elem(area.buses).fill(area.P * Sbase_ / area.installed);
  }
}

}  // namespace zelk

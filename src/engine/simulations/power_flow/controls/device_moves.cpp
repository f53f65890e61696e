// A solver follows all devices at once where it can. Where their set points are too far, or contradict each other, the
// taps first rest. From that solution on, half of the devices move where a solver can't follow all, then half of these,
// until it can or a single one is left behind; the next time all others have their turn.

#include "engine/simulations/power_flow/controls/device_moves.hpp"

#include <algorithm>
#include <ranges>

#include "engine/core/format.hpp"
#include "engine/simulations/power_flow/controls/device_limits.hpp"

namespace zelk {

namespace {

/// The tap that takes over the voltage of another one at its limit, and may have no way there; else this one itself.
std::size_t find_heir(const std::vector<DeviceControl>& controls, std::size_t from) {
  const auto is_heir = [&](const DeviceControl& control) {
    return &control != &controls[from] && control.state == DeviceControl::following && !control.gave_up &&
           is_tap(control) && holds_voltage(control) && holds_voltage(controls[from]) &&
           control.wanted.terms[0].of == controls[from].wanted.terms[0].of;
  };
  const auto heir = std::ranges::find_if(controls, is_heir);
  return heir == controls.end() ? from : static_cast<std::size_t>(heir - controls.begin());
}

}  // namespace

DeviceMoves::DeviceMoves(PfAcDcWithNegativePoles& formulation, const IslandProblem& problem)
    : formulation_(formulation), releases_(problem.devices.controls.size()) {}

bool DeviceMoves::act(IslandProblem& problem, const SolvedState& state, arma::cx_vec& V, Logger& logger) {
  constexpr int most_releases = 6;  // of a device, before it counts as one that never settles
  if (problem.are_parts_open) return false;
  std::vector<DeviceControl>& controls = problem.devices.controls;
  DeviceLimits limits(formulation_, state.noise);
  std::vector<Move> moves;
  for (std::size_t i = 0; i < controls.size(); ++i) {
    DeviceControl& control = controls[i];
    if (control.gave_up) continue;
    const int next = limits.state_of(control, i);
    if (next == control.state) continue;
    // At its limit it again reaches only others, and no machine gives way.
    control.gave_up = next == DeviceControl::resting && releases_[i] > 0 && !formulation_.have_machines_moved();
    if (control.state >= 0 && ++releases_[i] > most_releases) {
      control.gave_up = true;
      logger.add_warning("A device keeps switching between its set point and its limit: it stays at the limit",
                         control.device, "", "", control.device_class);
      continue;
    }
    if (control.state >= 0 && control.limits[control.state].side != 0) {
      logger.add_info("A device is released from its limit", control.device, "", "", control.device_class);
    }
    moves.push_back({i, next});
  }
  if (moves.empty()) return false;
  last_states_ = std::ranges::to<std::vector>(controls | std::views::transform(&DeviceControl::state));
  noise_ = state.noise;
  moves_ = std::move(moves);
  make_moves(problem, V);
  return true;
}

void DeviceMoves::make_moves(IslandProblem& problem, arma::cx_vec& V) {
  std::vector<DeviceControl>& controls = problem.devices.controls;
  for (const Move& move : moves_) controls[move.device].state = move.to;
  if (!DeviceLimits(formulation_, noise_).look_ahead(controls, V)) retreat(problem, V);
}

bool DeviceMoves::retreat(IslandProblem& problem, arma::cx_vec& V) {
  if (last_states_.empty()) return false;
  std::vector<DeviceControl>& controls = problem.devices.controls;
  for (std::size_t i = 0; i < controls.size(); ++i) controls[i].state = last_states_[i];
  if (moves_.size() > 1) {
    moves_.resize(moves_.size() / 2);
    make_moves(problem, V);
    return true;
  }
  if (!moves_.empty()) {
    const auto [alone, to] = moves_[0];
    const std::size_t stuck = to >= 0 ? find_heir(controls, alone) : alone;
    if (is_tap(controls[stuck])) controls[stuck].state = DeviceControl::resting;
    controls[stuck].gave_up = true;
    last_states_[stuck] = controls[stuck].state;
    std::erase_if(moves_, [&](const Move& move) { return move.device == stuck; });
    if (!moves_.empty()) make_moves(problem, V);
    return true;
  }
  // Not even that has helped: the others begin anew.
  for (DeviceControl& control : controls) {
    if (control.can_rest && !control.gave_up) control.state = DeviceControl::resting;
  }
  last_states_.clear();
  return true;
}

bool DeviceMoves::agrees(const IslandProblem& problem, const SolvedState& state, Logger& logger) const {
  DeviceLimits limits(formulation_, state.noise);
  bool all = true;
  for (std::size_t i = 0; i < problem.devices.controls.size(); ++i) {
    const DeviceControl& control = problem.devices.controls[i];
    const double miss = formulation_.miss(control.wanted);
    report_set_point(control, miss, logger);
    // What a tap does to the grid depends on all others: where some contradict each other, the log tells who stays.
    const bool is_voltage_kept = control.state == DeviceControl::following && holds_voltage(control);
    if (is_tap(control) || is_voltage_kept || (control.state != DeviceControl::following && is_reached(miss))) continue;
    if (limits.state_of(control, i) == control.state) continue;
    const Term& own = control.wanted.terms.back();
    const double does = formulation_.miss({{own}}) / own.factor;
    logger.add_error("Not solved: a device does not follow its control", control.device, zelk::format("{:.4f}", does),
                     zelk::format("{:.4f}", does - miss / own.factor), control.device_class);
    all = false;
  }
  for (const AcDcConverter& converter : problem.devices.converters) {
    const double loading = formulation_.current(converter) / converter.rating;
    if (!converter.is_limited || loading <= 1.0 || is_reached(loading - 1.0)) continue;
    logger.add_warning("A converter is loaded beyond its rating: it has to balance the grid behind it",
                       problem.circuit.vsc_data.names[converter.element], zelk::format("{:.4f}", loading), "1", "VSC");
  }
  return all;
}

}  // namespace zelk

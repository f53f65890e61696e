// Each device has an equation g(x) = 0 that it wants to follow and limits h(x) <= 0. At a limit h(x) = 0 stands in the
// place of g(x) = 0. Let dx be the answer of the solution to h(x) = 1 in that row, all other equations kept:
//
//     J dx = e_row
//
// Then g comes true where h(x) = -g / (g' dx). The device goes back when that lies inside its range.
//
// Where the set points of all devices together are too far for a solver, the devices first rest. From that solution
// they go towards their set points in strides, and stop at the limits that they meet on the way. A way may end before:
// there a little more of a voltage takes ever more of some tap. Those that would have to go furthest stay behind, and
// the others go on.
//
// Beside other branches a tap raises a voltage up to a point, and from there on lowers it again. A solver that looks
// for more than there is ends at the limit beyond that point. From there the tap goes back in strides, as far as it
// helps.

#include "engine/simulations/power_flow/controls/device_limits.hpp"

#include <algorithm>
#include <cmath>
#include <format>
#include <utility>

#include "utils/sparse_lu.hpp"

namespace zelk {

class DeviceLimits::Responses {
 public:
  explicit Responses(PfAcDcWithNegativePoles& formulation) : formulation_(formulation) {}

  /// dx of a control's row; empty when the system is singular.
  arma::vec of(std::size_t control) {
    if (n_ == 0) {
      const arma::sp_mat& J = formulation_.compute_J();
      n_ = J.n_rows;
      is_regular_ = lu_.factorise(J);
    }
    if (!is_regular_) return {};
    arma::vec unit(n_, arma::fill::zeros);
    unit(formulation_.row_of_control(control)) = 1.0;
    return lu_.solve(unit);
  }

 private:
  PfAcDcWithNegativePoles& formulation_;
  SparseLu<double> lu_;
  arma::uword n_ = 0;
  bool is_regular_ = false;
};

namespace {

/// It stands at a limit of its current that has taken a voltage from it.
bool gives_up_voltage(const DeviceControl& control) {
  return control.state >= 0 && holds_voltage(control) && control.limits[control.state].side != 0;
}

}  // namespace

bool DeviceLimits::is_underway(const DeviceControl& control, std::size_t number) const {
  return control.state == DeviceControl::following && control.wanted.value != set_points_[number];
}

/// The answer dx to a step of the device reaches what it wants, and not only others.
bool DeviceLimits::has_influence(const DeviceControl& control, const arma::vec& dx) const {
  return std::abs(formulation_.slope(control.wanted, dx)) >= control.least_influence * arma::abs(dx).max();
}

/// Whether a device that gives up what it wants for a limit ends where that limit is to blame. A limit of the current
/// may lower a voltage, but never raise it. `dx` answers to more of what the device wants.
bool DeviceLimits::helps(const DeviceControl& control, const Limit& limit, const arma::vec& dx) const {
  return !holds_voltage(control) || limit.side == 0 || dx.is_empty() ||
         limit.side * formulation_.slope(limit, dx) < 0.0;
}

/// Lets a device go its next step from where the solution has it.
void DeviceLimits::follow(std::vector<DeviceControl>& controls, std::size_t number) const {
  DeviceControl& control = controls[number];
  control.state = DeviceControl::following;
  const double present = control.wanted.value + formulation_.miss(control.wanted);
  control.wanted.value = stride_ == 1.0 ? set_points_[number] : std::lerp(present, set_points_[number], stride_);
}

/// Resting devices without influence go on resting: on the way to their limits they would only harm others.
void DeviceLimits::leave_idle(std::vector<DeviceControl>& controls) const {
  Responses responses(formulation_);
  for (std::size_t i = 0; i < controls.size(); ++i) {
    DeviceControl& control = controls[i];
    if (control.state != DeviceControl::resting || control.is_left) continue;
    const arma::vec dx = responses.of(i);
    // A voltage that another device holds does not answer at all, and asks nothing of this one.
    const bool answers = !dx.is_empty() && formulation_.slope(control.wanted, dx) != 0.0;
    control.is_left = answers && !has_influence(control, dx);
  }
}

/// Lets resting devices follow their set points. Where several of these contradict each other, some go on resting.
void DeviceLimits::release(IslandProblem& problem, double noise, std::span<const std::size_t> resting) {
  std::vector<DeviceControl>& controls = problem.devices.controls;
  for (const std::size_t i : resting) follow(controls, i);
  if (predict_limits(problem, noise)) return;
  for (const std::size_t i : resting) {
    controls[i].state = DeviceControl::resting;
    controls[i].wanted.value = set_points_[i];
  }
  const std::size_t half = resting.size() / 2;
  if (half == 0) {
    controls[resting[0]].is_left = true;
    return;
  }
  release(problem, noise, resting.first(half));
  release(problem, noise, resting.subspan(half));
}

/// Puts the devices to their limits that a Newton step would take beyond them. False when there is no such step.
bool DeviceLimits::predict_limits(IslandProblem& problem, double noise) {
  SparseLu<double> lu;
  for (;;) {
    formulation_.restart(arma::cx_vec(formulation_.V()));
    if (!lu.factorise(formulation_.compute_J())) return false;
    const arma::vec dx = lu.solve(-formulation_.compute_fx(formulation_.get_x()));
    if (!dx.is_finite()) return false;
    if (!limit_worst(problem, noise, 1.0, dx)) return true;
  }
}

/// Puts the devices to their limits that a step along dx takes furthest beyond them. False when it takes none.
bool DeviceLimits::limit_worst(IslandProblem& problem, double noise, double step, const arma::vec& dx) const {
  std::vector<Move> moves;
  for (DeviceControl& control : problem.devices.controls) {
    if (control.state != DeviceControl::following || control.is_left) continue;
    const Move move = most_exceeded(control, noise, step, dx);
    if (move.to != DeviceControl::following) moves.push_back(move);
  }
  if (moves.empty()) return false;
  const double worst = std::ranges::max(moves, {}, &Move::urgency).urgency;
  for (const Move& move : moves) {
    if (move.urgency <= worst / 2.0) continue;
    move.control->state = move.to;
    move.control->wanted.value = set_points_[move.control - problem.devices.controls.data()];
  }
  return true;
}

bool DeviceLimits::retreat(IslandProblem& problem, arma::cx_vec&) {
  constexpr double clearly = 1e-3;
  constexpr int most_tries = 3;
  std::vector<DeviceControl>& controls = problem.devices.controls;
  const bool has_limited = stride_ == 1.0 && ++failures_ <= most_tries && limit_worst(problem, clearly, 0.0, {});
  problem.devices.u = last_u_;
  return has_limited || keep_voltages(controls) || go_back(controls);
}

/// Lets those hold their voltage again that have just given it up for their current: the grid has no solution without.
bool DeviceLimits::keep_voltages(std::vector<DeviceControl>& controls) const {
  bool has_changed = false;
  for (std::size_t i = 0; i < last_.size(); ++i) {
    DeviceControl& control = controls[i];
    if (control.state < 0 || last_[i].state != DeviceControl::following || !gives_up_voltage(control)) continue;
    control.state = DeviceControl::following;
    control.is_left = has_changed = true;
  }
  return has_changed;
}

void DeviceLimits::Stand::restore(DeviceControl& control) const {
  control.state = state;
  control.wanted.value = wanted;
  control.releases = releases;
}

/// Devices that were on their way take shorter steps; where these have become too short, some stay where they are. So
/// does a device that has just left its limit and cannot rest. False when there is no other way from the last solution,
/// or a better one: from where the devices rest.
bool DeviceLimits::go_back(std::vector<DeviceControl>& controls) {
  constexpr int most_returns = 12;
  constexpr double smallest_stride = 1.0 / 32.0;
  if (last_.empty() || !has_rested_ || ++returns_ > 2 * most_returns) return false;
  has_gone_back_ = true;
  bool were_underway = false;
  for (std::size_t i = 0; i < controls.size(); ++i) {
    const bool was_following = last_[i].state == DeviceControl::following;
    const bool has_set_out = controls[i].can_rest && !was_following && controls[i].state != last_[i].state;
    const bool was_underway = was_following && last_[i].wanted != set_points_[i];
    were_underway = were_underway || has_set_out || was_underway || is_underway(controls[i], i);
  }
  const bool stay = !were_underway || stride_ <= smallest_stride || returns_ > most_returns;
  if (stay && were_underway && leave_furthest(controls)) return true;
  stride_ = stay ? 1.0 : stride_ / 2.0;
  bool has_changed = !stay;
  for (std::size_t i = 0; i < controls.size(); ++i) {
    DeviceControl& control = controls[i];
    const bool was_released = control.state != last_[i].state && last_[i].state != DeviceControl::following;
    last_[i].restore(control);
    if (!stay || !(was_released || is_underway(control, i))) continue;
    if (is_underway(control, i)) park(control, set_points_[i]);
    control.is_left = true;
    has_changed = true;
  }
  // All moves together would only fail again.
  return has_changed || std::exchange(rounds_, joint_rounds) < joint_rounds || leave_furthest(controls);
}

/// The part of its range that the solver has taken a device through since the last solution.
double DeviceLimits::way_of(const DeviceControl& control) const {
  if (!control.can_rest) return 0.0;
  const Term own = control.otherwise.terms.front();
  const double way = std::abs(formulation_.miss({{{own.measure, own.of}}, last_u_[own.of]}));
  const bool has_ends = control.limits.size() == 2;  // u <= highest and -u <= -lowest
  const double range = has_ends ? control.limits[0].value + control.limits[1].value : 1.0;
  return range > 0.0 ? way / range : 0.0;
}

/// Parks those that the solver has taken furthest before it lost its way. False when it has taken none, or when this
/// has not helped often enough.
bool DeviceLimits::leave_furthest(std::vector<DeviceControl>& controls) {
  constexpr int most_times = 10;
  std::vector<double> ways;
  for (const DeviceControl& control : controls) ways.push_back(way_of(control));
  const double furthest = std::ranges::max(ways);
  if (!(furthest > 0.0) || ++times_left_behind_ > most_times) return false;
  for (std::size_t i = 0; i < controls.size(); ++i) {
    last_[i].restore(controls[i]);
    if (ways[i] >= furthest / 2.0) park(controls[i], set_points_[i]);
  }
  returns_ = 0;
  return true;
}

/// Leaves a device that could rest where the last solution has it, or at its limit when it is beyond that.
void DeviceLimits::park(DeviceControl& control, double set_point) const {
  const Term own = control.otherwise.terms.front();
  double value = last_u_[own.of];
  for (const Equation& limit : control.limits) {
    const Term& term = limit.terms.front();
    const bool is_own = limit.terms.size() == 1 && term.measure == Measure::Variable && term.of == own.of;
    if (is_own && term.factor * value > limit.value) value = limit.value / term.factor;
  }
  control.otherwise = {{own}, own.factor * value};
  control.wanted.value = set_point;
  control.state = DeviceControl::resting;
  control.is_left = true;
}

bool DeviceLimits::act(IslandProblem& problem, const SolvedState& state, arma::cx_vec&, Logger& logger) {
  std::vector<DeviceControl>& controls = problem.devices.controls;
  failures_ = 0;
  last_u_ = problem.devices.u;
  last_.clear();
  for (const DeviceControl& control : controls) {
    last_.push_back({control.state, control.wanted.value, control.releases});
  }
  if (!std::exchange(has_gone_back_, false)) {
    stride_ = std::min(2.0 * stride_, 1.0);
    leave_idle(controls);
  }
  std::vector<std::size_t> resting;
  bool go_on = false;
  for (std::size_t i = 0; i < controls.size(); ++i) {
    if (controls[i].state == DeviceControl::resting && !controls[i].is_left) resting.push_back(i);
    if (!is_underway(controls[i], i)) continue;
    follow(controls, i);
    go_on = true;
  }
  if (!resting.empty()) {
    has_rested_ = true;
    release(problem, state.noise, resting);
    return true;
  }
  if (go_on) return predict_limits(problem, state.noise) || go_back(controls);

  std::vector<Move> moves = find_moves(controls, state.noise, logger);
  if (moves.empty()) return false;
  if (++rounds_ > joint_rounds) moves = {*std::ranges::max_element(moves, {}, &Move::urgency)};
  for (const Move& move : moves) {
    if (move.control->state >= 0) ++move.control->releases;
    move.control->state = move.to;
    move.control->is_left = move.control->is_left || move.to == DeviceControl::resting;
    if (move.to == DeviceControl::following && move.control->can_rest) follow(controls, move.control - controls.data());
  }
  return true;
}

std::vector<DeviceLimits::Move> DeviceLimits::find_moves(std::vector<DeviceControl>& controls, double noise,
                                                         Logger& logger) const {
  constexpr int most_releases = 6;
  Responses responses(formulation_);
  std::vector<Move> moves;
  for (std::size_t i = 0; i < controls.size(); ++i) {
    DeviceControl& control = controls[i];
    if (control.is_left) continue;
    const std::optional<Move> move = move_of(control, i, noise, responses);
    if (!move) continue;
    if (control.state >= 0 && control.releases == most_releases) {
      control.is_left = true;
      if (gives_up_voltage(control)) moves.push_back(*move);
      logger.add_warning("A device keeps switching between its set point and its limit: it stays there", control.device,
                         "", "", control.device_class);
      continue;
    }
    if (control.state >= 0 && control.limits[control.state].side != 0) {
      logger.add_info("A device leaves a limit that its rule does not ask for", control.device, "", "",
                      control.device_class);
    }
    moves.push_back(*move);
  }
  return moves;
}

/// The limit that a device exceeds most after a step along dx, or its set point when it exceeds none.
DeviceLimits::Move DeviceLimits::most_exceeded(DeviceControl& control, double noise, double step,
                                               const arma::vec& dx) const {
  Move move{&control, DeviceControl::following, noise};
  for (std::size_t i = 0; i < control.limits.size(); ++i) {
    const Equation& limit = control.limits[i];
    const double exceeded = formulation_.miss(limit) + (step == 0.0 ? 0.0 : step * formulation_.slope(limit, dx));
    if (static_cast<int>(i) != control.state && exceeded > move.urgency) {
      move = {&control, static_cast<int>(i), exceeded};
    }
  }
  return move;
}

std::optional<DeviceLimits::Move> DeviceLimits::move_of(DeviceControl& control, std::size_t number, double noise,
                                                        Responses& responses) const {
  if (control.state == DeviceControl::following) {
    const Move move = most_exceeded(control, noise, 0.0, {});
    if (move.to == DeviceControl::following) return std::nullopt;
    const bool is_sure = !holds_voltage(control) || control.limits[move.to].side == 0;
    if (!is_sure && !helps(control, control.limits[move.to], responses.of(number))) return std::nullopt;
    return move;
  }
  if (control.state >= 0 && control.limits[control.state].side != 0) {
    const double excess = -control.limits[control.state].side * formulation_.miss(control.wanted);
    if (excess <= noise) return std::nullopt;
    return Move{&control, DeviceControl::following, excess};
  }
  const arma::vec dx = responses.of(number);
  if (dx.is_empty()) return std::nullopt;
  if (!has_influence(control, dx)) {
    if (!control.can_rest || control.state == DeviceControl::resting) return std::nullopt;
    return Move{&control, DeviceControl::resting, 0.0};
  }
  const double step = -formulation_.miss(control.wanted) / formulation_.slope(control.wanted, dx);
  if (control.state >= 0 && !(step < -noise)) return std::nullopt;
  Move move = most_exceeded(control, noise, step, dx);
  move.urgency = std::abs(step);
  return move;
}

bool DeviceLimits::agrees(const IslandProblem& problem, const SolvedState&, Logger& logger) const {
  constexpr double noise = 1e-5;
  Responses responses(formulation_);
  bool all = true;
  for (std::size_t i = 0; i < problem.devices.controls.size(); ++i) {
    DeviceControl control = problem.devices.controls[i];
    const double miss = formulation_.miss(control.wanted);
    report_set_point(control, miss, logger);
    // What a tap does to the grid depends on all others: where some contradict each other, the log tells who stays.
    const bool is_tap = !control.limits.empty() && control.limits[0].side == 0;
    const bool is_voltage_kept = control.state == DeviceControl::following && holds_voltage(control);
    if (is_tap || is_voltage_kept || (control.state != DeviceControl::following && is_reached(miss))) continue;
    if (!move_of(control, i, noise, responses)) continue;
    const Term& own = control.wanted.terms.back();
    const double does = formulation_.miss({{own}}) / own.factor;
    logger.add_error("Not solved: a device does something else than its rule asks for", control.device,
                     std::format("{:.4f}", does), std::format("{:.4f}", does - miss / own.factor),
                     control.device_class);
    all = false;
  }
  for (const AcDcConverter& converter : problem.devices.converters) {
    const double loading = formulation_.current(converter) / converter.rating;
    if (!converter.is_limited || loading <= 1.0 || is_reached(loading - 1.0)) continue;
    logger.add_warning("A converter is loaded beyond its rating: the grid behind it depends on it",
                       problem.circuit.vsc_data.names[converter.element], std::format("{:.4f}", loading), "1", "VSC");
  }
  return all;
}

}  // namespace zelk

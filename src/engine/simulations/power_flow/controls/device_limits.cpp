// Each device has an equation g(x) = 0 that it wants to follow and limits h(x) <= 0. At a limit h(x) = 0 stands in the
// place of g(x) = 0.
//
// Most limits know their side: there the device gets less than it wants, or more. Once it would get more than it wants
// at a limit that should leave it less, it follows g again. What a tap does to the grid only the grid can tell. Let dx
// be the answer of the solution to h(x) = 1 in its row, all other equations kept:
//
//     J dx = e_row
//
// Then g comes true where h(x) = -g / (g' dx). The tap goes back when that lies inside its range.
// Usual term: active-set method.

#include "engine/simulations/power_flow/controls/device_limits.hpp"

#include <algorithm>
#include <cmath>

namespace zelk {

int DeviceLimits::state_of(const DeviceControl& control, std::size_t number) {
  if (has_to_help(control, number)) return nearest_rating(control);
  if (control.state == DeviceControl::following) {
    const int limit = exceeded_limit(control, {});
    return limit >= 0 && has_to_form_grid(control.limits[limit], number) ? control.state : limit;
  }
  const double miss = formulation_.miss(control.wanted);
  if (control.state >= 0 && control.limits[control.state].side != 0) {
    const bool is_within_reach = control.limits[control.state].side * miss < -noise_;
    return is_within_reach ? DeviceControl::following : control.state;
  }
  if (holds_voltage(control) && formulation_.is_held(control.wanted.terms[0].of)) {
    return DeviceControl::following;  // it takes over when they give up
  }
  const arma::vec dx = response_of(number);
  if (dx.is_empty()) return control.state;
  const double slope = formulation_.slope(control.wanted, dx);
  const bool reaches_only_others = std::abs(slope) < control.least_influence * arma::abs(dx).max();
  if (reaches_only_others) return control.can_rest ? DeviceControl::resting : control.state;
  const double step = -miss / slope;
  if (control.state == DeviceControl::resting) return exceeded_limit(control, step * dx);
  return step >= -noise_ ? control.state : DeviceControl::following;
}

/// A converter that forms a grid has to take what that gives, unless a lower voltage relieves it. Machines there find
/// their own limits first.
bool DeviceLimits::has_to_form_grid(const Limit& limit, std::size_t number) {
  if (limit.terms[0].measure != Measure::Current || !formulation_.holds_set_point(number)) return false;
  if (formulation_.have_machines_moved()) return true;
  const arma::vec dx = response_of(number);
  return !dx.is_empty() && formulation_.slope(limit, dx) <= 0.0;
}

/// It was left beyond a limit, as the grid has no solution with it there.
bool DeviceLimits::is_stuck(const DeviceControl& control) const {
  return control.gave_up && control.state == DeviceControl::following && exceeded_limit(control, {}) >= 0;
}

/// Where one power of a converter is not enough to keep to its rating, both give way.
bool DeviceLimits::has_to_help(const DeviceControl& control, std::size_t number) const {
  const DeviceControl* other = formulation_.other_of_converter(number);
  return other && is_stuck(*other) && !control.gave_up && control.rating >= 0 && !is_at_rating(control);
}

/// The limit of its rating in the direction of its power.
int DeviceLimits::nearest_rating(const DeviceControl& control) const {
  const int next = control.rating + 1;
  return formulation_.miss(control.limits[next]) > formulation_.miss(control.limits[next - 1]) ? next : next - 1;
}

/// The limit that a device exceeds most after a step, but for the one where it stands. `following` when it exceeds
/// none.
int DeviceLimits::exceeded_limit(const DeviceControl& control, const arma::vec& step) const {
  int exceeded = DeviceControl::following;
  double most = noise_;
  for (int i = 0; i < static_cast<int>(control.limits.size()); ++i) {
    const Limit& limit = control.limits[i];
    const double excess = formulation_.miss(limit) + (step.is_empty() ? 0.0 : formulation_.slope(limit, step));
    if (i == control.state || excess <= most) continue;
    exceeded = i;
    most = excess;
  }
  return exceeded;
}

/// dx of a control's row; empty when the system is singular.
arma::vec DeviceLimits::response_of(std::size_t number) {
  if (jacobian_ == Unknown) jacobian_ = lu_.factorise(formulation_.compute_J()) ? Regular : Singular;
  if (jacobian_ == Singular) return {};
  arma::vec unit(formulation_.get_x().n_elem, arma::fill::zeros);
  unit(formulation_.row_of_control(number)) = 1.0;
  return lu_.solve(unit);
}

bool DeviceLimits::look_ahead(std::vector<DeviceControl>& controls, const arma::cx_vec& V) const {
  SparseLu<double> lu;
  for (bool has_changed = true; has_changed;) {
    formulation_.restart(V);
    if (!lu.factorise(formulation_.compute_J())) return false;
    const arma::vec step = lu.solve(-formulation_.compute_fx(formulation_.get_x()));
    if (!step.is_finite()) return false;
    has_changed = false;
    for (std::size_t i = 0; i < controls.size(); ++i) {
      DeviceControl& control = controls[i];
      if (const DeviceControl* other = formulation_.other_of_converter(i)) {
        if (!is_at_rating(*other) || !is_stuck(control)) continue;
        control.gave_up = false;  // now that the other one helps
      }
      if (control.state != DeviceControl::following || control.gave_up) continue;
      control.state = exceeded_limit(control, step);
      has_changed = has_changed || control.state != DeviceControl::following;
    }
  }
  return true;
}

}  // namespace zelk

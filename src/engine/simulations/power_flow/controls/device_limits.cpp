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

#include <cmath>

namespace zelk {

int DeviceLimits::state_of(const DeviceControl& control, std::size_t number) {
  if (control.state == DeviceControl::following) {
    const int limit = exceeded_limit(control, {});
    const bool stays = limit >= 0 && holds_voltage(control) && !may_take_voltage(control.limits[limit], number);
    return stays ? control.state : limit;
  }
  const double miss = formulation_.miss(control.wanted);
  if (control.state >= 0 && control.limits[control.state].side != 0) {
    return -control.limits[control.state].side * miss > noise_ ? DeviceControl::following : control.state;
  }
  if (holds_voltage(control) && formulation_.is_held(control.wanted.terms[0].of)) {
    return control.state >= 0 ? control.state : DeviceControl::following;  // it takes over when they give up
  }
  const arma::vec dx = response_of(number);
  if (dx.is_empty()) return control.state;
  const double slope = formulation_.slope(control.wanted, dx);
  const bool reaches_only_others = std::abs(slope) < control.least_influence * arma::abs(dx).max();
  if (reaches_only_others) return control.can_rest ? DeviceControl::resting : control.state;
  const double step = -miss / slope;
  return control.state >= 0 && step >= -noise_ ? control.state : DeviceControl::following;
}

/// A limit of the current may lower a voltage, but never raise it.
bool DeviceLimits::may_take_voltage(const Limit& limit, std::size_t number) {
  if (limit.side == 0) return true;
  const arma::vec dx = response_of(number);
  return dx.is_empty() || limit.side * formulation_.slope(limit, dx) < 0.0;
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
    for (DeviceControl& control : controls) {
      if (control.state != DeviceControl::following || control.is_left) continue;
      control.state = exceeded_limit(control, step);
      has_changed = has_changed || control.state != DeviceControl::following;
    }
  }
  return true;
}

}  // namespace zelk

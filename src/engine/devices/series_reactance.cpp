/*
 * Builds a series reactance, passing the common branch arguments through branch_args and keeping
 * impedances as single numbers but temp_oper as a profile, so that resistance_at_step can give a
 * resistance for each step.
 */
#include "engine/devices/series_reactance.hpp"

namespace zelk {

SeriesReactance::SeriesReactance(SeriesReactanceArgs a)
    : BranchParent(branch_args(
          a, {.monitor_loading = a.monitor_loading, .cost = a.cost, .device_type = DeviceType::SeriesReactanceDevice})),
      tolerance(a.tolerance),
      r_fault(a.r_fault),
      x_fault(a.x_fault),
      fault_pos(a.fault_pos),
      R(a.r),
      X(a.x),
      R0(a.r0),
      X0(a.x0),
      R2(a.r2),
      X2(a.x2),
      temp_base(a.temp_base),
      temp_oper(a.nt, a.temp_oper),
      alpha(a.alpha) {}

double SeriesReactance::get_r_corrected(std::size_t t_idx) const { return resistance_at_step(*this, t_idx); }

}  // namespace zelk

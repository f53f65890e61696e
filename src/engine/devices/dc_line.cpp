/*
 * Sets up the DC line and the HVDC link on top of BranchParent. Both send the common arguments
 * through branch_args, name their own device type and keep the remaining data themselves.
 */
#include "engine/devices/dc_line.hpp"

namespace zelk {

DcLine::DcLine(DcLineArgs a)
    : BranchParent(branch_args(
          a, {.monitor_loading = a.monitor_loading, .cost = a.cost, .device_type = DeviceType::DCLineDevice})),
      length(a.length),
      tolerance(a.tolerance),
      r_fault(a.r_fault),
      fault_pos(a.fault_pos),
      R(a.r),
      temp_base(a.temp_base),
      temp_oper(a.nt, a.temp_oper),
      alpha(a.alpha) {}

// R 0.02, alpha 0.0033, base 20 and 50 in operation give 0.02 * 1.099 = 0.02198.
double DcLine::get_r_corrected(std::size_t t_idx) const { return resistance_at_step(*this, t_idx); }

// The reliability, investment and build status fields hide those of the base. Both sets start
// equal, but a later write through HvdcLine leaves the base's values as they were.
HvdcLine::HvdcLine(HvdcLineArgs a)
    : BranchParent(branch_args(
          a, {.cost = a.overload_cost, .device_type = DeviceType::HVDCLineDevice, .design_rate = a.design_rate})),
      length(a.length),
      dispatchable(a.dispatchable),
      r(a.r),
      dc_link_voltage(a.dc_link_voltage),
      loss_factor(a.loss_factor),
      mttf(a.mttf),
      mttr(a.mttr),
      min_firing_angle_f(a.min_firing_angle_f),
      max_firing_angle_f(a.max_firing_angle_f),
      min_firing_angle_t(a.min_firing_angle_t),
      max_firing_angle_t(a.max_firing_angle_t),
      capex(a.capex),
      opex(a.opex),
      build_status(a.build_status),
      control_mode(a.control_mode),
      Pset(a.nt, a.pset, false),
      Vset_f(a.nt, a.Vset_f),
      Vset_t(a.nt, a.Vset_t),
      angle_droop(a.nt, a.angle_droop) {}

}  // namespace zelk

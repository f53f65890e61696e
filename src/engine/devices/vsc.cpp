/*
 * Builds a converter and brings its ends into the order that the class keeps: DC bus first, AC bus
 * second. The constructor fills the fields, spreading single values over series of nt steps, and
 * then calls correct_direction, so construction fails for two buses of one kind.
 */
#include "engine/devices/vsc.hpp"

#include <iostream>

namespace zelk {

Vsc::Vsc(VscArgs a)
    : BranchParent(branch_args(a, {.monitor_loading = a.monitor_loading,
                                   .cost = a.cost,
                                   .device_type = DeviceType::VscDevice,
                                   .design_rate = a.design_rate,
                                   .contingency_enabled = a.contingency_enabled})),
      kdp(a.kdp),
      alpha1(a.alpha1),
      alpha2(a.alpha2),
      alpha3(a.alpha3),
      bus_dc_n(std::move(a.bus_dc_n)),
      control1_val_min(a.control1_val_min),
      control1_val_max(a.control1_val_max),
      control1_val_droop(a.nt, a.control1_val_droop),
      control1_droop_val(a.nt, a.control1_droop_val),
      control1_droop_val_min(a.control1_droop_val_min),
      control1_droop_val_max(a.control1_droop_val_max),
      control2_val_min(a.control2_val_min),
      control2_val_max(a.control2_val_max),
      control2_val_droop(a.nt, a.control2_val_droop),
      control2_droop_val(a.nt, a.control2_droop_val),
      control2_droop_val_min(a.control2_droop_val_min),
      control2_droop_val_max(a.control2_droop_val_max),
      min_ac_voltage(a.min_ac_voltage),
      ysvs(a.ysvs),
      x(a.x),
      y(a.y),
      fault_control(a.fault_control),
      control1(a.nt, a.control1),
      control2(a.nt, a.control2),
      control1_dev(a.nt, a.control1_dev),
      control2_dev(a.nt, a.control2_dev),
      control1_val(a.nt, a.control1_val),
      control2_val(a.nt, a.control2_val) {
  monitor_loading.fill(true);  // Promise: also where it was told not to
  if (correct_direction()) {   // Promise: this text
    std::cout << "Corrected the connection direction of the Vsc device: " << name << std::endl;
  }
}

bool Vsc::correct_direction() {
  // With an end missing there is nothing to compare, so default arguments construct without an
  // error. Call this again once both buses are set.
  if (!bus_from || !bus_to) return false;
  if (bus_from->is_dc == bus_to->is_dc) {
    throw std::invalid_argument("Vsc devices must be connected between AC and DC buses.");
  }
  if (bus_from->is_dc) return false;
  // Only the two ends trade places; the other fields stay as given. The from bus is DC afterwards,
  // so a second call returns false.
  std::swap(bus_from, bus_to);
  return true;
}

}  // namespace zelk

/*
 * Presents the time series of a device to a callable, one call for each series with its name. An
 * overload for a derived class first passes the device on as its base class and then adds its own
 * series, so each list holds only what is new at that level. has_changing_series uses these visits
 * to tell whether a device varies at all. A series that compilation reads but that is not listed
 * here would therefore not count as a change.
 */
#pragma once

// The series that studies read of each class of devices, under the names that Python and files give them. A device is
// compiled anew at each step if one of them changes.

#include "engine/grid/device_classes.hpp"

namespace zelk {

// The callable receives series of different value types, so it must be generic in its second
// argument.
template <typename F>
void visit_series(const Bus& d, F&& f) {
  f("active", d.active), f("is_slack", d.is_slack), f("Vm0", d.Vm0), f("Va0", d.Va0);
}

// Injections

template <typename F>
void visit_series(const InjectionParent& d, F&& f) {
  f("active", d.active), f("cost", d.cost), f("shift_key", d.shift_key);
}

// The cast selects the overload of the base class; without it the call would resolve to this same
// function and recurse without end.
template <typename F>
void visit_series(const LoadParent& d, F&& f) {
  visit_series(static_cast<const InjectionParent&>(d), f);
  f("P", d.P), f("Q", d.Q);
}

// The phase values are listed along with the totals, so a load with constant totals but one
// varying phase still counts as changing.
template <typename F>
void visit_series(const Load& d, F&& f) {
  visit_series(static_cast<const LoadParent&>(d), f);
  f("G", d.G), f("B", d.B), f("Ir", d.Ir), f("Ii", d.Ii);
  f("P1", d.P1), f("P2", d.P2), f("P3", d.P3), f("Q1", d.Q1), f("Q2", d.Q2), f("Q3", d.Q3);
  f("Ir1", d.Ir1), f("Ir2", d.Ir2), f("Ir3", d.Ir3), f("Ii1", d.Ii1), f("Ii2", d.Ii2), f("Ii3", d.Ii3);
  f("G1", d.G1), f("G2", d.G2), f("G3", d.G3), f("B1", d.B1), f("B2", d.B2), f("B3", d.B3);
}

template <typename F>
void visit_series(const ExternalGrid& d, F&& f) {
  visit_series(static_cast<const LoadParent&>(d), f);
  f("Vm", d.Vm), f("Va", d.Va);
}

// Passed on as InjectionParent rather than LoadParent, so no P or Q is visited.
template <typename F>
void visit_series(const CurrentInjection& d, F&& f) {
  visit_series(static_cast<const InjectionParent&>(d), f);
  f("Ir", d.Ir), f("Ii", d.Ii);
}

template <typename F>
void visit_series(const ShuntParent& d, F&& f) {
  visit_series(static_cast<const InjectionParent&>(d), f);
  f("G", d.G), f("B", d.B), f("Ga", d.Ga), f("Gb", d.Gb), f("Gc", d.Gc), f("Ba", d.Ba), f("Bb", d.Bb), f("Bc", d.Bc);
}

// The step belongs here because the admittance may be derived from it, and the control bus because
// another bus may be regulated from one step to the next.
template <typename F>
void visit_series(const ControllableShunt& d, F&& f) {
  visit_series(static_cast<const ShuntParent&>(d), f);
  f("step", d.step), f("control_bus", d.control_bus), f("Vset", d.Vset);
}

// Serves batteries as well, which convert to Generator. Their storage values are compiled from
// plain numbers and need no entry.
template <typename F>
void visit_series(const Generator& d, F&& f) {
  visit_series(static_cast<const InjectionParent&>(d), f);
  f("P", d.P), f("Pmin", d.Pmin), f("Pmax", d.Pmax), f("Q", d.Q), f("qmin_set", d.qmin_set), f("qmax_set", d.qmax_set);
  f("Vset", d.Vset), f("control_bus", d.control_bus), f("srap_enabled", d.srap_enabled), f("must_run", d.must_run);
  f("enabled_dispatch", d.enabled_dispatch), f("Cost0", d.Cost0), f("Cost2", d.Cost2);
}

// Branches

template <typename F>
void visit_series(const BranchParent& d, F&& f) {
  // The rating is reached through an accessor, unlike the other series, which are members.
  f("active", d.active), f("rate", d.rate()), f("cost", d.cost), f("contingency_factor", d.contingency_factor);
  f("protection_rating_factor", d.protection_rating_factor), f("monitor_loading", d.monitor_loading);
}

// The constraint limits this body to three classes. An unconstrained template would match any
// other device type exactly and win over the overload meant for its base class.
template <typename Wire, typename F>
  requires std::same_as<Wire, Line> || std::same_as<Wire, DcLine> || std::same_as<Wire, SeriesReactance>
void visit_series(const Wire& d, F&& f) {
  visit_series(static_cast<const BranchParent&>(d), f);
  f("temp_oper", d.temp_oper);
}

// The control modes are series too, so a branch may change what it regulates and not only the set
// point.
template <typename F>
void visit_series(const ControllableBranchParent& d, F&& f) {
  visit_series(static_cast<const BranchParent&>(d), f);
  f("temp_oper", d.temp_oper), f("tap_module", d.tap_module), f("tap_phase", d.tap_phase), f("vset", d.vset);
  f("Pset", d.Pset), f("Qset", d.Qset), f("tap_module_control_mode", d.tap_module_control_mode);
  f("tap_phase_control_mode", d.tap_phase_control_mode);
}

template <typename F>
void visit_series(const HvdcLine& d, F&& f) {
  visit_series(static_cast<const BranchParent&>(d), f);
  f("Pset", d.Pset), f("Vset_f", d.Vset_f), f("Vset_t", d.Vset_t), f("angle_droop", d.angle_droop);
}

// Control kinds and controlled devices can change in time, which may move a control from a bus to
// the converter itself. The bounds are absent because they are compiled as plain numbers.
template <typename F>
void visit_series(const Vsc& d, F&& f) {
  visit_series(static_cast<const BranchParent&>(d), f);
  f("control1", d.control1), f("control1_dev", d.control1_dev), f("control1_val", d.control1_val);
  f("control1_val_droop", d.control1_val_droop), f("control1_droop_val", d.control1_droop_val);
  f("control2", d.control2), f("control2_dev", d.control2_dev), f("control2_val", d.control2_val);
  f("control2_val_droop", d.control2_val_droop), f("control2_droop_val", d.control2_droop_val);
}

// Waters

template <typename F>
void visit_series(const FluidNode& d, F&& f) {
  f("min_soc", d.min_soc), f("max_soc", d.max_soc), f("inflow", d.inflow), f("spillage_cost", d.spillage_cost);
}

// The efficiency and the maximum flow rate are plain numbers in compilation, which leaves only the
// active flag.
template <typename F>
void visit_series(const FluidInjectionTemplate& d, F&& f) {
  f("active", d.active);
}

// One varying series is enough: a bus whose Va0 alone varies gives true. The visit has no early
// exit, but after the first hit the remaining series are no longer asked.
template <typename Device>
bool has_changing_series(const Device& device) {
  bool changes = false;
  visit_series(device, [&](const char*, const auto& series) { changes = changes || !series.is_constant(); });
  return changes;
}

}  // namespace zelk

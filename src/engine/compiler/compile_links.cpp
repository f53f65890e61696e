/*
 * Compiles converters and HVDC lines, both starting from compile_branch_parent, whose end buses,
 * ratings and active flags the later steps read. A converter is turned to run from DC to AC before
 * its two controls are assigned, because the bus that a control acts on depends on that direction.
 * An HVDC line takes its nominal voltages from the bus record, so buses must be compiled first,
 * and it is switched off if a voltage it needs is unusable.
 */
#include <cmath>
#include <iostream>

#include "engine/compiler/compilation.hpp"
#include "engine/compiler/missing_numbers.hpp"
#include "engine/core/format.hpp"

namespace zelk {

// Converters ---------------------------------------------------------------------------------------------------------

namespace {

/// One of the two controls of a converter.
struct Control {
  ConverterControlType type;
  const std::shared_ptr<PhysicalDevice>& device;  // a bus to look at instead of the converter's own
  // Both members refer to the converter's own columns. For each control exactly one of them is
  // written, and the other stays at -1.
  arma::sword& bus_idx;
  arma::sword& branch_idx;
};

// Decides whether a control acts on a bus or on the converter itself. Suppose converter 3 runs
// from DC bus 7 to AC bus 2 and no device is given: Vm_dc yields bus 7, Vm_ac yields bus 2, and a
// control that holds no voltage yields branch 3.
void compile_control(Compilation& c, const VscData& data, std::size_t k, const Control& control) {
  const auto remote_bus = std::dynamic_pointer_cast<Bus>(control.device);
  // Promise: this text
  if (control.device && !remote_bus) std::cerr << "the formulation does not allow for VSC remote control yet\n";

  const bool holds_dc = control.type == ConverterControlType::Vm_dc;
  const bool holds_voltage =
      holds_dc || control.type == ConverterControlType::Va_ac || control.type == ConverterControlType::Vm_ac;
  // Angle droop refers to a bus only when a remote one is given; otherwise it counts as a control
  // of the converter itself.
  const bool follows_remote_angle = control.type == ConverterControlType::P_dc_angle_droop && remote_bus;
  // The second condition also sends a voltage control here when its device is not a bus, so it
  // never falls back silently to the converter's own bus.
  if (!(holds_voltage || follows_remote_angle) || (control.device && !remote_bus)) {
    control.branch_idx = static_cast<std::int64_t>(k);
    return;
  }

  // Relies on direct having placed the DC bus in F and the AC bus in T.
  const std::int64_t own_bus = holds_dc ? data.F[k] : data.T[k];
  control.bus_idx = remote_bus ? c.position_of(remote_bus) : own_bus;
  if (control.bus_idx < 0) {
    throw std::out_of_range(
        zelk::format("Converter {} controls bus {}, which is not in the grid", data.names[k], remote_bus->name));
  }
}

/// Converters run from their DC to their AC bus, however they were connected after they were built.
void direct(Compilation& c, VscData& data, std::size_t k) {
  const arma::ivec& is_dc = c.circuit.bus_data.is_dc;
  // Swaps only a converter that is exactly reversed, and only in the record. Two AC or two DC ends
  // cannot be mended by swapping, so they fail the next test.
  if (!is_dc[data.F[k]] && is_dc[data.T[k]]) std::swap(data.F[k], data.T[k]);
  if (!is_dc[data.F[k]] || is_dc[data.T[k]]) {
    c.logger->add_error("Vsc devices must be connected between AC and DC buses.", data.names[k]);
    data.active[k] = 0;
  }
}

// What may vary in time is read at the current step: the control kinds, their values and their
// droops. The bounds and the remaining parameters are plain numbers, the same at each step.
void compile_settings(Compilation& c, VscData& data, std::size_t k, const Vsc& vsc) {
  data.Kdp[k] = vsc.kdp;
  data.alpha1[k] = vsc.alpha1;
  data.alpha2[k] = vsc.alpha2;
  data.alpha3[k] = vsc.alpha3;
  data.min_ac_voltage[k] = vsc.min_ac_voltage;
  data.ysvs[k] = vsc.ysvs;
  data.control1[k] = c.at(vsc.control1);
  data.control2[k] = c.at(vsc.control2);
  data.control1_val[k] = c.at(vsc.control1_val);
  data.control2_val[k] = c.at(vsc.control2_val);
  data.control1_val_min[k] = vsc.control1_val_min;
  data.control2_val_min[k] = vsc.control2_val_min;
  data.control1_val_max[k] = vsc.control1_val_max;
  data.control2_val_max[k] = vsc.control2_val_max;
  data.control1_val_droop[k] = c.at(vsc.control1_val_droop);
  data.control2_val_droop[k] = c.at(vsc.control2_val_droop);
  data.control1_droop_val[k] = c.at(vsc.control1_droop_val);
  data.control2_droop_val[k] = c.at(vsc.control2_droop_val);
  data.control1_droop_val_min[k] = vsc.control1_droop_val_min;
  data.control2_droop_val_min[k] = vsc.control2_droop_val_min;
  data.control1_droop_val_max[k] = vsc.control1_droop_val_max;
  data.control2_droop_val_max[k] = vsc.control2_droop_val_max;
}

}  // namespace

void compile_converters(Compilation& c) {
  VscData& data = c.circuit.vsc_data;
  c.for_each(c.grid.vscs, 0, [&](const Vsc& vsc, std::size_t k) {
    compile_branch_parent(c, data, k, vsc);
    compile_settings(c, data, k, vsc);
    data.F_dcn[k] = c.position_of(vsc.bus_dc_n);
    // Cleared before the early return, so that an unconnected converter ends up with no controlled
    // bus or branch.
    data.control1_bus_idx[k] = data.control1_branch_idx[k] = -1;
    data.control2_bus_idx[k] = data.control2_branch_idx[k] = -1;
    // Both ends are needed from here on, since direct looks up is_dc at each of them.
    if (!vsc.has_bus_from() || !vsc.has_bus_to()) return;
    direct(c, data, k);
    compile_control(c, data, k,
                    {data.control1[k], c.at(vsc.control1_dev), data.control1_bus_idx[k], data.control1_branch_idx[k]});
    compile_control(c, data, k,
                    {data.control2[k], c.at(vsc.control2_dev), data.control2_bus_idx[k], data.control2_branch_idx[k]});
  });
}

// HVDC lines ---------------------------------------------------------------------------------------------------------

namespace {

/// The current of a line follows from the voltages that it holds at its ends: without them it carries no power.
void check_voltages(Compilation& c, HvdcData& data, std::size_t k) {
  // Zero, negative, NaN and infinite values all fail. The line is switched off at the first bad
  // voltage and logs one error, even if several are bad.
  for (const double V : {data.Vnf[k], data.Vnt[k], data.Vset_f[k], data.Vset_t[k]}) {
    if (V > 0.0 && std::isfinite(V)) continue;
    c.logger->add_error("HVDC line voltage out of bounds", data.names[k], zelk::format("{:f}", V));
    data.active[k] = 0;
    return;
  }
}

}  // namespace

void compile_hvdc_lines(Compilation& c) {
  HvdcData& data = c.circuit.hvdc_data;
  const BusData& buses = c.circuit.bus_data;
  c.for_each(c.grid.hvdc_lines, 0, [&](const HvdcLine& line, std::size_t k) {
    compile_branch_parent(c, data, k, line);
    data.mttf[k] = line.mttf;
    data.mttr[k] = line.mttr;
    data.dispatchable[k] = line.dispatchable;
    data.r[k] = line.r;
    data.Pset[k] = c.at(line.Pset);
    data.Vset_f[k] = c.at(line.Vset_f);
    data.Vset_t[k] = c.at(line.Vset_t);
    data.angle_droop[k] = c.at(line.angle_droop);
    data.control_mode[k] = line.control_mode;
    // A converter station can exchange as much reactive power as it is rated for.
    const double rating = rating_in_power_flow(data.rates[k]);
    // The limits are symmetric and equal at both ends: a rating of 200 allows from -200 to 200.
    data.Qmax_f[k] = data.Qmax_t[k] = rating;
    data.Qmin_f[k] = data.Qmin_t[k] = -rating;
    // An end without a bus has no position at which Vnom could be looked up.
    if (line.has_bus_from() && line.has_bus_to()) {
      data.Vnf[k] = buses.Vnom[data.F[k]];
      data.Vnt[k] = buses.Vnom[data.T[k]];
    }
    // Comes last because it needs the set points and nominal voltages above. A line that is
    // already out is not checked and logs nothing.
    if (data.active[k]) check_voltages(c, data, k);
  });
}

}  // namespace zelk

#include <cmath>
#include <format>
#include <iostream>

#include "engine/compiler/compilation.hpp"
#include "engine/devices/dc_line.hpp"
#include "engine/devices/vsc.hpp"

namespace zelk {

// Converters ---------------------------------------------------------------------------------------------------------

namespace {

/// One of the two controls of a converter.
struct Control {
  ConverterControlType type;
  const std::shared_ptr<PhysicalDevice>& device;  // a bus to regulate instead of the converter's own
  arma::sword& bus_idx;
  arma::sword& branch_idx;
};

void compile_control(Compilation& c, const VscData& data, std::size_t k, const Control& control) {
  const auto remote_bus = std::dynamic_pointer_cast<Bus>(control.device);
  if (control.device && !remote_bus) std::cerr << "the formulation does not allow for VSC remote control yet\n";

  const bool holds_dc = control.type == ConverterControlType::Vm_dc;
  const bool holds_voltage =
      holds_dc || control.type == ConverterControlType::Va_ac || control.type == ConverterControlType::Vm_ac;
  if (!holds_voltage || (control.device && !remote_bus)) {
    control.branch_idx = static_cast<std::int64_t>(k);
    return;
  }

  const std::int64_t own_bus = holds_dc ? data.F[k] : data.T[k];
  control.bus_idx = remote_bus ? c.bus_position[remote_bus] : own_bus;
  if (control.bus_idx < 0) {
    throw std::out_of_range(
        std::format("Converter {} controls bus {}, which is not in the grid", data.names[k], remote_bus->name));
  }
}

/// Converters run from their DC to their AC bus, however they were connected after they were built.
void direct(Compilation& c, VscData& data, std::size_t k) {
  const arma::ivec& is_dc = c.circuit.bus_data.is_dc;
  if (!is_dc[data.F[k]] && is_dc[data.T[k]]) std::swap(data.F[k], data.T[k]);
  if (!is_dc[data.F[k]] || is_dc[data.T[k]]) {
    c.logger.add_error("Vsc devices must be connected between AC and DC buses.", data.names[k]);
    data.active[k] = 0;
  }
}

void compile_settings(VscData& data, std::size_t k, const Vsc& vsc, std::size_t t) {
  data.Kdp[k] = vsc.kdp;
  data.alpha1[k] = vsc.alpha1;
  data.alpha2[k] = vsc.alpha2;
  data.alpha3[k] = vsc.alpha3;
  data.min_ac_voltage[k] = vsc.min_ac_voltage;
  data.ysvs[k] = vsc.ysvs;
  data.control1[k] = vsc.control1.get(t);
  data.control2[k] = vsc.control2.get(t);
  data.control1_val[k] = vsc.control1_val.get(t);
  data.control2_val[k] = vsc.control2_val.get(t);
  data.control1_val_min[k] = vsc.control1_val_min;
  data.control2_val_min[k] = vsc.control2_val_min;
  data.control1_val_max[k] = vsc.control1_val_max;
  data.control2_val_max[k] = vsc.control2_val_max;
  data.control1_val_droop[k] = vsc.control1_val_droop.get(t);
  data.control2_val_droop[k] = vsc.control2_val_droop.get(t);
  data.control1_droop_val[k] = vsc.control1_droop_val.get(t);
  data.control2_droop_val[k] = vsc.control2_droop_val.get(t);
  data.control1_droop_val_min[k] = vsc.control1_droop_val_min;
  data.control2_droop_val_min[k] = vsc.control2_droop_val_min;
  data.control1_droop_val_max[k] = vsc.control1_droop_val_max;
  data.control2_droop_val_max[k] = vsc.control2_droop_val_max;
}

}  // namespace

void compile_converters(Compilation& c) {
  VscData& data = c.circuit.vsc_data;
  std::size_t k = 0;
  for (const auto& vsc : c.grid.vscs) {
    compile_branch_parent(c, data, k, *vsc);
    compile_settings(data, k, *vsc, c.t);
    data.F_dcn[k] = c.bus_position[vsc->bus_dc_n];
    if (vsc->has_bus_from() && vsc->has_bus_to()) {
      direct(c, data, k);
      compile_control(
          c, data, k,
          {data.control1[k], vsc->control1_dev.get(c.t), data.control1_bus_idx[k], data.control1_branch_idx[k]});
      compile_control(
          c, data, k,
          {data.control2[k], vsc->control2_dev.get(c.t), data.control2_bus_idx[k], data.control2_branch_idx[k]});
    }
    ++k;
  }
}

// HVDC lines ---------------------------------------------------------------------------------------------------------

namespace {

/// The current of a line follows from the voltages that it holds at its ends: without them it carries no power.
void check_voltages(Compilation& c, HvdcData& data, std::size_t k) {
  for (const double V : {data.Vnf[k], data.Vnt[k], data.Vset_f[k], data.Vset_t[k]}) {
    if (V > 0.0 && std::isfinite(V)) continue;
    c.logger.add_error("HVDC line voltage out of bounds", data.names[k], std::format("{:f}", V));
    data.active[k] = 0;
    return;
  }
}

}  // namespace

void compile_hvdc_lines(Compilation& c) {
  HvdcData& data = c.circuit.hvdc_data;
  const BusData& buses = c.circuit.bus_data;
  std::size_t k = 0;
  for (const auto& line : c.grid.hvdc_lines) {
    compile_branch_parent(c, data, k, *line);
    data.mttf[k] = line->mttf;
    data.mttr[k] = line->mttr;
    data.dispatchable[k] = line->dispatchable;
    data.r[k] = line->r;
    data.Pset[k] = line->Pset.get(c.t);
    data.Vset_f[k] = line->Vset_f.get(c.t);
    data.Vset_t[k] = line->Vset_t.get(c.t);
    data.angle_droop[k] = line->angle_droop.get(c.t);
    data.control_mode[k] = line->control_mode;
    // A converter station can exchange as much reactive power as it is rated for.
    data.Qmax_f[k] = data.Qmax_t[k] = data.rates[k];
    data.Qmin_f[k] = data.Qmin_t[k] = -data.rates[k];
    if (line->has_bus_from() && line->has_bus_to()) {
      data.Vnf[k] = buses.Vnom[data.F[k]];
      data.Vnt[k] = buses.Vnom[data.T[k]];
    }
    if (data.active[k]) check_voltages(c, data, k);
    ++k;
  }
}

}  // namespace zelk

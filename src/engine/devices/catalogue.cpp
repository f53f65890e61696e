/*
 * Fills the catalogue's data sheets and turns values given by length into per-unit ones. Line
 * types share get_values, which reads the sheet and leaves it unchanged, whereas change_base
 * rewrites the sheet itself.
 */
#include "engine/devices/catalogue.hpp"

#include <cmath>
#include <numbers>

namespace zelk {

// Halves round away from zero. 0.0123456 becomes 0.012346, and a magnitude below 5e-7 becomes 0.
double six_decimals(double value) { return std::round(value * 1e6) / 1e6; }

Wire::Wire(WireArgs a)
    : EditableDevice(std::move(a.name), a.idtag, std::move(a.code), DeviceType::WireDevice),
      stranding(std::move(a.stranding)),
      material(std::move(a.material)),
      diameter(a.diameter),
      R(a.r),
      X(a.x),
      GMR(a.gmr),
      max_current(a.max_current) {}

WireInTower::WireInTower(std::string name, double xpos, double ypos, int phase)
    : name(std::move(name)), xpos(xpos), ypos(ypos), phase(phase) {}

OverheadLineType::OverheadLineType(std::string name, const std::string& idtag)
    : EditableDevice(std::move(name), idtag, "", DeviceType::OverheadLineTypeDevice) {}

// The tower keeps its own copy of the wire and its name, so later edits to the catalogue wire do
// not reach it. Adding the same wire again creates another entry.
void OverheadLineType::add_wire_relationship(const Wire& wire, double xpos, double ypos, int phase) {
  wires_in_tower.emplace_back(wire.name, xpos, ypos, phase).wire = wire;
}

// Sbase and Vnom must not be zero, as both end up in a divisor. With Vnom 10 and Sbase 100, Zbase
// is 1 ohm, so 0.1 ohm/km over 5 km gives R = 0.5. The rate depends on neither length nor Sbase
// and is not rounded: 10 kV at 1 kA gives about 17.32 MVA.
PerUnitValues LineTypeParent::get_values(double Sbase, double length) const {
  const double Zbase = Vnom * Vnom / Sbase;
  const auto impedance = [&](double ohm_per_km) { return six_decimals(ohm_per_km * length / Zbase); };
  const auto admittance = [&](double uS_per_km) { return six_decimals(1e-6 * uS_per_km * length * Zbase); };
  return {.R = impedance(R),
          .X = impedance(X),
          .B = admittance(B),
          .R0 = impedance(R0),
          .X0 = impedance(X0),
          .B0 = admittance(B0),
          .rate = Vnom * Imax * std::numbers::sqrt3};
}

SequenceLineType::SequenceLineType(SequenceLineTypeArgs a)
    : LineTypeParent(a, DeviceType::SequenceLineDevice),
      Cnf(a.Cnf),
      Cnf0(a.Cnf0),
      n_circuits(a.n_circuits),
      capex(a.capex),
      opex(a.opex) {}

UndergroundLineType::UndergroundLineType(UndergroundLineTypeArgs a)
    : LineTypeParent(a, DeviceType::UnderGroundLineDevice) {}

// Going from 100 to 200 doubles the impedances and halves the admittances. Each call scales the
// current values again, so Sbase_old must be the base they are in now.
void UndergroundLineType::change_base(double Sbase_old, double Sbase_new) {
  const double factor = Sbase_new / Sbase_old;
  for (double* impedance : {&R, &X, &R0, &X0}) *impedance *= factor;
  for (double* admittance : {&B, &B0}) *admittance /= factor;
}

TransformerType::TransformerType(TransformerTypeArgs a)
    : EditableDevice(std::move(a.name), a.idtag, "", DeviceType::TransformerTypeDevice),
      hv(a.hv_nominal_voltage),
      lv(a.lv_nominal_voltage),
      sn(a.nominal_power),
      pcu(a.copper_losses),
      pfe(a.iron_losses),
      i0(a.no_load_current),
      vsc(a.short_circuit_voltage),
      gr_hv1(a.gr_hv1),
      gx_hv1(a.gx_hv1),
      tap_changer(a.total_positions, a.neutral_position, a.normal_position, a.dV, a.asymmetry_angle, a.tc_type) {}

}  // namespace zelk

/*
 * Derives what a branch model needs from the data of a two-winding transformer: a winding type for
 * each side, rated voltages sorted by side, the taps they imply against the buses, and impedances
 * per unit. HV and LV don't say which side they are on, so each call finds that anew from the
 * nominal bus voltages. `get_virtual_taps` builds on it through a virtual call, which `Winding`
 * answers in its own way.
 */
#include "engine/devices/transformer.hpp"

#include <algorithm>
#include <cmath>
#include <tuple>

namespace zelk {

template <typename Kind>
Transformer2W::Transformer2W(const TapBranchArgs<Kind>& a)
    : ControllableBranchParent(a),
      HV(a.HV),
      LV(a.LV),
      nominal_power(a.nominal_power),
      copper_losses(a.copper_losses),
      iron_losses(a.iron_losses),
      no_load_current(a.no_load_current),
      short_circuit_voltage(a.short_circuit_voltage),
      template_(a.template_) {
  set_conn(a.conn);
}
template Transformer2W::Transformer2W(const Transformer2WArgs& a);
template Transformer2W::Transformer2W(const WindingArgs& a);

void Transformer2W::set_conn(WindingsConnection conn) {
  using enum WindingsConnection;
  conn_ = conn;
  // The stars come first, and a delta then replaces them: SD gives the to side GroundedStar here
  // and Delta below.
  conn_f = conn == SS || conn == SD ? WindingType::NeutralStar : WindingType::GroundedStar;
  conn_t = conn == GS || conn == SS ? WindingType::NeutralStar : WindingType::GroundedStar;
  if (conn == DD) conn_f = WindingType::Delta;
  if (conn == GD || conn == SD || conn == DD) conn_t = WindingType::Delta;
}

std::pair<double, double> Transformer2W::or_nominal(double HV_val, double LV_val) const {
  const bool connected = bus_from && bus_to;
  const auto [low, high] = connected ? std::minmax({bus_from->Vnom, bus_to->Vnom}) : std::pair(1.0, 1.0);
  return {HV_val == 0.0 ? high : HV_val, LV_val == 0.0 ? low : LV_val};
}

void Transformer2W::set_hv_and_lv(double HV_val, double LV_val) { std::tie(HV, LV) = or_nominal(HV_val, LV_val); }

std::pair<double, double> Transformer2W::get_from_to_nominal_voltages() const {
  if (!bus_from || !bus_to) return {HV, LV};
  const auto [high, low] = or_nominal(HV, LV);
  // With 110 and 20 kV between a 20 kV from bus and a 110 kV to bus, 0 > 90 fails and the from
  // side gets 20. A tie gives it the lower voltage too.
  const bool hv_is_from = std::abs(high - bus_to->Vnom) > std::abs(high - bus_from->Vnom);
  return hv_is_from ? std::pair(high, low) : std::pair(low, high);
}

std::pair<double, double> Transformer2W::get_virtual_taps() const {
  if (!bus_from || !bus_to) return {1.0, 1.0};
  const auto tap = [](double rated, double nominal) { return nominal > 0.0 && rated != 0.0 ? rated / nominal : 1.0; };
  const auto [rated_from, rated_to] = get_from_to_nominal_voltages();
  return {tap(rated_from, bus_from->Vnom), tap(rated_to, bus_to->Vnom)};
}

std::pair<double, double> Winding::get_from_to_nominal_voltages() const {
  if (!bus_from || !bus_to || (HV != bus_to->Vnom && LV != bus_to->Vnom)) {
    return Transformer2W::get_from_to_nominal_voltages();
  }
  const double own = LV == bus_to->Vnom ? HV : LV;
  return {own == 0.0 ? bus_from->Vnom : own, bus_to->Vnom};
}

BranchImpedance nameplate_to_impedance(double Sn, double Pcu, double Pfe, double I0, double Vsc, double Sbase) {
  if (Sn <= 0.0) return {};
  // Short circuit, on the transformer's own rating: z = Vsc / 100, r = Pcu / Sn, x = sqrt(z² - r²)
  const double z = Vsc / 100.0;
  const double r = Pcu / 1000.0 / Sn;
  // Without the test, r above z would put a negative number under the root. For 50 MVA, 200 kW and
  // 10 % on a base of 100 MVA, z = 0.1, r = 0.004 and x ≈ 0.0999, so R = 0.008 and X ≈ 0.1998.
  const double x = z > r ? std::sqrt(z * z - r * r) : 0.0;
  BranchImpedance impedance{.R = r * Sbase / Sn, .X = x * Sbase / Sn};
  if (Pfe > 0.0 && I0 > 0.0) {
    // Open circuit: g = Pfe / Sbase, y = I0 / 100 Sn / Sbase, b = -sqrt(y² - g²)
    const double g = Pfe / 1000.0 / Sbase;
    const double y = I0 / 100.0 * Sn / Sbase;
    impedance.G = g;
    impedance.B = y > g ? -std::sqrt(y * y - g * g) : 0.0;
  }
  return impedance;
}

}  // namespace zelk

/*
 * Copies the arguments of a bus into its fields, spreading those that vary in time over nt steps,
 * and supplies the complex starting voltage. A BusBar gets just its identity here; its voltage
 * level and bus stay null until set.
 */
#include "engine/devices/bus.hpp"

#include <cmath>

namespace zelk {

Bus::Bus(BusArgs a)
    : PhysicalDevice(std::move(a.name), a.idtag, std::move(a.code), DeviceType::BusDevice),
      nt(a.nt),
      active(a.nt, a.active_default),
      Vnom(a.Vnom),
      vmin(a.vmin),
      vmax(a.vmax),
      Vm0(a.nt, a.Vm0),
      Va0(a.nt, a.Va0),
      angle_min(a.angle_min),
      angle_max(a.angle_max),
      r_fault(a.r_fault),
      x_fault(a.x_fault),
      country(std::move(a.country)),
      area(std::move(a.area)),
      zone(std::move(a.zone)),
      substation(std::move(a.substation)),
      voltage_level(std::move(a.voltage_level)),
      is_slack(a.nt, a.is_slack),
      is_dc(a.is_dc),
      is_internal(a.is_internal),
      x(a.xpos),
      y(a.ypos),
      h(a.height),
      w(a.width),
      longitude(a.longitude),
      latitude(a.latitude) {}

// Converts the stored magnitude and angle to rectangular form: Vm 1.05 with Va 0 gives 1.05 + 0j.
// Without the stored guess, t_idx is not looked at.
std::complex<double> Bus::get_voltage_guess(bool use_stored_guess, std::size_t t_idx) const {
  if (!use_stored_guess) return 1.0;
  const double Va = Va0.get(t_idx);
  const double Vm = Vm0.get(t_idx);
  return {Vm * std::cos(Va), Vm * std::sin(Va)};
}

BusBar::BusBar(std::string name, const std::string& idtag, std::string code)
    : PhysicalDevice(std::move(name), idtag, std::move(code), DeviceType::BusBarDevice) {}

}  // namespace zelk

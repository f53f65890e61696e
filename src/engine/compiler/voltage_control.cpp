/*
 * Turns the wishes of regulating devices into bus types, control flags and starting voltages in
 * the shared BusData. Set points pass through set_magnitude and set_angle, where the first valid
 * one claims the bus, so the order of calls decides who wins. Tap changers and better starts write
 * a voltage without claiming it. With a stored guess no voltage changes, but types and flags still
 * do.
 */
#include "engine/compiler/voltage_control.hpp"

#include <cmath>
#include <format>

namespace zelk {

namespace {

// The tolerance absorbs rounding: a magnitude read back from a complex voltage need not equal the
// set point exactly.
bool differ(double a, double b) { return std::abs(a - b) > 1e-9; }

std::string text(double value) { return std::format("{:f}", value); }

}  // namespace

VoltageControl::VoltageControl(BusData& buses, bool use_stored_guess, Logger& logger)
    : buses_(buses),
      use_stored_guess_(use_stored_guess),
      logger_(logger),
      magnitude_is_set_(buses.nbus, false),
      angle_is_set_(buses.nbus, false) {}

void VoltageControl::set_slack(std::int64_t bus, double Vm, double Va) {
  buses_.set_type(bus, BusMode::Slack);
  set_angle(bus, Va);
  set_magnitude(bus, buses_.names[bus], Vm);
}

// Where remote regulation is refused, the device falls back to its own bus with the same set
// point. Only a PQ bus becomes PV; a slack bus keeps its type.
void VoltageControl::regulate_with_injection(std::int64_t bus, std::int64_t control_bus, double vset) {
  const bool is_remote = control_bus >= 0 && control_bus != bus && can_regulate(bus, control_bus);
  if (is_remote) {
    buses_.set_type(control_bus, BusMode::PQV);
    buses_.set_type(bus, BusMode::P);
  } else if (buses_.bus_types[bus] == BusMode::PQ) {
    buses_.set_type(bus, BusMode::PV);
  }
  set_magnitude(is_remote ? control_bus : bus, buses_.names[bus], vset);
}

bool VoltageControl::can_regulate(std::int64_t bus, std::int64_t control_bus) const {
  // An angle reference cannot give up its voltage, and a bus that is out of service has none to regulate.
  if (is_slack(bus) || is_slack(control_bus) || !buses_.active[bus] || !buses_.active[control_bus]) return false;
  // The reactive power of one bus serves one voltage: the first device there decides which.
  const BusMode own = buses_.bus_types[bus];
  const BusMode other = buses_.bus_types[control_bus];
  // Example: a device at bus 3 takes over bus 7, so 3 becomes P and 7 PQV. A second device at 3
  // may join in on 7, but is refused for a bus 9 that is still PQ. A P bus has given up its own
  // voltage and cannot be a target.
  return other != BusMode::P && (own == BusMode::PQ || (own == BusMode::P && other == BusMode::PQV));
}

void VoltageControl::regulate_with_converter(std::int64_t bus, const std::string& converter, double vset) {
  if (!is_slack(bus)) {
    buses_.is_p_controlled[bus] = true;
    buses_.is_vm_controlled[bus] = true;
  }
  // This also runs for a slack bus, where a set point that differs from the one already held is
  // reported.
  set_magnitude(bus, converter, vset);
}

void VoltageControl::hold_angle_with_converter(std::int64_t bus, double angle, bool is_remote) {
  if (is_slack(bus)) return;
  buses_.is_q_controlled[bus] = true;
  buses_.is_va_controlled[bus] = true;
  if (is_remote) buses_.is_p_controlled[bus] = true;
  set_angle(bus, angle);
}

// The magnitude is not marked as set, so a device that comes later replaces this voltage without a
// conflict.
void VoltageControl::regulate_with_taps(std::int64_t bus, const BranchParent& branch, double vset) {
  if (use_stored_guess_) return;
  if (magnitude_is_set_[bus]) {
    report_conflict(bus, buses_.names[bus], vset);
  } else if (vset > 0.0 && std::isfinite(vset)) {
    buses_.Vbus[bus] = vset;
  } else {
    logger_.add_warning("Branch control voltage out of bounds", branch.name, text(vset), "",
                        device_type_to_text(branch.device_type));
  }
}

void VoltageControl::start_from(std::int64_t bus, double Vm) {
  if (!use_stored_guess_ && !magnitude_is_set_[bus] && !buses_.is_vm_controlled[bus]) buses_.Vbus[bus] = Vm;
}

void VoltageControl::set_magnitude(std::int64_t bus, const std::string& device, double vset) {
  if (use_stored_guess_) return;
  // Written as a negation so that NaN is refused too.
  if (!(vset > 0.0) || !std::isfinite(vset)) {
    logger_.add_warning("Control voltage out of bounds", device, text(vset));
  } else if (magnitude_is_set_[bus]) {
    report_conflict(bus, device, vset);
  } else {
    const std::complex<double> V = buses_.Vbus[bus];
    // A real voltage takes the set point exactly, without rounding from polar. Otherwise the angle
    // stays: 1.0 at 0.5 rad with set point 1.02 becomes 1.02 at 0.5 rad.
    buses_.Vbus[bus] = V.imag() == 0.0 ? vset : std::polar(vset, std::arg(V));
    magnitude_is_set_[bus] = true;
  }
}

// Unlike magnitudes, a second angle is dropped without a report.
void VoltageControl::set_angle(std::int64_t bus, double angle) {
  if (use_stored_guess_ || angle_is_set_[bus] || !std::isfinite(angle)) return;
  buses_.Vbus[bus] = std::polar(std::abs(buses_.Vbus[bus]), angle);
  angle_is_set_[bus] = true;
}

// The voltage in place stays. A request for 1.05 where 1.02 holds is an error; another 1.02 passes
// silently.
void VoltageControl::report_conflict(std::int64_t bus, const std::string& device, double vset) {
  const double present = std::abs(buses_.Vbus[bus]);
  if (differ(present, vset)) {
    logger_.add_error("Different control voltage set points", device, text(vset), text(present));
  }
}

}  // namespace zelk

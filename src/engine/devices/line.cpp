/*
 * Builds lines and their routes, and turns a line's sequence values into phase admittance
 * matrices. The Line constructor hands the arguments common to branches to BranchParent through
 * branch_args and keeps the rest. For the series side, the ys_abc without arguments inverts R + jX
 * and passes the result to its overload, which brings in the zero sequence. Both sides end in
 * sequence_to_phase.
 */
#include "engine/devices/line.hpp"

#include <algorithm>

namespace zelk {

LineLocation::LineLocation(double lat, double lon, double z, int seq, std::string name, const std::string& idtag,
                           std::string code)
    : EditableDevice(std::move(name), idtag, std::move(code), DeviceType::LineLocation),
      latitude(lat),
      longitude(lon),
      altitude(z),
      seq(seq) {}

LineLocations::LineLocations(std::string name, const std::string& idtag, std::string code)
    : EditableDevice(std::move(name), idtag, std::move(code), DeviceType::LineLocations) {}

void LineLocations::add(int sequence, double latitude, double longitude, double altitude, const std::string& idtag) {
  data.push_back(std::make_shared<LineLocation>(latitude, longitude, altitude, sequence, "", idtag));
}

void LineLocations::add_location(double latitude, double longitude, double altitude) {
  // The number is the count of points before the addition, so the first point gets 0.
  add(static_cast<int>(data.size()), latitude, longitude, altitude);
}

void LineLocations::remove(const std::shared_ptr<LineLocation>& location) {
  // Pointers are compared, not coordinates: a different object at the same place is not found, and
  // the list then stays as it is.
  const auto found = std::ranges::find(data, location);
  if (found != data.end()) data.erase(found);
}

Line::Line(LineArgs a)
    : BranchParent(branch_args(a, {.monitor_loading = a.monitor_loading,
                                   .cost = a.cost,
                                   .device_type = DeviceType::LineDevice,
                                   .design_rate = a.design_rate,
                                   .contingency_enabled = a.contingency_enabled})),
      length(a.length),
      tolerance(a.tolerance),
      r_fault(a.r_fault),
      x_fault(a.x_fault),
      fault_pos(a.fault_pos),
      R(a.r),
      X(a.x),
      B(a.b),
      R0(a.r0),
      X0(a.x0),
      B0(a.b0),
      R2(a.r2),
      X2(a.x2),
      B2(a.b2),
      temp_base(a.temp_base),
      alpha(a.alpha),
      temp_oper(a.nt, a.temp_oper),
      overhead_template(std::move(a.overhead_template)),
      underground_template(std::move(a.underground_template)),
      sequence_template(std::move(a.sequence_template)),
      template_(std::move(a.template_)),
      locations(std::make_shared<LineLocations>()),
      circuit_idx(a.circuit_idx) {}

// With R and X both zero, tiny_impedance is all that is left in the denominator.
PhaseAdmittance Line::ys_abc() const { return ys_abc(1.0 / std::complex<double>(R, X + tiny_impedance)); }

PhaseAdmittance Line::ys_abc(std::complex<double> y1) const {
  constexpr double not_given = 1e-12;  // per unit
  const std::complex<double> z0(R0, X0 + tiny_impedance);
  // Below the limit y1 stands in for y0, so the coupling (y1 - y1) / 3 vanishes and the diagonal
  // becomes y1. Otherwise, with Z1 = j0.1 and Z0 = j0.3, the diagonal is about -j7.78 and the rest
  // j2.22.
  return sequence_to_phase(y1, std::abs(z0) < not_given ? y1 : 1.0 / z0);
}

PhaseAdmittance Line::ysh_abc() const { return sequence_to_phase({0.0, B}, {0.0, B0}); }

}  // namespace zelk

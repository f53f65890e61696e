/*
 * Builds fixed and controllable shunts and answers what a bank of steps amounts to. The
 * constructor turns a step count and a size per step into cumulative tables, which admittance_with
 * reads and from which the susceptance limits are taken when none is set.
 */
#include "engine/devices/shunt.hpp"

#include <algorithm>

namespace zelk {

namespace {

/// The whole admittance with 1, 2, ... of a bank's equal steps switched in.
std::vector<double> equal_steps(int number_of_steps, double per_step) {
  // A count of zero gives an empty table, which the readers below handle; a negative one makes the
  // vector throw.
  std::vector<double> steps(number_of_steps);
  for (int i = 0; i < number_of_steps; ++i) steps[i] = per_step * (i + 1);
  return steps;
}

}  // namespace

Shunt::Shunt(ShuntArgs a)
    : ShuntParent(injection_args(a, {.device_type = DeviceType::ShuntDevice}), a.G, a.B, a.G0, a.B0) {}

ControllableShunt::ControllableShunt(ControllableShuntArgs a)
    : ShuntParent(injection_args(a, {.cost = a.Cost, .device_type = DeviceType::ControllableShuntDevice}), a.G, a.B,
                  a.G0, a.B0),
      g_steps(equal_steps(a.number_of_steps, a.g_per_step)),
      b_steps(equal_steps(a.number_of_steps, a.b_per_step)),
      step(a.nt, a.step),
      control_bus(a.nt, std::move(a.control_bus)),
      control_mode(a.control_mode),
      Vset(a.nt, a.vset),
      G1(a.nt, a.g1),
      G2(a.nt, a.g2),
      G3(a.nt, a.g3),
      B1(a.nt, a.b1),
      B2(a.nt, a.b2),
      B3(a.nt, a.b3),
      gmin(a.gmin),
      gmax(a.gmax),
      Vmin(a.vmin),
      Vmax(a.vmax),
      bmin_(a.bmin),
      bmax_(a.bmax) {}

std::complex<double> ControllableShunt::admittance_with(std::int64_t steps) const {
  const auto read = [&](const std::vector<double>& table) {
    // This test must precede the conversion to an unsigned type, where a negative count would
    // become huge and select the last entry.
    if (steps < 1 || table.empty()) return 0.0;
    // Counts past the end use the last entry: with the table 2, 4, 6, two steps read 4 and five
    // read 6.
    return table[std::min<std::size_t>(steps, table.size()) - 1];
  };
  return {read(g_steps), read(b_steps)};
}

double ControllableShunt::get_bmin() const {
  if (bmin_ != 0.0) return bmin_;
  // The minimum is searched because a negative size per step makes the table fall: -2, -4, -6
  // gives -6, the last entry.
  return b_steps.empty() ? -9999.0 : std::ranges::min(b_steps);
}

double ControllableShunt::get_bmax() const {
  if (bmax_ != 0.0) return bmax_;
  return b_steps.empty() ? 9999.0 : std::ranges::max(b_steps);
}

}  // namespace zelk

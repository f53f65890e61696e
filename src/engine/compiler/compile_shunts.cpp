/*
 * Compiles fixed and controllable shunts into one record. compile_shunt stores the bus, the active
 * flag and the admittance, and compile_control then adds steps, limits and the regulated bus for
 * controllable shunts away from DC buses. That order is needed, as the second part reads the bus
 * position and active flag left by the first.
 */
#include "engine/compiler/compilation.hpp"
#include "engine/compiler/phase_connection.hpp"

namespace zelk {

namespace {

void compile_phases(Compilation& c, ShuntData& data, std::size_t i, const ShuntParent& shunt) {
  // The total passed in is still in the shunt's own unit, like the phase values beside it.
  const PhaseVector Y =
      phase_values(data.Y[i], c.at(shunt.Ga, shunt.Ba), c.at(shunt.Gb, shunt.Bb), c.at(shunt.Gc, shunt.Bc));
  data.Y_3ph[i] = connect(shunt.conn, Y);
  if (shunt.conn == ShuntConnectionType::Delta) data.Y_delta_3ph[i] = data.Y_3ph[i];
}

std::complex<double> admittance_of(Compilation& c, const Shunt& shunt) { return c.at(shunt.G, shunt.B); }

/// That of the steps which are switched in, unless somebody has given another.
std::complex<double> admittance_of(Compilation& c, const ControllableShunt& shunt) {
  const std::complex<double> Y = c.at(shunt.G, shunt.B);
  // One part that differs from the marker is enough for the admittance to count as given; only
  // when both parts match it does the step decide.
  const bool is_given = Y != std::complex(ControllableShuntArgs::not_given, ControllableShuntArgs::not_given);
  return is_given ? Y : shunt.admittance_with(c.at(shunt.step));
}

/// There a capacitor does nothing.
bool is_at_dc_bus(const Compilation& c, std::size_t i) {
  const arma::sword bus = c.circuit.shunt_data.bus_idx[i];
  // A shunt without a bus answers false, and the test guards the lookup against a negative index.
  return bus >= 0 && c.circuit.bus_data.is_dc[bus];
}

void compile_shunt(Compilation& c, std::size_t i, const auto& shunt) {
  ShuntData& data = c.circuit.shunt_data;
  const double unit = unit_of(shunt);
  data.bus_idx[i] = c.position_of(shunt.bus);
  data.controllable_bus_idx[i] = -1;
  data.active[i] = data.bus_idx[i] >= 0 && c.at(shunt.active);
  data.Y[i] = admittance_of(c, shunt);
  data.cost[i] = c.at(shunt.cost);
  data.mttf[i] = shunt.mttf;
  data.mttr[i] = shunt.mttr;
  if (c.options.fill_three_phase) {
    compile_phases(c, data, i, shunt);
    data.Y_3ph[i] /= unit;
    data.Y_delta_3ph[i] /= unit;
  }
  // Divided only after compile_phases has used the total, so that totals and phases are compared
  // in the same unit.
  data.Y[i] /= unit;
  // Keeps the conductance and drops the susceptance: 2 + 5j becomes 2.
  if (is_at_dc_bus(c, i)) data.Y[i] = data.Y[i].real();
}

void compile_control(Compilation& c, std::size_t i, const ControllableShunt& shunt) {
  ShuntData& data = c.circuit.shunt_data;
  const double unit = unit_of(shunt);
  // Takes the steps by value, so scaling leaves the device's own list alone.
  const auto scaled = [&](std::vector<double> steps) {
    for (double& step : steps) step /= unit;
    return steps;
  };
  data.control_mode[i] = shunt.control_mode;
  data.controllable[i] = shunt.control_mode == ShuntControlMode::Continuous;
  data.step[i] = c.at(shunt.step);
  data.g_steps[i] = scaled(shunt.g_steps);
  data.b_steps[i] = scaled(shunt.b_steps);
  // The susceptance steps set the count. Missing conductances become zero and surplus ones are
  // dropped: g of {1} with b of {10, 20} becomes {1, 0}.
  data.g_steps[i].resize(data.b_steps[i].size());
  data.vset[i] = c.at(shunt.Vset);
  data.vmin[i] = shunt.Vmin;
  data.vmax[i] = shunt.Vmax;
  // The limits are those of the susceptance, scaled like the steps.
  data.qmin[i] = shunt.get_bmin() / unit;
  data.qmax[i] = shunt.get_bmax() / unit;
  // Otherwise the -1 from compile_shunt stands, meaning that no bus is regulated.
  if (data.active[i] && data.controllable[i]) {
    data.controllable_bus_idx[i] = regulated_bus(c, shunt.control_bus);
  }
}

}  // namespace

void compile_shunts(Compilation& c) {
  c.for_each(c.grid.shunt_like_lists(), [&]<typename Device>(const Device& shunt, std::size_t i) {
    compile_shunt(c, i, shunt);
    if constexpr (std::is_same_v<Device, ControllableShunt>) {
      if (!is_at_dc_bus(c, i)) compile_control(c, i, shunt);
    }
  });
}

}  // namespace zelk

#include "engine/compiler/compilation.hpp"
#include "engine/compiler/phase_connection.hpp"
#include "engine/devices/shunt.hpp"

namespace zelk {

namespace {

void compile_phases(ShuntData& data, std::size_t i, const ShuntParent& shunt, std::size_t t) {
  const PhaseVector Y = phase_values(data.Y[i], value_at(t, shunt.Ga, shunt.Ba), value_at(t, shunt.Gb, shunt.Bb),
                                     value_at(t, shunt.Gc, shunt.Bc));
  data.Y_3ph[i] = connect(shunt.conn, Y);
  if (shunt.conn == ShuntConnectionType::Delta) data.Y_delta_3ph[i] = data.Y_3ph[i];
}

void compile_shunt(Compilation& c, std::size_t i, const ShuntParent& shunt) {
  ShuntData& data = c.circuit.shunt_data;
  const double unit = unit_of(shunt);
  data.bus_idx[i] = c.bus_position[shunt.bus];
  data.controllable_bus_idx[i] = -1;
  data.active[i] = data.bus_idx[i] >= 0 && shunt.active.get(c.t);
  data.Y[i] = value_at(c.t, shunt.G, shunt.B);
  data.mttf[i] = shunt.mttf;
  data.mttr[i] = shunt.mttr;
  if (c.options.fill_three_phase) {
    compile_phases(data, i, shunt, c.t);
    data.Y_3ph[i] /= unit;
    data.Y_delta_3ph[i] /= unit;
  }
  data.Y[i] /= unit;
}

void compile_control(Compilation& c, std::size_t i, const ControllableShunt& shunt) {
  ShuntData& data = c.circuit.shunt_data;
  const double unit = unit_of(shunt);
  const auto scaled = [&](std::vector<double> steps) {
    for (double& step : steps) step /= unit;
    return steps;
  };
  data.cost[i] = shunt.cost.get(c.t);
  data.control_mode[i] = shunt.control_mode;
  data.controllable[i] = shunt.control_mode == ShuntControlMode::Continuous;
  data.step[i] = shunt.step.get(c.t);
  data.g_steps[i] = scaled(shunt.g_steps);
  data.b_steps[i] = scaled(shunt.b_steps);
  data.vset[i] = shunt.Vset.get(c.t);
  data.vmin[i] = shunt.Vmin;
  data.vmax[i] = shunt.Vmax;
  data.qmin[i] = shunt.get_bmin() / unit;
  data.qmax[i] = shunt.get_bmax() / unit;
  if (data.active[i] && data.controllable[i]) {
    data.controllable_bus_idx[i] = regulated_bus(c, shunt.control_bus);
  }
}

/// What the shunt gives its bus, apart as long as it can be varied.
void add_to_bus(ShuntData& data, std::size_t i, BusData& buses) {
  if (!data.active[i]) return;
  const double B = data.Y[i].imag();
  if (data.controllable[i]) {
    buses.q_shared_total[data.bus_idx[i]] += B;
    data.q_share[i] = B;
  } else {
    buses.b_fixed[data.bus_idx[i]] += B;
  }
}

}  // namespace

void compile_shunts(Compilation& c) {
  if (c.options.fill_three_phase) c.circuit.shunt_data.add_phases();
  std::size_t i = 0;
  for (const auto& shunt : c.grid.shunts) {
    compile_shunt(c, i, *shunt);
    add_to_bus(c.circuit.shunt_data, i++, c.circuit.bus_data);
  }
  for (const auto& shunt : c.grid.controllable_shunts) {
    compile_shunt(c, i, *shunt);
    compile_control(c, i, *shunt);
    add_to_bus(c.circuit.shunt_data, i++, c.circuit.bus_data);
  }
}

}  // namespace zelk

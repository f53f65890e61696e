#include "engine/compiler/compilation.hpp"
#include "engine/devices/generator.hpp"

namespace zelk {

namespace {

void compile_dispatch(GeneratorData& data, std::size_t i, const Generator& generator, std::size_t t) {
  const double unit = unit_of(generator);
  data.control_mode[i] = generator.control_mode;
  data.controllable[i] = generator.is_controlled();
  data.p[i] = generator.P.get(t) / unit;
  data.q[i] = generator.control_mode == GeneratorControlMode::QVDroop ? 0.0 : generator.Q.get(t) / unit;
  data.v[i] = generator.Vset.get(t);
  data.pmax[i] = generator.Pmax.get(t) / unit;
  data.pmin[i] = generator.Pmin.get(t) / unit;
  const auto [qmin, qmax] = generator.use_reactive_power_curve
                                ? generator.q_curve.get_q_limits(generator.P.get(t))
                                : std::pair(generator.qmin_set.get(t), generator.qmax_set.get(t));
  data.qmin[i] = qmin / unit;
  data.qmax[i] = qmax / unit;
  data.snom[i] = data.installed_p[i] = generator.Snom / unit;
  data.dispatchable[i] = generator.enabled_dispatch.get(t);
  data.must_run[i] = generator.must_run.get(t);
  data.availability[i] = 1.0;
  data.shift_key[i] = generator.shift_key.get(t);
  data.cost_0[i] = generator.Cost0.get(t);
  data.cost_1[i] = generator.cost.get(t);
  data.cost_2[i] = generator.Cost2.get(t);
}

void compile_nameplate(GeneratorData& data, std::size_t i, const Generator& generator) {
  data.k_droop[i] = generator.k_droop;
  data.dead_band[i] = generator.dead_band;
  data.startup_cost[i] = generator.startup_cost;
  data.shutdown_cost[i] = generator.shutdown_cost;
  data.ramp_up[i] = generator.ramp_up;
  data.ramp_down[i] = generator.ramp_down;
  data.min_time_up[i] = generator.min_time_up;
  data.min_time_down[i] = generator.min_time_down;
  data.r0[i] = generator.R0;
  data.r1[i] = generator.R1;
  data.r2[i] = generator.R2;
  data.x0[i] = generator.X0;
  data.x1[i] = generator.X1;
  data.x2[i] = generator.X2;
  data.mttf[i] = generator.mttf;
  data.mttr[i] = generator.mttr;
  data.capex[i] = generator.capex;
}

/// What a generator in service does for its bus, and which bus it regulates.
void compile_connection(Compilation& c, GeneratorData& data, std::size_t i, const Generator& generator) {
  BusData& buses = c.circuit.bus_data;
  const std::int64_t bus = data.bus_idx[i];
  buses.installed_power[bus] += data.installed_p[i];  // shares the slack power out: only units in service take part
  if (generator.srap_enabled.get(c.t) && data.p[i] > 0.0) buses.srap_available_power[bus] += data.p[i];

  if (generator.control_mode == GeneratorControlMode::V) {
    data.controllable_bus_idx[i] = regulated_bus(c, generator.control_bus);
    data.q_share[i] = data.p[i] + 1e-14;  // a unit at zero output takes its share too
    buses.q_shared_total[bus] += data.q_share[i];
  } else if (generator.control_mode == GeneratorControlMode::Q) {
    buses.q_fixed[bus] += data.q[i];
  }
}

void compile_generator(Compilation& c, GeneratorData& data, std::size_t i, const Generator& generator) {
  const std::int64_t bus = c.bus_position[generator.bus];
  data.bus_idx[i] = bus;
  data.controllable_bus_idx[i] = -1;
  data.active[i] = bus >= 0 && generator.active.get(c.t);
  data.is_at_dc_bus[i] = bus >= 0 && c.circuit.bus_data.is_dc[bus];
  compile_dispatch(data, i, generator, c.t);
  compile_nameplate(data, i, generator);
  if (data.active[i]) compile_connection(c, data, i, generator);
}

void compile_storage(BatteryData& data, std::size_t i, const Battery& battery) {
  data.enom[i] = battery.Enom / unit_of(battery);
  data.min_soc[i] = battery.min_soc;
  data.max_soc[i] = battery.max_soc;
  data.e_min[i] = battery.min_soc * data.enom[i];
  data.e_max[i] = battery.max_soc * data.enom[i];
  data.soc_0[i] = battery.soc_0;
  data.discharge_efficiency[i] = battery.discharge_efficiency;
  data.charge_efficiency[i] = battery.charge_efficiency;
  data.efficiency[i] = battery.avg_efficiency();
}

}  // namespace

void compile_generators(Compilation& c) {
  std::size_t i = 0;
  for (const auto& generator : c.grid.generators) compile_generator(c, c.circuit.generator_data, i++, *generator);

  i = 0;
  for (const auto& battery : c.grid.batteries) {
    compile_generator(c, c.circuit.battery_data, i, *battery);
    compile_storage(c.circuit.battery_data, i++, *battery);
  }
}

}  // namespace zelk

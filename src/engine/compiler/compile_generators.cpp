/*
 * Compiles generators and batteries into records with the same columns; batteries then add their
 * storage values. For each unit the bus and the active flag are settled first, since the power,
 * the reactive share and the regulated bus depend on them. redispatch_generators later replaces
 * powers and active flags in the compiled record, going through the same compile_power so that the
 * dependent columns follow.
 */
#include <algorithm>

#include "engine/compiler/compilation.hpp"
#include "engine/core/unlimited.hpp"

namespace zelk {

namespace {

/// The active power in MW, and all that depends on it.
void compile_power(Compilation& c, GeneratorData& data, std::size_t i, const Generator& generator, double P) {
  // The reactive limits are divided by the unit here, whereas P has to arrive already divided.
  data.qmin[i] = c.at(generator.qmin_set) / unit_of(generator);
  data.qmax[i] = c.at(generator.qmax_set) / unit_of(generator);
  data.set_power(i, P);
  // The tiny offset gives a controlling unit at zero output a share of 1e-14 instead of 0, so
  // shares of such units do not add up to zero.
  if (data.active[i] && data.controllable[i]) data.q_share[i] = P + 1e-14;  // Promise: at zero output too
  // Negative power counts as nothing here: P = -20 gives 0, P = 30 gives 30.
  data.srap_p[i] = c.at(generator.srap_enabled) ? std::max(P, 0.0) : 0.0;
}

void compile_dispatch(Compilation& c, GeneratorData& data, std::size_t i, const Generator& generator) {
  const double unit = unit_of(generator);
  data.control_mode[i] = generator.control_mode;
  // Has to be set before compile_power, which reads it to decide on the reactive share.
  data.controllable[i] = generator.is_controlled();
  compile_power(c, data, i, generator, c.at(generator.P) / unit);
  // Under droop the Q series is not used and the reactive power starts at zero.
  data.q[i] = generator.control_mode == GeneratorControlMode::QVDroop ? 0.0 : c.at(generator.Q) / unit;
  data.v[i] = c.at(generator.Vset);
  data.pmax[i] = c.at(generator.Pmax) / unit;
  data.pmin[i] = c.at(generator.Pmin) / unit;
  data.snom[i] = generator.Snom / unit;
  // The argument order matters: std::min returns its first argument when the comparison fails, so
  // a NaN rating becomes unlimited_power rather than staying NaN.
  data.installed_p[i] = std::min(unlimited_power, data.snom[i]);  // also where the size is unknown
  data.dispatchable[i] = c.at(generator.enabled_dispatch);
  data.must_run[i] = c.at(generator.must_run);
  data.availability[i] = 1.0;
  data.shift_key[i] = c.at(generator.shift_key);
  data.cost_0[i] = c.at(generator.Cost0);
  data.cost_1[i] = c.at(generator.cost);
  data.cost_2[i] = c.at(generator.Cost2);
}

GeneratorQCurve compile_q_curve(const Generator& generator) {
  if (!generator.use_reactive_power_curve) return {};
  generator.q_curve.get_q_limits(0.0);  // refuses a curve without points
  std::vector<GeneratorQCurve::Point> points = generator.q_curve.get_data();
  for (GeneratorQCurve::Point& point : points) {
    // Every coordinate of a point is a power, so all are divided. The vector is a local copy, and
    // the generator's own curve keeps its unit.
    for (double& power : point) power /= unit_of(generator);
  }
  // Orders the points by their first coordinate; points that share it keep their given order.
  std::ranges::stable_sort(points, {}, [](const GeneratorQCurve::Point& point) { return point[0]; });
  return GeneratorQCurve(std::move(points));
}

void compile_nameplate(GeneratorData& data, std::size_t i, const Generator& generator) {
  data.q_curve[i] = compile_q_curve(generator);
  data.k_droop[i] = generator.k_droop;
  data.dead_band[i] = generator.dead_band;
  data.startup_cost[i] = generator.startup_cost;
  data.shutdown_cost[i] = generator.shutdown_cost;
  data.ramp_up[i] = generator.ramp_up / unit_of(generator);
  data.ramp_down[i] = generator.ramp_down / unit_of(generator);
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
  data.investment_candidate[i] = generator.build_status == BuildStatus::Candidate;
}

void compile_generator(Compilation& c, GeneratorData& data, std::size_t i, const Generator& generator) {
  const std::int64_t bus = c.position_of(generator.bus);
  data.bus_idx[i] = data.given_bus_idx[i] = bus;
  // -1 stands for no regulated bus, and is replaced at the end only for active, controlling units.
  data.controllable_bus_idx[i] = -1;
  data.q_share[i] = 0.0;
  // A unit without a bus in the grid is inactive whatever its series says. The same test keeps the
  // next line from indexing with a negative position.
  data.active[i] = bus >= 0 && c.at(generator.active);
  data.is_at_dc_bus[i] = bus >= 0 && c.circuit.bus_data.is_dc[bus];
  compile_nameplate(data, i, generator);
  compile_dispatch(c, data, i, generator);
  if (data.active[i] && data.controllable[i]) data.controllable_bus_idx[i] = regulated_bus(c, generator.control_bus);
}

void compile_storage(BatteryData& data, std::size_t i, const Battery& battery) {
  data.enom[i] = battery.Enom / unit_of(battery);
  data.min_soc[i] = battery.min_soc;
  data.max_soc[i] = battery.max_soc;
  // The energy limits derive from enom, which must be stored first: with enom 100 and min_soc 0.3,
  // e_min is 30.
  data.e_min[i] = battery.min_soc * data.enom[i];
  data.e_max[i] = battery.max_soc * data.enom[i];
  data.soc_0[i] = battery.soc_0;
  data.discharge_efficiency[i] = battery.discharge_efficiency;
  data.charge_efficiency[i] = battery.charge_efficiency;
  data.efficiency[i] = battery.avg_efficiency();
}

}  // namespace

void compile_generators(Compilation& c) {
  c.for_each(c.grid.generators, 0, [&](const Generator& generator, std::size_t i) {
    compile_generator(c, c.circuit.generator_data, i, generator);
  });
  c.for_each(c.grid.batteries, 0, [&](const Battery& battery, std::size_t i) {
    compile_generator(c, c.circuit.battery_data, i, battery);
    compile_storage(c.circuit.battery_data, i, battery);
  });
}

// Expects one power in MW and one flag per generator, in grid order. Batteries are not touched.
void redispatch_generators(Compilation& c, const arma::vec& P, const Flags& active) {
  GeneratorData& data = c.circuit.generator_data;
  for (std::size_t i = 0; i < data.nelm; ++i) {
    // The comparison is exact, so a generator is skipped only if neither value differs at all.
    if (P[i] == data.p[i] && active[i] == data.active[i]) continue;
    data.active[i] = active[i];
    compile_power(c, data, i, *c.grid.generators[i], P[i]);
    // The record no longer holds what the grid's own series gave, so the compilation must not go
    // on treating this generator as compiled from them.
    c.forget(c.grid.generators, i);
  }
}

}  // namespace zelk

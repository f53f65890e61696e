/*
 * Fills the bus columns and the area reserve requirements for the circuit's time index. Areas and
 * substations are turned into positions, and the series are read at the current step. The
 * injection and link compilers read is_dc and Vnom from this record, so buses have to be compiled
 * before them.
 */
#include <algorithm>

#include "engine/compiler/compilation.hpp"

namespace zelk {

void compile_buses(Compilation& c) {
  BusData& data = c.circuit.bus_data;
  const Positions<Area> area_position(c.grid.areas);
  const Positions<Substation> substation_position(c.grid.substations);

  arma::vec& reserves = c.circuit.group_data.area_reserves;
  // The transform writes through begin() and cannot grow the vector, so the size comes first.
  reserves.set_size(c.grid.areas.size());
  std::ranges::transform(c.grid.areas, reserves.begin(),
                         [&](const auto& area) { return area->get_spinning_reserve_requirement_at(c.circuit.t_idx); });

  c.for_each(c.grid.buses, 0, [&](const Bus& bus, std::size_t i) {
    data.active[i] = c.at(bus.active);
    data.Vbus[i] = c.options.use_stored_guess ? bus.get_voltage_guess(true, c.circuit.t_idx) : 1.0;
    data.Vnom[i] = bus.Vnom;
    data.Vmin[i] = bus.vmin;
    data.Vmax[i] = bus.vmax;
    data.cost_v[i] = bus.Vm_cost;
    data.angle_min[i] = bus.angle_min;
    data.angle_max[i] = bus.angle_max;
    data.cost_a[i] = bus.angle_cost;
    data.is_dc[i] = bus.is_dc;
    data.areas[i] = area_position[bus.area];
    data.substations[i] = substation_position[bus.substation];
    const bool is_slack = c.at(bus.is_slack);
    // Only a slack is given at this point; other buses keep the default mode here, although their
    // working type starts as PQ.
    data.given_types[i] = is_slack ? BusMode::Slack : BusMode{};
    data.write_type(i, is_slack ? BusMode::Slack : BusMode::PQ);
  });
}

}  // namespace zelk

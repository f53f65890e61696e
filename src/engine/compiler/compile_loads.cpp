#include <numbers>

#include "engine/compiler/compilation.hpp"
#include "engine/compiler/phase_connection.hpp"
#include "engine/devices/load.hpp"

namespace zelk {

namespace {

// Demand counts positive in the record, so what feeds the grid enters with the opposite sign.

void compile_values(LoadData& data, std::size_t i, const Load& load, std::size_t t) {
  data.S[i] = value_at(t, load.P, load.Q);
  data.I[i] = value_at(t, load.Ir, load.Ii);
  data.Y[i] = value_at(t, load.G, load.B);
  data.cost[i] = load.cost.get(t);
  data.mttf[i] = load.mttf;
  data.mttr[i] = load.mttr;
}

void compile_values(LoadData& data, std::size_t i, const StaticGenerator& generator, std::size_t t) {
  data.S[i] = -value_at(t, generator.P, generator.Q);
  data.cost[i] = generator.cost.get(t);
}

void compile_values(LoadData& data, std::size_t i, const ExternalGrid& grid, std::size_t t) {
  data.S[i] = -value_at(t, grid.P, grid.Q);
  data.controllable[i] = grid.mode == ExternalGridMode::PV;
  data.is_slack[i] = grid.mode == ExternalGridMode::VD;
  data.vm[i] = grid.Vm.get(t);
  data.va[i] = grid.Va.get(t) * std::numbers::pi / 180.0;
}

void compile_values(LoadData& data, std::size_t i, const CurrentInjection& injection, std::size_t t) {
  data.I[i] = -value_at(t, injection.Ir, injection.Ii);
  data.cost[i] = injection.cost.get(t);
  data.mttf[i] = injection.mttf;
  data.mttr[i] = injection.mttr;
}

void compile_phases(LoadData& data, std::size_t i, const Load& load, std::size_t t) {
  PhaseVector S = phase_values(data.S[i], value_at(t, load.P1, load.Q1), value_at(t, load.P2, load.Q2),
                               value_at(t, load.P3, load.Q3));
  PhaseVector I = phase_values(data.I[i], value_at(t, load.Ir1, load.Ii1), value_at(t, load.Ir2, load.Ii2),
                               value_at(t, load.Ir3, load.Ii3));
  const PhaseVector Y = phase_values(data.Y[i], value_at(t, load.G1, load.B1), value_at(t, load.G2, load.B2),
                                     value_at(t, load.G3, load.B3));
  data.Y_3ph[i] = connect(load.conn, Y);
  switch (load.conn) {
    case ShuntConnectionType::NeutralStar:
      S(0) = -arma::accu(S);
      I(0) = -arma::accu(I);
      [[fallthrough]];
    case ShuntConnectionType::GroundedStar:
      data.S_star_3ph[i] = S;
      data.I_star_3ph[i] = I;
      break;
    case ShuntConnectionType::FloatingStar:
      data.S_floating_3ph[i] = S;
      data.I_floating_3ph[i] = I;
      break;
    case ShuntConnectionType::Delta:
      data.S_delta_3ph[i] = S;
      data.I_delta_3ph[i] = I;
      data.Y_delta_3ph[i] = data.Y_3ph[i];
      break;
  }
}

}  // namespace

void compile_loads(Compilation& c) {
  LoadData& data = c.circuit.load_data;
  BusData& buses = c.circuit.bus_data;
  if (c.options.fill_three_phase) data.add_phases();

  std::size_t i = 0;
  const auto compile_kind = [&]<typename Device>(const std::deque<std::shared_ptr<Device>>& devices) {
    for (const auto& device : devices) {
      const std::int64_t bus = c.bus_position[device->bus];
      data.bus_idx[i] = bus;
      data.active[i] = bus >= 0 && device->active.get(c.t);
      compile_values(data, i, *device, c.t);
      if constexpr (std::is_same_v<Device, Load>) {
        if (c.options.fill_three_phase) compile_phases(data, i, *device, c.t);
      }
      if (device->use_kw) data.scale_from_kilo(i);
      if (data.active[i]) {
        buses.q_fixed[bus] -= data.S[i].imag();
        buses.ii_fixed[bus] -= data.I[i].imag();
        buses.b_fixed[bus] -= data.Y[i].imag();
      }
      ++i;
    }
  };
  std::apply([&](const auto&... lists) { (compile_kind(lists), ...); }, c.grid.load_like_lists());
}

}  // namespace zelk

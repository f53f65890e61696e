/*
 * Gathers loads, static generators, external grids and current injections into one load record.
 * The columns they share are filled in one loop, and an overload of compile_values for each class
 * fills its power, current or admittance. Conversion from kilo units comes at the end, over what
 * has been stored.
 */
#include <numbers>

#include "engine/compiler/compilation.hpp"
#include "engine/compiler/phase_connection.hpp"

namespace zelk {

namespace {

// Demand counts positive in the record, so what feeds the grid enters with the opposite sign.

void compile_values(Compilation& c, LoadData& data, std::size_t i, const Load& load) {
  data.S[i] = c.at(load.P, load.Q);
  data.I[i] = c.at(load.Ir, load.Ii);
  data.Y[i] = c.at(load.G, load.B);
}

void compile_values(Compilation& c, LoadData& data, std::size_t i, const StaticGenerator& generator) {
  // A generator with P = 10 and Q = 2 is stored as a demand of -10 - 2j.
  data.S[i] = -c.at(generator.P, generator.Q);
}

void compile_values(Compilation& c, LoadData& data, std::size_t i, const ExternalGrid& grid) {
  data.S[i] = -c.at(grid.P, grid.Q);
  // PV and VD are the modes that set a flag here; in another mode the device is neither
  // controlling nor slack.
  data.controllable[i] = grid.mode == ExternalGridMode::PV;
  data.is_slack[i] = grid.mode == ExternalGridMode::VD;
  data.vm[i] = c.at(grid.Vm);
  // Degrees become radians: 90 is stored as about 1.5708.
  data.va[i] = c.at(grid.Va) * std::numbers::pi / 180.0;
}

void compile_values(Compilation& c, LoadData& data, std::size_t i, const CurrentInjection& injection) {
  data.I[i] = -c.at(injection.Ir, injection.Ii);
}

void compile_phases(Compilation& c, LoadData& data, std::size_t i, const Load& load) {
  PhaseVector S = phase_values(data.S[i], c.at(load.P1, load.Q1), c.at(load.P2, load.Q2), c.at(load.P3, load.Q3));
  PhaseVector I = phase_values(data.I[i], c.at(load.Ir1, load.Ii1), c.at(load.Ir2, load.Ii2), c.at(load.Ir3, load.Ii3));
  const PhaseVector Y = phase_values(data.Y[i], c.at(load.G1, load.B1), c.at(load.G2, load.B2), c.at(load.G3, load.B3));
  // The admittance is connected into one matrix for each kind of connection, whereas power and
  // current go to a column chosen by the connection.
  data.Y_3ph[i] = connect(load.conn, Y);
  switch (load.conn) {
    case ShuntConnectionType::NeutralStar:
      // Entry 0 takes the negative sum of the phases, so the whole vector adds up to zero: phases
      // of 1, 2 and 3 give -6. The sum includes entry 0 itself, which therefore has to be zero
      // beforehand.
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
  c.for_each(c.grid.load_like_lists(), [&]<typename Device>(const Device& device, std::size_t i) {
    data.bus_idx[i] = c.position_of(device.bus);
    // A device whose bus is not found gets a negative position and is inactive, whatever its
    // series says.
    data.active[i] = data.bus_idx[i] >= 0 && c.at(device.active);
    data.cost[i] = c.at(device.cost);
    data.mttf[i] = device.mttf;
    data.mttr[i] = device.mttr;
    compile_values(c, data, i, device);
    if constexpr (std::is_same_v<Device, Load>) {
      if (c.options.fill_three_phase) compile_phases(c, data, i, device);
    }
    // Must follow the value and phase steps, which would otherwise overwrite scaled columns with
    // unscaled numbers.
    if (device.use_kw) data.scale_from_kilo(i);
  });
}

}  // namespace zelk

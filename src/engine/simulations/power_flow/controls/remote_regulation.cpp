#include "engine/simulations/power_flow/controls/remote_regulation.hpp"

#include <algorithm>

#include "engine/compiler/bus_types.hpp"

namespace zelk {

arma::ivec find_regulated_buses(const NumericalCircuit& island, const SimulationIndices& buses) {
  if (buses.p.is_empty()) return arma::ivec(buses.types.size(), arma::fill::value(-1));
  std::vector<BusMode> given = given_bus_types(island);
  for (const auto bus : buses.vd) given[bus] = BusMode::Slack;
  return find_bus_control(island, given).regulated_bus;
}

namespace {

bool is_reachable(arma::uword from, arma::uword target, const arma::sp_cx_mat& Ybus,
                  const std::vector<BusMode>& types) {
  Bits visited(types.size());
  std::vector<arma::uword> way{from};
  visited[from] = true;
  for (std::size_t i = 0; i < way.size(); ++i) {
    for (auto entry = Ybus.col_ptrs[way[i]]; entry < Ybus.col_ptrs[way[i] + 1]; ++entry) {
      const arma::uword next = Ybus.row_indices[entry];
      if (next == target) return true;
      if (visited[next] || (types[next] != BusMode::PQ && types[next] != BusMode::P)) continue;
      visited[next] = true;
      way.push_back(next);
    }
  }
  return false;
}

}  // namespace

void settle_blocked_regulation(const NumericalCircuit& island, const arma::sp_cx_mat& Ybus, SimulationIndices& buses,
                               arma::cx_vec& V0, Logger& logger) {
  if (buses.p.is_empty()) return;
  const arma::ivec regulated = find_regulated_buses(island, buses);
  std::vector<BusMode> types = buses.types;
  for (const auto bus : buses.p) {
    if (regulated[bus] < 0) continue;
    const auto target = static_cast<arma::uword>(regulated[bus]);
    if (types[target] != BusMode::PQV || is_reachable(bus, target, Ybus, types)) continue;
    types[bus] = BusMode::PV;
    types[target] = BusMode::PQ;
    V0[bus] = std::polar(std::abs(V0[target]), std::arg(V0[bus]));
    logger.add_warning("A unit holds the voltage of its own bus: others stand between it and the one it regulates",
                       island.bus_data.names[bus], "", island.bus_data.names[target]);
  }
  if (types != buses.types) buses = SimulationIndices(std::move(types));
}

void settle_new_slack(const NumericalCircuit& island, const SimulationIndices& buses, arma::cx_vec& V0) {
  for (const auto bus : buses.vd) {
    const BusMode type = island.bus_data.bus_types[bus];
    if (type != BusMode::Slack) V0 *= std::polar(1.0, std::arg(island.bus_data.Vbus[bus]) - std::arg(V0[bus]));
    if (type != BusMode::P && type != BusMode::PQ) continue;
    std::vector<BusMode> given = given_bus_types(island);
    given[bus] = BusMode::Slack;
    const std::vector<VoltageSetPoint> set_points = find_bus_control(island, given).magnitudes;
    const auto own = std::ranges::find(set_points, bus, &VoltageSetPoint::bus);
    if (own != set_points.end() && own->value > 0.0) V0[bus] = std::polar(own->value, std::arg(V0[bus]));
  }
}

}  // namespace zelk

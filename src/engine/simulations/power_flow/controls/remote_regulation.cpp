#include "engine/simulations/power_flow/controls/remote_regulation.hpp"

#include <algorithm>
#include <cmath>
#include <ranges>
#include <utility>

namespace zelk {

arma::ivec find_regulated_buses(const NumericalCircuit& island, const SimulationIndices& buses) {
  const auto regulate_another = [](const auto& units) { return arma::any(units.controllable_bus_idx >= 0); };
  if (!regulate_another(island.generator_data) && !regulate_another(island.battery_data) &&
      !regulate_another(island.shunt_data)) {
    return arma::ivec(buses.types.size(), arma::fill::value(-1));
  }
  std::vector<BusMode> given = island.bus_data.given_types;
  for (const auto bus : buses.vd) given[bus] = BusMode::Slack;
  return find_bus_control(island, given).regulated_bus;
}

namespace {

/// Gives each voltage that floats a balance of reactive power that it can satisfy: at its own bus or at a neighbour.
/// Only where every voltage finds one do the equations have a solution.
class VoltagePairs {
 public:
  VoltagePairs(const arma::sp_cx_mat& Ybus, const std::vector<BusMode>& types)
      : Ybus_(Ybus), types_(types), voltage_of_(types.size(), none), balance_of_(types.size(), none) {
    for (std::size_t bus = 0; bus < types.size(); ++bus) {
      if (types[bus] == BusMode::PQ) voltage_of_[bus] = balance_of_[bus] = static_cast<arma::sword>(bus);
    }
  }

  /// Finds a balance for the voltage of one more bus. Others may have to change theirs for it. False, with nothing
  /// done, where all that it reaches are taken.
  bool add(arma::uword bus) {
    std::vector<arma::sword> reached_from(types_.size(), none);
    std::vector<arma::uword> voltages{bus};
    for (std::size_t i = 0; i < voltages.size(); ++i) {
      for (auto entry = Ybus_.col_ptrs[voltages[i]]; entry < Ybus_.col_ptrs[voltages[i] + 1]; ++entry) {
        const arma::uword balance = Ybus_.row_indices[entry];
        const bool is_open = types_[balance] == BusMode::PQ || types_[balance] == BusMode::PQV;
        if (!is_open || reached_from[balance] != none) continue;
        reached_from[balance] = static_cast<arma::sword>(voltages[i]);
        if (voltage_of_[balance] == none) return pass_on(static_cast<arma::sword>(balance), reached_from);
        voltages.push_back(static_cast<arma::uword>(voltage_of_[balance]));
      }
    }
    return false;
  }

 private:
  static constexpr arma::sword none = -1;

  /// Each voltage on the way back takes the balance that the one before leaves.
  bool pass_on(arma::sword balance, const std::vector<arma::sword>& reached_from) {
    while (balance != none) {
      const arma::sword voltage = reached_from[balance];
      voltage_of_[balance] = voltage;
      balance = std::exchange(balance_of_[voltage], balance);
    }
    return true;
  }

  const arma::sp_cx_mat& Ybus_;
  const std::vector<BusMode>& types_;
  std::vector<arma::sword> voltage_of_;  // that has taken the balance of each bus
  std::vector<arma::sword> balance_of_;  // that the voltage of each bus has taken
};

}  // namespace

void settle_blocked_regulation(const NumericalCircuit& island, const arma::sp_cx_mat& Ybus, SimulationIndices& buses,
                               arma::cx_vec& V0, Logger& logger) {
  if (buses.p.is_empty()) return;
  const arma::ivec regulated = find_regulated_buses(island, buses);
  std::vector<BusMode> types = buses.types;
  VoltagePairs pairs(Ybus, types);
  for (const auto bus : buses.p) {
    if (pairs.add(bus) || regulated[bus] < 0) continue;
    const auto target = static_cast<arma::uword>(regulated[bus]);
    if (types[target] != BusMode::PQV) continue;
    types[bus] = BusMode::PV;
    types[target] = BusMode::PQ;
    pairs.add(target);
    V0[bus] = std::polar(std::abs(V0[target]), std::arg(V0[bus]));
    logger.add_warning("A unit holds the voltage of its own bus: others stand between it and the one it regulates",
                       island.bus_data.names[bus], "", island.bus_data.names[target]);
  }
  if (types != buses.types) buses = SimulationIndices(std::move(types));
}

void hold_reference(const NumericalCircuit& island, arma::uword bus, const arma::uvec& area, arma::cx_vec& V0) {
  const std::complex<double> given = island.bus_data.Vbus[bus];
  V0.elem(area) *= std::polar(1.0, std::arg(given) - std::arg(V0[bus]));
  if (!island.bus_data.is_vm_controlled[bus]) V0[bus] = given;
}

void settle_new_slack(const NumericalCircuit& island, const std::vector<BusMode>& types, arma::cx_vec& V0) {
  const BusData& before = island.bus_data;
  std::vector<BusMode> given = before.given_types;
  for (arma::uword bus = 0; bus < types.size(); ++bus) {
    if (types[bus] != BusMode::Slack || before.bus_types[bus] == BusMode::Slack) continue;
    hold_reference(island, bus, arma::regspace<arma::uvec>(0, V0.n_elem - 1), V0);
    given[bus] = BusMode::Slack;
  }
  if (given == before.given_types) return;
  take_new_set_points(before.set_points, find_bus_control(island, given).set_points, V0);
}

}  // namespace zelk

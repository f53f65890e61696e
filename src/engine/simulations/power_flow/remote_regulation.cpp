/*
 * Decides which units may hold the voltage of another bus, and lets the rest fall back to their
 * own. settle_regulation builds a bus control from the given types, has find_blocked test it
 * against the structure of Ybus, and builds it anew without the blocked buses until none turns up.
 * find_blocked asks whether the regulated bus touches the floating area of the unit, then has
 * VoltagePairs match voltages with reactive balances. The last two functions serve buses that
 * became slack: they turn the angles in V0 and renew its set points.
 */
#include "engine/simulations/power_flow/remote_regulation.hpp"

#include <algorithm>
#include <cmath>
#include <ranges>
#include <utility>

#include "engine/simulations/power_flow/ac_dc_island.hpp"

namespace zelk {

namespace {

/// Gives each voltage that floats a balance of reactive power that it can satisfy: at its own bus or at a neighbour.
/// Only where every voltage finds one do the equations have a solution.
class VoltagePairs {
 public:
  // A PQ bus starts paired with itself. A P bus has a floating voltage but no balance of its own
  // to offer, so it has to go through add(); a PQV bus offers a balance that no voltage has
  // claimed yet.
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
    // Breadth-first search for an augmenting path; the list grows while it is read. A balance that
    // is taken leads on to the voltage that holds it, which might move elsewhere.
    for (std::size_t i = 0; i < voltages.size(); ++i) {
      for (auto entry = Ybus_.col_ptrs[voltages[i]]; entry < Ybus_.col_ptrs[voltages[i] + 1]; ++entry) {
        const arma::uword balance = Ybus_.row_indices[entry];
        const bool is_open = types_[balance] == BusMode::PQ || types_[balance] == BusMode::PQV;
        if (!is_open || reached_from[balance] != none) continue;
        reached_from[balance] = static_cast<arma::sword>(voltages[i]);
        // Take a chain of buses 0 (P), 1 (PQ) and 2 (PQV). Voltage 0 reaches balance 1, held by
        // voltage 1, which reaches the free balance 2. Going back, voltage 1 moves to balance 2
        // and voltage 0 gets balance 1.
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
      // The voltage that started the search held no balance, so the exchange yields none there and
      // ends the loop.
      balance = std::exchange(balance_of_[voltage], balance);
    }
    return true;
  }

  const arma::sp_cx_mat& Ybus_;
  const std::vector<BusMode>& types_;
  std::vector<arma::sword> voltage_of_;  // that has taken the balance of each bus
  std::vector<arma::sword> balance_of_;  // that the voltage of each bus has taken
};

/// Buses whose units serve the voltage of another one that doesn't feel them.
std::vector<std::size_t> find_blocked(const BusControl& control, const arma::sp_cx_mat& Ybus) {
  Flags floating(control.types.size());
  std::ranges::transform(control.types, floating.begin(),
                         [](BusMode type) { return type == BusMode::PQ || type == BusMode::P; });
  // Areas count from 1, so that 0 is left for buses outside them and matches no floating bus
  // below.
  arma::uvec area_of(floating.n_elem, arma::fill::zeros);
  arma::uword number = 0;
  for (const arma::uvec& area : find_areas(Ybus, floating)) area_of.elem(area).fill(++number);

  VoltagePairs pairs(Ybus, control.types);
  std::vector<std::size_t> blocked;
  for (std::size_t bus = 0; bus < floating.n_elem; ++bus) {
    const arma::sword target = control.regulated_bus[bus];
    if (target < 0 || !floating[bus]) continue;
    const arma::uvec neighbours(Ybus.row_indices + Ybus.col_ptrs[target],
                                Ybus.col_ptrs[target + 1] - Ybus.col_ptrs[target]);
    const bool is_felt = arma::any(area_of.elem(neighbours) == area_of[bus]);
    // The order matters: add() claims a balance when it succeeds, so a unit that isn't felt must
    // not get that far. Where balances are scarce, the lower bus index wins, as a later add()
    // moves earlier voltages but never drops them.
    if (!is_felt || (control.types[bus] == BusMode::P && !pairs.add(bus))) blocked.push_back(bus);
  }
  return blocked;
}

}  // namespace

bool regulates_another(const NumericalCircuit& circuit) {
  const auto any = [](const auto& units) { return arma::any(units.controllable_bus_idx >= 0); };
  return any(circuit.generator_data) || any(circuit.battery_data) || any(circuit.shunt_data);
}

arma::ivec settle_regulation(const NumericalCircuit& island, const arma::sp_cx_mat& Ybus, SimulationIndices& buses,
                             arma::cx_vec& V0, Logger& logger) {
  if (!regulates_another(island)) return {};
  std::vector<BusMode> given = island.bus_data.given_types;
  for (std::size_t bus = 0; bus < given.size(); ++bus) {
    if (buses.types[bus] == BusMode::Slack || island.bus_data.is_dc[bus]) given[bus] = buses.types[bus];
  }
  const auto report_slack_units = [&](const auto& units) {
    for (std::size_t k = 0; k < units.nelm; ++k) {
      const auto [own, target] = std::pair(units.bus_idx[k], units.controllable_bus_idx[k]);
      if (!units.active[k] || own < 0 || target < 0 || own == target || given[own] != BusMode::Slack) continue;
      logger.add_warning("A unit regulates its own bus: that is the slack bus, which keeps its voltage", units.names[k],
                         "", island.bus_data.names[target]);
    }
  };
  report_slack_units(island.generator_data);
  report_slack_units(island.battery_data);
  report_slack_units(island.shunt_data);
  BusControl control = find_bus_control(island, given);
  Bits is_blocked(given.size());
  // Dropping a unit changes bus types and thereby areas and pairs, so each round tests the whole
  // control again. is_blocked keeps its marks over the rounds, and the warnings need the old
  // control for the name of the target.
  for (auto blocked = find_blocked(control, Ybus); !blocked.empty(); blocked = find_blocked(control, Ybus)) {
    for (const std::size_t bus : blocked) {
      is_blocked[bus] = true;
      logger.add_warning("A unit regulates its own bus: others hold the voltages between it and its control bus",
                         island.bus_data.names[bus], "", island.bus_data.names[control.regulated_bus[bus]]);
    }
    control = find_bus_control(island, given, nullptr, [&](std::size_t own, std::size_t) { return !is_blocked[own]; });
  }
  take_new_set_points(island.bus_data.set_points, control.set_points, V0);
  buses = SimulationIndices(std::move(control.types));
  return std::move(control.regulated_bus);
}

void hold_reference(const NumericalCircuit& island, arma::uword bus, const arma::uvec& area, arma::cx_vec& V0) {
  const std::complex<double> given = island.bus_data.Vbus[bus];
  // One factor for the whole area keeps the angle differences within it: with 0.1 rad given and
  // 0.3 in V0, all turn by -0.2. This has to precede the assignment below, which would make the
  // difference zero.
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
  // Without a new slack bus the set points in V0 still hold.
  if (given == before.given_types) return;
  take_new_set_points(before.set_points, find_bus_control(island, given).set_points, V0);
}

}  // namespace zelk

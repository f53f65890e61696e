/*
 * Judges for each load whether its area can feed it, and adds up the demand of those whose supply
 * has worsened. Power on offer and power wanted are summed per bus, then compared per area, and
 * each load takes the verdict of its bus. After a power flow, collapsed voltages and lowered loads
 * override that verdict. Two such lists, compared load by load, give the MW that the warning
 * names.
 */
#include "engine/simulations/investments/supply.hpp"

#include <algorithm>
#include <complex>

#include "engine/core/format.hpp"
#include "engine/core/logger.hpp"
#include "engine/simulations/power_flow/odd_place.hpp"

namespace zelk {

namespace {

/// MW at nominal voltage. Feeding in counts negative.
double demand(const LoadData& loads, std::size_t i) { return (loads.S[i] + loads.I[i] + loads.Y[i]).real(); }

// An active load that feeds in is no customer: `available_power` counts it as a source instead.
bool is_customer(const LoadData& loads, std::size_t i) { return loads.active[i] && demand(loads, i) > 0.0; }

/// What the sources at each bus can deliver.
arma::vec available_power(const NumericalCircuit& circuit) {
  constexpr double any = 1e20;  // of a neighbouring grid
  arma::vec power(circuit.bus_data.nbus);
  const auto add = [&](arma::sword bus, double P) {
    if (bus >= 0) power(bus) += P;
  };
  const auto add_units = [&](const GeneratorData& units) {
    for (std::size_t i = 0; i < units.nelm; ++i) {
      // A given power above `pmax` counts in full, and a unit with only negative values adds 0, so
      // that it takes nothing from the others.
      if (units.active[i]) add(units.bus_idx[i], std::max({units.pmax[i], units.p[i], 0.0}));
    }
  };
  add_units(circuit.generator_data);
  add_units(circuit.battery_data);
  const LoadData& loads = circuit.load_data;
  for (std::size_t i = 0; i < loads.nelm; ++i) {
    // One controllable load makes its area strong enough for whatever is wanted there.
    if (loads.active[i]) add(loads.bus_idx[i], loads.controllable[i] ? any : std::max(-demand(loads, i), 0.0));
  }
  return power;
}

arma::vec wanted_power(const NumericalCircuit& circuit) {
  const LoadData& loads = circuit.load_data;
  arma::vec power(circuit.bus_data.nbus);
  for (std::size_t i = 0; i < loads.nelm; ++i) {
    if (is_customer(loads, i)) power(loads.bus_idx[i]) += demand(loads, i);
  }
  return power;
}

std::vector<Supply> supply_of_buses(const NumericalCircuit& circuit) {
  const BusData& buses = circuit.bus_data;
  const arma::vec available = available_power(circuit);
  const arma::vec wanted = wanted_power(circuit);
  // A bus that belongs to no area keeps None.
  std::vector<Supply> supply(buses.nbus, Supply::None);
  for (const arma::uvec& area : find_islands(circuit.get_adjacency(true), buses.active)) {
    const auto is_slack = [&](arma::uword bus) { return buses.bus_types[bus] == BusMode::Slack; };
    const double most = arma::accu(available.elem(area));
    Supply of_area = Supply::Full;
    // With 30 MW wanted, 20 MW on offer is TooWeak and 0 MW is None. An area that wants nothing is
    // Full even without a source, as 0 < 0 fails.
    if (std::ranges::none_of(area, is_slack) && most < arma::accu(wanted.elem(area))) {
      of_area = most > 0.0 ? Supply::TooWeak : Supply::None;
    }
    for (const arma::uword bus : area) supply[bus] = of_area;
  }
  return supply;
}

}  // namespace

std::vector<Supply> find_supply(const NumericalCircuit& circuit) {
  const LoadData& loads = circuit.load_data;
  const std::vector<Supply> of_bus = supply_of_buses(circuit);
  // Loads that are no customers stay Full, which `lost_supply` can't count as a loss.
  std::vector<Supply> supply(loads.nelm, Supply::Full);
  for (std::size_t i = 0; i < loads.nelm; ++i) {
    if (is_customer(loads, i)) supply[i] = of_bus[static_cast<std::size_t>(loads.bus_idx[i])];
  }
  return supply;
}

std::vector<Supply> find_supply(const NumericalCircuit& circuit, const NumericPowerFlowResults& results) {
  const LoadData& loads = circuit.load_data;
  const LoadData& served = results.after_controls(circuit.load_data);
  std::vector<Supply> supply = find_supply(circuit);
  const arma::uvec has_collapsed = arma::abs(results.V) < lowest_voltages(circuit.bus_data);
  for (std::size_t i = 0; i < loads.nelm; ++i) {
    if (!is_customer(loads, i)) continue;
    const bool is_lowered = demand(served, i) < demand(loads, i);
    if (is_lowered || has_collapsed[loads.bus_idx[i]]) supply[i] = Supply::None;
  }
  return supply;
}

double lost_supply(const NumericalCircuit& circuit, const std::vector<Supply>& supply,
                   const std::vector<Supply>& given) {
  double lost = 0.0;
  for (std::size_t i = 0; i < supply.size(); ++i) {
    // A 5 MW load that goes from Full to TooWeak adds its whole 5 MW, while one that improves
    // takes nothing off.
    if (supply[i] < given[i]) lost += demand(circuit.load_data, i);
  }
  return lost;
}

void warn_of_lost_supply(Logger& logger, const std::string& combination, double lost, std::uint64_t t) {
  logger.add_warning("Customers would be cut off", combination, zelk::format("{:.3f} MW at time step {}", lost, t));
}

}  // namespace zelk

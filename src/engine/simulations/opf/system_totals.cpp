/*
 * Derives the system values of a step from those of its units. The associations are turned into
 * sparse matrices once for a grid, so that a step costs only a few matrix products.
 * `add_up_system` reads the power and cost columns of the step and must run after they are filled.
 */
#include "engine/simulations/opf/system_totals.hpp"

#include <cmath>
#include <stdexcept>
#include <unordered_map>

#include "engine/core/notes.hpp"
#include "engine/devices/generator.hpp"

namespace zelk {

namespace {

template <typename Record, typename Unit, typename Base>
arma::sp_mat make_shares(const DeviceList<Record>& records, const DeviceList<Unit>& units,
                         Associations Base::* associations) {
  std::unordered_map<std::string, arma::uword> position;
  // The size is read before the insertion, so the records get rows 0, 1, 2 in their order. This
  // relies on distinct idtags.
  for (const auto& record : records) position.emplace(record->idtag, position.size());
  arma::sp_mat shares(records.size(), units.size());
  for (std::size_t i = 0; i < units.size(); ++i) {
    for (const auto& [idtag, association] : ((*units[i]).*associations).data()) {
      const auto found = position.find(association.get_api_object_idtag());
      if (found == position.end()) {  // Promise: "map::at"
        throw Noted(std::out_of_range("map::at"), units[i]->name + " names a record that the grid does not have");
      }
      shares(found->second, i) = association.value;
    }
  }
  return shares;
}

// A single NaN or infinite cost would otherwise spoil the total of the whole grid.
double finite_sum(const arma::subview_col<double>& values) {
  double sum = 0.0;
  for (const double value : values) {
    if (std::isfinite(value)) sum += value;
  }
  return sum;
}

}  // namespace

UnitAssociations::UnitAssociations(const MultiCircuit& grid)
    : fuels(make_shares(grid.fuels, grid.generators, &Generator::fuels)),
      emissions(make_shares(grid.emission_gases, grid.generators, &Generator::emissions)),
      technologies(make_shares(grid.technologies, grid.generators, &Generator::technologies)),
      battery_technologies(make_shares(grid.technologies, grid.batteries, &Battery::technologies)) {}

void add_up_system(const UnitAssociations& associations, OptimalPowerFlowResults& results, std::size_t t) {
  const arma::vec P = results.generator_power.col(t);
  results.system_fuel.col(t) = associations.fuels * P;
  results.system_emissions.col(t) = associations.emissions * P;
  results.power_by_technology.col(t) =
      associations.technologies * P + associations.battery_technologies * arma::vec(results.battery_power.col(t));
  const double cost = finite_sum(results.generator_cost.col(t)) + finite_sum(results.load_shedding_cost.col(t));
  // MW held for an hour are as many MWh, so cost per hour over this sum is a price per MWh.
  // Generators costing 4500 and shed load costing 500 at 100 MW give 50.
  const double energy = finite_sum(results.generator_power.col(t));
  results.system_total_energy_cost[t] = cost;
  results.system_energy_cost[t] = energy == 0.0 ? 0.0 : cost / energy;
}

}  // namespace zelk

// At a price just above that of order k, the simple orders of a zone and period supply on balance
//
//     c_k = sum_(i <= k) power_i - sum_buys power_i          with the orders in ascending order of price
//
// as the price climbs over an order, it either begins to sell or ceases to buy. What the zone exports and what all
// other orders buy, less what they sell, is between two limits, and that is what the simple orders supply. Where c_k is
// below both, order k is passed by the price for certain, and where c_(k-1) is above both, for certain not.

#include "engine/simulations/clearing/settled_orders.hpp"

#include <algorithm>
#include <cmath>
#include <vector>

namespace zelk::clearing {

namespace {

struct Zone {
  std::vector<std::size_t> simple_orders;
  double bought = 0.0;  // by them
  double power = 0.0;   // of all orders
  double least_supply = 0.0;
  double most_supply = 0.0;
};

std::vector<Zone> zones_of(const ClearingInput& input) {
  std::vector<Zone> zones(2 * input.n_periods());
  for (std::size_t p = 0; p < input.n_periods(); ++p) {
    zones[2 * p].least_supply = input.import_cap[p] + input.france_fixed[p];
    zones[2 * p].most_supply = input.export_cap[p] + input.france_fixed[p];
    zones[2 * p + 1].least_supply = -input.export_cap[p];
    zones[2 * p + 1].most_supply = -input.import_cap[p];
  }
  for (std::size_t i = 0; i < input.n_orders(); ++i) {
    if (input.zone[i] > 1) continue;
    Zone& zone = zones[2 * static_cast<std::size_t>(input.period_idx[i]) + static_cast<std::size_t>(input.zone[i])];
    zone.power += std::abs(input.power[i]);
    const double bought = input.is_sell[i] ? -input.power[i] : input.power[i];
    if (input.block_idx[i] < 0 && input.sco_idx[i] < 0 && input.power[i] >= 0.0) {
      zone.simple_orders.push_back(i);
      zone.bought += std::max(bought, 0.0);
    } else {
      zone.least_supply += std::min(bought, 0.0);
      zone.most_supply += std::max(bought, 0.0);
    }
  }
  return zones;
}

}  // namespace

std::vector<SettledOrder> settled_orders(const ClearingInput& input) {
  std::vector<SettledOrder> settled;
  for (Zone& zone : zones_of(input)) {
    std::ranges::stable_sort(zone.simple_orders, {}, [&](std::size_t i) { return input.price[i]; });
    const double noise = rounding * zone.power;
    double supply = -zone.bought;
    for (const std::size_t i : zone.simple_orders) {
      const double supply_before = supply;
      supply += input.power[i];
      const bool is_passed = supply < zone.least_supply - noise;
      const bool is_not_reached = supply_before > zone.most_supply + noise;
      const bool is_sell = input.is_sell[i] != 0;
      if (is_passed || is_not_reached) settled.push_back({i, is_passed == is_sell ? 1.0 : 0.0});
    }
  }
  return settled;
}

}  // namespace zelk::clearing

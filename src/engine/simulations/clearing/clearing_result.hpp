#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "engine/simulations/clearing/clearing_input.hpp"

namespace zelk::clearing {

/// How a market was cleared. Without `optimal` there are neither prices nor shares: `status` says why.
///
/// Paradoxical orders are counted as in `ClearingInput::n_par`: complex orders first, then blocks.
struct ClearingResult {
  bool optimal = false;
  std::string status;             // the solver's words
  double welfare = 0.0;           // value of what is bought, less the cost of what is sold and the fixed terms, per dt
  std::vector<double> prices_es;  // of zone 0 in each period; NaN where it has no orders
  std::vector<double> prices_pt;  // of zone 1
  std::vector<double> flow;       // from zone 0 to zone 1 in each period
  std::vector<double> ratio;      // accepted share of each order
  std::vector<double> paradox_net;    // income of each paradoxical order, less its costs and fixed term
  std::vector<double> paradox_ratio;  // the same, per unit of energy
  std::vector<double> paradox_energy;
  std::vector<std::uint8_t> paradox_cleared;
  bool income_ok = false;  // no paradoxical order loses more than 1
  std::int32_t n_losers = 0;
  double t_milp_s = 0.0;
  double t_lp_s = 0.0;
};

/// The paradoxical order that the income of an order counts for: of a sell order its complex order if that has an
/// income condition, else its block; else -1.
std::int64_t paradox_index(const ClearingInput& input, std::size_t order);

/// The price at which an order trades.
double market_price(const ClearingInput& input, const ClearingResult& result, std::size_t order);

/// What a paradoxical order sells.
struct Sales {
  double revenue = 0.0;
  double cost = 0.0;
  double energy = 0.0;

  void add(double sold, double market_price, double limit_price);
  /// What the paradoxical order g is left with.
  double net(const ClearingInput& input, std::size_t g) const;
};

/// Fills in the paradoxical orders' incomes from the prices and shares.
void check_income(const ClearingInput& input, ClearingResult& result);

}  // namespace zelk::clearing

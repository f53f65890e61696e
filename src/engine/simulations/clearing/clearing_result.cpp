/*
 * Turns the prices and shares of a cleared market into a profit or loss for each paradoxical
 * order. `check_income` books every sale under the index from `paradox_index`, at the price from
 * `market_price`, then nets each account. Shares and prices must be filled in first; it can run
 * again after new prices, since it resets what it writes.
 */
#include "engine/simulations/clearing/clearing_result.hpp"

#include <cmath>

namespace zelk::clearing {

std::int64_t paradox_index(const ClearingInput& input, std::size_t order) {
  if (!input.is_sell[order]) return -1;
  const std::int32_t sco = input.sco_idx[order];
  const std::int32_t block = input.block_idx[order];
  if (sco >= 0 && input.sco_mic[static_cast<std::size_t>(sco)] > 0.0) return sco;
  // With 3 complex orders, block 2 gets index 5.
  return block >= 0 ? static_cast<std::int64_t>(input.n_sco()) + block : -1;
}

double market_price(const ClearingInput& input, const ClearingResult& result, std::size_t order) {
  if (input.zone[order] > 1) return 0.0;
  const auto& prices = input.zone[order] == 0 ? result.prices_es : result.prices_pt;
  const double price = prices[static_cast<std::size_t>(input.period_idx[order])];
  // A NaN would spread through the sums and make both loss tests false.
  return std::isnan(price) ? 0.0 : price;
}

void Sales::add(double sold, double market_price, double limit_price) {
  revenue += market_price * sold;
  cost += limit_price * sold;
  energy += sold;
}

double Sales::net(const ClearingInput& input, std::size_t g) const {
  // The fixed term counts in full, however small the accepted share.
  return revenue - cost - (g < input.n_sco() ? input.sco_mic[g] : 0.0);
}

void check_income(const ClearingInput& input, ClearingResult& result) {
  constexpr double accepted_loss = 1.0;  // Promise: `income_ok` goes by it
  std::vector<Sales> sales(input.n_par());
  result.paradox_cleared.assign(input.n_par(), 0);
  for (std::size_t i = 0; i < input.n_orders(); ++i) {
    const std::int64_t g = paradox_index(input, i);
    const double sold = result.ratio[i] * input.power[i] * input.dt;
    // What is skipped stays uncleared, so the energy divided by below is above 0.
    if (g < 0 || sold <= rounding) continue;
    sales[static_cast<std::size_t>(g)].add(sold, market_price(input, result, i), input.price[i]);
    result.paradox_cleared[static_cast<std::size_t>(g)] = 1;
  }

  result.paradox_net.assign(input.n_par(), 0.0);
  result.paradox_ratio.assign(input.n_par(), 0.0);
  result.paradox_energy.assign(input.n_par(), 0.0);
  result.income_ok = true;
  result.n_losers = 0;
  for (std::size_t g = 0; g < input.n_par(); ++g) {
    if (!result.paradox_cleared[g]) continue;
    const double net = sales[g].net(input, g);
    result.paradox_net[g] = net;
    result.paradox_ratio[g] = net / sales[g].energy;
    result.paradox_energy[g] = sales[g].energy;
    if (net < 0.0) ++result.n_losers;
    // A net of -0.4 counts as a loser but leaves `income_ok` true.
    if (net < -accepted_loss) result.income_ok = false;
  }
}

}  // namespace zelk::clearing

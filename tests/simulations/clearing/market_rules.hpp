/*
 * Holds a clearing against the market rules by working out from the orders and their accepted
 * ratios what the result claims. check_market is the entry: it insists on a cleared market first,
 * since the other checks read its ratios, flows and prices. A ratio is the accepted share of an
 * order's power, and bought turns it into signed MW for both the balances and the welfare. Prices
 * and flows are taken from the result and tested for whether another trade would pay.
 */
#pragma once

#include <doctest/doctest.h>

#include <algorithm>
#include <cmath>
#include <map>

#include "engine/simulations/clearing/heuristic.hpp"

namespace zelk::clearing {

namespace market_rules {

// Tolerance for power, prices and shares alike. A hundredth of it, 1e-6, is the limit above which
// a block or complex order counts as accepted.
constexpr double eps = 1e-4;

/// Power that an order takes from its zone.
inline double bought(const ClearingInput& input, const ClearingResult& result, std::size_t i) {
  return (input.is_sell[i] ? -1.0 : 1.0) * result.ratio[i] * input.power[i];
}

inline void check_balances(const ClearingInput& input, const ClearingResult& result) {
  for (std::size_t p = 0; p < input.n_periods(); ++p) {
    // Both sums must come to zero. If zone 0 sells 50 and buys 20 while france_fixed is 0, the
    // flow is 30 and zone 1 has to buy 30 net.
    double balance[] = {result.flow[p] + input.france_fixed[p], -result.flow[p]};
    for (std::size_t i = 0; i < input.n_orders(); ++i) {
      // The array has entries for zones 0 and 1 only, so orders of higher zones must not reach it.
      if (input.zone[i] > 1 || input.period_idx[i] != static_cast<std::int32_t>(p)) continue;
      balance[input.zone[i]] += bought(input, result, i);
    }
    CHECK(std::abs(balance[0]) < eps);
    CHECK(std::abs(balance[1]) < eps);
    CHECK(result.flow[p] >= input.import_cap[p] - eps);
    CHECK(result.flow[p] <= input.export_cap[p] + eps);
  }
}

inline void check_blocks(const ClearingInput& input, const Candidate& allowed, const ClearingResult& result) {
  std::map<std::int32_t, double> groups;
  for (std::size_t b = 0; b < input.n_blocks(); ++b) {
    const auto first = std::ranges::find(input.block_idx, static_cast<std::int32_t>(b));
    // A block without orders has no share to test.
    if (first == input.block_idx.end()) continue;
    const double share = result.ratio[static_cast<std::size_t>(first - input.block_idx.begin())];
    for (std::size_t i = 0; i < input.n_orders(); ++i) {
      if (input.block_idx[i] == static_cast<std::int32_t>(b)) CHECK(result.ratio[i] == share);
    }
    const bool is_taken = share > eps / 100;
    // With a block_mar of 0.5, shares of 0 and of 0.5 to 1 pass, while 0.2 fails.
    CHECK((!is_taken || (allowed.block_allowed[b] && share >= input.block_mar[b] - eps)));
    // Shares add up within a group: 0.6 and 0.4 go together, two whole blocks do not.
    if (input.block_excl_group[b] >= 0) groups[input.block_excl_group[b]] += share;
  }
  for (const auto& [group, share] : groups) CHECK(share <= 1.0 + eps);
}

inline void check_complex_orders(const ClearingInput& input, const Candidate& allowed, const ClearingResult& result) {
  for (std::size_t k = 0; k < input.n_sco(); ++k) {
    double accepted = 0.0;
    std::map<std::int32_t, double> power, least;
    for (std::size_t i = 0; i < input.n_orders(); ++i) {
      if (input.sco_idx[i] != static_cast<std::int32_t>(k)) continue;
      accepted += result.ratio[i];
      power[input.period_idx[i]] += result.ratio[i] * input.power[i];
      // Orders that sell nothing count here as well. With a mav of 10 and one of 25 in the same
      // period, the complex order has to sell 25 there in total.
      least[input.period_idx[i]] = std::max(least[input.period_idx[i]], input.mav[i]);
    }
    if (accepted <= eps / 100) continue;
    // Permission matters only where sco_mic is positive.
    CHECK((allowed.sco_allowed[k] || input.sco_mic[k] <= 0.0));
    for (const auto& [period, sold] : power) CHECK(sold >= least[period] - eps);
  }
}

inline void check_prices(const ClearingInput& input, const ClearingResult& result) {
  for (std::size_t i = 0; i < input.n_orders(); ++i) {
    // Blocks and complex orders may be refused at a price that suits them, so this rule binds
    // simple orders only. Without power a ratio says nothing.
    if (input.block_idx[i] >= 0 || input.sco_idx[i] >= 0 || input.power[i] == 0.0) continue;
    // At a price of 40 a seller at 30 and a buyer at 50 both gain 10, so both must be taken whole.
    // At a loss nothing may be taken, and within eps of zero any share passes.
    const double gain = (input.is_sell[i] ? 1.0 : -1.0) * (market_price(input, result, i) - input.price[i]);
    CAPTURE(i);
    CHECK((gain < eps || result.ratio[i] > 1.0 - eps));
    CHECK((gain > -eps || result.ratio[i] < eps));
  }
  for (std::size_t p = 0; p < input.n_periods(); ++p) {
    const double gain = result.prices_pt[p] - result.prices_es[p];
    // Comparisons with NaN are false, so the flow would otherwise have to sit at both limits at
    // once.
    if (std::isnan(gain)) continue;
    // A higher price in pt draws flow until the export limit stops it, a lower one until the
    // import limit does.
    CHECK((gain < eps || result.flow[p] > input.export_cap[p] - eps));
    CHECK((gain > -eps || result.flow[p] < input.import_cap[p] + eps));
  }
}

inline void check_incomes(const ClearingInput& input, const ClearingResult& result) {
  std::vector<double> income(input.n_par(), 0.0);
  for (std::size_t i = 0; i < input.n_orders(); ++i) {
    const std::int32_t sco = input.sco_idx[i];
    // An order in both counts for its complex order if that has a positive sco_mic, otherwise for
    // its block, so no income is counted twice.
    const bool counts_for_sco = sco >= 0 && input.sco_mic[static_cast<std::size_t>(sco)] > 0.0;
    if (!input.is_sell[i] || (!counts_for_sco && input.block_idx[i] < 0)) continue;
    // Complex orders come first and blocks after them: with 3 complex orders, block 1 has entry 4.
    const std::size_t g =
        static_cast<std::size_t>(counts_for_sco ? sco : static_cast<std::int32_t>(input.n_sco()) + input.block_idx[i]);
    income[g] += (market_price(input, result, i) - input.price[i]) * result.ratio[i] * input.power[i] * input.dt;
  }
  int losers = 0;
  bool is_ok = true;
  for (std::size_t g = 0; g < income.size(); ++g) {
    if (!result.paradox_cleared[g]) continue;
    // The required income is deducted once, after the margins of all orders have been added up.
    if (g < input.n_sco()) income[g] -= input.sco_mic[g];
    CHECK(result.paradox_net[g] == doctest::Approx(income[g]).epsilon(1e-6));
    losers += result.paradox_net[g] < 0.0;
    // A loss of up to 1 makes a loser but leaves income_ok true, as with a net of -0.5.
    is_ok = is_ok && result.paradox_net[g] >= -1.0;
  }
  CHECK(result.n_losers == losers);
  CHECK(result.income_ok == is_ok);
}

inline double welfare_of(const ClearingInput& input, const ClearingResult& result) {
  double welfare = 0.0;
  std::vector<bool> is_taken(input.n_sco());
  for (std::size_t i = 0; i < input.n_orders(); ++i) {
    welfare += bought(input, result, i) * input.price[i];
    if (input.sco_idx[i] >= 0 && result.ratio[i] > eps / 100)
      is_taken[static_cast<std::size_t>(input.sco_idx[i])] = true;
  }
  for (std::size_t k = 0; k < input.n_sco(); ++k) {
    // The sum above is power times price without dt, so the required income is divided by dt to
    // match: 100 at a dt of 0.25 costs 400, once for the whole complex order.
    if (is_taken[k]) welfare -= std::max(input.sco_mic[k], 0.0) / input.dt;
  }
  return welfare;
}

}  // namespace market_rules

/// Holds a clearing against the rules of the market: what is bought is sold or exchanged, blocks and complex orders are
/// accepted as a whole, and at the prices found nobody with a simple order, nor the exchange, would rather trade
/// otherwise.
inline void check_market(const ClearingInput& input, const Candidate& allowed, const ClearingResult& result) {
  using namespace market_rules;
  // Ends the test case here, before the checks below index into the arrays of a market that was
  // not cleared.
  REQUIRE(result.optimal);
  for (const double share : result.ratio) CHECK((share >= -eps && share <= 1.0 + eps));
  check_balances(input, result);
  check_blocks(input, allowed, result);
  check_complex_orders(input, allowed, result);
  check_prices(input, result);
  check_incomes(input, result);
  CHECK(result.welfare == doctest::Approx(welfare_of(input, result)).epsilon(1e-5));
}

}  // namespace zelk::clearing

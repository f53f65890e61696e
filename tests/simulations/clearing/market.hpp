/*
 * Builds order books for the clearing tests. Orders, blocks and periods are written as short
 * aggregates, and market spreads them over the parallel arrays of a ClearingInput, where an order
 * refers to its block, complex order and period by index. random_market draws such lists from a
 * seed and sends them through market too. all_allowed supplies the matching candidate that permits
 * or forbids everything at once.
 */
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <random>
#include <vector>

#include "engine/simulations/clearing/heuristic.hpp"

namespace zelk::clearing {

// Tests fill this by position, so the order of the fields matters. With both block and sco at -1
// it is a simple order.
struct Order {
  bool is_sell;
  double price;
  double power;
  std::int32_t zone = 0;
  std::int32_t period = 0;
  std::int32_t block = -1;
  std::int32_t sco = -1;
  // Least power that the complex order sells in this period once accepted; where its orders
  // differ, the largest value counts.
  double mav = 0.0;
};

struct Block {
  // Smallest share that may be accepted: 1.0 means all or nothing, 0.3 anything from 0.3 up.
  double mar = 1.0;
  // Blocks with the same number share an acceptance of 1.0 at most; -1 means no group.
  std::int32_t group = -1;
};

// import and export_ are the lower and upper limit of the flow from zone 0 to zone 1, so import is
// zero or negative, as in -40 to 40. france is a fixed amount that zone 0 gives up.
struct Exchange {
  double import = 0.0;
  double export_ = 0.0;
  double france = 0.0;
};

/// An order book with one period for each exchange.
inline ClearingInput market(const std::vector<Order>& orders, const std::vector<Block>& blocks = {},
                            const std::vector<double>& mic = {}, const std::vector<Exchange>& periods = {{}}) {
  ClearingInput input;
  for (const Order& order : orders) {
    input.period_idx.push_back(order.period);
    input.zone.push_back(order.zone);
    input.is_sell.push_back(order.is_sell);
    input.price.push_back(order.price);
    input.power.push_back(order.power);
    input.mav.push_back(order.mav);
    input.block_idx.push_back(order.block);
    input.sco_idx.push_back(order.sco);
  }
  for (const Block& block : blocks) {
    input.block_mar.push_back(block.mar);
    input.block_excl_group.push_back(block.group);
    // The highest number decides, so groups 0 and 2 make 3, and a block with -1 adds none.
    input.n_excl_groups = std::max(input.n_excl_groups, block.group + 1);
  }
  input.sco_mic = mic;
  for (const Exchange& exchange : periods) {
    input.periods.push_back(static_cast<std::int32_t>(input.periods.size()));
    input.import_cap.push_back(exchange.import);
    input.export_cap.push_back(exchange.export_);
    input.france_fixed.push_back(exchange.france);
  }
  return input;
}

/// A book of a few orders of all kinds, another one for each seed.
inline ClearingInput random_market(std::uint64_t seed) {
  std::mt19937_64 random(seed);
  // n has to be at least 1, since it is the divisor.
  const auto below = [&](int n) { return static_cast<int>(random() % static_cast<std::uint64_t>(n)); };
  const bool has_round_numbers = below(2) == 0;  // then many prices are equal
  const auto number = [&](double lowest, double highest) {
    // The upper 53 bits times 2^-53 give a fraction from 0 up to, but not including, 1.
    const double x = lowest + (highest - lowest) * static_cast<double>(random() >> 11) * 0x1p-53;
    return has_round_numbers ? std::round(x) : x;
  };

  const int n_periods = 1 + below(3);
  std::vector<Exchange> periods;
  for (int p = 0; p < n_periods; ++p) {
    periods.push_back({-number(0, 40), number(0, 40), below(4) == 0 ? number(-20, 20) : 0.0});
  }
  std::vector<Block> blocks;
  // The count is drawn once and gives 0 to 4 blocks. below(3) - 1 puts a block in group 0, in
  // group 1 or in none.
  for (int b = below(5); b > 0; --b) blocks.push_back({below(3) == 0 ? 0.1 * below(10) : 1.0, below(3) - 1});
  std::vector<double> mic;
  // A negative amount sets no condition on income, so such a complex order is not paradoxical.
  for (int k = below(4); k > 0; --k) mic.push_back(below(3) == 0 ? -number(0, 100) : number(0, 1000));

  std::vector<Order> orders;
  const auto add = [&](bool is_sell, std::int32_t block, std::int32_t sco) {
    const double price = is_sell ? number(0, 70) : number(20, 100);
    const double power = number(1, 50);
    // About one order in forty lies in zone 2, which check_balances leaves out.
    const std::int32_t zone = below(40) == 0 ? 2 : below(2);
    orders.push_back({is_sell, price, power, zone, below(n_periods), block, sco, below(2) * number(0, power)});
  };
  for (int i = below(30); i > 0; --i) add(below(2) == 0, -1, -1);
  for (std::size_t b = 0; b < blocks.size(); ++b) {
    const bool is_sell = below(5) > 0;
    // Counting down to 0 inclusive gives each block at least one order.
    for (int i = below(4); i >= 0; --i) add(is_sell, static_cast<std::int32_t>(b), -1);
  }
  for (std::size_t k = 0; k < mic.size(); ++k) {
    for (int i = below(5); i >= 0; --i) {
      // An order can belong to a block and a complex order at once, and then both rules bind the
      // same ratio.
      const bool is_in_block = !blocks.empty() && below(12) == 0;
      add(true, is_in_block ? below(static_cast<int>(blocks.size())) : -1, static_cast<std::int32_t>(k));
    }
  }
  std::ranges::shuffle(orders, random);
  ClearingInput input = market(orders, blocks, mic, periods);
  input.dt = below(2) == 0 ? 1.0 : 0.25;
  return input;
}

/// Every paradoxical order allowed, or none.
inline Candidate all_allowed(const ClearingInput& input, bool allowed = true) {
  return {std::vector<std::uint8_t>(input.n_sco(), allowed), std::vector<std::uint8_t>(input.n_blocks(), allowed)};
}

}  // namespace zelk::clearing

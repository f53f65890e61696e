#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

namespace zelk::clearing {

inline constexpr double rounding = 1e-9;  // of shares, and of sums of power or money as a share of them

/// The order book of a market: sell and buy orders of some periods in two bidding zones, 0 and 1, that one exchange
/// links. Prices are per unit of energy.
///
/// Orders stand alone or belong to a block, whose orders are all accepted to the same share, or to a complex order,
/// which is taken or left with all its orders. Orders of zone 2 and above trade at price 0 and balance nowhere.
struct ClearingInput {
  // One entry an order.
  std::vector<std::int32_t> period_idx;
  std::vector<std::int32_t> zone;
  std::vector<std::uint8_t> is_sell;
  std::vector<double> price;            // the limit
  std::vector<double> power;            // when fully accepted
  std::vector<double> mav;              // power that the complex order needs in this period once it is taken
  std::vector<std::int32_t> block_idx;  // negative: none
  std::vector<std::int32_t> sco_idx;    // negative: none

  // One entry a block.
  std::vector<double> block_mar;               // least share of an accepted block
  std::vector<std::int32_t> block_excl_group;  // the shares of a group's blocks sum to 1 at most; negative: none

  // One entry a complex order.
  std::vector<double> sco_mic;  // fixed term that its income must cover; from 0 down it has no income condition

  // One entry a period.
  std::vector<std::int32_t> periods;
  std::vector<double> import_cap;    // least flow from zone 0 to zone 1: an import is negative
  std::vector<double> export_cap;    // largest flow from zone 0 to zone 1
  std::vector<double> france_fixed;  // zone 0 exports it to an area beyond the market

  double dt = 1.0;  // length of a period
  std::int32_t n_excl_groups = 0;

  std::size_t n_orders() const { return price.size(); }
  std::size_t n_blocks() const { return block_mar.size(); }
  std::size_t n_sco() const { return sco_mic.size(); }
  std::size_t n_periods() const { return periods.size(); }
  /// Complex orders, then blocks: the orders that can be accepted at a loss, and left at a profit.
  std::size_t n_par() const { return n_sco() + n_blocks(); }
};

/// Throws std::invalid_argument that names the array whose length, index or number is wrong.
void check(const ClearingInput& input);

}  // namespace zelk::clearing

/*
 * Refuses input that can't be worked with: the first fault found throws std::invalid_argument with
 * the name of the field, and input that passes comes back unchanged. The checks build on each
 * other. Lengths come first, since later loops read several arrays at the same position, then
 * indices, then single numbers, and last the products and quotients made from them.
 */
#include "engine/simulations/clearing/clearing_input.hpp"

#include <algorithm>
#include <cmath>
#include <stdexcept>

#include "engine/core/format.hpp"

namespace zelk::clearing {

namespace {

template <typename T>
void check_length(const char* name, const std::vector<T>& values, std::size_t length, const char* owners) {
  if (values.size() == length) return;
  throw std::invalid_argument(
      zelk::format("{} has {} entries, but there are {} {}", name, values.size(), length, owners));
}

// For indices that must be there: check_indices alone would let a negative one through as none.
void check_not_negative(const char* name, const std::vector<std::int32_t>& indices) {
  for (std::size_t i = 0; i < indices.size(); ++i) {
    if (indices[i] < 0) throw std::invalid_argument(zelk::format("{}[{}] is negative: {}", name, i, indices[i]));
  }
}

/// A negative index means none.
void check_indices(const char* name, const std::vector<std::int32_t>& indices, std::size_t count, const char* owners) {
  for (std::size_t i = 0; i < indices.size(); ++i) {
    // The sign is tested before the cast, which would turn -1 into a huge number. With a count of
    // 3, -1 and 0 to 2 pass, and 3 throws.
    if (indices[i] < 0 || static_cast<std::size_t>(indices[i]) < count) continue;
    throw std::invalid_argument(zelk::format("{}[{}] is {}, but there are {} {}", name, i, indices[i], count, owners));
  }
}

void check_numbers(const char* name, const std::vector<double>& values, bool allows_infinity = false) {
  for (std::size_t i = 0; i < values.size(); ++i) {
    // NaN is refused even where infinity is allowed.
    if (std::isfinite(values[i]) || (allows_infinity && !std::isnan(values[i]))) continue;
    throw std::invalid_argument(zelk::format("{}[{}] is {}", name, i, values[i]));
  }
}

/// A block can't be accepted to more than all of itself.
void check_shares(const char* name, const std::vector<double>& shares) {
  for (std::size_t i = 0; i < shares.size(); ++i) {
    if (shares[i] <= 1.0 + rounding) continue;
    throw std::invalid_argument(zelk::format("{}[{}] is {}, but a share is 1 at most", name, i, shares[i]));
  }
}

/// Beyond, the values of others would vanish beside it.
void check_value(const char* name, std::size_t i, double value) {
  constexpr double most = 1e15;
  // Two finite factors can still overflow to infinity, which fails this comparison and throws, as
  // NaN would.
  if (std::abs(value) <= most) return;
  throw std::invalid_argument(zelk::format("{}[{}] makes a value of {}, more than can be compared", name, i, value));
}

}  // namespace

void check(const ClearingInput& input) {
  // Generic, because the arrays hold different types of elements.
  const auto of_orders = [&](const char* name, const auto& values) {
    check_length(name, values, input.n_orders(), "prices");
  };
  of_orders("period_idx", input.period_idx);
  of_orders("zone", input.zone);
  of_orders("is_sell", input.is_sell);
  of_orders("power", input.power);
  of_orders("mav", input.mav);
  of_orders("block_idx", input.block_idx);
  of_orders("sco_idx", input.sco_idx);
  check_length("block_excl_group", input.block_excl_group, input.n_blocks(), "blocks");
  check_length("import_cap", input.import_cap, input.n_periods(), "periods");
  check_length("export_cap", input.export_cap, input.n_periods(), "periods");
  check_length("france_fixed", input.france_fixed, input.n_periods(), "periods");

  check_not_negative("period_idx", input.period_idx);
  check_not_negative("zone", input.zone);
  check_indices("period_idx", input.period_idx, input.n_periods(), "periods");
  check_indices("block_idx", input.block_idx, input.n_blocks(), "blocks");
  check_indices("sco_idx", input.sco_idx, input.n_sco(), "complex orders");
  // A negative number of groups counts as 0. Cast as it is, it would become huge and let every
  // index pass.
  const auto n_groups = static_cast<std::size_t>(std::max(input.n_excl_groups, 0));
  check_indices("block_excl_group", input.block_excl_group, n_groups, "exclusive groups");

  check_numbers("price", input.price);
  check_numbers("power", input.power);
  check_numbers("mav", input.mav);
  check_numbers("block_mar", input.block_mar);
  check_shares("block_mar", input.block_mar);
  check_numbers("sco_mic", input.sco_mic);
  check_numbers("import_cap", input.import_cap, true);
  check_numbers("export_cap", input.export_cap, true);
  check_numbers("france_fixed", input.france_fixed);
  // Written as a negation so that NaN is caught too. This has to come before the division by dt
  // below.
  if (!(input.dt > 0.0) || !std::isfinite(input.dt)) {
    throw std::invalid_argument(zelk::format("dt is {}, but a period has a length", input.dt));
  }
  for (std::size_t i = 0; i < input.n_orders(); ++i) check_value("price", i, input.price[i] * input.power[i]);
  // A negative sco_mic counts as 0. The division can push a value over the limit: 5e14 at a dt of
  // 0.25 makes 2e15 and throws.
  for (std::size_t k = 0; k < input.n_sco(); ++k) check_value("sco_mic", k, std::max(input.sco_mic[k], 0.0) / input.dt);
}

}  // namespace zelk::clearing

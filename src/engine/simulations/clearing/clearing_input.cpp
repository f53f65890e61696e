#include "engine/simulations/clearing/clearing_input.hpp"

#include <cmath>
#include <format>
#include <stdexcept>

namespace zelk::clearing {

namespace {

template <typename T>
void check_length(const char* name, const std::vector<T>& values, std::size_t length, const char* owners) {
  if (values.size() == length) return;
  throw std::invalid_argument(
      std::format("{} has {} entries, but there are {} {}", name, values.size(), length, owners));
}

/// Indices below the lowest mean none where `allows_none`.
void check_indices(const char* name, const std::vector<std::int32_t>& values, std::size_t count, bool allows_none) {
  for (std::size_t i = 0; i < values.size(); ++i) {
    if (values[i] < 0 ? allows_none : static_cast<std::size_t>(values[i]) < count) continue;
    throw std::invalid_argument(std::format("{}[{}] is {}, but there are {}", name, i, values[i], count));
  }
}

void check_numbers(const char* name, const std::vector<double>& values, bool allows_infinity = false) {
  for (std::size_t i = 0; i < values.size(); ++i) {
    if (std::isfinite(values[i]) || (allows_infinity && !std::isnan(values[i]))) continue;
    throw std::invalid_argument(std::format("{}[{}] is {}", name, i, values[i]));
  }
}

}  // namespace

void check(const ClearingInput& input) {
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

  constexpr std::size_t any = 1UL << 31;
  check_indices("period_idx", input.period_idx, input.n_periods(), false);
  check_indices("zone", input.zone, any, false);
  check_indices("block_idx", input.block_idx, input.n_blocks(), true);
  check_indices("sco_idx", input.sco_idx, input.n_sco(), true);
  check_indices("block_excl_group", input.block_excl_group,
                input.n_excl_groups < 0 ? 0 : static_cast<std::size_t>(input.n_excl_groups), true);

  check_numbers("price", input.price);
  check_numbers("power", input.power);
  check_numbers("mav", input.mav);
  check_numbers("block_mar", input.block_mar);
  check_numbers("sco_mic", input.sco_mic);
  check_numbers("import_cap", input.import_cap, true);
  check_numbers("export_cap", input.export_cap, true);
  check_numbers("france_fixed", input.france_fixed);
  if (!(input.dt > 0.0) || !std::isfinite(input.dt)) {
    throw std::invalid_argument(std::format("dt is {}, but a period has a length", input.dt));
  }
}

}  // namespace zelk::clearing

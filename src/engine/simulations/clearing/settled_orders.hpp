#pragma once

#include "engine/simulations/clearing/clearing_input.hpp"

namespace zelk::clearing {

struct SettledOrder {
  std::size_t order;
  double share;  // 0 or 1
};

/// Simple orders so cheap or so dear that whatever becomes of the exchange, the blocks and the complex orders cannot
/// matter to them. The greatest welfare can be had with these shares, so that the solver need not look for them.
std::vector<SettledOrder> settled_orders(const ClearingInput& input);

}  // namespace zelk::clearing

#pragma once

#include <Highs.h>

#include <cstdint>
#include <vector>

#include "engine/simulations/clearing/clearing_input.hpp"

namespace zelk::clearing {

/// A market as a mixed-integer program, and where its decisions stand there.
struct ClearingProgram {
  std::int32_t n_cols = 0;
  std::vector<std::int32_t> col_of_order;  // accepted share; the orders of a block have one column
  std::vector<std::int32_t> block_ratio_col;
  std::vector<std::int32_t> block_accept_col;
  std::vector<std::int32_t> sco_accept_col;
  std::vector<std::int32_t> flow_col;
  std::int32_t first_int_col = 0;  // the integer columns follow one another
  std::int32_t n_int_cols = 0;
  std::vector<std::int32_t> balance_row;  // of period p and zone z at 2p + z; -1 where the zone has no orders
  std::vector<std::vector<std::size_t>> sco_orders;
  HighsLp lp;
};

ClearingProgram build_program(const ClearingInput& input);

}  // namespace zelk::clearing

#pragma once

#include <armadillo>
#include <deque>
#include <string>

#include "engine/grid/multi_circuit.hpp"

namespace zelk {

/// Where branches lie, as positions: of buses and areas in the lists of the grid, 0 where there is none.
struct BranchAreaInfo {
  std::deque<std::string> area_names;
  arma::uvec bus_area_indices;
  arma::uvec branch_F;
  arma::uvec branch_T;
  arma::uvec hvdc_F;
  arma::uvec hvdc_T;

  explicit BranchAreaInfo(const MultiCircuit& grid);
};

}  // namespace zelk

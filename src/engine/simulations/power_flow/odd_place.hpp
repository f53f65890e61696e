#pragma once

#include <optional>

#include "engine/compiler/numerical_circuit.hpp"

namespace zelk {

/// Why no grid runs at a state that balances: beyond such a voltage or angle more of it means less power, or a
/// flashover.
struct OddPlace {
  std::string what;
  std::string device;
  double value;
};

/// `V` has a row for each bus. The message calls its entries `node`.
std::optional<OddPlace> find_odd_place(const arma::cx_mat& V, const arma::vec& tap_angle,
                                       const NumericalCircuit& circuit, const std::string& node);

}  // namespace zelk

#pragma once

#include <optional>

#include "engine/compiler/numerical_circuit.hpp"

namespace zelk {

/// Voltages of the buses, per unit, below which no grid runs, though its equations have such solutions too. Where the
/// nominal voltage of a DC grid is given from pole to pole, it runs at half of it.
inline arma::vec lowest_voltages(const BusData& buses) {
  return 0.5 - 0.25 * arma::conv_to<arma::vec>::from(buses.is_dc);
}

/// Whether a live bus has less.
inline bool has_collapsed(const BusData& buses, const arma::cx_vec& V) {
  return arma::any(arma::abs(V) < lowest_voltages(buses) && V != 0.0);
}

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

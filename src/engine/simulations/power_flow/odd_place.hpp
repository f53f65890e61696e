#pragma once

#include <optional>

#include "engine/compiler/numerical_circuit.hpp"

namespace zelk {

/// No grid runs at a lower one (per unit), though its equations have such solutions too. Where the nominal voltage of a
/// DC grid is given from pole to pole, it runs at half of it.
inline double lowest_ordinary_voltage(const BusData& buses, arma::uword bus) { return buses.is_dc[bus] ? 0.25 : 0.5; }

/// Whether a live bus has one.
bool has_collapsed(const BusData& buses, const arma::cx_vec& V);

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

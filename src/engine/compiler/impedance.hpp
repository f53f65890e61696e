#pragma once

#include <algorithm>
#include <cmath>

namespace zelk {

inline constexpr double reactance_of_a_wire = 1e-5;  // pu, as a new transformer has

/// Whether an impedance or admittance (pu) is none: devices hold 0 or 1e-20 then, or what rounding leaves between the
/// reactances of a transformer. Behind less than 1e-9 the voltages' own rounding would drive a current. What isn't
/// known (NaN) is one.
inline bool is_none(double real, double imaginary) { return std::abs(real) <= 1e-9 && std::abs(imaginary) <= 1e-9; }

/// Whether a branch makes one bus of two, as a closed switch does: it has no impedance, and nothing lies beside it.
template <typename Branch>
bool joins_buses(const Branch& branch) {
  double G = 0.0;
  if constexpr (requires { branch.G; }) G = branch.G;
  return is_none(branch.R, branch.X) && is_none(G, branch.B);
}

/// Whether a transformer with several windings does, as two of them do.
template <typename Transformer>
bool is_short_circuit(const Transformer& transformer) {
  return std::ranges::count_if(transformer.windings(), [](const auto& winding) {
           return winding && winding->bus_from && joins_buses(*winding);
         }) > 1;
}

}  // namespace zelk

#pragma once

#include <array>
#include <complex>
#include <cstdint>

namespace zelk {

/// Values between four conductors: the neutral at index 0, the phases a, b, c at 1 to 3.
using ConductorMatrix = std::array<std::array<std::complex<double>, 4>, 4>;

struct PhaseAdmittance {
  std::int64_t n = 4;
  ConductorMatrix Y{};
  std::array<std::int32_t, 4> phases{0, 1, 1, 1};
};

/// The phases' admittances that belong to a positive- and a zero-sequence value:
/// (2 y1 + y0) / 3 on the diagonal, (y0 - y1) / 3 elsewhere, no neutral conductor.
inline PhaseAdmittance sequence_to_phase(std::complex<double> y1, std::complex<double> y0) {
  PhaseAdmittance admittance;
  for (int i = 1; i < 4; ++i) {
    for (int k = 1; k < 4; ++k) admittance.Y[i][k] = i == k ? (2.0 * y1 + y0) / 3.0 : (y0 - y1) / 3.0;
  }
  return admittance;
}

}  // namespace zelk

#pragma once

#include <cmath>

namespace zelk {

/// Whether a branch has any: where there is none, devices hold 0 or 1e-20. What isn't known (NaN) is no short circuit.
inline bool has_impedance(double R, double X) { return !(std::abs(R) <= 1e-15 && std::abs(X) <= 1e-15); }

}  // namespace zelk

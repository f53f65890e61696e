#pragma once

#include <cmath>

#include "engine/simulations/power_flow/numeric_power_flow_results.hpp"

namespace zelk {

/// The power of a branch (MVA) at the end that carries more, positive from -> to. It is what a rating limits.
inline std::complex<double> flow_at_stronger_end(const NumericPowerFlowResults& results, std::size_t branch) {
  const std::complex<double> Sf = results.Sf[branch];
  const std::complex<double> St = results.St[branch];
  return std::abs(Sf) >= std::abs(St) ? Sf : -St;
}

}  // namespace zelk

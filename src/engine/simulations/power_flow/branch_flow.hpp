#pragma once

#include <cmath>

#include "engine/simulations/power_flow/numeric_power_flow_results.hpp"

namespace zelk {

/// What the rating of a branch limits: the power at the end that carries more, positive from -> to. `Sf` and `St` enter
/// the branch at its ends. Where they are equal, rounding doesn't decide whose active power it is: the from end counts.
inline std::complex<double> flow_at_stronger_end(std::complex<double> Sf, std::complex<double> St) {
  constexpr double rounding = 1e-9;
  return std::abs(St) > (1.0 + rounding) * std::abs(Sf) ? -St : Sf;
}

/// The same for a branch of a power flow (MVA).
inline std::complex<double> flow_at_stronger_end(const NumericPowerFlowResults& results, std::size_t branch) {
  return flow_at_stronger_end(results.Sf[branch], results.St[branch]);
}

/// The same for all of them.
inline arma::cx_vec flows_at_stronger_ends(const NumericPowerFlowResults& results) {
  arma::cx_vec flows(results.Sf.n_elem);
  for (std::size_t k = 0; k < flows.n_elem; ++k) flows[k] = flow_at_stronger_end(results, k);
  return flows;
}

}  // namespace zelk

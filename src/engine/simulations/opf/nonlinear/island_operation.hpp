#pragma once

#include <optional>

#include "engine/core/logger.hpp"
#include "engine/simulations/opf/nonlinear/nonlinear_opf_problem.hpp"

namespace zelk {

/// The cheapest operation of an island.
struct IslandOperation {
  OpfPoint point;
  OpfFlows flows;
  arma::vec prices;  // of each bus: what one more MWh there would cost
  bool converged = false;
};

/// Finds it. Where there is none, the log says what stands in its way, as far as one can tell. `S0` is the power that
/// enters at each bus of the whole circuit where the solver starts, per unit.
IslandOperation optimise_island(const NumericalCircuit& island, const OptimalPowerFlowOptions& options,
                                const std::optional<arma::cx_vec>& S0, Logger& logger);

}  // namespace zelk

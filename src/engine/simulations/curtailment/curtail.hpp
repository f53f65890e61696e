#pragma once

#include "engine/simulations/curtailment/curtailment_results.hpp"
#include "engine/simulations/curtailment/screening.hpp"

namespace zelk {

/// Relieves the branches of one time step. `shift` (MW, one entry a generator) is added to the generators' set points
/// and minimum powers first. Any number of threads may ask for steps, each with a compiler of its own, and have some
/// more share the outages.
CurtailmentResults curtail(const CurtailmentStudy& study, StepCompiler& compiler, std::size_t t,
                           const std::optional<arma::vec>& shift, unsigned n_threads);

}  // namespace zelk

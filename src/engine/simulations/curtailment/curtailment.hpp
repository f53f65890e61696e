#pragma once

// Curtailment takes generation back, and redispatches it, until no branch is overloaded: neither in the intact grid nor
// after the outage of any active contingency group. `solved` says that AC power flows of the new dispatch have shown
// it. Where that can't be reached, the dispatch is the one that was found to overload least, and the results' log names
// the branches that stay overloaded.

#include "engine/simulations/curtailment/curtailment_results.hpp"
#include "engine/simulations/curtailment/screening.hpp"

namespace zelk {

/// One time step. `shift` (MW, one entry a generator) is added to the generators' set points and minimum powers first.
/// Any number of threads may ask for steps, each with a compiler of its own, and have some more share the outages.
CurtailmentResults curtail(const CurtailmentStudy& study, StepCompiler& compiler, std::size_t t,
                           const std::optional<arma::vec>& shift, unsigned n_threads);

/// Answers for one time step after the other, each time for the grid as it then is.
class CurtailmentLinearComputer {
 public:
  /// Refers to the grid. The log of every answer goes on from `logger`.
  explicit CurtailmentLinearComputer(const MultiCircuit& grid, const CurtailmentOptions& options = {},
                                     const Logger& logger = {});

  /// `subir` (MW, one entry a generator) is added to the generators' set points and minimum powers first.
  CurtailmentResults solve_at(std::size_t t_idx, const std::optional<arma::vec>& subir = {}) const;

 private:
  const MultiCircuit& grid_;
  CurtailmentOptions options_;
  Logger logger_;
};

/// One time step. It may only be left out where the grid has no other.
CurtailmentResults single_snapshot_curtailment(const MultiCircuit& grid, std::optional<std::uint64_t> t_idx = {},
                                               const CurtailmentOptions& options = {},
                                               const std::optional<arma::vec>& subir = {}, const Logger& logger = {});

/// The given time steps, or all of them. Below 1 thread means the machine's default.
CurtailmentTimeSeriesResults timeseries_curtailment(const MultiCircuit& grid, const CurtailmentOptions& options = {},
                                                    int n_threads = 0,
                                                    const std::optional<std::vector<std::uint64_t>>& time_indices = {},
                                                    const std::optional<arma::vec>& subir = {},
                                                    const Logger& logger = {});

}  // namespace zelk

#pragma once

#include "engine/core/logger.hpp"
#include "engine/simulations/results/series.hpp"

namespace zelk {

std::vector<std::string> codes_of_generators(const MultiCircuit& grid);

/// The dispatch of one time step before and after curtailment, in MW, one entry a generator.
struct CurtailmentResults {
  std::uint64_t time_index = 0;
  double time_value = 0.0;
  std::vector<std::string> generator_codes;
  arma::vec initial_dispatched_p;
  arma::vec redispatched_p;
  arma::vec displacements;
  bool solved = false;  // no branch is overloaded in the new dispatch, nor after any outage
  std::uint64_t iterations_performed = 0;
  Logger logger;  // names what stays overloaded, and why
};

/// The same over the time steps of a grid. Steps that were not studied are zero.
struct CurtailmentTimeSeriesResults {
  arma::vec time_array;
  std::vector<std::string> generator_codes;
  arma::mat initial_dispatched_p;
  arma::mat redispatched_p;
  arma::mat displacements;
  arma::Col<std::int32_t> solved_values;
  arma::uvec iterations_performed;
  Logger logger;

  /// Of the number `studied` of the time steps: see `size_series`.
  CurtailmentTimeSeriesResults(const MultiCircuit& grid, std::size_t studied);

  void set_at(const CurtailmentResults& step, std::size_t t);

  static constexpr auto series() {
    using R = CurtailmentTimeSeriesResults;
    using S = CurtailmentResults;
    using G = CircuitSizes;
    return std::tuple{
        Series{"initial_dispatched_p", "generator_initial_p", &R::initial_dispatched_p, &G::ngen,
               "Power of each generator before curtailment (MW).", &S::initial_dispatched_p},
        Series{"redispatched_p", "generator_redispatched_p", &R::redispatched_p, &G::ngen,
               "Power of each generator after it (MW).", &S::redispatched_p},
        Series{"displacements", "generator_displacement", &R::displacements, &G::ngen,
               "What curtailment changes (MW): negative where less is generated.", &S::displacements},
    };
  }
};

}  // namespace zelk

#pragma once

#include "engine/core/logger.hpp"
#include "engine/simulations/power_flow/numeric_power_flow_results.hpp"
#include "engine/simulations/power_flow/numerical_methods/island_problem.hpp"
#include "engine/simulations/power_flow/power_flow_options.hpp"

namespace zelk {

/// One island, and what every attempt at solving it shares. The magnitudes of `V0` are the set points of the buses that
/// hold their voltage.
class IslandPowerFlow {
 public:
  /// Refers to all that it is given.
  IslandPowerFlow(const IslandProblem& problem, const LinkEnds& links, const PowerFlowOptions& options,
                  const arma::cx_vec& V0, Logger& logger)
      : problem_(problem), links_(links), options_(options), V0_(V0), logger_(logger) {}

  /// Solves with one method, controls included. An iterative one starts from the angles of V, and from its magnitudes
  /// where the voltage is free.
  NumericPowerFlowResults attempt(SolverType method, const arma::cx_vec& V);

  /// The voltages without load at the angles of the linear power flow, if that has a solution.
  std::optional<arma::cx_vec> linear_start() const;

 private:
  NumericPowerFlowResults solve(SolverType method, const arma::cx_vec& V);
  NumericPowerFlowResults solve_with_devices(SolverType method, const arma::cx_vec& V);
  NumericPowerFlowResults iterate(SolverType method, arma::cx_vec V, IslandProblem problem, Logger& logger) const;
  NumericPowerFlowResults solve_dc() const;
  NumericPowerFlowResults solve_linear_ac() const;
  NumericPowerFlowResults finish_linear(NumericPowerFlowResults results, const IslandProblem& problem,
                                        bool is_solved) const;
  NumericPowerFlowResults unsolved() const;
  arma::cx_vec with_set_points(arma::cx_vec V) const;
  template <typename Run>
  void share_slack(IslandProblem& problem, SettledControls& settled, Run&& run) const;

  const IslandProblem& problem_;
  const LinkEnds& links_;
  const PowerFlowOptions& options_;
  const arma::cx_vec& V0_;
  Logger& logger_;
};

/// Results of the circuit's size, nothing solved. `types` are those of its buses, with the slack buses that it chose.
NumericPowerFlowResults empty_results(const NumericalCircuit& circuit, const std::vector<BusMode>& types);

}  // namespace zelk

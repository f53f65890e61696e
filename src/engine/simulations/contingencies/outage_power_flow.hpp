#pragma once

#include "engine/simulations/contingencies/linear_network.hpp"
#include "engine/simulations/contingencies/outages.hpp"
#include "engine/simulations/power_flow/numeric_power_flow_results.hpp"
#include "engine/simulations/power_flow/power_flow_options.hpp"

namespace zelk {

/// A solved time step, and what its outages share.
struct SolvedStep {
  const StepCompiler& compiler;  // has compiled the step last
  const NumericalCircuit& nc;
  const NumericPowerFlowResults& results;
  const LinearNetwork& network;
  const PowerFlowOptions& options;
};

/// Solves the power flow of outage after outage. Each thread needs its own.
class OutagePowerFlow {
 public:
  explicit OutagePowerFlow(const SolvedStep& step) : step_(step), nc_(step.nc) {}

  NumericPowerFlowResults solve(const Outage& outage);

  /// The circuit that the last outage has left.
  const NumericalCircuit& circuit() const { return nc_; }

 private:
  bool changes_branches_alone(const Outage& outage) const;
  std::optional<arma::vec> turn_whole_grid(const Outage& outage) const;
  bool starts_anew() const;
  void block();
  void cut_islands();
  template <typename F>
  void for_each_copy(F&& f);
  void restore();
  NumericPowerFlowResults solve_rest(const std::optional<arma::vec>& turn) const;

  SolvedStep step_;
  NumericalCircuit nc_;
  std::optional<std::vector<NumericalCircuit>> islands_;                              // that outages leave whole
  std::shared_ptr<Found<IslandPlan>> whole_ = std::make_shared<Found<IslandPlan>>();  // of all that keep it together
  arma::uvec failed_;  // branches that the circuit lacks for now
  bool is_blocked_ = false;
  bool is_compiled_anew_ = false;
};

}  // namespace zelk

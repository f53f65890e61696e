#pragma once

#include "engine/simulations/contingencies/linear_network.hpp"
#include "engine/simulations/contingencies/outages.hpp"
#include "engine/simulations/power_flow/numeric_power_flow_results.hpp"
#include "engine/simulations/power_flow/power_flow_options.hpp"
#include "utils/changed_values.hpp"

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
  explicit OutagePowerFlow(const SolvedStep& step) : step_(step) {}

  NumericPowerFlowResults solve(const Outage& outage);

  /// The circuit that the last outage has left.
  const NumericalCircuit& circuit() const { return compiled_ ? *compiled_ : *nc_; }

  /// Whether it has a solution near this one when buses shed power (MW).
  bool can_shed(const arma::vec& power, const NumericPowerFlowResults& solved) const;

 private:
  bool changes_branches_alone(const Outage& outage) const;
  std::optional<arma::vec> turn_whole_grid(const Outage& outage) const;
  bool starts_anew() const;
  bool has_regulating_devices() const;
  void block(const arma::uvec& failed);
  void cut_islands();
  NumericPowerFlowResults solve_rest(const std::optional<arma::vec>& turn) const;

  SolvedStep step_;
  std::unique_ptr<NumericalCircuit> nc_;  // once branches fail; keeps its place, as what changes it refers to it
  std::optional<std::vector<NumericalCircuit>> islands_;                              // that outages leave whole
  std::shared_ptr<Found<IslandPlan>> whole_ = std::make_shared<Found<IslandPlan>>();  // of all that keep it together
  std::optional<ChangedValues> changed_;                                              // of the circuit and its islands
  std::optional<NumericalCircuit> compiled_;                      // for an outage that changes more than branches
  const std::vector<NumericalCircuit>* known_islands_ = nullptr;  // of the circuit that the last outage has left
};

}  // namespace zelk

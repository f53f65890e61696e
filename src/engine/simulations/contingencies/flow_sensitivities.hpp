#pragma once

#include <optional>

#include "engine/simulations/power_flow/controls/shared_slack.hpp"
#include "engine/simulations/power_flow/formulations/pf_basic_formulation.hpp"
#include "engine/simulations/power_flow/numeric_power_flow_results.hpp"
#include "engine/simulations/power_flow/power_flow_options.hpp"
#include "utils/sparse_lu.hpp"

namespace zelk {

/// How the flows of a solved power flow follow the powers at the buses. flow_sensitivities.cpp begins with the
/// equations.
class FlowSensitivities {
 public:
  /// The circuit and its power flow must outlive it. `options` are those of the power flow.
  FlowSensitivities(const NumericalCircuit& circuit, const NumericPowerFlowResults& solved,
                    const PowerFlowOptions& options);

  /// Change of what enters a branch at its from end, per MW at each bus: along its apparent power, which has the sign
  /// of the active one, and in a second column across it. All 0 where the branch holds its flow itself, or the grid
  /// stands at the edge of what it can carry.
  arma::mat of(arma::uword branch);

 private:
  const NumericPowerFlowResults& solved_;
  bool shifts_phases_;
  IslandProblem problem_;
  PfBasicFormulation formulation_;
  SparseLu<double> lu_;
  bool is_regular_;
  std::optional<SharedSlack> slack_;
};

}  // namespace zelk

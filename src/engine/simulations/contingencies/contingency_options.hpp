#pragma once

#include "engine/grid/multi_circuit.hpp"
#include "engine/simulations/contingencies/linear_analysis.hpp"
#include "engine/simulations/power_flow/power_flow_options.hpp"

namespace zelk {

class ContingencyAnalysisOptions : public OptionsTemplate {
 public:
  ContingencyMethod contingency_method = ContingencyMethod::PowerFlow;
  PowerFlowOptions pf_options;  // its solver is DC by default
  LinearAnalysisOptions lin_options;
  bool use_srap = false;                      // look whether buses can relieve an overload
  double srap_max_power = 1400.0;             // MW that they shed together at most
  int srap_top_n = 5;                         // buses that do it together at most
  double srap_dead_band = 10.0;               // percent of the rating above the SRAP rating
  bool srap_rever_to_nominal_rating = false;  // relieve down to the rating, not to that in contingencies
  bool detailed_massive_report = false;       // report every overload
  double contingency_dead_band = 0.0;         // smallest rise of a flow that is reported, as a share of it
  std::optional<DeviceList<ContingencyGroup>> contingency_groups_used;  // those of the grid otherwise

  ContingencyAnalysisOptions() : OptionsTemplate("ContingencyAnalysisOptions") {
    pf_options.solver_type = SolverType::DC;
  }
};

}  // namespace zelk

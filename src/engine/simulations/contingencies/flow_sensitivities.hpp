#pragma once

#include <optional>

#include "engine/simulations/power_flow/controls/shared_slack.hpp"
#include "engine/simulations/power_flow/formulations/pf_basic_formulation.hpp"
#include "engine/simulations/power_flow/formulations/power_derivatives.hpp"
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

  /// Change of the flows on some branches at their stronger ends, per MW at each bus: a column for each, along its
  /// apparent power, which has the sign of the active one, and then as many across. All 0 where the branch holds its
  /// flow itself, or the grid stands at the edge of what it can carry.
  arma::mat of(const arma::uvec& branches);

  /// Whether the voltages stay close to where they are when buses shed power (MW), for each column.
  std::vector<bool> stay_close(const arma::mat& shed);

 private:
  /// One that answers to the voltages.
  struct Device {
    std::optional<arma::uword> branch;  // whose phase it shifts
    double D;
  };
  using Terms = std::vector<std::pair<arma::uword, std::complex<double>>>;  // at buses

  void add_phase_shifters();
  void add_lines();
  void add(const Device& device, const Terms& powers, const arma::vec& held);
  BranchEndPower power_at(arma::uword branch, BranchEnd end) const;
  arma::cx_vec in_unknowns(const Terms& by_angle, const Terms& by_magnitude) const;
  arma::cx_vec slopes_of(const BranchEndPower& power, std::complex<double> turn) const;

  const NumericPowerFlowResults& solved_;
  IslandProblem problem_;
  PfBasicFormulation formulation_;
  SparseLu<double> lu_;  // of J
  // Where the voltage of each bus stands among the unknowns.
  arma::uvec angle_at_;
  arma::uvec magnitude_at_;
  bool is_regular_;
  std::optional<SharedSlack> slack_;
  std::vector<Device> devices_;
  arma::mat B_;
  arma::mat C_;  // J⁻ᵀ Cᵀ once all devices are known
};

}  // namespace zelk

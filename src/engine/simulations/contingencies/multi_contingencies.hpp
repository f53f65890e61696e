#pragma once

// The flows after everything that a contingency group names has failed at once. With f the flows before, and C, H, V
// and B the branches, HVDC lines, converters and buses that the group touches:
//
//     f' = f + M f_C + O_H p_H + O_V p_V + S (factor · ΔP)_B
//
//     M = LODF_C (I - LODF_CC off its diagonal)⁻¹,   S = PTDF_B + M PTDF_CB,   O = ODF + M ODF_C
//
// Groups that cut the grid apart keep the flows that LODF gives them; `run_contingencies` adds what a split changes.
// See T. Güler, G. Gross and M. Liu, "Generalized Line Outage Distribution Factors", 2007.

#include "engine/simulations/contingencies/linear_analysis.hpp"
#include "engine/simulations/contingencies/outages.hpp"

namespace zelk {

/// What a contingency group touches, as positions in the circuit.
struct ContingencyIndices {
  arma::uvec branch_contingency_indices;
  arma::uvec hvdc_contingency_indices;
  arma::uvec vsc_contingency_indices;
  arma::uvec bus_contingency_indices;  // one for each injection
  arma::vec injections_factors;        // 1 where it is off, its remaining share where it is scaled

  ContingencyIndices() = default;
  ContingencyIndices(const Outage& outage, const NumericalCircuit& circuit);
};

/// The factors of one contingency group. Flows and powers are in MW.
struct LinearMultiContingency {
  arma::uvec branch_indices;
  arma::uvec hvdc_indices;
  arma::uvec vsc_indices;
  arma::uvec bus_indices;
  arma::sp_mat mlodf_factors;             // M
  arma::sp_mat compensated_ptdf_factors;  // S
  arma::sp_mat hvdc_odf;
  arma::sp_mat vsc_odf;
  arma::sp_mat compensated_vsc_df;  // distribution factors of the converters that are left, where they were asked for
  arma::sp_mat compensated_hvdc_df;
  arma::vec injections_factor;

  bool has_injection_contingencies() const { return !bus_indices.is_empty(); }

  arma::vec get_contingency_flows(const arma::vec& base_flow, const std::optional<arma::vec>& hvdc_flow = {},
                                  const std::optional<arma::vec>& vsc_flow = {}) const;
  /// `injections` is the change of the power at each bus, which counts once however many of its devices fail.
  arma::vec get_contingency_flows2(const arma::vec& base_flow, const arma::vec& injections,
                                   const std::optional<arma::vec>& hvdc_flow = {},
                                   const std::optional<arma::vec>& vsc_flow = {}) const;
  arma::vec get_alpha_n1(const arma::vec& dP, double dT) const;
};

/// The contingency groups of a study.
class LinearMultiContingencies {
 public:
  std::map<std::string, Events> contingency_group_dict;  // by the idtag of the group
  DeviceList<ContingencyGroup> contingency_groups_used;  // those of the given ones that are active

  // One for each group. They outlive the set where somebody still holds them.
  std::vector<std::shared_ptr<ContingencyIndices>> contingency_indices_list;
  std::vector<std::shared_ptr<LinearMultiContingency>> multi_contingencies;  // after `compute`

  Logger logger;  // of the contingencies that change nothing

  LinearMultiContingencies(const MultiCircuit& grid, const DeviceList<ContingencyGroup>& groups);

  /// Leaves out factors up to the thresholds.
  void compute(const LinearAnalysis& lin, double ptdf_threshold, double lodf_threshold,
               bool with_corrective_converter_df = false);

  Events query_group(const ContingencyGroup& group) const;
  std::vector<std::string> get_contingency_group_names() const;
  /// The branches that fail alone, and the positions of their groups.
  std::pair<arma::uvec, arma::uvec> get_single_con_branch_idx() const;
};

}  // namespace zelk

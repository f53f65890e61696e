#pragma once

#include "engine/simulations/contingencies/multi_contingencies.hpp"

namespace zelk {

/// Linear sensitivities of a grid over time. Time steps with the same branches in service share one analysis: that of
/// the first of them, with its taps and buses. Matrices have a row for each of the given time indices, in their order.
class LinearAnalysisTs {
 public:
  struct Options {
    bool distributed_slack = false;
    bool correct_values = false;
    std::vector<std::uint64_t> time_indices;               // none: all steps
    DeviceList<ContingencyGroup> contingency_groups_used;  // none: all groups
    double ptdf_threshold = 1e-4;
    double lodf_threshold = 1e-4;
    bool compute_multi_contingencies = true;
    bool converters_as_setpoint = false;
  };

  /// The steps that share an analysis.
  struct Group {
    std::vector<std::size_t> rows;
    std::shared_ptr<LinearAnalysis> analysis;
    std::shared_ptr<LinearMultiContingencies> multi_contingencies;
  };

  std::vector<std::uint64_t> time_indices;
  std::vector<std::uint64_t> mapping;                      // for each of them the step whose analysis it uses
  std::vector<std::uint64_t> representative_time_indices;  // these steps, in the order in which they come
  std::map<std::uint64_t, Group> groups;                   // by these steps
  std::size_t nbr;
  std::size_t nbus;

  LinearAnalysisTs(const MultiCircuit& grid, const Options& options);

  std::size_t nt() const { return time_indices.size(); }

  // Refuse a time index that was not given with std::out_of_range.
  const std::shared_ptr<LinearAnalysis>& get_linear_analysis_at(std::uint64_t t_idx) const;
  const std::shared_ptr<LinearMultiContingencies>& get_multiple_contingencies_at(std::uint64_t t_idx) const;
  arma::vec get_flows_at(std::uint64_t t_idx, const arma::cx_vec& P) const;

  /// What the power at a bus, over time, adds to the flow on a branch.
  arma::vec get_branch_flow_ts(std::size_t branch_idx, std::size_t bus_idx, const arma::vec& P) const;
  arma::mat get_flows_ts(const arma::cx_mat& P) const;
  arma::mat get_reverse_injections_ts(const arma::mat& flows_ts) const;
  arma::mat get_corrected_injections_ts(const arma::mat& P_ts) const;
  arma::mat get_hvdc_flows_ts(const arma::mat& Pdc_hvdc_ts) const;

 private:
  const Group& group_at(std::uint64_t t_idx) const;
};

}  // namespace zelk

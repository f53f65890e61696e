#pragma once

#include <armadillo>
#include <optional>

#include "engine/devices/groups.hpp"
#include "engine/grid/assets.hpp"

namespace zelk {

/// Settings of both optimal power flows. What begins with "acopf" or "ips" is for the one with alternating current,
/// most of the others for the linear one.
struct OptimalPowerFlowOptions {
  OpfDispatchMode dispatch_mode = OpfDispatchMode::Normal;
  MIPSolvers solver_type = MIPSolvers::HIGHS;
  ZonalGrouping zonal_grouping = ZonalGrouping::NoGrouping;  // anything else: a single bus without a network
  TimeGrouping time_grouping = TimeGrouping::NoGrouping;     // the steps that are solved as one model
  bool skip_generation_limits = false;
  bool consider_contingencies = false;
  std::optional<DeviceList<ContingencyGroup>> contingency_groups_used;  // those of the grid otherwise
  bool ramp_constraints = false;
  bool consider_time_up_down = false;
  bool area_spinning_reserve = false;
  double lodf_threshold = 0.01;  // smaller effects of an outage are left out
  std::optional<InterAggregationInfo> inter_aggregation_info;
  double nodal_capacity_sign = 1.0;  // 0 and more: what the capacity nodes could feed in; below: draw
  std::optional<arma::uvec> capacity_nodes_idx_in;
  bool use_glsk_as_cost = false;  // the units' shift keys in place of their costs
  bool add_losses_approximation = false;
  int verbose = 0;
  bool robust = false;
  AcOpfMode acopf_mode = AcOpfMode::ACOPFstd;
  SolverType ips_method = SolverType::NR;
  double ips_tolerance = 1e-4;
  int ips_iterations = 100;
  double ips_trust_radius = 1.0;
  bool ips_init_with_pf = false;
  bool ips_control_q_limits = false;     // units keep to their capability curves
  std::optional<arma::cx_vec> acopf_v0;  // per bus of the grid
  std::optional<arma::cx_vec> acopf_s0;
  bool acopf_pf_converged = true;
  bool quadratic_costs = false;  // in four blocks
};

}  // namespace zelk

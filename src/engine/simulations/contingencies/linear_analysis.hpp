#pragma once

// How the branches' flows follow the powers at the buses, and one another when branches fail. With the angles θ(P) of
// linear_network.hpp, a power at a bus and its counterpart at the slack buses give the columns of
//
//     PTDF = b (θ_F - θ_T)                      flow on each branch per MW that enters at a bus
//     LODF = H_k / (1 - H_kk),  LODF_kk = -1    change of each flow per MW that branch k carried before its outage
//
// where H_k = PTDF_F(k) - PTDF_T(k). Where 1 - H_kk = 0, branch k holds the grid together: its column is zero.
//
// Both matrices grow with the square of the grid. A single row or column takes one solve, and studies ask for those.
// See A. J. Wood and B. F. Wollenberg, "Power Generation, Operation, and Control", 1984.

#include <optional>

#include "engine/simulations/contingencies/linear_network.hpp"

namespace zelk {

struct LinearAnalysisOptions {
  bool distribute_slack = false;  // over all buses that hold a voltage
  bool correct_values = true;     // LODF beyond ±1.2 counts as 0
  double ptdf_threshold = 0.001;  // factors up to this size are left out of `LinearMultiContingency`
  double lodf_threshold = 0.001;
};

/// The sensitivities of a circuit. They are only read after construction, by any number of threads. Powers and flows
/// are in MW, and have the positions of the circuit. Buses that a closed switch has merged share their column.
class LinearAnalysis {
 public:
  explicit LinearAnalysis(const NumericalCircuit& nc, bool distributed_slack = false, bool correct_values = false,
                          bool converters_as_setpoint = false);

  std::size_t bus_count() const { return network_.island_of_bus.n_elem; }
  std::size_t branch_count() const { return network_.b.n_elem; }
  const LinearNetwork& network() const { return network_; }
  const Logger& logger() const { return network_.logger; }

  // Factors as they are needed. Positions beyond the circuit are refused with std::out_of_range.
  arma::mat ptdf_columns(const arma::uvec& buses) const;
  arma::mat ptdf_rows(const arma::uvec& branches) const;  // a column for each branch
  arma::mat lodf_columns(const arma::uvec& branches) const;

  /// PTDF · P for each column of P.
  arma::mat apply_ptdf(const arma::mat& P) const;

  // The whole matrices, made when they are first read.
  const arma::mat& PTDF() const;
  const arma::mat& LODF() const;

  // Flow on each branch per MW that a link takes from its from bus to its to bus, and per MW that its outage ends.
  arma::mat HvdcDF() const { return transfer_factors(hvdc_F_, hvdc_T_); }
  arma::mat HvdcODF() const { return transfer_factors(hvdc_T_, hvdc_F_); }
  arma::mat VscDF() const { return transfer_factors(vsc_F_, vsc_T_); }
  arma::mat VscODF() const { return transfer_factors(vsc_T_, vsc_F_); }

  /// The flows that phase shifts force on the branches, and the powers that have the same effect.
  const arma::vec& phase_shift_flows() const { return phase_shift_flows_; }
  const arma::vec& phase_shift_injections() const { return phase_shift_injections_; }

  /// The flows that these powers make, beside those that links carry. A time step has the flows of its linear power
  /// flow, which knows what its links carry, and whether there is a solution.
  arma::vec get_flows(const arma::cx_vec& Sbus, const std::optional<arma::vec>& P_hvdc,
                      const std::optional<arma::vec>& P_vsc) const;
  /// The same for each row.
  arma::mat get_flows2d(const arma::cx_mat& Sbus, const std::optional<arma::mat>& P_hvdc,
                        const std::optional<arma::mat>& P_vsc) const;

  /// For each branch the largest change of the power at a single bus that fills it up to its rate.
  arma::vec get_transfer_limits(const arma::vec& flows, const arma::vec& rates) const;

  /// The powers whose flows come closest to the given ones.
  arma::vec get_injections(const arma::vec& flows) const;
  arma::mat get_reverse_injections_2d(const arma::mat& flows) const;  // for each row

  /// Each row of powers, balanced by the buses that share the slack.
  arma::mat get_corrected_injections2d(const arma::mat& P) const;
  arma::vec get_corrected_injections(const arma::vec& P) const;

 private:
  arma::mat transfer_factors(const arma::uvec& from, const arma::uvec& to) const;
  arma::uvec slack_buses() const;

  LinearNetwork network_;
  arma::uvec bus_map_;  // where switches have merged buses, the one that stands for each
  bool distributed_slack_;
  bool correct_values_;
  std::vector<arma::uvec> slack_shares_;  // with a distributed slack: the buses of each island that share it
  arma::vec phase_shift_flows_;
  arma::vec phase_shift_injections_;
  arma::uvec hvdc_F_;
  arma::uvec hvdc_T_;
  arma::uvec vsc_F_;
  arma::uvec vsc_T_;

  mutable std::once_flag ptdf_is_made_;
  mutable std::once_flag lodf_is_made_;
  mutable arma::mat ptdf_;
  mutable arma::mat lodf_;
};

}  // namespace zelk

#pragma once

#include "engine/core/results.hpp"
#include "engine/simulations/contingencies/contingency_report.hpp"
#include "engine/simulations/power_flow/numeric_power_flow_results.hpp"
#include "engine/simulations/results/series.hpp"

namespace zelk {

/// The worst that the contingencies of each time step do to each branch.
class ContingencyAnalysisResults : public ResultsTemplate {
 public:
  CircuitSizes sizes;
  arma::cx_mat max_flows;
  arma::cx_mat max_loading;
  arma::mat overload_count;
  arma::mat srap_used_power;
  ContingencyResultsReport report;

  ContingencyAnalysisResults(const CircuitSizes& sizes, const arma::vec& time_array,
                             const std::optional<ClusteringResults>& clustering_results = {});

  std::size_t step_count() const { return time_array.n_elem; }

  /// Takes what a contingency of step `t` leaves on a branch if its loading exceeds all before.
  void raise(std::size_t t, std::size_t branch, std::complex<double> flow, std::complex<double> loading);

  /// The same for all branches. Refuses steps and branches beyond the results.
  void set_contingency(const arma::cx_vec& flows, const arma::cx_vec& loading, std::size_t t);

  static constexpr auto series() {
    using R = ContingencyAnalysisResults;
    using G = CircuitSizes;
    return std::tuple{
        Series{"max_flows", "branch_max_flows", &R::max_flows, &G::nbr,
               "Flow on each branch (MVA) in the contingency that loads it most."},
        Series{
            "max_loading", "branch_max_loading", &R::max_loading, &G::nbr,
            "Largest loading of each branch in a contingency (pu): of its contingency rating in a linear study, of its "
            "rating in others. It is complex, as the flow is: `abs(max_loading) > 1` finds the overloads."},
        Series{"overload_count", "branch_overload_count", &R::overload_count, &G::nbr,
               "How many contingencies, in their order, loaded the branch more than all before."},
        Series{"srap_used_power", "bus_srap_used_power", &R::srap_used_power, &G::nbus,
               "Power that remedial actions shed at each bus, summed over branches and contingencies (MW)."},
    };
  }
};

/// The power flows of all contingencies at one time step. Matrices that the method does not fill have no entries.
class ContingencySnapshotResults {
 public:
  CircuitSizes sizes;
  std::size_t ncon;
  arma::cx_mat voltage;
  arma::cx_mat Sbus;
  arma::cx_mat Sf;
  arma::cx_mat St;
  arma::cx_mat If_;
  arma::cx_mat It;
  arma::cx_mat loading;
  arma::cx_mat losses;
  arma::mat Pf_vsc;
  arma::mat Pfp_vsc;
  arma::mat Pfn_vsc;
  arma::cx_mat St_vsc;
  arma::mat If_vsc;
  arma::cx_mat It_vsc;
  arma::mat loading_vsc;
  arma::mat losses_vsc;
  arma::mat Pf_hvdc;
  arma::mat Pt_hvdc;
  arma::mat loading_hvdc;
  arma::mat losses_hvdc;
  arma::vec error_values;
  arma::Col<std::int32_t> converged_values;
  ContingencyResultsReport report;
  Logger logger;
  double elapsed = 0.0;

  ContingencySnapshotResults(const CircuitSizes& sizes, std::size_t ncon);

  void tic() { start_ = std::chrono::system_clock::now(); }
  void toc() { elapsed = std::chrono::duration<double>(std::chrono::system_clock::now() - start_).count(); }

  // Space for what a method fills. Afterwards any number of threads may store contingencies, each its own.
  void prepare_flows();
  void prepare_power_flows();

  // Refuse contingencies beyond the results, and values that do not fit them.
  void set_contingency(const NumericPowerFlowResults& results, std::size_t c);
  void set_contingency(const arma::vec& flows, const arma::vec& loading, std::size_t c);

  static constexpr auto series() {
    using R = ContingencySnapshotResults;
    using G = CircuitSizes;
    using N = NumericPowerFlowResults;
    return std::tuple{
        Series{"voltage", "bus_voltage", &R::voltage, &G::nbus, "Voltage of each bus (pu).", &N::V},
        Series{"Sbus", "bus_s", &R::Sbus, &G::nbus, "Power that enters at each bus (MVA).", &N::Scalc},
        Series{"Sf", "branch_sf", &R::Sf, &G::nbr, "Power into each branch at its from end (MVA).", &N::Sf},
        Series{"St", "branch_st", &R::St, &G::nbr, "Power into each branch at its to end (MVA).", &N::St},
        Series{"If_", "branch_if", &R::If_, &G::nbr, "Current into each branch at its from end (pu).", &N::If},
        Series{"It", "branch_it", &R::It, &G::nbr, "Current into each branch at its to end (pu).", &N::It},
        Series{
            "loading", "branch_loading", &R::loading, &G::nbr,
            "Loading of each branch (pu): of its contingency rating in a linear study, of its rating in others. It is "
            "complex, as the flow is: `abs(loading) > 1` finds the overloads.",
            &N::loading},
        Series{"losses", "branch_losses", &R::losses, &G::nbr, "Losses of each branch (MVA).", &N::losses},
        Series{"Pf_vsc", "vsc_pf", &R::Pf_vsc, &G::nvsc, "Power into each converter at its DC side (MW).", &N::Pf_vsc},
        Series{"Pfp_vsc", "vsc_pfp", &R::Pfp_vsc, &G::nvsc, "The part of its positive pole (MW).", &N::Pfp_vsc},
        Series{"Pfn_vsc", "vsc_pfn", &R::Pfn_vsc, &G::nvsc, "The part of its negative pole (MW).", &N::Pfn_vsc},
        Series{"St_vsc", "vsc_st", &R::St_vsc, &G::nvsc, "Power into each converter at its AC side (MVA).", &N::St_vsc},
        Series{"If_vsc", "vsc_if", &R::If_vsc, &G::nvsc, "Current of each converter at its DC side (pu).", &N::If_vsc},
        Series{"It_vsc", "vsc_it", &R::It_vsc, &G::nvsc, "Current of each converter at its AC side (pu).", &N::It_vsc},
        Series{"loading_vsc", "vsc_loading", &R::loading_vsc, &G::nvsc, "Loading of each converter (pu).",
               &N::loading_vsc},
        Series{"losses_vsc", "vsc_losses", &R::losses_vsc, &G::nvsc, "Losses of each converter (MW).", &N::losses_vsc},
        Series{"Pf_hvdc", "hvdc_pf", &R::Pf_hvdc, &G::nhvdc, "Power into each HVDC line at its from end (MW).",
               &N::Sf_hvdc},
        Series{"Pt_hvdc", "hvdc_pt", &R::Pt_hvdc, &G::nhvdc, "Power into each HVDC line at its to end (MW).",
               &N::St_hvdc},
        Series{"loading_hvdc", "hvdc_loading", &R::loading_hvdc, &G::nhvdc, "Loading of each HVDC line (pu).",
               &N::loading_hvdc},
        Series{"losses_hvdc", "hvdc_losses", &R::losses_hvdc, &G::nhvdc, "Losses of each HVDC line (MW).",
               &N::losses_hvdc},
    };
  }

 private:
  void check(std::size_t c) const;

  bool holds_flows_ = false;
  bool holds_power_flows_ = false;
  std::chrono::system_clock::time_point start_{};
};

}  // namespace zelk

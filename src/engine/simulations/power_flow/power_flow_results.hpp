#pragma once

#include "engine/core/results.hpp"
#include "engine/simulations/power_flow/numeric_power_flow_results.hpp"
#include "engine/simulations/results/series.hpp"

namespace zelk {

/// Power flow of a grid over its time steps.
class PowerFlowResults : public ResultsTemplate {
 public:
  arma::cx_mat voltage;
  arma::cx_mat Sbus;
  arma::cx_mat Sf;
  arma::cx_mat St;
  arma::cx_mat If;
  arma::cx_mat It;
  arma::mat tap_module;
  arma::mat tap_angle;
  arma::cx_mat loading;
  arma::cx_mat losses;
  arma::mat losses_hvdc;
  arma::mat Pf_hvdc;
  arma::mat Pt_hvdc;
  arma::mat loading_hvdc;
  arma::mat Pf_vsc;
  arma::mat Pfp_vsc;
  arma::mat Pfn_vsc;
  arma::cx_mat St_vsc;
  arma::mat If_vsc;
  arma::cx_mat It_vsc;
  arma::mat losses_vsc;
  arma::mat loading_vsc;
  arma::mat gen_p;
  arma::mat battery_p;
  arma::mat gen_q;
  arma::mat battery_q;
  arma::mat shunt_q;
  arma::vec error_values;
  arma::Col<std::int32_t> converged_values;
  std::vector<std::deque<ConvergenceReport>> reports;  // of each step, one an island

  PowerFlowResults(const CircuitSizes& sizes, const arma::vec& time_array,
                   const std::optional<ClusteringResults>& clustering_results = {});

  std::size_t step_count() const { return error_values.n_elem; }

  void set_at(const NumericPowerFlowResults& step, std::size_t t);

  // Over all reports, by the last attempt of each.
  bool converged() const;
  double error() const;
  double longest_elapsed() const;
  std::int64_t iterations() const;

  static constexpr auto series() {
    using P = PowerFlowResults;
    using G = CircuitSizes;
    using N = NumericPowerFlowResults;
    return std::tuple{
        Series{"voltage", "bus_voltage", &P::voltage, &G::nbus, &N::V, "Bus voltage phasors **V** (pu)."},
        Series{"Sbus", "bus_s", &P::Sbus, &G::nbus, &N::Scalc, "Complex bus power injections **S = P + jQ** (MVA)."},
        Series{"Sf", "branch_sf", &P::Sf, &G::nbr, &N::Sf, "Sending-end complex power for each branch (MVA)."},
        Series{"St", "branch_st", &P::St, &G::nbr, &N::St, "Receiving-end complex power for each branch (MVA)."},
        Series{"If", "branch_if", &P::If, &G::nbr, &N::If, "Sending-end current magnitude for each branch (pu)."},
        Series{"It", "branch_it", &P::It, &G::nbr, &N::It, "Receiving-end current magnitude for each branch (pu)."},
        Series{"tap_module", "branch_tap_module", &P::tap_module, &G::nbr, &N::tap_module,
               "Tap-changer magnitude profile (pu)."},
        Series{"tap_angle", "branch_tap_angle", &P::tap_angle, &G::nbr, &N::tap_angle,
               "Tap-changer phase-shift profile (deg)."},
        Series{"loading", "branch_loading", &P::loading, &G::nbr, &N::loading,
               "Branch loading percentage (p.u. of thermal rating)."},
        Series{"losses", "branch_losses", &P::losses, &G::nbr, &N::losses, "System active-power losses (MW)."},
        Series{"Pf_hvdc", "hvdc_pf", &P::Pf_hvdc, &G::nhvdc, &N::Sf_hvdc, "HVDC sending-end active power (MW)."},
        Series{"Pt_hvdc", "hvdc_pt", &P::Pt_hvdc, &G::nhvdc, &N::St_hvdc, "HVDC receiving-end active power (MW)."},
        Series{"losses_hvdc", "hvdc_losses", &P::losses_hvdc, &G::nhvdc, &N::losses_hvdc,
               "Active-power losses in HVDC links (MW)."},
        Series{"loading_hvdc", "hvdc_loading", &P::loading_hvdc, &G::nhvdc, &N::loading_hvdc, "HVDC link loading p.u."},
        Series{"Pf_vsc", "vsc_pf", &P::Pf_vsc, &G::nvsc, &N::Pf_vsc, "VSC sending-end active power (MW)."},
        Series{"Pfp_vsc", "vsc_pfp", &P::Pfp_vsc, &G::nvsc, &N::Pfp_vsc, "VSC positive-pole DC active power (MW)."},
        Series{"Pfn_vsc", "vsc_pfn", &P::Pfn_vsc, &G::nvsc, &N::Pfn_vsc, "VSC negative-pole DC active power (MW)."},
        Series{"St_vsc", "vsc_st", &P::St_vsc, &G::nvsc, &N::St_vsc, "VSC complex power (MVA)."},
        Series{"If_vsc", "vsc_if", &P::If_vsc, &G::nvsc, &N::If_vsc, "VSC sending-end current (pu)."},
        Series{"It_vsc", "vsc_it", &P::It_vsc, &G::nvsc, &N::It_vsc, "VSC receiving-end current (pu)."},
        Series{"losses_vsc", "vsc_losses", &P::losses_vsc, &G::nvsc, &N::losses_vsc,
               "Total losses in VSC converters (MW)."},
        Series{"loading_vsc", "vsc_loading", &P::loading_vsc, &G::nvsc, &N::loading_vsc, "VSC loading p.u."},
        Series{"gen_p", "generator_p", &P::gen_p, &G::ngen, &N::gen_p,
               "Active-power output of synchronous generators (MW)."},
        Series{"gen_q", "generator_q", &P::gen_q, &G::ngen, &N::gen_q,
               "Reactive-power output of synchronous generators (MVAr)."},
        Series{"battery_p", "battery_p", &P::battery_p, &G::nbatt, &N::battery_p,
               "Active-power output of battery units (MW)."},
        Series{"battery_q", "battery_q", &P::battery_q, &G::nbatt, &N::battery_q,
               "Reactive-power output of battery units (MVAr)."},
        Series{"shunt_q", "shunt_q", &P::shunt_q, &G::nshunt, &N::shunt_q,
               "Reactive-power injection of shunt devices (MVAr)."},
    };
  }

 private:
  /// Calls f with every attempt that ended a report.
  template <typename F>
  void for_each_outcome(F&& f) const;
};

}  // namespace zelk

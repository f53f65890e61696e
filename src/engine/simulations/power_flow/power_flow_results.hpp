/*
 * Holds the results of many power flows as matrices, one for each quantity. The matrices are
 * described in a table, `series()`, that ties each one to its names, to the count of elements that
 * gives its size, to a text and to the field of a single power flow that fills it.
 * `PowerFlowSeries` has what any study of power flows shares, and `PowerFlowResults` adds taps,
 * devices and the convergence of time steps. A new quantity needs both a member and an entry in
 * the table.
 */
#pragma once

#include "engine/core/results.hpp"
#include "engine/simulations/power_flow/numeric_power_flow_results.hpp"
#include "engine/simulations/results/series.hpp"

namespace zelk {

/// What power flows find out, whether of time steps or of outages: a column each.
struct PowerFlowSeries {
  arma::cx_mat voltage;
  arma::cx_mat Sbus;
  arma::cx_mat Sf;
  // Both ends count power into the branch, so the receiving end is negative: 50 MW at one end and
  // -49 MW at the other leave 1 MW in the branch.
  arma::cx_mat St;
  arma::cx_mat If;
  arma::cx_mat It;
  // Keeps the active and reactive shares apart: 60 + 80i MVA on a rating of 80 is 0.75 + 1i, whose
  // magnitude is 1.25.
  arma::cx_mat loading;
  arma::cx_mat losses;
  arma::mat losses_hvdc;
  // Real, though its source is called `Sf_hvdc`: HVDC lines are recorded with active power alone.
  arma::mat Pf_hvdc;
  arma::mat Pt_hvdc;
  arma::mat loading_hvdc;
  // Kept beside `Pfp_vsc` with the same content, under a name of its own in the table.
  arma::mat Pf_vsc;
  arma::mat Pfp_vsc;
  arma::mat Pfn_vsc;
  // Complex, unlike the powers of the DC poles. Its real part is negative while the converter
  // feeds the AC grid.
  arma::cx_mat St_vsc;
  arma::mat If_vsc;
  arma::cx_mat It_vsc;
  arma::mat losses_vsc;
  arma::mat loading_vsc;

  /// Exported tables stand in this order, those of taps behind the currents.
  static constexpr auto series(auto... taps) {
    using S = PowerFlowSeries;
    using G = CircuitSizes;
    using N = NumericPowerFlowResults;
    // A tuple and not an array, because the entries differ in type: some point to complex
    // matrices, others to real ones. `taps` are handed in since their members belong to a class
    // that is declared further down. Without arguments, the table simply has no taps.
    return std::tuple{
        Series{"voltage", "bus_voltage", &S::voltage, &G::nbus, "Voltage of each bus (pu).", &N::V},
        Series{"Sbus", "bus_s", &S::Sbus, &G::nbus,
               "Power that the devices of each bus feed into the grid together (MVA): negative where they draw more.",
               &N::Scalc},
        Series{"Sf", "branch_sf", &S::Sf, &G::nbr, "Power into each branch at its from end (MVA).", &N::Sf},
        Series{"St", "branch_st", &S::St, &G::nbr, "Power into each branch at its to end (MVA).", &N::St},
        Series{"If", "branch_if", &S::If, &G::nbr, "Current into each branch at its from end (pu).", &N::If},
        Series{"It", "branch_it", &S::It, &G::nbr, "Current into each branch at its to end (pu).", &N::It},
        taps...,
        Series{"loading", "branch_loading", &S::loading, &G::nbr,
               "Power into each branch at its from end, per unit of its rating. It is complex: `abs(loading) > 1` "
               "finds the overloads of that end. The rating limits the power at the to end as well.",
               &N::loading},
        Series{"losses", "branch_losses", &S::losses, &G::nbr, "Losses of each branch (MVA).", &N::losses},
        Series{"Pf_hvdc", "hvdc_pf", &S::Pf_hvdc, &G::nhvdc, "Power into each HVDC line at its from end (MW).",
               &N::Sf_hvdc},
        Series{"Pt_hvdc", "hvdc_pt", &S::Pt_hvdc, &G::nhvdc, "Power into each HVDC line at its to end (MW).",
               &N::St_hvdc},
        Series{"losses_hvdc", "hvdc_losses", &S::losses_hvdc, &G::nhvdc, "Losses of each HVDC line (MW).",
               &N::losses_hvdc},
        Series{"loading_hvdc", "hvdc_loading", &S::loading_hvdc, &G::nhvdc,
               "Power into each HVDC line at its from end, per unit of its rating.", &N::loading_hvdc},
        Series{"Pf_vsc", "vsc_pf", &S::Pf_vsc, &G::nvsc, "The same as `Pfp_vsc`.", &N::Pf_vsc},
        Series{"Pfp_vsc", "vsc_pfp", &S::Pfp_vsc, &G::nvsc,
               "Power that each converter takes from the DC bus of its positive pole (MW).", &N::Pfp_vsc},
        Series{"Pfn_vsc", "vsc_pfn", &S::Pfn_vsc, &G::nvsc,
               "Power that each converter takes from the DC bus of its negative pole (MW).", &N::Pfn_vsc},
        Series{"St_vsc", "vsc_st", &S::St_vsc, &G::nvsc, "Power that each converter takes from its AC bus (MVA).",
               &N::St_vsc},
        Series{"If_vsc", "vsc_if", &S::If_vsc, &G::nvsc,
               "Current that each converter takes from the DC bus of its positive pole (pu).", &N::If_vsc},
        Series{"It_vsc", "vsc_it", &S::It_vsc, &G::nvsc, "Current that each converter takes from its AC bus (pu).",
               &N::It_vsc},
        Series{"losses_vsc", "vsc_losses", &S::losses_vsc, &G::nvsc, "Losses of each converter (MW).", &N::losses_vsc},
        Series{"loading_vsc", "vsc_loading", &S::loading_vsc, &G::nvsc,
               "AC current of each converter, per unit of that of its rating at nominal voltage.", &N::loading_vsc},
    };
  }
};

/// Power flow of a grid over its time steps.
class PowerFlowResults : public ResultsTemplate, public PowerFlowSeries {
 public:
  // From here on come quantities that the shared series lack. They get their size and their values
  // through the table below, like the inherited ones.
  arma::mat tap_module;
  arma::mat tap_angle;
  arma::mat gen_p;
  arma::mat battery_p;
  arma::mat gen_q;
  arma::mat battery_q;
  // Counts the other way round from `gen_q` and `battery_q`: positive is drawn from the grid, not
  // fed in.
  arma::mat shunt_q;
  // The final mismatch of each step, `norm_f`. It is 0 for a step that was never set, which must
  // not be taken for a perfect solution.
  arma::vec error_values;
  // 1 or 0. A 0 means either that the step failed or that it was never set, and `is_set` tells
  // which.
  arma::Col<std::int32_t> converged_values;
  std::vector<std::vector<ConvergenceReport>> reports;  // of each step, one an island

  /// Of all time steps, or of the number `studied`: see `size_series`.
  PowerFlowResults(const CircuitSizes& sizes, const arma::vec& time_array,
                   const std::optional<ClusteringResults>& clustering_results = {},
                   std::optional<std::size_t> studied = {});

  // Taken from `error_values`, which has an entry for every time step even if only some of them
  // are studied.
  std::size_t step_count() const { return error_values.n_elem; }

  // Throws `std::out_of_range` for a step beyond the last, before anything is stored.
  void set_at(const NumericPowerFlowResults& step, std::size_t t);

  /// Whether a step was set. All others are zero.
  bool is_set(std::size_t t) const { return !reports[t].empty(); }

  // Over all reports, by the last attempt of each.
  bool converged() const;
  double error() const;
  double longest_elapsed() const;
  std::int64_t iterations() const;

  // Hides the function of the same name in `PowerFlowSeries`, so that one has to be called with
  // its class. The order is that of the exported tables: the shared series with the taps among
  // them, then generators, batteries and shunts.
  static constexpr auto series() {
    using P = PowerFlowResults;
    using G = CircuitSizes;
    using N = NumericPowerFlowResults;
    return std::tuple_cat(
        PowerFlowSeries::series(
            Series{"tap_module", "branch_tap_module", &P::tap_module, &G::nbr,
                   "Tap ratio of each branch (pu): above 1 it lowers the voltage at the to end.", &N::tap_module},
            Series{"tap_angle", "branch_tap_angle", &P::tap_angle, &G::nbr,
                   "Phase shift of each branch (rad): a positive one makes the to end lag.", &N::tap_angle}),
        std::tuple{
            Series{"gen_p", "generator_p", &P::gen_p, &G::ngen, "Active power that each generator feeds in (MW).",
                   &N::gen_p},
            Series{"gen_q", "generator_q", &P::gen_q, &G::ngen, "Reactive power that each generator feeds in (MVAr).",
                   &N::gen_q},
            Series{"battery_p", "battery_p", &P::battery_p, &G::nbatt,
                   "Active power that each battery feeds in (MW): negative while it charges.", &N::battery_p},
            Series{"battery_q", "battery_q", &P::battery_q, &G::nbatt,
                   "Reactive power that each battery feeds in (MVAr).", &N::battery_q},
            Series{"shunt_q", "shunt_q", &P::shunt_q, &G::nshunt,
                   "Reactive power that each shunt draws (MVAr): negative for a capacitor.", &N::shunt_q},
        });
  }

 private:
  /// Calls f with every attempt that ended a report.
  template <typename F>
  void for_each_outcome(F&& f) const;
};

}  // namespace zelk

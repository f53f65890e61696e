#include "engine/simulations/curtailment/screening.hpp"

#include <algorithm>
#include <cmath>

#include "engine/core/interrupt.hpp"
#include "engine/grid/device_classes.hpp"
#include "engine/simulations/contingencies/linear_analysis.hpp"
#include "engine/simulations/curtailment/branch_flow.hpp"
#include "engine/simulations/curtailment/remedial_action.hpp"
#include "engine/simulations/power_flow/multi_island_pf.hpp"

namespace zelk {

namespace {

constexpr double clearance = 1e-4;  // share of a rating that relief leaves free

PowerFlowOptions snapshot_options() {
  PowerFlowOptions options;
  options.tolerance = 1e-8;
  options.control_q = true;
  options.apply_temperature_correction = false;
  return options;
}

/// In MVA. Less is what solvers leave.
double smallest_overload(double rating) { return 1e-3 * std::clamp(rating, 1e-3, 1.0); }

/// The worse of two findings on the same flows.
void take_worse(Findings& findings, Findings others) {
  findings.is_solved = findings.is_solved && others.is_solved;
  for (const auto c : others.unsolved) {
    if (!std::ranges::contains(findings.unsolved, c)) findings.unsolved.push_back(c);
  }
  for (Congestion& other : others.congestions) {
    const auto same = std::ranges::find_if(findings.congestions, [&](const Congestion& congestion) {
      return congestion.branch == other.branch && congestion.outage == other.outage;
    });
    if (same == findings.congestions.end()) {
      findings.congestions.push_back(std::move(other));
    } else if (other.excess() > same->excess()) {
      *same = std::move(other);
    }
  }
}

}  // namespace

bool Findings::is_safe() const {
  return is_solved && unsolved.empty() && std::ranges::none_of(congestions, &Congestion::is_overload);
}

std::pair<std::size_t, double> Findings::harm() const {
  double overload = 0.0;
  for (const Congestion& congestion : congestions) {
    if (congestion.is_overload) overload += congestion.size - congestion.rating;
  }
  return {unsolved.size(), overload};
}

CurtailmentStudy::CurtailmentStudy(const MultiCircuit& grid, const CurtailmentOptions& options)
    : grid(grid),
      options(options),
      power_flow(snapshot_options()),
      compiler(grid, compile_options_for(power_flow)),
      roles(find_roles(grid, options)) {
  options.check();
  Logger of_steps;  // each of them tells it again
  outages = find_outages(grid, grid.contingency_groups, compiler.compile(of_steps, 0), log);
}

Screening::Screening(const CurtailmentStudy& study, StepCompiler& compiler, const NumericalCircuit& nc)
    : study_(study),
      compiler_(compiler),
      monitored_(nc.passive_branch_data.get_flagged_branch_indices()),
      rates_(nc.passive_branch_data.rates),
      outage_rates_(nc.passive_branch_data.contingency_rates),
      protection_rates_(nc.passive_branch_data.protection_rates) {
  const std::optional<double>& factor = study.options.line_contingency_factor;
  if (!factor) return;
  // The lines stand first among the branches.
  for (std::size_t k = 0; k < study.grid.lines.size(); ++k) outage_rates_[k] = *factor * rates_[k];
}

Findings Screening::look_at(const Fleet& fleet, double load_factor) {
  compiler_.redispatch(fleet.p, fleet.is_in_service, load_factor);
  Findings findings = look_at_grid();
  // Whether a unit that has been lowered to nothing goes on to hold its voltage is up to its owner.
  const Flags runs = fleet.units_that_run();
  if (findings.is_solved && arma::any(runs != fleet.is_in_service)) {
    compiler_.redispatch(fleet.p, runs, load_factor);
    take_worse(findings, look_at_grid());
  }
  return findings;
}

Findings Screening::look_at_grid() {
  Findings findings;
  Logger known;
  const NumericalCircuit nc = compiler_.compile_without(known, {});
  const NumericPowerFlowResults results = multi_island_pf_nc(nc, study_.power_flow);
  findings.is_solved = results.converged && results.Sf.is_finite() && results.St.is_finite();
  if (!findings.is_solved) return findings;
  add({}, nc, results, findings);
  if (!study_.outages.empty()) {
    const auto network = std::make_shared<const LinearNetwork>(nc);
    look_at_outages({compiler_, nc, results, *network, study_.power_flow},
                    LinearStep(nc, results, network, study_.power_flow), findings);
  }
  return findings;
}

/// The most suspicious outages come first. Before a dispatch is called safe some more get a power flow than need it,
/// all of them in small grids: estimates know little of voltages that are short of reactive power.
void Screening::look_at_outages(const SolvedStep& step, const LinearStep& linear, Findings& findings) {
  constexpr std::size_t buses_in_reach = 30'000;
  const std::size_t always_solved = buses_in_reach / step.nc.bus_data.nbus;
  OutagePowerFlow rest(step);
  std::size_t solved = 0;
  for (const auto& [loading, c] : estimate_loadings(linear)) {
    if (loading < 1.0 && (solved >= always_solved || !findings.is_safe())) break;
    ++solved;
    check_interrupt();
    NumericPowerFlowResults results = rest.solve(study_.outages[c]);
    if (results.converged && results.Sf.is_finite() && results.St.is_finite()) {
      add(c, rest.circuit(), results, findings);
      continue;
    }
    // Where too much power has no way, the estimate still tells which branches to relieve.
    findings.unsolved.push_back(c);
    if (const auto changes = estimate_changes(linear, c)) {
      results.Sf = step.results.Sf + *changes;
      results.St = step.results.St - *changes;
      add(c, rest.circuit(), results, findings);
    }
  }
}

/// What an outage adds to the flow on each branch, and minus what it carried where it fails. Reactive power is taken to
/// find the same new ways as active power.
std::optional<arma::cx_vec> Screening::estimate_changes(const LinearStep& linear, std::size_t c) const {
  const Outage& outage = study_.outages[c];
  OutageFactors factors{NetworkOutage(linear.network(), outage.branches)};
  const auto P = linear.flows_after(outage, factors);
  if (!P || !P->is_finite()) return std::nullopt;
  const arma::cx_vec& Sf = linear.results().Sf;
  arma::vec Q(P->n_elem, arma::fill::zeros);
  if (!factors.per_MW.is_empty()) Q = factors.per_MW * arma::vec(arma::imag(Sf.elem(factors.outage.branches)));
  Q.elem(outage.branches) = -arma::imag(Sf.elem(outage.branches));
  return arma::cx_vec(*P - arma::real(Sf), Q);
}

/// The highest loading that each outage may cause, per unit of the rating, in descending order. The estimate may be
/// wrong by as much as it changes, and by a tenth of the rating more where that is not next to nothing.
std::vector<std::pair<double, std::size_t>> Screening::estimate_loadings(const LinearStep& linear) const {
  constexpr double unknown = 1e20;
  constexpr double next_to_nothing = 1e-3;
  constexpr double distance = 0.1;
  std::vector<std::pair<double, std::size_t>> loadings;
  for (std::size_t c = 0; c < study_.outages.size(); ++c) {
    check_interrupt();
    const auto changes = estimate_changes(linear, c);
    double loading = changes ? 0.0 : unknown;
    for (const auto m : monitored_) {
      if (!changes || std::ranges::contains(study_.outages[c].branches, m)) continue;
      const auto& [Sf, St] = std::tie(linear.results().Sf, linear.results().St);
      const double size = std::max(std::abs(Sf[m] + (*changes)[m]), std::abs(St[m] - (*changes)[m]));
      const double change = std::abs((*changes)[m]) / outage_rates_[m];
      loading = std::max(loading, size / outage_rates_[m] + change + (change > next_to_nothing ? distance : 0.0));
    }
    loadings.emplace_back(loading, c);
  }
  std::ranges::stable_sort(loadings, std::greater(), [](const auto& entry) { return entry.first; });
  return loadings;
}

/// Adds the flows that are too high or have been so before.
void Screening::add(std::optional<std::size_t> outage, const NumericalCircuit& nc,
                    const NumericPowerFlowResults& results, Findings& findings) {
  const arma::vec& ratings = outage ? outage_rates_ : rates_;
  const bool needs_relief = !sensitivities_.empty();
  const double target = std::min(study_.options.security_margin, 1.0) * (1.0 - clearance);
  std::vector<Congestion> congestions;
  std::vector<arma::uword> new_ones;
  for (const auto m : monitored_) {
    const std::complex<double> S = flow_at_stronger_end(results, m);
    const double size = std::abs(S);
    const bool is_known = sensitivities_.contains({outage, m});
    const double tolerance = needs_relief ? 0.0 : smallest_overload(ratings[m]);
    const bool is_overload = !(size <= ratings[m] + tolerance);
    if (!is_overload && !is_known) continue;
    if (!is_known) new_ones.push_back(m);
    const double most = target * ratings[m];
    congestions.push_back({.branch = m,
                           .outage = outage,
                           .flow = S.real(),
                           .size = size,
                           .rating = ratings[m],
                           .limit = std::sqrt(std::max(most * most - S.imag() * S.imag(), 0.0)),
                           .is_overload = is_overload});
  }
  const bool is_overloaded = std::ranges::any_of(congestions, &Congestion::is_overload);
  const bool may_act = outage && study_.options.use_srap && !std::ranges::contains(findings.unsolved, *outage);
  if (is_overloaded && may_act && is_relieved_by_srap(nc, results)) return;
  if (!new_ones.empty()) {
    const arma::mat rows = LinearAnalysis(nc).ptdf_rows(new_ones);
    for (std::size_t i = 0; i < new_ones.size(); ++i) sensitivities_[{outage, new_ones[i]}] = rows.col(i);
  }
  for (Congestion& congestion : congestions) {
    congestion.sensitivity = sensitivities_.at({outage, congestion.branch});
    findings.congestions.push_back(std::move(congestion));
  }
}

bool Screening::is_relieved_by_srap(const NumericalCircuit& nc, const NumericPowerFlowResults& results) const {
  const OverloadJudge judge{.monitored = monitored_,
                            .names = nc.passive_branch_data.names,
                            .rates = outage_rates_,
                            .contingency_rates = (1.0 - clearance) * outage_rates_,
                            .srap_ratings = protection_rates_,
                            .F = {},
                            .T = {},
                            .bus_area_indices = {},
                            .area_names = {},
                            .use_srap = true,
                            .srap_top_n = study_.options.srap_top_n,
                            .available_power = {}};
  return finds_remedial_action(judge, nc, results, study_.roles, study_.power_flow);
}

}  // namespace zelk

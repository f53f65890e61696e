#include "engine/simulations/curtailment/screening.hpp"

#include <algorithm>
#include <cmath>

#include "engine/core/parallel.hpp"
#include "engine/core/pool.hpp"
#include "engine/grid/device_classes.hpp"
#include "engine/simulations/contingencies/linear_analysis.hpp"
#include "engine/simulations/curtailment/remedial_action.hpp"
#include "engine/simulations/power_flow/branch_flow.hpp"
#include "engine/simulations/power_flow/multi_island_pf.hpp"
#include "utils/sparse_lu.hpp"

namespace zelk {

namespace {

constexpr double clearance = 1e-4;  // share of a rating that relief leaves free
constexpr double near_miss = 0.01;  // share of a rating below which an overload is one

PowerFlowOptions snapshot_options() {
  PowerFlowOptions options;
  options.tolerance = 1e-8;
  options.control_q = true;
  options.apply_temperature_correction = false;
  return options;
}

/// In MVA. Less is what solvers leave.
double smallest_overload(double rating) { return 1e-3 * std::clamp(rating, 1e-3, 1.0); }

}  // namespace

bool Findings::is_safe() const {
  return is_solved && unsolved.empty() && std::ranges::none_of(congestions, &Congestion::is_overload);
}

std::tuple<double, std::size_t, double> Findings::harm() const {
  double intact = 0.0;
  double overload = 0.0;
  for (const Congestion& congestion : congestions) {
    if (!congestion.is_overload) continue;
    overload += congestion.size - congestion.rating;
    if (!congestion.outage) intact += congestion.size - congestion.rating;
  }
  // In steps of 1 %: voltages change a little about a branch that nobody can relieve, whatever the dispatch.
  return {std::round(100.0 * std::log(intact)), unsolved.size(), overload};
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

Screening::Screening(const CurtailmentStudy& study, StepCompiler& compiler, const NumericalCircuit& nc,
                     unsigned n_threads)
    : study_(study),
      compiler_(compiler),
      n_threads_(n_threads),
      monitored_(nc.passive_branch_data.get_flagged_branch_indices()),
      rates_(nc.passive_branch_data.rates),
      outage_rates_(nc.passive_branch_data.contingency_rates),
      protection_rates_(nc.passive_branch_data.protection_rates) {
  const std::optional<double>& factor = study.options.line_contingency_factor;
  if (!factor) return;
  // The lines stand first among the branches.
  for (std::size_t k = 0; k < study.grid.lines.size(); ++k) outage_rates_[k] = *factor * rates_[k];
}

Findings Screening::look_at(const Fleet& fleet, double load_factor, bool tries_all_methods) {
  compiler_.redispatch(fleet.p, fleet.is_in_service, load_factor);
  Findings findings;
  Logger known;
  const NumericalCircuit nc = compiler_.compile_without(known, {});
  PowerFlowOptions options = study_.power_flow;
  options.retry_with_other_methods = tries_all_methods;
  const NumericPowerFlowResults results = multi_island_pf_nc(nc, options);
  findings.is_solved = results.converged && results.Sf.is_finite() && results.St.is_finite();
  if (!findings.is_solved) return findings;
  add(find_congestions({}, nc, results, false), findings);
  if (!study_.outages.empty()) {
    const auto network = make_outage_network(nc);
    look_at_outages({compiler_, nc, results, *network, study_.power_flow},
                    LinearStep(nc, results, network, study_.power_flow), findings);
  }
  return findings;
}

/// What no method has solved under the last dispatch is left to the quickest one while others are in the way as well.
void Screening::look_at_outages(const SolvedStep& step, const LinearStep& linear, Findings& findings) {
  arma::uvec outages = arma::regspace<arma::uvec>(0, study_.outages.size() - 1);
  const auto hopeless =
      std::ranges::stable_partition(outages, [&](auto c) { return !std::ranges::contains(unsolved_, c); });
  solve_outages(step, linear, {outages.begin(), hopeless.begin()}, findings);
  PowerFlowOptions options = study_.power_flow;
  options.retry_with_other_methods = findings.is_safe();
  solve_outages({step.compiler, step.nc, step.results, step.network, options}, linear, hopeless, findings);
  unsolved_ = findings.unsolved;
}

/// Calls f with every number below `count` from as many threads as are worth their start.
template <typename F>
void Screening::for_each_outage(std::size_t count, F&& f) const {
  constexpr std::size_t buses_per_thread = 2'000;
  const std::size_t worthwhile = 1 + count * study_.grid.buses.size() / buses_per_thread;
  ParallelFor(std::size_t{0}, count, f, static_cast<unsigned>(std::min<std::size_t>(n_threads_, worthwhile)));
}

void Screening::solve_outages(const SolvedStep& step, const LinearStep& linear, std::span<const arma::uword> outages,
                              Findings& findings) {
  Pool<OutagePowerFlow> workers([&] { return OutagePowerFlow(step); });
  std::vector<Flows> flows(outages.size());
  for_each_outage(outages.size(), [&](std::size_t i) {
    factors_.lend([&](LuMemory& factors) {
      const LuMemory::Use use(factors);
      workers.lend([&](OutagePowerFlow& rest) { flows[i] = solve_outage(outages[i], linear, rest); });
    });
  });
  for (std::size_t i = 0; i < outages.size(); ++i) {
    if (!flows[i].is_solved) findings.unsolved.push_back(outages[i]);
    add(std::move(flows[i].congestions), findings);
  }
}

Screening::Flows Screening::solve_outage(std::size_t c, const LinearStep& linear, OutagePowerFlow& rest) const {
  NumericPowerFlowResults results = rest.solve(study_.outages[c]);
  if (results.converged && results.Sf.is_finite() && results.St.is_finite()) {
    return {true, find_congestions(c, rest.circuit(), results, study_.options.use_srap)};
  }
  // Where too much power has no way, the estimate still tells which branches to relieve.
  const auto changes = estimate_changes(linear, c);
  if (!changes) return {false, {}};
  results.Sf = linear.results().Sf + *changes;
  results.St = linear.results().St - *changes;
  return {false, find_congestions(c, rest.circuit(), results, false)};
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

/// The share of a rating that relief aims at. Where it misses that narrowly again and again, it may swing between
/// dispatches that break each other's limits: it then aims lower each time.
double Screening::target_after(std::size_t near_misses) const {
  constexpr std::size_t patience = 1;
  constexpr double step = 1e-3;
  const double lower = step * static_cast<double>(std::max(near_misses, patience) - patience);
  return std::min(study_.options.security_margin, 1.0) * (1.0 - clearance - lower);
}

/// The flows that are too high or have been so before. None where remedial actions `may_act` and are enough.
std::vector<Congestion> Screening::find_congestions(std::optional<std::size_t> outage, const NumericalCircuit& nc,
                                                    const NumericPowerFlowResults& results, bool may_act) const {
  const arma::vec& ratings = outage ? outage_rates_ : rates_;
  const bool needs_relief = !known_.empty();
  std::vector<Congestion> congestions;
  for (const auto m : monitored_) {
    const std::complex<double> S = flow_at_stronger_end(results, m);
    const double size = std::abs(S);
    const auto known = known_.find({outage, m});
    const double tolerance = needs_relief ? 0.0 : smallest_overload(ratings[m]);
    const bool is_overload = !(size <= ratings[m] + tolerance);
    if (!is_overload && known == known_.end()) continue;
    const bool is_near_miss = is_overload && size < (1.0 + near_miss) * ratings[m];
    const std::size_t near_misses = (known == known_.end() ? 0 : known->second.near_misses) + (is_near_miss ? 1 : 0);
    const double most = target_after(near_misses) * ratings[m];
    congestions.push_back({.branch = m,
                           .outage = outage,
                           .flow = S.real(),
                           .size = size,
                           .rating = ratings[m],
                           .limit = std::sqrt(std::max(most * most - S.imag() * S.imag(), 0.0)),
                           .is_overload = is_overload,
                           .near_misses = near_misses,
                           .sensitivities = known == known_.end() ? nullptr : known->second.sensitivities});
  }
  const bool is_overloaded = std::ranges::any_of(congestions, &Congestion::is_overload);
  if (is_overloaded && may_act && is_relieved_by_srap(nc, results)) return {};
  std::optional<LinearAnalysis> lin;
  for (Congestion& congestion : congestions) {
    if (congestion.sensitivities) continue;
    if (!lin) lin.emplace(nc);
    congestion.sensitivities = find_sensitivities(outage, nc, lin->ptdf_rows({congestion.branch}));
  }
  return congestions;
}

/// MW on a branch per MW of each generator that may move, from those per MW that enters at each bus. What an outage
/// takes of a generator has no effect after it.
std::shared_ptr<const arma::sp_vec> Screening::find_sensitivities(std::optional<std::size_t> outage,
                                                                  const NumericalCircuit& nc,
                                                                  const arma::vec& of_buses) const {
  const GeneratorData& generators = nc.generator_data;
  arma::vec sensitivities(generators.nelm, arma::fill::zeros);
  for (std::size_t i = 0; i < generators.nelm; ++i) {
    if (study_.roles[i].may_move() && generators.bus_idx[i] >= 0) sensitivities[i] = of_buses[generators.bus_idx[i]];
  }
  if (outage) {
    for (const Outage::Unit& unit : study_.outages[*outage].units) {
      if (unit.device.kind != DeviceKindCode::Generator) continue;
      sensitivities[unit.device.position] *= 1.0 - unit.lost_share();
    }
  }
  sensitivities.clean(std::min(study_.options.linear_factor_ptdf_threshold, study_.options.ptdf_threshold));
  return std::make_shared<arma::sp_vec>(sensitivities);
}

void Screening::add(std::vector<Congestion> congestions, Findings& findings) {
  for (Congestion& congestion : congestions) {
    known_.insert_or_assign({congestion.outage, congestion.branch}, congestion);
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

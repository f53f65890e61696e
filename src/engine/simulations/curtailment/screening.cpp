/*
 * Solves the power flow of a dispatch for the intact grid and after each outage, and gives the
 * flows that are too high, with slopes that tell how generators change them. look_at sets the
 * dispatch and solves the intact grid first, since the outages borrow slopes from intact_. These
 * run in parallel and only read intact_, known_ and p_, which change before or after them. known_
 * grows from call to call, so that a flow reported once is still followed when it has come down.
 */
#include "engine/simulations/curtailment/screening.hpp"

#include <algorithm>
#include <cmath>

#include "engine/core/parallel.hpp"
#include "engine/core/pool.hpp"
#include "engine/grid/device_classes.hpp"
#include "engine/simulations/contingencies/flow_sensitivities.hpp"
#include "engine/simulations/contingencies/linear_outages.hpp"
#include "engine/simulations/contingencies/overloads.hpp"
#include "engine/simulations/curtailment/open_power.hpp"
#include "engine/simulations/curtailment/remedial_action.hpp"
#include "engine/simulations/power_flow/branch_flow.hpp"
#include "engine/simulations/power_flow/multi_island_pf.hpp"
#include "engine/simulations/power_flow/power_flow.hpp"
#include "utils/sparse_lu.hpp"

namespace zelk {

namespace {

// Shares of a rating
constexpr double doubt = 3e-3;   // by which remedial actions may take less than they seem to
constexpr double little = 0.02;  // an outage that changes a flow by less changes little about its slopes

PowerFlowOptions snapshot_options() {
  PowerFlowOptions options;
  options.tolerance = 1e-8;
  options.control_q = true;
  options.apply_temperature_correction = false;
  return options;
}

bool is_solved(const NumericPowerFlowResults& results) {
  return results.converged && results.Sf.is_finite() && results.St.is_finite();
}

}  // namespace

// Flows that are listed only because they were too high before don't count, and an empty list
// passes.
bool is_safe(const Congestions& congestions) { return std::ranges::none_of(congestions, &Congestion::is_overload); }

CurtailmentStudy::CurtailmentStudy(const MultiCircuit& grid, const CurtailmentOptions& options)
    : grid(grid),
      options(options),
      power_flow(snapshot_options()),
      compiler(grid, compile_options_for(power_flow)),
      roles(find_roles(grid, options)) {
  options.check();
  Logger of_steps;  // each of them tells it again
  // Found once, from the circuit of time step 0. Congestions refer to an outage by its position in
  // this list.
  outages = find_outages(grid, grid.contingency_groups, compiler.compile(of_steps, 0), log);
}

// The target is a share of the rating: a security margin of 1.2 counts as 1, and the clearance
// comes off in either case.
Screening::Screening(const CurtailmentStudy& study, StepCompiler& compiler, const NumericalCircuit& nc,
                     unsigned n_threads)
    : study_(study),
      compiler_(compiler),
      branches_(nc.passive_branch_data),
      monitored_(branches_.get_flagged_branch_indices()),
      target_(std::min(study.options.security_margin, 1.0) * (1.0 - clearance)),
      n_threads_(n_threads),
      counts_on_srap_(study.options.use_srap) {}

std::optional<Congestions> Screening::look_at(const arma::vec& p, const Flags& is_in_service, double load_factor) {
  compiler_.redispatch(p, is_in_service, load_factor);
  p_ = p;
  // Must be empty while the intact grid is looked at, or find_slopes would give its flows the
  // slopes of the last dispatch.
  intact_.clear();
  Logger known;
  const NumericalCircuit nc = compiler_.compile_without(known, {});
  const NumericPowerFlowResults results = multi_island_pf_nc(nc, study_.power_flow);
  if (!is_solved(results)) return std::nullopt;
  Congestions congestions = find_congestions({}, nc, results);
  for (const Congestion& congestion : congestions) intact_.emplace(*congestion.branch, congestion);
  if (!study_.outages.empty()) {
    const auto network = make_outage_network(nc);
    for (Congestions& after : solve_outages({compiler_, nc, results, *network, study_.power_flow})) {
      std::ranges::move(after, std::back_inserter(congestions));
    }
  }
  for (const Congestion& congestion : congestions) known_.insert(congestion.key());
  return congestions;
}

std::vector<Congestions> Screening::solve_outages(const SolvedStep& step) {
  constexpr std::size_t buses_per_thread = 2'000;  // are worth its start
  // Each outage fills its own slot, so the threads need no lock and the order is the same
  // whichever ends first.
  std::vector<Congestions> found(study_.outages.size());
  Pool<OutagePowerFlow> workers([&] { return OutagePowerFlow(step); });
  const auto solve = [&](std::size_t c) {
    factors_.lend([&](LuMemory& factors) {
      const LuMemory::Use use(factors);
      workers.lend([&](OutagePowerFlow& rest) { found[c] = solve_outage(c, step, rest); });
    });
  };
  // With 100 outages and 500 buses, 1 + 50,000 / 2,000 = 26 threads at most are used; with 10
  // outages and 100 buses the quotient is 0 and one thread does it.
  const std::size_t worthwhile = 1 + found.size() * study_.grid.buses.size() / buses_per_thread;
  ParallelFor(std::size_t{0}, found.size(), solve,
              static_cast<unsigned>(std::min<std::size_t>(n_threads_, worthwhile)));
  return found;
}

Congestions Screening::solve_outage(std::size_t c, const SolvedStep& step, OutagePowerFlow& rest) const {
  const NumericPowerFlowResults results = rest.solve(study_.outages[c]);
  const NumericalCircuit& nc = rest.circuit();
  if (is_solved(results)) return find_congestions(c, nc, results);
  const OpenPower open = find_open_power(nc, study_.power_flow, step.results.V);
  // Without a solution there are no flows to compare with ratings. One congestion that names no
  // branch stands for the whole outage, and its size is the power left open.
  Congestion congestion{.outage = c, .size = open.size, .is_overload = true};
  set_slopes(open.slopes, nc, congestion);
  return {congestion};
}

/// The flows that are too high or have been so before. What remedial actions relieve is no overload.
Congestions Screening::find_congestions(std::optional<std::size_t> outage, const NumericalCircuit& nc,
                                        const NumericPowerFlowResults& results) const {
  const arma::vec& ratings = outage ? branches_.contingency_rates : branches_.rates;
  Congestions congestions;
  for (const auto m : monitored_) {
    const std::complex<double> flow = flow_at_stronger_end(results, m);
    const double size = std::abs(flow);
    const bool is_overload = !(as_solved * size <= ratings[m]);
    // The direction is part of the key: a known flow that has turned round is listed only if it is
    // too high again.
    if (!is_overload && !known_.contains({outage, m, flow.real() < 0.0})) continue;
    // A flow of -60 + 80i MVA has size 100, an active share of 0.6 and is reverse.
    congestions.push_back({.branch = m,
                           .outage = outage,
                           .size = size,
                           .rating = ratings[m],
                           .limit = target_ * ratings[m],
                           .active_share = std::abs(flow.real()) / size,
                           .is_reverse = flow.real() < 0.0,
                           .is_overload = is_overload});
  }
  const bool may_act = outage && study_.options.use_srap;
  if (may_act && !is_safe(congestions) &&
      finds_remedial_action(study_, compiler_, study_.outages[*outage], branches_, nc, results)) {
    for (Congestion& congestion : congestions) congestion.is_overload = false;
  }
  if (!congestions.empty()) find_slopes(nc, results, congestions);
  for (Congestion& congestion : congestions) {
    if (outage && counts_on_srap_) count_on_srap(nc.generator_data, congestion);
    // What is no overload may stay as it is but not grow: with a target of 98 and a rating of 100,
    // a flow of 99 gets the limit 99. This comes last, as size_at needs the slopes and
    // count_on_srap may change both slopes and limit.
    if (!congestion.is_overload) congestion.limit = std::max(congestion.limit, congestion.size_at(p_));
  }
  return congestions;
}

/// A solve for each of the many flows that are too high whatever fails would take longer than the power flows: the
/// slopes of the intact grid will do.
void Screening::find_slopes(const NumericalCircuit& nc, const NumericPowerFlowResults& results,
                            Congestions& congestions) const {
  const auto outage = congestions[0].outage;
  // The slopes of the intact grid still give lost generators their full effect, so such an outage
  // needs its own.
  const bool takes_units = outage && !study_.outages[*outage].units.empty();
  std::optional<FlowSensitivities> sensitivities;
  for (Congestion& congestion : congestions) {
    const auto intact = intact_.find(*congestion.branch);
    // At a rating of 500 MVA, flows that differ by less than 10 share their slopes.
    if (!takes_units && intact != intact_.end() &&
        std::abs(congestion.size - intact->second.size) < little * congestion.rating) {
      congestion.follow(p_, intact->second.slopes);
      continue;
    }
    if (!sensitivities) sensitivities.emplace(nc, results, study_.power_flow);
    const double P = flow_at_stronger_end(results, *congestion.branch).real();
    // The slopes are those of the size, not of the signed flow: where P is -80 and a MW at a bus
    // adds 0.3 to it, the size shrinks, so the slope is -0.3.
    set_slopes(std::copysign(1.0, P) * sensitivities->of({*congestion.branch}).col(0), nc, congestion);
  }
}

/// Generators that may move count. What an outage takes of one has no effect after it.
void Screening::set_slopes(const arma::vec& of_buses, const NumericalCircuit& nc, Congestion& congestion) const {
  const arma::ivec& bus = nc.generator_data.bus_idx;
  arma::vec slopes(bus.n_elem, arma::fill::zeros);
  for (std::size_t i = 0; i < slopes.n_elem; ++i) {
    if (study_.roles[i].may_move() && bus[i] >= 0) slopes[i] = of_buses[bus[i]];
  }
  if (congestion.outage) {
    for (const DeviceLoss& unit : study_.outages[*congestion.outage].units) {
      // A generator with slope 0.4 that loses a quarter of its power keeps 0.3.
      if (unit.device.kind == DeviceKindCode::Generator) slopes[unit.device.position] *= 1.0 - unit.lost_share();
    }
  }
  slopes.clean(std::min(study_.options.linear_factor_ptdf_threshold, study_.options.ptdf_threshold));
  congestion.follow(p_, std::make_shared<arma::sp_vec>(slopes));
}

/// What remedial actions can take of a flow needs no other relief: it may be as high as the protection lets it, if it
/// is below its limit once all that may shed power has done so. An overload that stays where that would suffice gets no
/// such help, as other branches need the same power.
void Screening::count_on_srap(const GeneratorData& generators, Congestion& congestion) const {
  const double protection = (target_ - doubt) * branches_.protection_rates[*congestion.branch];
  arma::vec slopes(*congestion.slopes);
  for (std::size_t i = 0; i < slopes.n_elem; ++i) {
    // Taken as shed entirely, these machines add nothing to the flow. Those with negative slopes
    // stay, as shedding them would load the branch.
    if (slopes[i] > 0.0 && may_shed(generators, study_.roles, i)) slopes[i] = 0.0;
  }
  const double left = congestion.at_rest + arma::dot(slopes, p_) - congestion.limit;
  const double above = congestion.size - protection;
  if (congestion.is_overload && std::max(left, above) <= 0.0) return;
  // The tighter condition becomes the limit. Say a flow of 130 has the limit 98 and the protection
  // 120, so above is 10. If shedding leaves 90, left is -8 and the limit rises to 120. If it
  // leaves 110, left is 12, and the slopes without those machines are kept, so that only others
  // can relieve it.
  if (left > above) {
    congestion.slopes = std::make_shared<arma::sp_vec>(slopes);
    congestion.limit -= doubt * congestion.rating;
  } else {
    congestion.limit = std::max(congestion.limit, protection);
  }
}

}  // namespace zelk

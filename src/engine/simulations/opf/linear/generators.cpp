// Generators in a linear optimal power flow. One that can be dispatched has a power p within its limits; another feeds
// in what it is given, less what it sheds at its own cost:
//
//     pmin <= p <= pmax                 with commitment: pmin producing <= p <= pmax producing
//     p(t) - p(t-1) <= hours ramp_up,   p(t-1) - p(t) <= hours ramp_down
//     starting_up - shutting_down = producing(t) - producing(t-1)
//
// Ramps count between pmin and pmax: a unit that starts, stops or comes back into service may jump to pmin or from
// there:
//
//     p(t) - p(t-1) <= ramp + (jump - ramp) starting_up                      with jump = max(ramp, pmin)
//
// and the same backwards in time with shutting_down. Where a unit that may stop has a ramp below pmin, the model says
// this in a way that leaves less room to parts of units, with which solving begins. Otherwise it would take several
// times as long:
//
//     p(t) - p(t-1) <= ramp producing(t) + pmin (producing(t) - producing(t-1)) - (ramp + pmin - jump) starting_up
//
// How often a unit starts is an integer of its own: to settle it tells more than the state of the unit in any single
// step.
//
// A curve of costs, C(p) = c2 p² + c1 p, becomes four blocks of the same width, each at the slope of its chord. They
// begin at 0, or at pmin where a unit also draws power. As these slopes grow, the cheapest blocks fill first. Usual
// terms: economic dispatch, unit commitment.

#include <algorithm>
#include <cmath>

#include "engine/core/format.hpp"
#include "engine/core/unlimited.hpp"
#include "engine/simulations/opf/linear/infeasibility.hpp"
#include "engine/simulations/opf/linear/linear_opf.hpp"
#include "engine/simulations/time_steps.hpp"

namespace zelk {

namespace {

const Meanings of_generators{
    {"ramp_", "a ramp of a generator", name_in(&Assets::generators)},
    {"gen_quad_", "the cost curve of a generator", name_in(&Assets::generators)},
    {"gen_", "the limits of a generator", name_in(&Assets::generators)},
    {"min_prod_", "the limits of a candidate", name_in(&Assets::generators)},
    {"max_prod_", "the limits of a candidate", name_in(&Assets::generators)},
    {"persist_", "the building of a candidate", name_in(&Assets::generators)},
    {"binary_", "the commitment of a generator", name_in(&Assets::generators)},
};

/// The binaries of a generator that may stop. Whether it starts or stops is 0 as long as nobody knows what ran before.
struct Commitment {
  LpVarPtr producing = {};
  LpExp starting_up = {};
  LpExp shutting_down = {};
};

bool is_dispatched(const Generator& unit, std::uint64_t t) {
  return unit.active.get(t) && unit.enabled_dispatch.get(t);
}

bool keep_ramps(const LinearOpfStudy& study, const OptimalPowerFlowResults& results, std::uint64_t last,
                std::uint64_t t) {
  constexpr double noise = 1e-4;  // MW
  const double hours = hours_between(results.time_array, last, t);
  for (std::size_t i = 0; i < study.grid.generators.size(); ++i) {
    const Generator& unit = *study.grid.generators[i];
    const double rise = results.generator_power(i, t) - results.generator_power(i, last);
    const double to_MW = hours / unit_of(unit);
    const bool keeps_ramps = rise <= to_MW * unit.ramp_up + noise && -rise <= to_MW * unit.ramp_down + noise;
    if (is_dispatched(unit, t) && !keeps_ramps) return false;
  }
  return true;
}

/// No start or stop is paid, and nothing that was built is gone.
bool keep_their_states(const LinearOpfStudy& study, const OptimalPowerFlowResults& results, std::uint64_t last,
                       std::uint64_t t) {
  return go_on_from(unit_states(study.options, results).col(last), study, results, t);
}

/// What its energy costs by the curve of its costs.
LpExp curve_cost(OpfStep& step, std::size_t i, const LpVarPtr& producing) {
  const GeneratorData& generators = step.nc.generator_data;
  constexpr std::size_t blocks = 4;
  const double first = std::min(generators.pmin[i], 0.0);
  const double width = (generators.pmax[i] - first) / blocks;
  const double c1 = generators.cost_1[i];
  const double c2 = generators.cost_2[i];
  LpExp cost;
  LpExp sum;
  if (first < 0.0) {
    const LpExp runs = producing ? LpExp(producing) : LpExp(1.0);
    cost = step.per_unit((c1 + c2 * first) * first) * runs;
    sum = step.per_unit(first) * runs;
  }
  for (std::size_t k = 0; k < blocks; ++k) {
    const std::string number = "_" + std::to_string(k);
    const LpVarPtr block = step.model.add_var(step.name("gen_quad_block_", i) + number, 0.0, step.per_unit(width));
    if (producing) {
      step.model.add_cst(block - step.per_unit(width) * producing <= 0.0, step.name("gen_quad_block_cap_", i) + number);
    }
    cost.addTerm(*block, c1 + c2 * (2.0 * first + width * static_cast<double>(2 * k + 1)));
    sum += block;
  }
  const LpVarPtr& p = step.vars.gen_vars.p[i].asVar();
  p->is_dependent = true;
  step.add_cst("gen_quad_balance_", i, sum == LpExp(p));
  return cost;
}

LpExp energy_cost(OpfStep& step, std::size_t i, const LpVarPtr& producing) {
  const GeneratorData& generators = step.nc.generator_data;
  const LpExp p = step.vars.gen_vars.p[i];
  const double c2 = generators.cost_2[i];
  if (step.options.use_glsk_as_cost) return generators.shift_key[i] * p;
  return step.options.quadratic_costs && c2 != 0.0 ? curve_cost(step, i, producing) : generators.cost_1[i] * p;
}

LpExp add_generator_cost(OpfStep& step, std::size_t i, const Commitment& commitment = {}) {
  const GeneratorData& generators = step.nc.generator_data;
  LpExp cost = energy_cost(step, i, commitment.producing);
  const double fixed = step.per_unit(generators.cost_0[i]);
  if (!commitment.producing) return cost + fixed;
  return cost + fixed * commitment.producing + step.paid_once(generators.startup_cost[i]) * commitment.starting_up +
         step.paid_once(generators.shutdown_cost[i]) * commitment.shutting_down;
}

bool is_candidate(const OpfStep& step, std::size_t i) {
  return step.options.dispatch_mode == OpfDispatchMode::GenerationExpansionPlanning &&
         step.nc.generator_data.investment_candidate[i];
}

/// A price per MWh alone, without a curve. A candidate costs nothing before it is built.
LpExp linear_cost(const OpfStep& step, std::size_t i, const LpExp& built = 1.0) {
  const GeneratorData& generators = step.nc.generator_data;
  const LpExp p = step.vars.gen_vars.p[i];
  if (step.options.use_glsk_as_cost) return generators.shift_key[i] * p;
  return generators.cost_1[i] * p + step.per_unit(generators.cost_0[i]) * built;
}

/// A candidate that is built at a step stands at all later ones.
LpVarPtr add_candidate(OpfStep& step, std::size_t i) {
  const GeneratorData& generators = step.nc.generator_data;
  const LpVarPtr built = step.add_bin("Ig_", i);
  step.vars.gen_vars.invested[i] = built;
  step.objective.addTerm(*built, step.per_unit(step.candidate_sizes[i]) * generators.capex[i]);
  if (const LinearOpfVars* last = step.last.vars_if_tied(keep_their_states)) {
    step.add_cst("persist_", i, built - last->gen_vars.invested[i].toExp() >= 0.0);
  } else if (!step.units_before.empty() && step.units_before[i]) {
    step.model.set_var_bounds(*built, 1.0, 1.0);
  }
  return built;
}

/// A unit that can't be dispatched feeds in what it is given, or less. So does a candidate once it is built.
LpExp add_given_power(OpfStep& step, std::size_t i) {
  const GeneratorData& generators = step.nc.generator_data;
  GenerationVars& vars = step.vars.gen_vars;
  const double P0 = step.per_unit(generators.p[i]);
  LpExp cost;
  const LpExp built = is_candidate(step, i) ? LpExp(add_candidate(step, i)) : LpExp(1.0);
  vars.p[i] = P0;
  if (P0 != 0.0) {
    const LpVarPtr shedding = step.add_var("gen_shedding_", i, 0.0, std::abs(P0));
    vars.shedding[i] = shedding;
    if (is_candidate(step, i)) step.add_cst("gen_given_", i, shedding - std::abs(P0) * built <= 0.0);
    vars.p[i] = P0 * built + (P0 > 0.0 ? -1.0 : 1.0) * LpExp(shedding);
    const double price = step.options.use_glsk_as_cost ? generators.shift_key[i] : generators.cost_1[i];
    cost.addTerm(*shedding, P0 > 0.0 ? price : withdrawal_shedding_cost);
  }
  vars.producing[i] = 1.0;
  if (generators.must_run[i]) {
    step.log.add_warning("Ignoring must run, because it is not dispatchable", "Generator", generators.names[i]);
  }
  return cost + linear_cost(step, i, built);
}

/// Puts every generator in service into the model; `add_dispatched` makes the power of those that can be dispatched and
/// returns what they cost.
template <typename AddDispatched>
void add_each_generator(OpfStep& step, AddDispatched&& add_dispatched) {
  const GeneratorData& generators = step.nc.generator_data;
  GenerationVars& vars = step.vars.gen_vars;
  for (std::size_t i = 0; i < generators.nelm; ++i) {
    if (!generators.active[i]) continue;
    LpExp cost = generators.dispatchable[i] ? add_dispatched(i) : add_given_power(step, i);
    step.add_generation(generators.bus_idx[i], vars.p[i]);
    step.objective += cost;
    vars.cost[i] = std::move(cost);
  }
}

LpVarPtr add_power(OpfStep& step, std::size_t i) {
  const LpVarPtr p = step.add_var("gen_p_", i, -lp_infinity, lp_infinity);
  step.vars.gen_vars.p[i] = p;
  return p;
}

/// Without limits a unit still draws no power that it couldn't draw before: else two of them would trade without end.
void set_limits(OpfStep& step, std::size_t i, const LpVarPtr& p) {
  const double pmin = step.per_unit(step.nc.generator_data.pmin[i]);
  const double pmax = step.per_unit(step.nc.generator_data.pmax[i]);
  if (step.options.skip_generation_limits) {
    step.model.set_var_bounds(*p, std::min(pmin, 0.0), lp_infinity);
  } else {
    step.model.set_var_bounds(*p, pmin, pmax);
  }
}

/// The limits of a unit that may stand still: then its power is 0. The column has bounds too, without which HiGHS calls
/// wrong answers of models with integers optimal.
void add_limits_while(OpfStep& step, std::size_t i, const LpVarPtr& p, const LpVarPtr& runs, const char* lower,
                      const char* upper) {
  const GeneratorData& generators = step.nc.generator_data;
  const double pmin = step.per_unit(generators.pmin[i]);
  const double pmax = step.per_unit(generators.pmax[i]);
  step.vars.gen_vars.pmin[i] = pmin;
  step.model.set_var_bounds(*p, std::min(pmin, 0.0), std::max(pmax, 0.0));
  step.add_cst(lower, i, p - pmin * runs >= 0.0);
  step.add_cst(upper, i, p - pmax * runs <= 0.0);
}

/// Between what limits a unit feeds in. Of a given power it may shed a part.
std::pair<double, double> range_of(const LpAtom& p) {
  if (const auto* var = std::get_if<LpVarPtr>(&p.value)) return {(*var)->lb, (*var)->ub};
  const double given = p.toExp().offset;
  return {std::min(given, 0.0), std::max(given, 0.0)};
}

/// The ramp between two steps: backwards in time it limits the way down. `jumps` is 1 where the unit starts or stops in
/// between.
///
/// A ramp that can't bind needs no row. One that is no number gets one, which the model refuses.
void add_ramp(OpfStep& step, std::size_t i, double ramp, const GenerationVars& from, const GenerationVars& to,
              const LpExp& jumps) {
  if (ramp > range_of(to.p[i]).second - range_of(from.p[i]).first) return;
  const bool is_up = &to == &step.vars.gen_vars;
  const bool was_out_of_service = std::holds_alternative<double>((is_up ? from : to).p[i].value);
  const double jump = std::max(ramp, step.per_unit(step.nc.generator_data.pmin[i]));
  const double pmin = from.pmin[i];
  const auto* runs_before = std::get_if<LpVarPtr>(&from.producing[i].value);
  const auto* runs_after = std::get_if<LpVarPtr>(&to.producing[i].value);
  LpExp most = was_out_of_service ? LpExp(jump) : ramp + (jump - ramp) * jumps;
  if (runs_before && runs_after && pmin > ramp) {
    most = (ramp + pmin) * *runs_after - pmin * *runs_before - (ramp + pmin - jump) * jumps;
  }
  step.add_cst(is_up ? "ramp_up_" : "ramp_dwn_", i, to.p[i].toExp() - from.p[i].toExp() <= most);
}

/// Whether the unit has a ramp that counts.
bool has_ramp(const OpfStep& step, std::size_t i) {
  const GeneratorData& generators = step.nc.generator_data;
  const bool has_none = generators.ramp_up[i] >= unlimited_power && generators.ramp_down[i] >= unlimited_power;
  return step.options.ramp_constraints && !step.options.skip_generation_limits && !has_none;
}

void add_ramps(OpfStep& step, std::size_t i, const LpExp& starting_up = {}, const LpExp& shutting_down = {}) {
  if (!has_ramp(step, i)) return;
  const LinearOpfVars* last = step.last.vars_if_tied(keep_ramps);
  if (!last && !step.is_apart) return;
  const GeneratorData& generators = step.nc.generator_data;
  const double pmax = generators.pmax[i];
  const double range = pmax - std::min(generators.pmin[i], 0.0);
  const double up = step.hours_since_last * generators.ramp_up[i];
  const double down = step.hours_since_last * generators.ramp_down[i];
  if (up > range && generators.ramp_up[i] < unlimited_power) {
    step.log.add_warning("Generator ramp up greater than Pmax", generators.names[i], zelk::format("{:f}", up),
                         zelk::format("{:f}", pmax));
  }
  if (last) add_ramp(step, i, step.per_unit(up), last->gen_vars, step.vars.gen_vars, starting_up);
  if (down < -range) {
    step.log.add_error("Generator ramp down lower than -Pmax", generators.names[i], zelk::format("{:f}", down),
                       zelk::format("{:f}", -pmax));
  } else if (last) {
    add_ramp(step, i, step.per_unit(down), step.vars.gen_vars, last->gen_vars, shutting_down);
  }
}

void warn_of_must_run(OpfStep& step, std::size_t i, const char* message) {
  const GeneratorData& generators = step.nc.generator_data;
  if (generators.must_run[i]) step.log.add_warning(message, "Generator", generators.names[i]);
}

void warn_of_minimum_times(OpfStep& step, std::size_t i) {
  const GeneratorData& generators = step.nc.generator_data;
  if (generators.min_time_up[i] <= 0.0 && generators.min_time_down[i] <= 0.0) return;
  step.log.add_warning("Unit commitment doesn't keep minimum up and down times", generators.names[i]);
}

constexpr auto no_commitment = "Must run has no further effects since unit commitment is deactivated";

/// 1 where a generator ran at the step before, and nothing where nobody knows. It always did where its starts cost
/// nothing and jump no ramp: the fewer ties, the sooner a model is solved.
std::optional<LpExp> ran_before(OpfStep& step, std::size_t i) {
  const GeneratorData& generators = step.nc.generator_data;
  const bool matters = generators.startup_cost[i] != 0.0 || generators.shutdown_cost[i] != 0.0 || has_ramp(step, i);
  const LinearOpfVars* last = matters ? step.last.vars_if_tied(keep_their_states) : nullptr;
  if (last) return last->gen_vars.producing[i].toExp();
  if (step.units_before.empty()) return {};
  return LpExp(matters ? static_cast<double>(step.units_before[i]) : 1.0);
}

/// Makes the binaries of a generator. Where nobody knows whether it ran before, it neither starts nor stops.
Commitment add_commitment(OpfStep& step, std::size_t i) {
  const LpVarPtr producing = step.add_bin("gen_producing_", i);
  step.vars.gen_vars.producing[i] = producing;
  const std::optional<LpExp> ran = ran_before(step, i);
  if (!ran) return {producing};
  const LpVarPtr starting_up = step.add_bin("gen_starting_up_", i);
  const LpVarPtr shutting_down = step.add_bin("gen_shutting_down_", i);
  step.vars.gen_vars.paid_starts[i] = starting_up;
  const bool is_first = ran->coefficients.empty();
  step.add_cst(is_first ? "binary_alg1_" : "binary_alg3_", i, starting_up - shutting_down == producing - *ran);
  step.add_cst(is_first ? "binary_alg2_" : "binary_alg4_", i, starting_up + shutting_down <= 1.0);
  return {producing, starting_up, shutting_down};
}

}  // namespace

const arma::umat& unit_states(const OptimalPowerFlowOptions& options, const OptimalPowerFlowResults& results) {
  const bool builds = options.dispatch_mode == OpfDispatchMode::GenerationExpansionPlanning;
  return builds ? results.generator_invested : results.generator_producing;
}

bool go_on_from(const arma::uvec& before, const LinearOpfStudy& study, const OptimalPowerFlowResults& results,
                std::uint64_t t) {
  const OpfDispatchMode mode = study.options.dispatch_mode;
  const arma::umat& states = unit_states(study.options, results);
  for (std::size_t i = 0; i < before.n_elem; ++i) {
    const Generator& unit = *study.grid.generators[i];
    const auto [least, most] = std::minmax(unit.startup_cost, unit.shutdown_cost);
    const bool pays = is_dispatched(unit, t) && (least < 0.0 || (most > 0.0 && states(i, t) != before[i]));
    const bool is_gone = unit.active.get(t) && states(i, t) < before[i];
    if (mode == OpfDispatchMode::UnitCommitment && pays) return false;
    if (mode == OpfDispatchMode::GenerationExpansionPlanning && is_gone) return false;
  }
  return true;
}

void add_generators(OpfStep& step) {
  add_each_generator(step, [&](std::size_t i) {
    const LpVarPtr p = add_power(step, i);
    warn_of_must_run(step, i, no_commitment);
    set_limits(step, i, p);
    add_ramps(step, i);
    return add_generator_cost(step, i);
  });
}

void add_generators_uc(OpfStep& step) {
  const GeneratorData& generators = step.nc.generator_data;
  add_each_generator(step, [&](std::size_t i) {
    const LpVarPtr p = add_power(step, i);
    if (generators.must_run[i]) {
      warn_of_must_run(step, i, "Unit commitment overridden by must run");
      const LpExp starting_up = 1.0 - ran_before(step, i).value_or(1.0);
      step.vars.gen_vars.producing[i] = 1.0;
      set_limits(step, i, p);
      add_ramps(step, i, starting_up);
      return add_generator_cost(step, i) + step.paid_once(generators.startup_cost[i]) * starting_up;
    }
    warn_of_minimum_times(step, i);
    const Commitment commitment = add_commitment(step, i);
    if (step.options.skip_generation_limits) {
      set_limits(step, i, p);
    } else {
      add_limits_while(step, i, p, commitment.producing, "gen_geq_Pmin_", "gen_leq_Pmax_");
    }
    add_ramps(step, i, commitment.starting_up, commitment.shutting_down);
    return add_generator_cost(step, i, commitment);
  });
}

void count_starts(const std::vector<LinearOpfVars>& steps, LpModel& model) {
  for (std::size_t i = 0; i < steps[0].gen_vars.count; ++i) {
    LpExp starts;
    for (const LinearOpfVars& step : steps) starts += step.gen_vars.paid_starts[i];
    if (starts.coefficients.size() < 2) continue;
    const LpVarPtr count = model.add_int(zelk::format("gen_starts_{}", i), 0.0, steps.size());
    model.add_cst(std::move(starts) == LpExp(count), zelk::format("binary_starts_{}", i));
  }
}

// Units at some buses may only go up, at others only down; all others stay where they are.
void add_generators_redispatch(OpfStep& step) {
  const GeneratorData& generators = step.nc.generator_data;
  GenerationVars& vars = step.vars.gen_vars;
  const InterAggregationInfo& sides = *step.options.inter_aggregation_info;
  add_each_generator(step, [&](std::size_t i) -> LpExp {
    const auto bus = static_cast<std::size_t>(generators.given_bus_idx[i]);
    const bool may_rise = sides.up_buses.contains(bus);
    const double P0 = step.per_unit(generators.p[i]);
    vars.invested[i] = 1.0;
    if (!may_rise && !sides.down_buses.contains(bus)) {
      vars.p[i] = P0;
      return {};
    }
    const LpVarPtr p = add_power(step, i);
    const LpVarPtr dp = step.add_var("gen_dp_", i, may_rise ? 0.0 : -lp_infinity, may_rise ? lp_infinity : 0.0);
    step.add_cst(may_rise ? "gen_p_up_" : "gen_p_down_", i, p - dp == P0);
    warn_of_must_run(step, i, no_commitment);
    set_limits(step, i, p);
    if (P0 < p->lb || P0 > p->ub) {
      step.log.add_warning("A unit beyond its limits stays there unless the redispatch brings it back",
                           generators.names[i], zelk::format("{:f}", generators.p[i]));
      step.model.set_var_bounds(*p, std::min(p->lb, P0), std::max(p->ub, P0));
    }
    return linear_cost(step, i);
  });
}

void add_generators_expansion(OpfStep& step) {
  const GeneratorData& generators = step.nc.generator_data;
  for (std::size_t i = 0; i < generators.nelm; ++i) {
    if (generators.active[i]) step.vars.gen_vars.invested[i] = 1.0;  // candidates replace it
  }
  add_each_generator(step, [&](std::size_t i) {
    const LpVarPtr p = add_power(step, i);
    warn_of_must_run(step, i, no_commitment);
    if (!is_candidate(step, i)) {
      set_limits(step, i, p);
      add_ramps(step, i);
      return linear_cost(step, i);
    }
    const LpVarPtr built = add_candidate(step, i);
    add_limits_while(step, i, p, built, "min_prod_", "max_prod_");
    const LinearOpfVars* last = step.last.vars_if_tied(keep_their_states);
    add_ramps(step, i, built - (last ? last->gen_vars.invested[i].toExp() : LpExp()));
    return linear_cost(step, i, built);
  });
}

}  // namespace zelk

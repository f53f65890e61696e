// Batteries in a linear optimal power flow. Each discharges ppos and charges pneg; its store has an energy e at the end
// of every step:
//
//     p = ppos - pneg
//     e(t) = e(t-1) + hours (charge_efficiency pneg - ppos / discharge_efficiency)
//
// One with a given power has no store in the model; like one that is off it hands on what it holds.

#include <algorithm>
#include <cmath>
#include <functional>
#include <ranges>

#include "engine/core/unlimited.hpp"
#include "engine/simulations/opf/linear/infeasibility.hpp"
#include "engine/simulations/opf/linear/opf_step.hpp"

namespace zelk {

namespace {

// The first parts of row names, with what each stands for. `batt_energy_` comes before the shorter
// `batt_`, with which its names begin too. The last two belong to the rows that
// `separate_charging` adds.
const Meanings of_batteries{
    {"binary_bat_", "the commitment of a battery", name_in(&Assets::batteries)},
    {"batt_energy_", "the energy of a battery", name_in(&Assets::batteries), RowUnit::Other, 1.0, 100.0},
    {"batt_", "the limits of a battery", name_in(&Assets::batteries)},
    {"charging_", "the limits of a battery", name_in(&Assets::batteries)},
    {"discharging_", "the limits of a battery", name_in(&Assets::batteries)},
};

// The two columns of one battery. Neither goes below 0, and their difference is the power it gives
// to its bus.
struct BatteryPower {
  LpVarPtr ppos;
  LpVarPtr pneg;
};

// Expects `vars.p[i]` to be set. Being committed covers charging as well as discharging.
void add_commitment(OpfStep& step, std::size_t i, const BatteryPower& power) {
  const BatteryData& batteries = step.nc.battery_data;
  BatteryVars& vars = step.vars.battery_vars;
  const LpVarPtr starting_up = step.add_bin("bat_starting_up_", i);
  const LpVarPtr producing = step.add_bin("bat_producing_", i);
  const LpVarPtr shutting_down = step.add_bin("bat_shutting_down_", i);
  vars.producing[i] = producing;
  step.objective += batteries.cost_1[i] * power.ppos + step.per_unit(batteries.cost_0[i]) * producing +
                    step.paid_once(batteries.startup_cost[i]) * starting_up;
  if (!step.options.skip_generation_limits) {
    // With `producing` at 0, both rows together force p to 0. At 1, p lies between `pmin` and
    // `pmax`, where a negative `pmin` allows charging.
    const LpExp p = vars.p[i];
    step.add_cst("batt_geq_Pmin_", i, p - step.per_unit(batteries.pmin[i]) * producing >= 0.0);
    step.add_cst("batt_leq_Pmax_", i, p - step.per_unit(batteries.pmax[i]) * producing <= 0.0);
  }
  const LinearOpfVars* last = step.last.tied_vars();
  // Without a step before it that is tied to this one, the battery counts as running, so that
  // being on at the start costs no startup.
  const LpExp ran = last ? last->battery_vars.producing[i].toExp() : LpExp(1.0);
  // From ran = 0 to producing = 1 the difference is 1, which makes `starting_up` 1 and
  // `shutting_down` 0.
  step.add_cst(last ? "binary_bat_alg3_" : "binary_bat_alg1_", i, starting_up - shutting_down == producing - ran);
  // Where nothing changes, the row above would also accept both at 1. This one rules that out.
  step.add_cst(last ? "binary_bat_alg4_" : "binary_bat_alg2_", i, starting_up + shutting_down <= 1.0);
}

void add_battery_ramps(OpfStep& step, std::size_t i) {
  const BatteryData& batteries = step.nc.battery_data;
  const LinearOpfVars* last = step.last.tied_vars();
  if (!step.options.ramp_constraints || !last) return;
  // The change of net power, so a swing from charging to discharging counts in full. With a ramp
  // of 20 MW per hour and half an hour since the last step, it may be 10 MW.
  const LpExp rise = step.vars.battery_vars.p[i] - last->battery_vars.p[i].toExp();
  const double up = batteries.ramp_up[i];
  const double down = batteries.ramp_down[i];
  if (down < unlimited_power) step.add_cst("batt_ramp_dn_", i, rise >= -step.per_unit(step.hours_since_last * down));
  if (up < unlimited_power) step.add_cst("batt_ramp_up_", i, rise <= step.per_unit(step.hours_since_last * up));
}

/// The energy before the step, MWh / Sbase.
LpAtom energy_before(OpfStep& step, std::size_t i) {
  const LinearOpfVars* last = step.last.tied_vars();
  // A tied step hands over its own energy, which may still be a variable. Otherwise the stored
  // amount is a plain number.
  return last ? last->battery_vars.e[i] : step.per_unit(step.last.stored().batteries[i]);
}

void add_store(OpfStep& step, std::size_t i, const BatteryPower& power) {
  const BatteryData& batteries = step.nc.battery_data;
  const double e_min = step.per_unit(batteries.e_min[i]);
  const double e_max = step.per_unit(batteries.e_max[i]);
  // Only batteries with a store get these two set here, and `separate_charging` passes over those
  // without.
  step.vars.battery_vars.ppos[i] = power.ppos;
  step.vars.battery_vars.pneg[i] = power.pneg;
  const LpAtom before = energy_before(step, i);
  const LpVarPtr e = step.add_dependent_var("batt_e_", i, e_min, e_max);
  e->is_stored = true;
  step.vars.battery_vars.e[i] = e;
  LpExp gain = batteries.charge_efficiency[i] * power.pneg;
  // Taken apart from the normal case, which would divide by zero.
  if (batteries.discharge_efficiency[i] <= 0.0) {
    step.model.set_var_bounds(*power.ppos, 0.0, 0.0);  // nothing comes out, however much it takes
  } else {
    gain -= power.ppos / batteries.discharge_efficiency[i];
  }
  // At efficiencies of 0.9, two hours of charging at 10 MW add 18 MWh, and two hours of
  // discharging at 10 MW draw about 22.2 MWh.
  step.add_cst("batt_energy_", i, e == before + step.hours * gain);
}

/// What holds for a battery that either charges or discharges. Some that do both fulfil it too: see separate_charging.
void add_either(OpfStep& step, std::size_t i, const BatteryPower& power) {
  const double most_out = power.ppos->ub;
  const double most_in = power.pneg->ub;
  // With a bound of 0 the battery has one direction anyway, and an infinite bound can't serve as a
  // coefficient.
  if (most_out == 0.0 || most_in == 0.0 || most_out >= lp_infinity || most_in >= lp_infinity) return;
  // With at most 10 out and 5 in, this reads 5 ppos + 10 pneg <= 50. Full discharge leaves no room
  // for charging, but 5 out and 2.5 in still pass.
  step.add_cst("batt_either_", i, most_in * power.ppos + most_out * power.pneg <= most_out * most_in);
}

void add_dispatched(OpfStep& step, std::size_t i, const BatteryPower& power) {
  const BatteryData& batteries = step.nc.battery_data;
  // The bounds come first because `add_either` reads them. A `pmin` of -10 MW allows charging at
  // up to 10 MW, and one above 0 allows none.
  if (!step.options.skip_generation_limits) {
    step.model.set_var_bounds(*power.ppos, 0.0, step.per_unit(std::max(batteries.pmax[i], 0.0)));
    step.model.set_var_bounds(*power.pneg, 0.0, step.per_unit(std::max(-batteries.pmin[i], 0.0)));
  }
  if (step.options.dispatch_mode == OpfDispatchMode::UnitCommitment) {
    add_commitment(step, i, power);
  } else {
    step.objective += batteries.cost_1[i] * power.ppos + step.per_unit(batteries.cost_0[i]);
  }
  add_either(step, i, power);
  add_battery_ramps(step, i);
  add_store(step, i, power);
}

void add_given_power(OpfStep& step, std::size_t i, const BatteryPower& power) {
  const BatteryData& batteries = step.nc.battery_data;
  BatteryVars& vars = step.vars.battery_vars;
  step.objective += batteries.cost_1[i] * power.ppos + step.per_unit(batteries.cost_0[i]);
  const double P = step.per_unit(batteries.p[i]);
  step.model.set_var_bounds(*power.ppos, 0.0, std::max(P, 0.0));
  step.model.set_var_bounds(*power.pneg, 0.0, std::max(-P, 0.0));
  if (P != 0.0) {
    const LpVarPtr shedding = step.add_var("bat_shedding_", i, 0.0, std::abs(P));
    // For P = 8 this is p + shedding = 8, for P = -8 it is p - shedding = -8. Shedding thus moves
    // p from its given value towards 0 at most.
    step.add_cst(P > 0.0 ? "batt_eq_PB_minus_slack_" : "batt_eq_PB_plus_slack_", i,
                 vars.p[i] + (P > 0.0 ? 1.0 : -1.0) * LpExp(shedding) == P);
    // Power that isn't delivered costs as much as if it were, so shedding a discharge saves
    // nothing.
    step.objective.addTerm(*shedding, P > 0.0 ? batteries.cost_1[i] : withdrawal_shedding_cost);
  }
  // A constant, so that a commitment in the next step can read this one as running.
  vars.producing[i] = 1.0;
  vars.e[i] = energy_before(step, i);
}

}  // namespace

void add_batteries(OpfStep& step) {
  const BatteryData& batteries = step.nc.battery_data;
  BatteryVars& vars = step.vars.battery_vars;
  for (std::size_t i = 0; i < batteries.nelm; ++i) {
    if (!batteries.active[i]) {
      vars.e[i] = energy_before(step, i);
      continue;
    }
    const BatteryPower power{.ppos = step.add_var("batt_ppos_", i, 0.0, lp_infinity),
                             .pneg = step.add_var("batt_pneg_", i, 0.0, lp_infinity)};
    // Has to be set before the calls below, which build their rows from it.
    vars.p[i] = power.ppos - power.pneg;
    if (batteries.dispatchable[i]) {
      add_dispatched(step, i, power);
    } else {
      add_given_power(step, i, power);
    }
    step.add_generation(batteries.bus_idx[i], vars.p[i]);
  }
}

// A binary for each of them finds the best. In a large model that takes too long: there each keeps to what it does more
// of, the clearest third first, so that the others may still think better of it.
std::size_t separate_charging(const LpResult& solution, const std::vector<LinearOpfVars>& steps, LpModel& model) {
  constexpr std::size_t small_model = 1000;  // columns
  const bool is_small = model.vars().size() <= small_model;
  std::vector<BatteryPower> burning;
  for (const BatteryVars& vars : steps | std::views::transform(&LinearOpfVars::battery_vars)) {
    for (std::size_t i = 0; i < vars.count; ++i) {
      if (!std::holds_alternative<LpVarPtr>(vars.ppos[i].value)) continue;
      const BatteryPower power{.ppos = vars.ppos[i].asVar(), .pneg = vars.pneg[i].asVar()};
      // The smaller of both flows cancels out at the bus: 7 out and 3 in burn 3.
      const double burnt = std::min(solution.getPrimal(*power.ppos), solution.getPrimal(*power.pneg));
      if (burnt > power_noise) burning.push_back(power);
    }
  }
  if (!is_small) {
    const auto net = [&](const BatteryPower& power) {
      return std::abs(solution.getPrimal(*power.ppos) - solution.getPrimal(*power.pneg));
    };
    std::ranges::sort(burning, std::greater(), net);
    // Rounds up, so 7 become 3 and a single one stays: as long as any battery burns power, at
    // least one is separated.
    burning.resize((burning.size() + 2) / 3);
  }
  for (const auto& [ppos, pneg] : burning) {
    // The upper bounds serve as coefficients of the binary, hence they must be finite. At 1 it
    // forces `pneg` to 0, at 0 it forces `ppos` to 0.
    if (is_small && ppos->ub < lp_infinity && pneg->ub < lp_infinity) {
      const LpVarPtr discharges = model.add_bin("discharges_" + ppos->name);
      model.add_cst(ppos - ppos->ub * discharges <= 0.0, "discharging_" + ppos->name);
      model.add_cst(pneg + pneg->ub * discharges <= pneg->ub, "charging_" + pneg->name);
    } else {
      // A tie goes to discharging.
      const bool discharges = solution.getPrimal(*ppos) >= solution.getPrimal(*pneg);
      model.set_var_bounds(discharges ? *pneg : *ppos, 0.0, 0.0);
    }
  }
  // 0 means that no battery did both, and the model is unchanged.
  return burning.size();
}

}  // namespace zelk

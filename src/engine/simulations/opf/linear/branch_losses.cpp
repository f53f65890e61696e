// At an optimum, the price that z_flow pays for its losses, half of them at each end, is
//
//     k price = mu_forward + mu_back + reduced cost - cost        of z_flow, with mu of its rows >= 0
//
// Where it is below 0 nobody needs the power, and dear losses do no harm: they keep branches from burning it. How dear
// they have to be depends on what it costs not to feed in the power.

#include "engine/simulations/opf/linear/branch_losses.hpp"

#include <algorithm>
#include <cmath>

namespace zelk {

namespace {

constexpr double step_of_cost = 8.0;

/// How often losses have to become dearer to cost more than anything else.
int corrections_to_dearest(const LpExp& objective) {
  double most = 1000.0;
  for (const auto& [column, cost] : objective.coefficients) most = std::max(most, std::abs(cost));
  return static_cast<int>(std::ceil(std::log(std::min(most, 1e7)) / std::log(step_of_cost)));
}

}  // namespace

BranchLosses::BranchLosses(const BranchVars& vars, LpModel& model, LpExp& objective)
    : model_(model),
      objective_(objective),
      dearest_(corrections_to_dearest(objective)),
      has_integers_(std::ranges::any_of(model.vars(), [](const LpVarPtr& var) { return var->is_int; })) {
  for (std::size_t t = 0; t < vars.z_lack.n_rows; ++t) {
    const auto* lack = std::get_if<LpVarPtr>(&vars.z_lack.at(t, 0).value);
    if (!lack) continue;
    Step& step = steps_.emplace_back();
    step.lack = *lack;
    for (std::size_t i = 0; i < vars.z_flow.n_cols; ++i) {
      const auto* z = std::get_if<LpVarPtr>(&vars.z_flow.at(t, i).value);
      if (!z) continue;
      const LpCstPtr& forward = std::get<LpCstPtr>(vars.z_row.at(t, i).value);
      step.branches.push_back({.z = *z,
                               .flow = &vars.flows.at(t, i),
                               .cost = objective.coefficients.find((*z)->idx)->second,
                               .forward = forward,
                               .back = model.constraints()[forward->idx + 1]});
    }
  }
}

LpResult BranchLosses::find_corner(const std::function<LpResult()>& solve) {
  const auto set_most = [&](double z, double lack) {
    for (const Step& step : steps_) {
      model_.set_var_bounds(*step.lack, 0.0, lack);
      for (const Branch& branch : step.branches) model_.set_var_bounds(*branch.z, 0.0, z);
    }
  };
  if (steps_.empty() || has_integers_) return LpResult(0, 0);
  set_most(0.0, lp_infinity);
  LpResult corner = solve();
  set_most(lp_infinity, 0.0);
  if (corner.col_in_basis.empty()) return LpResult(0, 0);
  for (const Step& step : steps_) {
    corner.col_in_basis[step.lack->idx] = false;
    for (const Branch& branch : step.branches) {
      const bool flows_back = branch.flow->eval(corner) < 0.0;
      corner.col_in_basis[branch.z->idx] = true;
      corner.row_in_basis[branch.forward->idx] = flows_back;
      corner.row_in_basis[branch.back->idx] = !flows_back;
    }
  }
  return corner;
}

/// The energy that it loses beyond what its flow asks for, MWh / Sbase: each costs 1 at first.
double BranchLosses::Branch::burnt(const LpResult& solution) const {
  return cost * (solution.getPrimal(*z) - std::abs(flow->eval(solution)));
}

bool BranchLosses::Branch::is_worthless(const LpResult& solution, double present_cost) const {
  const double mu = -solution.getCstDual(*forward) - solution.getCstDual(*back);
  return mu + solution.getDual(*z) < present_cost;
}

void BranchLosses::make_dear(const Step& step, const LpResult& solution) {
  const double dear = std::pow(step_of_cost, step.corrections);
  for (const Branch& branch : step.branches) {
    if (branch.cost == 0.0) continue;
    const double present_cost = objective_.coefficients.find(branch.z->idx)->second;
    if (branch.is_worthless(solution, present_cost)) {
      objective_.addTerm(*branch.z, dear * branch.cost - present_cost);
    }
  }
}

std::size_t BranchLosses::correct(const LpResult& solution) {
  constexpr double noise = 1e-6;
  std::size_t count = 0;
  for (Step& step : steps_) {
    const auto burns = [&](const Branch& branch) { return branch.burnt(solution) > noise; };
    if (step.corrections > dearest_ || std::ranges::none_of(step.branches, burns)) continue;
    ++count;
    step.corrections = has_integers_ ? std::max(step.corrections + 1, dearest_) : step.corrections + 1;
    if (step.corrections <= dearest_) {
      make_dear(step, solution);
      continue;
    }
    // Nothing else is left to do with the power: there is no solution, or a very dear one.
    for (const Branch& branch : step.branches) {
      model_.set_var_bounds(*branch.z, 0.0, std::abs(branch.flow->eval(solution)));
    }
  }
  return count;
}

}  // namespace zelk

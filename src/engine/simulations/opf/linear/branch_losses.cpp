// Each branch has two columns, and loses as much whichever way its power flows:
//
//     flow = z_pos - z_neg,   losses = k (z_pos + z_neg)
//
// With a direction, one of them is 0. Then every solution is an operation of the grid, if not always the cheapest: a
// branch that ends without flow may turn, which leaves that solution possible, so that costs never rise.

#include "engine/simulations/opf/linear/branch_losses.hpp"

#include <algorithm>
#include <cmath>
#include <ranges>

namespace zelk {

BranchLosses::BranchLosses(const std::vector<LinearOpfVars>& steps, LpModel& model, const LpExp& objective, Solve solve)
    : model_(model), solve_(std::move(solve)) {
  for (const BranchVars& vars : steps | std::views::transform(&LinearOpfVars::branch_vars)) {
    Step step;
    for (std::size_t i = 0; i < vars.count; ++i) {
      const auto* z = std::get_if<LpVarPtr>(&vars.z_pos[i].value);
      if (!z) continue;
      step.branches.push_back({.way = *z,
                               .against = vars.z_neg[i].asVar(),
                               .row = std::get<LpCstPtr>(vars.z_row[i].value),
                               .cost = objective.coefficients.find((*z)->idx)->second});
    }
    if (!step.branches.empty()) steps_.push_back(std::move(step));
  }
}

LpResult BranchLosses::solve_without() {
  const auto set_losses = [&](LpConstraintType sense, double row_bound, double most) {
    for (const Step& step : steps_) {
      for (const Branch& branch : step.branches) {
        branch.row->sense = sense;
        branch.row->val = row_bound;
        model_.set_var_bounds(*branch.way, 0.0, most);
        model_.set_var_bounds(*branch.against, 0.0, most);
      }
    }
  };
  set_losses(LpConstraintType::LEQ, lp_infinity, 0.0);
  LpResult without = solve_();
  set_losses(LpConstraintType::EQ, 0.0, lp_infinity);
  has_guess_ = without.optimal;
  for (Step& step : steps_) {
    for (Branch& branch : step.branches) {
      if (without.optimal && without.getCstValue(*branch.row) < 0.0) std::swap(branch.way, branch.against);
    }
  }
  return without;
}

LpResult BranchLosses::find_corner() {
  const bool has_integers = std::ranges::any_of(model_.vars(), [](const LpVarPtr& var) { return var->is_int; });
  if (steps_.empty() || has_integers) return LpResult(0, 0);
  LpResult corner = solve_without();
  if (corner.col_in_basis.empty()) return LpResult(0, 0);
  for (const Step& step : steps_) {
    for (const Branch& branch : step.branches) {
      corner.col_in_basis[branch.way->idx] = true;
      corner.row_in_basis[branch.row->idx] = false;
    }
  }
  return corner;
}

// What the grid carries without losses is the first guess. The directions are those of a solution for which burning
// power was too dear, so that there is one with them.
bool BranchLosses::give_directions(Step& step, const LpResult& solution) {
  constexpr double first_price = 1e4;  // per MWh, above what power costs behind most congestions
  constexpr double last_price = 1e8;   // where power still burns at this one, it is forbidden
  const bool burns = std::ranges::any_of(step.branches, [&](const Branch& branch) {
    return std::min(solution.getPrimal(*branch.way), solution.getPrimal(*branch.against)) > power_noise;
  });
  if (!burns && step.price == 0.0) return false;
  if (!has_guess_) solve_without();
  const bool is_guess = *has_guess_ && step.price == 0.0;
  step.has_directions = !burns || step.price >= last_price;
  step.price = std::max(first_price, 100.0 * step.price);
  for (Branch& branch : step.branches) {
    if (!is_guess && solution.getPrimal(*branch.against) > solution.getPrimal(*branch.way)) {
      std::swap(branch.way, branch.against);
    }
    if (step.has_directions) {
      model_.set_var_bounds(*branch.against, 0.0, 0.0);
    } else {
      detour_cost_.addTerm(*branch.against, step.price * branch.cost);
    }
  }
  return true;
}

// Turns branches without flow where that saves costs. Each does so again only once costs have fallen, which they can't
// do for ever.
bool BranchLosses::turn(Step& step, const LpResult& solution) {
  constexpr double worthwhile = 1e-6;  // share of the costs
  constexpr double no_flow = 1e-9;     // less than a line carries beside one almost without impedance
  const double least_fall = worthwhile * (1.0 + std::abs(solution.objective));
  bool has_turned = false;
  for (Branch& branch : step.branches) {
    const bool pays = solution.getPrimal(*branch.way) <= no_flow && solution.getDual(*branch.against) < -worthwhile;
    if (!pays || solution.objective > branch.turned_at - least_fall) continue;
    std::swap(branch.way, branch.against);
    model_.set_var_bounds(*branch.way, 0.0, lp_infinity);
    model_.set_var_bounds(*branch.against, 0.0, 0.0);
    branch.turned_at = solution.objective;
    has_turned = true;
  }
  return has_turned;
}

std::size_t BranchLosses::correct(const LpResult& solution) {
  detour_cost_ = LpExp();
  return std::ranges::count_if(
      steps_, [&](Step& step) { return step.has_directions ? turn(step, solution) : give_directions(step, solution); });
}

}  // namespace zelk

#pragma once

#include <functional>
#include <limits>
#include <optional>

#include "engine/lp/model.hpp"
#include "engine/simulations/opf/linear/variables.hpp"

namespace zelk {

/// The losses of the branches in one model.
///
/// A branch whose power flows both ways at once loses power that it doesn't carry, and does so wherever power is worth
/// less than nothing. A model starts without a care for that, and gives its branches directions where its solution
/// burns power like that.
class BranchLosses {
 public:
  using Solve = std::function<LpResult()>;

  /// Of a model without losses there are none. `solve` answers the model as it stands, by its costs alone.
  BranchLosses(const std::vector<LinearOpfVars>& steps, LpModel& model, const LpExp& objective, Solve solve);

  /// Where solving begins: the corner of the answer without losses, with each branch losing what its flow
  /// asks for. None for models without losses, and for those with integers.
  LpResult find_corner();

  /// Keeps the solution from burning power, and costs from being higher than they have to be for that. Returns how many
  /// steps need another solution.
  std::size_t correct(const LpResult& solution);

  /// What the next solution has to pay for flows against their direction. No answer of the study pays any.
  const LpExp& detour_cost() const { return detour_cost_; }

 private:
  struct Branch {
    LpVarPtr way;      // flows in its direction
    LpVarPtr against;  // flows against it
    LpCstPtr row;
    double cost;                                                 // of its losses, for each of both
    double turned_at = std::numeric_limits<double>::infinity();  // the objective then
  };

  struct Step {
    std::vector<Branch> branches;
    double price = 0.0;  // of power that it burns
    bool has_directions = false;
  };

  /// Turns the branches the way their power flows in the answer without losses, if there is one.
  LpResult solve_without();
  bool give_directions(Step& step, const LpResult& solution);
  bool turn(Step& step, const LpResult& solution);

  LpModel& model_;
  Solve solve_;
  std::optional<bool> has_guess_;  // from the answer without losses, once that was asked for
  std::vector<Step> steps_;
  LpExp detour_cost_;
};

}  // namespace zelk

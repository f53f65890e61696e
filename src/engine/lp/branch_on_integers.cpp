/*
 * A depth-first branch and bound on a continuous copy of the model. Each call of branch() solves
 * the copy within its present bounds, gives up where the cost can't beat the best answer by more
 * than the gap, and otherwise splits the range of one fractional column and calls itself for both
 * sides. All levels share one model, one best cost and one budget of iterations. The two functions
 * at the end differ in the cost to beat: that of the answer at hand, or infinity.
 */
#include "engine/lp/branch_on_integers.hpp"

#include <algorithm>
#include <cmath>

#include "engine/core/interrupt.hpp"
#include "engine/lp/expression.hpp"

namespace zelk {
namespace {

class Search {
 public:
  /// For answers that cost less than `least`, as it counts when it is to be minimised.
  Search(const Highs& highs, double least, HighsInt iterations)
      : sign_(sign_of(highs)),
        least_(least),
        gap_(highs.getOptions().mip_rel_gap),
        least_gap_(highs.getOptions().mip_abs_gap),
        iterations_left_(iterations) {
    HighsLp lp = highs.getLp();
    for (HighsInt column = 0; column < lp.num_col_; ++column) {
      if (lp.integrality_[column] != HighsVarType::kContinuous) integers_.push_back(column);
    }
    // Only after the integer columns have been collected: without this the copy would be solved
    // with integers again, not as a relaxation.
    lp.integrality_.clear();
    model_.passOptions(highs.getOptions());
    // After passOptions, which would overwrite it.
    model_.setOptionValue("output_flag", false);
    model_.setOptionValue("presolve", "off");
    model_.passModel(std::move(lp));
  }

  // Costs are compared as if minimised: a profit of 10 in a maximisation counts as -10.
  static double sign_of(const Highs& highs) { return highs.getLp().sense_ == ObjSense::kMinimize ? 1.0 : -1.0; }

  std::optional<HighsSolution> run() {
    branch();
    return cheapest_;
  }

  /// Whether it has seen to the end.
  bool is_complete() const { return is_complete_; }

 private:
  void branch() {
    check_interrupt();
    model_.setOptionValue("simplex_iteration_limit", iterations_left_);
    model_.run();
    if (model_.getModelStatus() != HighsModelStatus::kOptimal) {
      // An infeasible branch is settled. Any other end, such as the iteration limit, leaves it
      // open, and the search can no longer prove anything.
      is_complete_ &= model_.getModelStatus() == HighsModelStatus::kInfeasible;
      return;
    }
    const HighsInfo& info = model_.getInfo();
    // At least 1, so that solves that need no iteration use up the budget too.
    iterations_left_ -= std::max<HighsInt>(1, info.simplex_iteration_count);
    const double cost = sign_ * info.objective_function_value;
    // With a best cost of 200 and a relative gap of 0.01, a branch of 198 or more is dropped, as
    // its relaxation bounds all answers below it. While least_ is infinite the comparison fails
    // for finite costs, so nothing is dropped before the first answer.
    if (cost >= least_ - std::max(least_gap_, gap_ * std::abs(least_))) return;

    const HighsInt column = most_fractional();
    if (column < 0) {
      least_ = cost;
      cheapest_ = model_.getSolution();
      return;
    }
    // Value and bounds are read now, because the solves further down overwrite the solution and
    // the bounds change.
    const double value = model_.getSolution().col_value[column];
    const double lower = model_.getLp().col_lower_[column];
    const double upper = model_.getLp().col_upper_[column];
    const bool is_nearer_below = value - std::floor(value) < 0.5;
    // The nearer side comes first: 2.3 tries up to 2, then from 3; 2.7 the other way round.
    for (const bool below : {is_nearer_below, !is_nearer_below}) {
      if (iterations_left_ <= 0) {
        is_complete_ = false;
        // Leaves the loop rather than the method, so that the bounds are still restored.
        break;
      }
      model_.changeColBounds(column, below ? lower : std::ceil(value), below ? std::floor(value) : upper);
      branch();
    }
    // The levels above go on with the same model and need the old range.
    model_.changeColBounds(column, lower, upper);
  }

  /// The integer column whose value is the furthest from one; -1 where all are integer.
  HighsInt most_fractional() const {
    HighsInt furthest = -1;
    // Values this close to an integer count as integer. Of equal distances the first column wins.
    double most = lp_tolerance;
    for (const HighsInt column : integers_) {
      const double value = model_.getSolution().col_value[column];
      const double distance = std::abs(value - std::round(value));
      if (distance <= most) continue;
      most = distance;
      furthest = column;
    }
    return furthest;
  }

  Highs model_;
  std::vector<HighsInt> integers_;
  double sign_;
  double least_;
  double gap_;
  double least_gap_;
  HighsInt iterations_left_;
  std::optional<HighsSolution> cheapest_;
  bool is_complete_ = true;
};

}  // namespace

std::optional<HighsSolution> find_cheaper_answer(const Highs& highs) {
  const HighsInfo& info = highs.getInfo();
  const double least = Search::sign_of(highs) * info.objective_function_value;
  // A solve of 20 iterations allows 1000 here, one of 5000 allows 5000.
  return Search(highs, least, std::max<HighsInt>(1000, info.simplex_iteration_count)).run();
}

HighsModelStatus branch_on_integers(Highs& highs, HighsInt most_iterations) {
  Search search(highs, kHighsInf, most_iterations);
  const auto answer = search.run();
  if (answer) highs.setSolution(*answer);
  // Comes first, since finding no answer proves infeasibility only when no branch was left open.
  if (!search.is_complete()) return HighsModelStatus::kIterationLimit;
  return answer ? HighsModelStatus::kOptimal : HighsModelStatus::kInfeasible;
}

}  // namespace zelk

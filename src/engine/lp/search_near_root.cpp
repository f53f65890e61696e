/*
 * Looks for a good integer solution close to the optimum of the relaxation, using cuts that a
 * HiGHS callback hands over. The relaxation is solved again and again with the cuts it breaks,
 * then integers that came out whole are fixed there, and a short search settles the rest. Fixing
 * may rule out the best solution or all of them, so this is a heuristic: where a step fails,
 * `answer_` stays as it was.
 */
#include "engine/lp/search_near_root.hpp"

#include <algorithm>
#include <cmath>

#include "engine/lp/run_highs.hpp"
#include "engine/lp/smaller_model.hpp"

namespace zelk {
namespace {

constexpr double cut_tolerance = 1e-6;

/// The relaxation with those of the cuts that bind at its optimum.
class StrongRelaxation {
 public:
  // Keeps a reference to `cuts`, which must outlive this object. No cut is in the relaxation at
  // first.
  StrongRelaxation(const HighsLp& model, const HighsOptions& options, const HighsCallbackOutput& cuts)
      : cuts_(cuts), is_in_(cuts.cutpool_lower.size()) {
    HighsLp relaxed = model;
    relaxed.integrality_.clear();
    prepare_part(highs_, options, cuts.running_time);
    highs_.passModel(std::move(relaxed));
  }

  // Ends because a cut is added once at most: with n cuts there are at most n + 1 runs.
  bool solve() {
    do {
      if (highs_.run() != HighsStatus::kOk || highs_.getModelStatus() != HighsModelStatus::kOptimal) return false;
    } while (add_broken_cuts() > 0);
    return true;
  }

  const std::vector<double>& values() const { return highs_.getSolution().col_value; }

  /// The model with integers again.
  HighsLp strong_model(const HighsLp& model) {
    // A basic row does not hold the optimum in place, so such cuts can go without moving it. The
    // model's own rows come first and keep their 0: solutions must satisfy them even where they
    // are loose now.
    std::vector<HighsInt> is_loose(highs_.getNumRow());
    for (HighsInt row = model.num_row_; row < highs_.getNumRow(); ++row) {
      is_loose[row] = highs_.getBasis().row_status[row] == HighsBasisStatus::kBasic;
    }
    highs_.deleteRows(is_loose.data());
    HighsLp strong = highs_.getLp();
    // Only rows were added or deleted, so the types still match the columns.
    strong.integrality_ = model.integrality_;
    return strong;
  }

 private:
  int add_broken_cuts() {
    // A copy, since values() refers into highs_, which addRow changes within the loop.
    const std::vector<double> x = values();
    int added = 0;
    for (std::size_t k = 0; k < is_in_.size(); ++k) {
      if (is_in_[k]) continue;
      const HighsInt begin = cuts_.cutpool_start[k];
      // The last cut has no next start and ends with the entries: with starts 0 and 3 and five
      // entries, cut 1 has entries 3 and 4.
      const HighsInt end = k + 1 < cuts_.cutpool_start.size() ? cuts_.cutpool_start[k + 1]
                                                              : static_cast<HighsInt>(cuts_.cutpool_index.size());
      double sum = 0.0;
      for (HighsInt e = begin; e < end; ++e) sum += cuts_.cutpool_value[e] * x[cuts_.cutpool_index[e]];
      if (sum >= cuts_.cutpool_lower[k] - cut_tolerance && sum <= cuts_.cutpool_upper[k] + cut_tolerance) continue;
      is_in_[k] = true;
      ++added;
      highs_.addRow(cuts_.cutpool_lower[k], cuts_.cutpool_upper[k], end - begin, cuts_.cutpool_index.data() + begin,
                    cuts_.cutpool_value.data() + begin);
    }
    return added;
  }

  const HighsCallbackOutput& cuts_;
  std::vector<bool> is_in_;
  Highs highs_;
};

}  // namespace

void SearchNearRoot::run(const HighsCallbackOutput& cuts) {
  // The cuts name columns by number, which means nothing in a model with another number of
  // columns.
  if (cuts.cutpool_num_col != model_.num_col_) return;
  StrongRelaxation relaxation(model_, options_, cuts);
  if (!relaxation.solve()) return;
  const std::vector<double> x = relaxation.values();
  HighsLp model = relaxation.strong_model(model_);
  for (HighsInt j = 0; j < model.num_col_; ++j) {
    const double nearest = std::round(x[j]);
    // A value of 2.9999995 is fixed at 3, while 2.5 stays open. Continuous columns keep their
    // bounds.
    if (model.integrality_[j] != HighsVarType::kInteger || std::abs(x[j] - nearest) > cut_tolerance) continue;
    model.col_lower_[j] = model.col_upper_[j] = nearest;
  }
  const auto smaller = make_smaller(std::move(model));
  if (!smaller) return;
  if (smaller->lp.num_row_ == 0) {
    if (smaller->columns.empty()) answer_ = smaller->values;
    return;
  }
  constexpr HighsInt most_nodes = 100;
  Highs highs;
  prepare_part(highs, options_, cuts.running_time);
  highs.setOptionValue("mip_max_nodes", most_nodes);
  highs.passModel(smaller->lp);
  highs.run();
  // The status of the run does not matter: a search stopped by the node limit may still have found
  // a solution.
  if (highs.getInfo().primal_solution_status == kSolutionStatusFeasible) {
    answer_ = smaller->whole(highs.getSolution().col_value);
  }
}

}  // namespace zelk

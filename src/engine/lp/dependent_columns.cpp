// A model with integers has to be solved thousands of times, and most of it may only say how columns y follow from the
// columns x that are chosen. Let B be a basis of the rows A x + D y = r whose columns are y and the slacks of
// inequalities. With the row w = e_k B⁻¹ of its inverse,
//
//     y_k = w r - (w A) x                  with the r of the equations, which are given
//     w_i r_i = (w A) x - w r              for the slack of an inequality i in place of y_k
//
// so that bounds of y and r are rows in x alone. Few bounds of y ever bind: those that do in the relaxation come first,
// then those that an answer breaks.
// Usual term for rows that come when they are broken: lazy constraints.

#include "engine/lp/dependent_columns.hpp"

#include <algorithm>
#include <cmath>
#include <utility>

#include "engine/lp/run_highs.hpp"

namespace zelk {
namespace {

constexpr double tolerance = 1e-6;

/// Rows on their way into a model.
struct Rows {
  std::vector<double> lower;
  std::vector<double> upper;
  std::vector<HighsInt> start;
  std::vector<HighsInt> index;
  std::vector<double> value;

  void begin(double from, double to) {
    lower.push_back(from);
    upper.push_back(to);
    start.push_back(static_cast<HighsInt>(index.size()));
  }
  void add_term(HighsInt column, double coefficient) {
    index.push_back(column);
    value.push_back(coefficient);
  }
  HighsStatus add_to(Highs& highs) const {
    return highs.addRows(static_cast<HighsInt>(lower.size()), lower.data(), upper.data(),
                         static_cast<HighsInt>(index.size()), start.data(), index.data(), value.data());
  }
};

class Elimination {
 public:
  Elimination(const HighsLp& model, const HighsBasis& start, HighsInt threads) : model_(model), rows_(model.a_matrix_) {
    rows_.ensureRowwise();
    set_quiet(relaxation_, threads);
    set_quiet(reduced_, threads);
    relaxation_.setOptionValue("presolve", "off");
    relaxation_.setOptionValue("simplex_scale_strategy", kSimplexScaleStrategyOff);
    relaxation_.setOptionValue("simplex_dual_edge_weight_strategy", kSimplexEdgeWeightStrategyDevex);
    is_possible_ = relax(start);
  }

  std::optional<std::vector<double>> solve() {
    if (!is_possible_) return {};
    first_rows().add_to(reduced_);
    dive();
    while (const auto x = search()) {
      const Rows rows = broken_rows(*x);
      if (rows.lower.empty()) return x;
      if (rows.add_to(reduced_) == HighsStatus::kError) return {};
      if (keep_integers(*x) && is_best(*x)) return start_;
    }
    return {};
  }

 private:
  static void set_quiet(Highs& highs, HighsInt threads) {
    highs.setOptionValue("output_flag", false);
    highs.setOptionValue("threads", threads);
  }

  /// Solves the model without integers, and leaves its first basis ready for solves.
  bool relax(const HighsBasis& start) {
    HighsLp relaxed = model_;
    relaxed.integrality_.clear();
    if (relaxation_.passModel(std::move(relaxed)) == HighsStatus::kError) return false;
    if (relaxation_.setBasis(start) != HighsStatus::kOk) return false;
    if (run_highs(relaxation_) != HighsModelStatus::kOptimal) return false;
    const std::vector<HighsBasisStatus> best = relaxation_.getBasis().col_status;

    relaxation_.setBasis(start);
    relaxation_.setOptionValue("simplex_iteration_limit", 0);
    run_highs(relaxation_);
    basic_.resize(model_.num_row_);
    if (relaxation_.getBasicVariables(basic_.data()) != HighsStatus::kOk) return false;

    is_dependent_.assign(model_.num_col_, false);
    place_of_slack_.assign(model_.num_row_, -1);
    has_row_.assign(model_.num_row_, false);
    for (HighsInt k = 0; k < model_.num_row_; ++k) {
      if (basic_[k] < 0) {
        place_of_slack_[-basic_[k] - 1] = k;
      } else {
        is_dependent_[basic_[k]] = true;
        has_row_[k] = best[basic_[k]] != HighsBasisStatus::kBasic;
      }
    }
    return true;
  }

  /// The rows that speak of chosen columns alone, the other inequalities, and the bounds that bind in the relaxation.
  Rows first_rows() {
    HighsLp columns = model_;
    columns.num_row_ = 0;
    columns.row_lower_.clear();
    columns.row_upper_.clear();
    columns.row_names_.clear();
    columns.a_matrix_.clear();
    columns.a_matrix_.num_col_ = model_.num_col_;
    columns.a_matrix_.start_.assign(model_.num_col_ + 1, 0);
    for (HighsInt j = 0; j < model_.num_col_; ++j) {
      if (is_dependent_[j]) columns.col_lower_[j] = columns.col_upper_[j] = 0.0;
    }
    reduced_.passModel(std::move(columns));

    Rows rows;
    for (HighsInt i = 0; i < model_.num_row_; ++i) {
      if (std::isinf(model_.row_lower_[i]) && std::isinf(model_.row_upper_[i])) continue;
      bool has_dependent = false;
      for (HighsInt e = rows_.start_[i]; e < rows_.start_[i + 1]; ++e) has_dependent |= is_dependent_[rows_.index_[e]];
      if (!has_dependent) {
        rows.begin(model_.row_lower_[i], model_.row_upper_[i]);
        for (HighsInt e = rows_.start_[i]; e < rows_.start_[i + 1]; ++e)
          rows.add_term(rows_.index_[e], rows_.value_[e]);
      } else if (place_of_slack_[i] >= 0) {
        add_reduced(rows, place_of_slack_[i]);
      }
    }
    for (HighsInt k = 0; k < model_.num_row_; ++k) {
      if (has_row_[k]) add_reduced(rows, k);
    }
    return rows;
  }

  /// The relaxation of the reduced model.
  void pass_relaxed(Highs& highs) const {
    HighsLp relaxed = reduced_.getLp();
    relaxed.integrality_.clear();
    set_quiet(highs, relaxation_.getOptions().threads);
    highs.setOptionValue("presolve", "off");
    highs.passModel(std::move(relaxed));
  }

  /// Solves until no row is missing, and leaves the missing ones in the reduced model too.
  bool solve_with_all_rows(Highs& highs, double near = 0.0) {
    while (run_highs(highs) == HighsModelStatus::kOptimal) {
      const Rows rows = broken_rows(highs.getSolution().col_value, near);
      if (rows.lower.empty()) return true;
      rows.add_to(reduced_);
      rows.add_to(highs);
    }
    return false;
  }

  /// The best answer of the reduced model.
  std::optional<std::vector<double>> search() {
    Highs highs;
    set_quiet(highs, relaxation_.getOptions().threads);
    highs.passModel(reduced_.getLp());
    if (!start_.empty()) {
      HighsSolution start;
      start.col_value = start_;
      highs.setSolution(start);
    }
    if (run_highs(highs) != HighsModelStatus::kOptimal) return {};
    return highs.getSolution().col_value;
  }

  /// Solves the reduced model with the integers of an answer that lacked rows. The next search begins there.
  bool keep_integers(const std::vector<double>& x) {
    Highs fixed;
    pass_relaxed(fixed);
    const HighsLp& lp = reduced_.getLp();
    for (HighsInt j = 0; j < lp.num_col_; ++j) {
      if (lp.integrality_[j] == HighsVarType::kInteger) fixed.changeColBounds(j, std::round(x[j]), std::round(x[j]));
    }
    if (!solve_with_all_rows(fixed)) return false;
    start_ = fixed.getSolution().col_value;
    cost_ = fixed.getInfo().objective_function_value;
    return true;
  }

  /// Whether the answer where the next search would begin costs next to nothing more than one without the missing rows.
  bool is_best(const std::vector<double>& x) const {
    const double least = reduced_.getLp().objectiveValue(x);
    return std::abs(cost_ - least) <= 0.1 * reduced_.getOptions().mip_rel_gap * std::abs(cost_);
  }

  /// Adds the rows that break on the way from the relaxation to integers, and begins with the answer there. Each of
  /// them that were missing later would cost another search.
  void dive() {
    constexpr double near = 0.05;
    Highs way;
    pass_relaxed(way);
    while (solve_with_all_rows(way, near)) {
      if (round_some(way)) continue;
      start_ = way.getSolution().col_value;
      return;
    }
  }

  /// Fixes the columns that are the nearest to an integer without being one. False where all are.
  bool round_some(Highs& way) const {
    constexpr std::size_t part = 5;
    const HighsLp& lp = reduced_.getLp();
    const std::vector<double> x = way.getSolution().col_value;
    std::vector<std::pair<double, HighsInt>> open;
    for (HighsInt j = 0; j < lp.num_col_; ++j) {
      const double distance = std::abs(x[j] - std::round(x[j]));
      if (lp.integrality_[j] == HighsVarType::kInteger && distance > tolerance) open.emplace_back(distance, j);
    }
    std::ranges::sort(open);
    open.resize((open.size() + part - 1) / part);
    for (const auto& [distance, j] : open) way.changeColBounds(j, std::round(x[j]), std::round(x[j]));
    return !open.empty();
  }

  /// The bounds of what is basic at place k, as a row of the chosen columns.
  void add_reduced(Rows& rows, HighsInt k) {
    std::vector<double> w(model_.num_row_);
    relaxation_.getBasisInverseRow(k, w.data());
    std::vector<double> terms(model_.num_col_);
    double given = 0.0;
    for (HighsInt i = 0; i < model_.num_row_; ++i) {
      if (w[i] == 0.0) continue;
      if (place_of_slack_[i] < 0) given += w[i] * model_.row_lower_[i];
      for (HighsInt e = rows_.start_[i]; e < rows_.start_[i + 1]; ++e) terms[rows_.index_[e]] += w[i] * rows_.value_[e];
    }
    const bool is_slack = basic_[k] < 0;
    const HighsInt of = is_slack ? -basic_[k] - 1 : basic_[k];
    const double factor = is_slack ? w[of] : -1.0;
    const double first = given + factor * (is_slack ? model_.row_lower_ : model_.col_lower_)[of];
    const double last = given + factor * (is_slack ? model_.row_upper_ : model_.col_upper_)[of];
    rows.begin(std::min(first, last), std::max(first, last));
    for (HighsInt j = 0; j < model_.num_col_; ++j) {
      if (!is_dependent_[j] && std::abs(terms[j]) > 1e-9) rows.add_term(j, terms[j]);
    }
  }

  /// Those for the bounds that y breaks where the others have the values x, or comes near to: within so much of the way
  /// from bound to bound.
  Rows broken_rows(const std::vector<double>& x, double near = 0.0) {
    std::vector<double> rest(model_.num_row_);
    for (HighsInt i = 0; i < model_.num_row_; ++i) {
      if (place_of_slack_[i] < 0) rest[i] = model_.row_lower_[i];
      for (HighsInt e = rows_.start_[i]; e < rows_.start_[i + 1]; ++e) rest[i] -= rows_.value_[e] * x[rows_.index_[e]];
    }
    std::vector<double> y(model_.num_row_);
    relaxation_.getBasisSolve(rest.data(), y.data());
    Rows rows;
    for (HighsInt k = 0; k < model_.num_row_; ++k) {
      const HighsInt column = basic_[k];
      if (column < 0 || has_row_[k]) continue;
      const double lower = model_.col_lower_[column];
      const double upper = model_.col_upper_[column];
      const bool is_broken = y[k] < lower - tolerance || y[k] > upper + tolerance;
      const double margin = near * (upper - lower);
      const bool counts_near = near > 0.0 && std::isfinite(margin) && near_rows_left_ > 0;
      const bool is_near = counts_near && (y[k] < lower + margin || y[k] > upper - margin);
      if (!is_broken && !is_near) continue;
      if (!is_broken) --near_rows_left_;
      has_row_[k] = true;
      add_reduced(rows, k);
    }
    return rows;
  }

  const HighsLp& model_;
  HighsSparseMatrix rows_;
  Highs relaxation_;
  Highs reduced_;
  bool is_possible_ = false;
  std::vector<double> start_;             // where the next search begins
  double cost_ = 0.0;                     // of that
  int near_rows_left_ = 500;              // a row of a large grid has thousands of terms
  std::vector<HighsInt> basic_;           // at each place of the basis: a column, or -1 - i for the slack of row i
  std::vector<HighsInt> place_of_slack_;  // of each row; -1 where the row is an equation that gives a column
  std::vector<bool> is_dependent_;
  std::vector<bool> has_row_;  // whether the bounds of what is at the place stand in the reduced model
};

}  // namespace

std::optional<std::vector<double>> solve_without_dependent_columns(const HighsLp& model, const HighsBasis& start,
                                                                   HighsInt threads) {
  return Elimination(model, start, threads).solve();
}

}  // namespace zelk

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

#include "engine/lp/expression.hpp"
#include "engine/lp/run_highs.hpp"

namespace zelk {
namespace {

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
  Elimination(const HighsLp& model, HighsInt threads) : model_(model), rows_(model.a_matrix_) {
    rows_.ensureRowwise();
    options_.output_flag = false;
    options_.threads = threads;
  }

  std::optional<std::vector<double>> solve(const HighsBasis& start) {
    if (!relax(start)) return {};
    first_rows().add_to(reduced_);
    HighsSolution near = dive({});
    while (const auto x = search(near)) {
      const Rows rows = broken_rows(*x);
      if (rows.lower.empty()) return x;
      if (rows.add_to(reduced_) == HighsStatus::kError) return {};
      near = dive(*x);
      if (!near.col_value.empty() && costs_the_same(near.col_value, *x)) return near.col_value;
    }
    return {};
  }

 private:
  /// Solves the model without integers, and leaves its first basis ready for solves.
  bool relax(const HighsBasis& start) {
    HighsLp relaxed = model_;
    relaxed.integrality_.clear();
    relaxation_.passOptions(options_);
    relaxation_.setOptionValue("presolve", "off");
    relaxation_.setOptionValue("simplex_scale_strategy", kSimplexScaleStrategyOff);
    relaxation_.setOptionValue("simplex_dual_edge_weight_strategy", kSimplexEdgeWeightStrategyDevex);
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
    reduced_.passOptions(options_);
    reduced_.passModel(model_);
    reduced_.deleteRows(0, model_.num_row_ - 1);
    for (HighsInt j = 0; j < model_.num_col_; ++j) {
      if (is_dependent_[j]) reduced_.changeColBounds(j, 0.0, 0.0);
    }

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

  /// Solves until no row is missing, and leaves the missing ones in the reduced model too.
  bool solve_with_all_rows(Highs& highs) {
    while (run_highs(highs) == HighsModelStatus::kOptimal) {
      const Rows rows = broken_rows(highs.getSolution().col_value);
      if (rows.lower.empty()) return true;
      rows.add_to(reduced_);
      rows.add_to(highs);
    }
    return false;
  }

  /// The best answer of the reduced model. The search begins at another one, if there is any.
  std::optional<std::vector<double>> search(const HighsSolution& start) const {
    Highs highs;
    highs.passOptions(options_);
    highs.passModel(reduced_.getLp());
    if (!start.col_value.empty()) highs.setSolution(start);
    if (run_highs(highs) != HighsModelStatus::kOptimal) return {};
    return highs.getSolution().col_value;
  }

  /// Goes from the relaxation of the reduced model to integers, or keeps those of an answer that lacked rows, and adds
  /// the rows that break on the way: each that were missing later would cost another search. Returns the answer there,
  /// if it finds one.
  HighsSolution dive(const std::vector<double>& answer) {
    HighsLp relaxed = reduced_.getLp();
    relaxed.integrality_.clear();
    Highs way;
    way.passOptions(options_);
    way.setOptionValue("presolve", "off");
    way.passModel(std::move(relaxed));
    for (HighsInt j = 0; j < static_cast<HighsInt>(answer.size()); ++j) {
      if (model_.integrality_[j] == HighsVarType::kInteger) {
        way.changeColBounds(j, std::round(answer[j]), std::round(answer[j]));
      }
    }
    while (solve_with_all_rows(way)) {
      if (!round_some(way)) return way.getSolution();
    }
    return {};
  }

  bool costs_the_same(const std::vector<double>& x, const std::vector<double>& y) const {
    const double cost = model_.objectiveValue(x);
    return std::abs(cost - model_.objectiveValue(y)) <= 0.1 * options_.mip_rel_gap * std::abs(cost);
  }

  /// Fixes the columns that are the nearest to an integer without being one. False where all are.
  bool round_some(Highs& way) const {
    constexpr std::size_t part = 5;  // a fifth of them
    const HighsLp& lp = reduced_.getLp();
    const std::vector<double> x = way.getSolution().col_value;
    std::vector<std::pair<double, HighsInt>> open;
    for (HighsInt j = 0; j < lp.num_col_; ++j) {
      const double distance = std::abs(x[j] - std::round(x[j]));
      if (lp.integrality_[j] == HighsVarType::kInteger && distance > lp_tolerance) open.emplace_back(distance, j);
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
    constexpr double rounding = 1e-9;
    for (HighsInt j = 0; j < model_.num_col_; ++j) {
      if (!is_dependent_[j] && std::abs(terms[j]) > rounding) rows.add_term(j, terms[j]);
    }
  }

  /// Those for the bounds that y breaks where the others have the values x.
  Rows broken_rows(const std::vector<double>& x) {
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
      if (y[k] >= model_.col_lower_[column] - lp_tolerance && y[k] <= model_.col_upper_[column] + lp_tolerance)
        continue;
      has_row_[k] = true;
      add_reduced(rows, k);
    }
    return rows;
  }

  const HighsLp& model_;
  HighsSparseMatrix rows_;
  Highs relaxation_;
  Highs reduced_;
  HighsOptions options_;
  std::vector<HighsInt> basic_;           // at each place of the basis: a column, or -1 - i for the slack of row i
  std::vector<HighsInt> place_of_slack_;  // of each row; -1 where the row is an equation that gives a column
  std::vector<bool> is_dependent_;
  std::vector<bool> has_row_;  // whether the bounds of what is at the place stand in the reduced model
};

}  // namespace

std::optional<std::vector<double>> solve_without_dependent_columns(const HighsLp& model, const HighsBasis& start,
                                                                   HighsInt threads) {
  return Elimination(model, threads).solve(start);
}

}  // namespace zelk

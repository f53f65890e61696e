// Most of a model may only say how columns y follow from the columns x that are chosen. Let B be a basis of the rows
// A x + D y = r whose columns are y and the slacks of inequalities. With the row w = e_k B⁻¹ of its inverse,
//
//     y_k = w r - (w A) x                  with the r of the equations, which are given
//     r_i = (w A) x - w r                  for the slack of a row i in place of y_k, without r_i on the right
//
// so that bounds of y and r are rows in x alone. Few bounds of y ever bind, and those that an answer breaks are added
// to the model: it stays small, which pays where it has to be solved thousands of times, or in thousands of steps.
//
// Its corner is one of the whole model, too: there y_k is basic, unless its bounds are a row that is not.
// Usual term for rows that come when they are broken: lazy constraints.

#include "engine/lp/dependent_columns.hpp"

#include <util/HighsSparseVectorSum.h>

#include <algorithm>
#include <cmath>
#include <functional>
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
  /// `relaxation` holds the model without integers.
  Elimination(const HighsLp& model, Highs& relaxation)
      : model_(model), rows_(model.a_matrix_), relaxation_(relaxation) {
    rows_.ensureRowwise();
    options_.output_flag = relaxation.getOptions().output_flag;
    options_.threads = relaxation.getOptions().threads;
    reduced_.passOptions(options_);
  }

  /// The corner of a model without integers where its best answer is, or where it shows that there is none. Nothing
  /// where the rows speak of too many columns, as those of a single step do.
  std::optional<HighsBasis> find_corner(const HighsBasis& start) {
    constexpr double dense = 15.0;  // times the terms of the model: beyond, solving takes longer than with all columns
    if (!eliminate(start)) return {};
    reduced_.setOptionValue("presolve", "off");
    for (Rows rows = first_rows(); !rows.lower.empty(); rows = broken_rows(reduced_.getSolution().col_value)) {
      rows.add_to(reduced_);
      if (reduced_.getNumNz() > dense * model_.a_matrix_.numNz()) return {};
      if (run_highs(reduced_) != HighsModelStatus::kOptimal) break;
    }
    const HighsBasis& best = reduced_.getBasis();
    if (!best.valid) return {};
    HighsBasis corner = start;
    corner.col_status = best.col_status;
    const auto status = [&](HighsInt k) -> HighsBasisStatus& {
      return basic_[k] < 0 ? corner.row_status[-basic_[k] - 1] : corner.col_status[basic_[k]];
    };
    for (HighsInt k = 0; k < model_.num_row_; ++k) status(k) = HighsBasisStatus::kBasic;
    for (std::size_t row = 0; row < places_.size(); ++row) status(places_[row]) = best.row_status[row];
    return corner;
  }

  /// The values of a model with integers.
  std::optional<std::vector<double>> solve(const HighsBasis& corner, const HighsBasis& start) {
    if (run_from_corner(relaxation_, corner, start) != HighsModelStatus::kOptimal) return {};
    const std::vector<HighsBasisStatus> best = relaxation_.getBasis().col_status;
    if (!eliminate(start)) return {};
    for (HighsInt k = 0; k < model_.num_row_; ++k) {
      if (basic_[k] >= 0) has_row_[k] = best[basic_[k]] != HighsBasisStatus::kBasic;
    }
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
  /// Finds what is basic at each place, and leaves the basis ready for solves. False where it has integers, or
  /// columns that cost something.
  bool eliminate(const HighsBasis& start) {
    relaxation_.setOptionValue("simplex_iteration_limit", 0);
    if (relaxation_.setBasis(start) != HighsStatus::kOk) return false;
    run_highs(relaxation_);
    basic_.resize(model_.num_row_);
    if (relaxation_.getBasicVariables(basic_.data()) != HighsStatus::kOk) return false;

    is_dependent_.assign(model_.num_col_, false);
    is_given_.assign(model_.num_row_, true);
    has_row_.assign(model_.num_row_, false);
    for (HighsInt k = 0; k < model_.num_row_; ++k) {
      if (basic_[k] < 0) {
        is_given_[-basic_[k] - 1] = false;
        has_row_[k] = true;
      } else {
        is_dependent_[basic_[k]] = true;
      }
    }
    for (HighsInt j = 0; j < model_.num_col_; ++j) {
      const bool is_integer = model_.isMip() && model_.integrality_[j] == HighsVarType::kInteger;
      if (is_dependent_[j] && (is_integer || model_.col_cost_[j] != 0.0)) return false;
    }
    inverse_row_.setup(model_.num_row_);
    terms_.setDimension(model_.num_col_);
    return true;
  }

  /// The rows that give no dependent column, and the bounds that come first.
  Rows first_rows() {
    reduced_.passModel(model_);
    reduced_.deleteRows(0, model_.num_row_ - 1);
    for (HighsInt j = 0; j < model_.num_col_; ++j) {
      if (is_dependent_[j]) reduced_.changeColBounds(j, 0.0, 0.0);
    }
    Rows rows;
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
    const bool is_slack = basic_[k] < 0;
    const HighsInt of = is_slack ? -basic_[k] - 1 : basic_[k];
    const double lower = (is_slack ? model_.row_lower_ : model_.col_lower_)[of];
    const double upper = (is_slack ? model_.row_upper_ : model_.col_upper_)[of];
    if (std::isinf(lower) && std::isinf(upper)) return;
    relaxation_.getBasisInverseRowSparse(k, inverse_row_);
    double given = 0.0;
    for (HighsInt e = 0; e < inverse_row_.count; ++e) {
      const HighsInt i = inverse_row_.index[e];
      const double w = is_slack ? inverse_row_.array[i] : -inverse_row_.array[i];
      if (is_given_[i]) given += w * model_.row_lower_[i];
      for (HighsInt t = rows_.start_[i]; t < rows_.start_[i + 1]; ++t) terms_.add(rows_.index_[t], w * rows_.value_[t]);
    }
    places_.push_back(k);
    rows.begin(lower + given, upper + given);
    constexpr double rounding = 1e-9;
    for (const HighsInt j : terms_.getNonzeros()) {
      if (!is_dependent_[j] && std::abs(terms_.getValue(j)) > rounding) rows.add_term(j, terms_.getValue(j));
    }
    terms_.clear();
  }

  /// Those for the bounds that y breaks where the others have the values x. Of very many the worst: once these hold,
  /// most others do.
  Rows broken_rows(const std::vector<double>& x) {
    constexpr std::size_t most_rows = 1000;
    std::vector<double> rest(model_.num_row_);
    for (HighsInt i = 0; i < model_.num_row_; ++i) {
      if (is_given_[i]) rest[i] = model_.row_lower_[i];
      for (HighsInt e = rows_.start_[i]; e < rows_.start_[i + 1]; ++e) rest[i] -= rows_.value_[e] * x[rows_.index_[e]];
    }
    std::vector<double> y(model_.num_row_);
    relaxation_.getBasisSolve(rest.data(), y.data());
    std::vector<std::pair<double, HighsInt>> broken;
    for (HighsInt k = 0; k < model_.num_row_; ++k) {
      const HighsInt column = basic_[k];
      if (column < 0 || has_row_[k]) continue;
      const double excess = std::max(model_.col_lower_[column] - y[k], y[k] - model_.col_upper_[column]);
      if (excess > lp_tolerance) broken.emplace_back(excess, k);
    }
    std::ranges::sort(broken, std::greater());
    if (broken.size() > most_rows) broken.resize(most_rows);
    Rows rows;
    for (const auto& [excess, k] : broken) {
      has_row_[k] = true;
      add_reduced(rows, k);
    }
    return rows;
  }

  const HighsLp& model_;
  HighsSparseMatrix rows_;
  Highs& relaxation_;
  Highs reduced_;
  HighsOptions options_;
  HVector inverse_row_;
  HighsSparseVectorSum terms_;
  std::vector<HighsInt> basic_;   // at each place of the basis: a column, or -1 - i for the slack of row i
  std::vector<HighsInt> places_;  // of the rows of the reduced model
  std::vector<bool> is_given_;    // whether a row is an equation that gives a column
  std::vector<bool> is_dependent_;
  std::vector<bool> has_row_;  // whether the bounds of what is at the place stand in the reduced model
};

}  // namespace

HighsModelStatus run_from_corner(Highs& highs, const HighsBasis& corner, const HighsBasis& start,
                                 HighsInt rows_to_visit) {
  const HighsInt few_iterations = std::max(1000, rows_to_visit / std::max<HighsInt>(highs.getNumRow(), 1));
  const HighsOptions options = highs.getOptions();
  highs.setOptionValue("presolve", "off");
  highs.setOptionValue("simplex_scale_strategy", kSimplexScaleStrategyOff);
  highs.setOptionValue("simplex_dual_edge_weight_strategy", kSimplexEdgeWeightStrategyDevex);
  if (start.col_status != corner.col_status) highs.setOptionValue("simplex_iteration_limit", few_iterations);
  HighsModelStatus status = highs.setBasis(corner) == HighsStatus::kOk ? run_highs(highs) : HighsModelStatus::kNotset;
  if (highs.getModelStatus() == HighsModelStatus::kIterationLimit) {
    const HighsBasis reached = highs.getBasis();
    highs.setBasis(Elimination(highs.getLp(), highs).find_corner(start).value_or(reached));
    highs.setOptionValue("simplex_iteration_limit", options.simplex_iteration_limit);
    status = run_highs(highs);
  }
  highs.passOptions(options);
  return status;
}

std::optional<std::vector<double>> solve_without_dependent_columns(const HighsLp& model, const HighsBasis& corner,
                                                                   const HighsBasis& start, HighsInt threads) {
  HighsLp relaxed = model;
  relaxed.integrality_.clear();
  Highs relaxation;
  relaxation.setOptionValue("output_flag", false);
  relaxation.setOptionValue("threads", threads);
  relaxation.passModel(std::move(relaxed));
  return Elimination(model, relaxation).solve(corner, start);
}

}  // namespace zelk

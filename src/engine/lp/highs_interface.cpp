#include "engine/lp/highs_interface.hpp"

#include <algorithm>
#include <cmath>
#include <iostream>
#include <ranges>
#include <stdexcept>

#include "engine/core/format.hpp"
#include "engine/lp/dependent_columns.hpp"
#include "engine/lp/model.hpp"
#include "engine/lp/run_highs.hpp"

namespace zelk {
namespace {

constexpr double least_coefficient = 1e-12;    // Promise: the model has no smaller ones
constexpr double greatest_coefficient = 1e15;  // Promise: larger ones are told on the console

bool counts(double coefficient) { return std::abs(coefficient) > least_coefficient; }

void set_columns(HighsLp& lp, const LpModel& model) {
  const std::vector<LpVarPtr>& vars = model.vars();
  lp.num_col_ = static_cast<HighsInt>(vars.size());
  lp.col_lower_.resize(vars.size());
  lp.col_upper_.resize(vars.size());
  for (std::size_t column = 0; column < vars.size(); ++column) {
    const LpVar& var = *vars[column];
    if (std::isnan(var.lb) || std::isnan(var.ub)) {
      throw std::invalid_argument(zelk::format("LpModel::solve: a bound of variable '{}' is not a number", var.name));
    }
    lp.col_lower_[column] = var.lb;
    lp.col_upper_[column] = var.ub;
    if (!var.is_int) continue;
    if (lp.integrality_.empty()) lp.integrality_.assign(vars.size(), HighsVarType::kContinuous);
    lp.integrality_[column] = HighsVarType::kInteger;
  }
}

void set_objective(HighsLp& lp, const LpModel& model) {
  LpCst::validate(model.objective());
  lp.col_cost_.assign(model.vars().size(), 0.0);
  for (const auto& [column, cost] : model.objective().coefficients) {
    if (column >= lp.col_cost_.size()) {
      throw std::out_of_range(zelk::format("LpModel::solve: the objective has column {}, the model only {} columns",
                                           static_cast<std::int64_t>(column), lp.col_cost_.size()));
    }
    if (counts(cost)) lp.col_cost_[column] = cost;
  }
  lp.offset_ = model.objective().offset;
  lp.sense_ = model.sense() == LpSense::MAXIMIZE ? ObjSense::kMaximize : ObjSense::kMinimize;
}

/// Whether there are values that break the row. One that nothing breaks is handed over empty: HiGHS ends the process
/// when a model with integers has a row without any bound.
bool binds(const LpCst& row) {
  const double bound = row.val_total();
  return !(row.sense == LpConstraintType::LEQ && bound >= lp_infinity) &&
         !(row.sense == LpConstraintType::GEQ && bound <= -lp_infinity);
}

void set_row_bounds(HighsLp& lp, const LpModel& model) {
  const std::vector<LpCstPtr>& rows = model.constraints();
  lp.num_row_ = static_cast<HighsInt>(rows.size());
  lp.row_lower_.assign(rows.size(), -lp_infinity);
  lp.row_upper_.assign(rows.size(), lp_infinity);
  for (std::size_t row = 0; row < rows.size(); ++row) {
    const double bound = binds(*rows[row]) ? rows[row]->val_total() : 0.0;
    if (std::isnan(bound)) {
      throw std::invalid_argument(
          zelk::format("LpModel::solve: the right-hand side of row {} '{}' is not a number", row, rows[row]->name));
    }
    const LpConstraintType sense = rows[row]->sense;
    if (sense != LpConstraintType::LEQ && sense != LpConstraintType::GEQ && sense != LpConstraintType::EQ) {
      throw std::runtime_error("HighsInterface: Unhandled constraint type");
    }
    if (sense != LpConstraintType::LEQ) lp.row_lower_[row] = bound;
    if (sense != LpConstraintType::GEQ) lp.row_upper_[row] = bound;
  }
}

/// The number of terms of each column, after a look at each of them.
std::vector<HighsInt> count_terms(const LpModel& model) {
  std::vector<HighsInt> count(model.vars().size());
  for (const LpCstPtr& row : model.constraints()) {
    const bool row_binds = binds(*row);
    for (const auto& [column, coefficient] : row->expr.coefficients) {
      if (column >= count.size()) {
        throw std::out_of_range(zelk::format("LpModel::solve: row {} '{}' has column {}, the model only {} columns",
                                             row->idx, row->name, static_cast<std::int64_t>(column), count.size()));
      }
      if (std::isnan(coefficient)) throw std::invalid_argument("NaN coefficient in constraint expression");
      if (coefficient > greatest_coefficient) {
        std::cout << "Model error: LP matrix packed vector contains greater than 1e+15 in " << row->name << "\n";
      }
      count[column] += row_binds && counts(coefficient);
    }
  }
  return count;
}

/// Column by column, each in the order of the rows: one walk over the rows counts, a second one fills.
void set_matrix(HighsLp& lp, const LpModel& model) {
  HighsSparseMatrix& matrix = lp.a_matrix_;
  matrix.format_ = MatrixFormat::kColwise;
  matrix.num_col_ = lp.num_col_;
  matrix.num_row_ = lp.num_row_;
  matrix.start_.assign(1, 0);
  for (const HighsInt count : count_terms(model)) matrix.start_.push_back(matrix.start_.back() + count);
  matrix.index_.resize(matrix.start_.back());
  matrix.value_.resize(matrix.start_.back());

  std::vector<HighsInt> next(matrix.start_.begin(), matrix.start_.end() - 1);
  for (HighsInt row = 0; row < lp.num_row_; ++row) {
    const LpCst& constraint = *model.constraints()[row];
    if (!binds(constraint)) continue;
    for (const auto& [column, coefficient] : constraint.expr.coefficients) {
      if (!counts(coefficient)) continue;
      const HighsInt place = next[column]++;
      matrix.index_[place] = row;
      matrix.value_[place] = coefficient;
    }
  }
}

/// HiGHS refuses other infinite numbers itself, but ends the process when a cost is infinite.
bool has_infinite_cost(const HighsLp& lp) {
  const auto is_infinite = [](double cost) { return std::abs(cost) >= lp_infinity; };
  return is_infinite(lp.offset_) || std::ranges::any_of(lp.col_cost_, is_infinite);
}

HighsLp highs_model(const LpModel& model) {
  HighsLp lp;
  set_columns(lp, model);
  set_objective(lp, model);
  set_row_bounds(lp, model);
  set_matrix(lp, model);
  return lp;
}

const char* status_text(HighsModelStatus status) {
  constexpr const char* texts[] = {
      "Not set",
      "Load error",
      "Model error",
      "Presolve error",
      "Solve error",
      "Postsolve error",
      "Model empty",
      "Optimal",
      "Infeasible",
      "Unbounded or infeasible",
      "Unbounded",
      "Objective bound reached",
      "Objective target reached",
      "Time limit reached",
      "Iteration limit reached",
      "Unknown",
      "Solution limit reached",
      "Interrupted",
      "Memory limit reached",
  };
  const auto value = static_cast<std::size_t>(status);
  return value < std::size(texts) ? texts[value] : "Invalid status";
}

LpStatus lp_status(HighsModelStatus status) {
  switch (status) {
    case HighsModelStatus::kOptimal:
      return LpStatus::OPTIMAL;
    case HighsModelStatus::kInfeasible:
      return LpStatus::INFEASIBLE;
    case HighsModelStatus::kUnbounded:
      return LpStatus::UNBOUNDED;
    case HighsModelStatus::kModelError:
      return LpStatus::MODEL_ERROR;
    case HighsModelStatus::kIterationLimit:
      return LpStatus::ITERATION_LIMIT;
    default:
      return LpStatus::OTHER;
  }
}

std::string message(const LpResult& result) {
  switch (result.status) {
    case LpStatus::OPTIMAL:
      return "status: optimal...";
    case LpStatus::INFEASIBLE:
      return "status: infeasible...";
    case LpStatus::UNBOUNDED:
      return "status: unbounded...";
    case LpStatus::MODEL_ERROR:
      return "status: Model error...";
    case LpStatus::ITERATION_LIMIT:
      return "status: iteration limit...";
    default:
      return "status: another status " + result.status_name;
  }
}

void set_values(LpResult& result, const Highs& highs) {
  const HighsSolution& solution = highs.getSolution();
  result.objective = highs.getLp().objectiveValue(solution.col_value);
  result.col_primal = solution.col_value;
  result.row_primal = solution.row_value;
  if (!solution.dual_valid) return;
  result.col_dual = solution.col_dual;
  result.row_dual = solution.row_dual;
  const auto in_basis = [](const std::vector<HighsBasisStatus>& statuses) {
    const auto is_basic = [](HighsBasisStatus status) { return status == HighsBasisStatus::kBasic; };
    return std::ranges::to<std::vector<bool>>(statuses | std::views::transform(is_basic));
  };
  if (!highs.getBasis().valid) return;
  result.col_in_basis = in_basis(highs.getBasis().col_status);
  result.row_in_basis = in_basis(highs.getBasis().row_status);
}

/// The corner where solving begins: that of the answer before, and for what has been added since then, the one in which
/// the equations say what the dependent columns are, with or without the stored ones, while all others stand at a
/// bound.
HighsBasis start_basis(const LpModel& model, const LpResult& before, bool with_stored) {
  const auto status = [](const std::vector<bool>& known, std::size_t i, bool otherwise) {
    return (i < known.size() ? known[i] : otherwise) ? HighsBasisStatus::kBasic : HighsBasisStatus::kNonbasic;
  };
  HighsBasis start;
  start.valid = true;
  for (const LpVarPtr& var : model.vars()) {
    const bool is_free = var->is_dependent && (with_stored || !var->is_stored) && var->lb < var->ub;
    start.col_status.push_back(status(before.col_in_basis, start.col_status.size(), is_free));
  }
  for (const LpCstPtr& row : model.constraints()) {
    const bool is_inequality = row->sense != LpConstraintType::EQ;
    start.row_status.push_back(status(before.row_in_basis, start.row_status.size(), is_inequality));
  }
  return start;
}

/// Finds the integers without the dependent columns and fixes them, which leaves a model without integers. False, with
/// the model as it was, where that can't be done.
bool fix_integers(Highs& highs, const LpModel& model) {
  const HighsLp& lp = highs.getLp();
  const LpResult none(0, 0);
  const auto values = solve_without_dependent_columns(lp, start_basis(model, none, true),
                                                      start_basis(model, none, false), highs.getOptions().threads);
  if (!values) return false;
  for (HighsInt column = 0; column < lp.num_col_; ++column) {
    const double value = std::round((*values)[column]);
    if (lp.integrality_[column] == HighsVarType::kInteger) highs.changeColBounds(column, value, value);
  }
  highs.clearIntegrality();
  return true;
}

/// Where columns depend on others, or an answer is known from before, solving begins at such a corner. Any other start
/// is left to HiGHS. Where one way fails, as dual values get out of hand, the other is tried.
HighsModelStatus run_from_start(Highs& highs, const LpModel& model, const LpResult& before) {
  const auto is_dependent = [](const LpVarPtr& var) { return var->is_dependent; };
  const bool has_integers = highs.getLp().isMip();
  if (std::ranges::none_of(model.vars(), is_dependent) && before.col_in_basis.empty()) {
    const HighsModelStatus status = run_highs(highs);
    if (status != HighsModelStatus::kNotset || has_integers) return status;
    highs.clearSolver();
  }
  const HighsLp whole = has_integers ? highs.getLp() : HighsLp();
  if (has_integers && !fix_integers(highs, model)) return run_highs(highs);

  const HighsModelStatus status =
      run_from_corner(highs, start_basis(model, before, true), start_basis(model, before, false));
  if (status == HighsModelStatus::kOptimal || (status == HighsModelStatus::kInfeasible && !has_integers)) return status;
  if (has_integers) highs.passModel(whole);
  highs.clearSolver();
  return run_highs(highs);
}

/// A model with integers has no duals. Those of the program that is left once the integers are fixed are its prices.
///
/// Rounding a value that is integer within the solver's tolerance may leave a row just short of its bound: then the
/// values stay as they are.
void add_prices(LpResult& result, const LpModel& model, Highs& highs) {
  std::vector<HighsInt> columns;
  std::vector<double> values;
  for (HighsInt column = 0; column < highs.getLp().num_col_; ++column) {
    if (highs.getLp().integrality_[column] != HighsVarType::kInteger) continue;
    columns.push_back(column);
    values.push_back(result.col_primal[column]);
  }
  std::vector<double> rounded = values;
  for (double& value : rounded) value = std::round(value);

  highs.clearIntegrality();
  for (const std::vector<double>& fixed : {rounded, values}) {
    highs.changeColsBounds(static_cast<HighsInt>(columns.size()), columns.data(), fixed.data(), fixed.data());
    if (run_from_start(highs, model, LpResult(0, 0)) == HighsModelStatus::kOptimal) return set_values(result, highs);
  }
}

void set_solution(LpResult& result, const LpModel& model, Highs& highs) {
  result.acceptable = true;
  result.optimal = true;
  set_values(result, highs);
  if (highs.getLp().isMip()) add_prices(result, model, highs);
  for (const LpCstPtr& row : model.constraints()) {
    if (!binds(*row)) result.row_primal[row->idx] = result.getExpValue(row->expr) - row->expr.offset;
  }
}

}  // namespace

LpResult HighsInterface(const LpModel& model, bool verbose, int threads, const LpResult& before) {
  const auto say = [verbose](std::string_view text) {
    if (verbose) std::cout << text << std::endl;
  };

  say("initializing highs...");
  Highs highs;
  highs.setOptionValue("log_to_console", verbose);
  highs.setOptionValue("output_flag", verbose);
  highs.setOptionValue("mip_report_level", 0);
  highs.setOptionValue("threads", threads);

  say("creating model...");
  LpResult result(model.vars().size(), model.constraints().size());
  HighsLp lp = highs_model(model);

  say("loading model...");
  const bool is_finite = !has_infinite_cost(lp);
  const bool is_loaded = is_finite && highs.passModel(std::move(lp)) != HighsStatus::kError;
  say("Solving...");
  const HighsModelStatus status = is_loaded ? run_from_start(highs, model, before) : HighsModelStatus::kModelError;
  say("Collecting results...");
  if (status != HighsModelStatus::kNotset) {
    say("status: ok...");
    result.status = lp_status(status);
    result.status_name = status_text(status);
    say(message(result));
    if (result.status == LpStatus::OPTIMAL) set_solution(result, model, highs);
  } else {
    say("Highs failed :(");  // Promise: this text
    result.status_name = "not ok";
  }
  say("Done!");
  return result;
}

}  // namespace zelk

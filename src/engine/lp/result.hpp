#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "engine/lp/constraint.hpp"

namespace zelk {

enum class LpStatus : std::int32_t {
  OPTIMAL = 0,
  INFEASIBLE = 1,
  UNBOUNDED = 2,
  MODEL_ERROR = 3,
  ITERATION_LIMIT = 4,
  OTHER = 5,
  NOT_SOLVED = 6
};

/// What the solver answered. Values and duals are 0 unless the status is OPTIMAL.
///
/// The dual of a row is how much the objective changes for a unit more on its right-hand side; the dual of a column is
/// its reduced cost.
struct LpResult {
  bool acceptable = false;
  bool optimal = false;
  double objective = 0.0;
  std::string status_name;  // in the solver's words
  LpStatus status = LpStatus::NOT_SOLVED;
  std::vector<double> col_primal;
  std::vector<double> col_dual;
  std::vector<double> row_primal;
  std::vector<double> row_dual;
  std::vector<bool> col_in_basis;  // the corner of the answer, empty where it is none
  std::vector<bool> row_in_basis;

  LpResult(std::size_t n_col, std::size_t n_row)
      : col_primal(n_col), col_dual(n_col), row_primal(n_row), row_dual(n_row) {}

  // What the model did not have when it was solved is refused with std::out_of_range.
  double getPrimal(const LpVar& var) const;
  double getDual(const LpVar& var) const;
  double getCstPrimal(const LpCst& constraint) const;
  double getCstDual(const LpCst& constraint) const;
  double getExpValue(const LpExp& expression) const;
  /// The left-hand side, offset included.
  double getCstValue(const LpCst& constraint) const { return getExpValue(constraint.expr); }
};

}  // namespace zelk

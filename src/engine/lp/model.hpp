#pragma once

#include <string>
#include <vector>

#include "engine/core/enumerations.hpp"
#include "engine/lp/constraint.hpp"
#include "engine/lp/result.hpp"
#include "engine/lp/shared_blocks.hpp"

namespace zelk {

/// A linear program, with integers or without: its columns, its rows and what it minimises or maximises.
///
///     LpModel model("farm");
///     const LpVarPtr wheat = model.add_var("wheat", 0.0, 40.0);
///     const LpVarPtr maize = model.add_var("maize", 0.0);
///     const LpCstPtr land = model.add_cst(wheat + maize <= 100.0, "land");
///     model.maximize(2.0 * wheat + 1.5 * maize);
///     const LpResult result = model.solve();
///     result.getPrimal(*wheat);   // 40
///     result.getCstDual(*land);   // 1.5: the worth of one more hectare
class LpModel {
 public:
  std::string name;

  explicit LpModel(std::string name = "") : name(std::move(name)) {}
  /// A copy has columns and rows of its own.
  LpModel(const LpModel& other);
  LpModel(LpModel&&) = default;
  LpModel& operator=(LpModel other) noexcept;
  LpModel copy() const { return *this; }

  LpVarPtr add_var(std::string name, double lb = -lp_infinity, double ub = lp_infinity);
  LpVarPtr add_int(std::string name, double lb = -lp_infinity, double ub = lp_infinity);
  LpVarPtr add_bin(std::string name) { return add_int(std::move(name), 0.0, 1.0); }
  /// Without a name the constraint keeps its own.
  LpCstPtr add_cst(LpCst constraint, std::string name = "");

  const std::vector<LpVarPtr>& vars() const { return vars_; }
  const std::vector<LpCstPtr>& constraints() const { return constraints_; }
  const LpExp& objective() const { return objective_; }
  LpSense sense() const { return sense_; }

  /// Sets the bounds of the column in the position of `var`.
  void set_var_bounds(const LpVar& var, double lb, double ub);
  /// Copies of these become the rows, numbered anew.
  void set_constraints(const std::vector<LpCstPtr>& constraints);
  void objective(LpExp expression) { objective_ = std::move(expression); }
  void minimize(LpExp expression) { optimize(std::move(expression), LpSense::MINIMIZE); }
  void maximize(LpExp expression) { optimize(std::move(expression), LpSense::MAXIMIZE); }

  /// Every solver is HiGHS. Its answer is a status of the result; a model that refers to columns that it does not have,
  /// or holds what is not a number, is refused with an exception. 0 threads leave the number to the solver.
  ///
  /// A model with integers has the duals of the program in which these are fixed at their best values.
  ///
  /// The answer `before` of a model that has grown since then is near the new one: solving begins there.
  LpResult solve(MIPSolvers solver = MIPSolvers::HIGHS, bool verbose = false, int threads = 0,
                 const LpResult& before = LpResult(0, 0)) const;

  /// The model in the CPLEX LP format. False when the file could not be written.
  bool writeLP(const std::string& filename) const;
  std::string toString() const;
  void print() const;

 private:
  LpVarPtr add_column(std::string name, double lb, double ub, bool is_int);
  void optimize(LpExp expression, LpSense sense);

  SharedBlocks<LpVar> var_blocks_;
  SharedBlocks<LpCst> row_blocks_;
  std::vector<LpVarPtr> vars_;
  std::vector<LpCstPtr> constraints_;
  LpExp objective_;
  LpSense sense_ = LpSense::MINIMIZE;
};

}  // namespace zelk

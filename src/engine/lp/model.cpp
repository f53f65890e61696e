/*
 * Builds a linear program column by column and row by row, then hands it to HiGHS or writes it out
 * as text. Columns and rows are known by position: `idx` is set from the size of the list when one
 * is added, and expressions refer to columns by number. Rows are appended or replaced as a whole,
 * which keeps their numbers equal to their positions.
 */
#include "engine/lp/model.hpp"

#include <cmath>
#include <fstream>
#include <iostream>
#include <stdexcept>

#include "engine/core/format.hpp"
#include "engine/lp/highs_interface.hpp"
#include "engine/lp/lp_text.hpp"

namespace zelk {
namespace {

// Refuses NaN alone: infinite bounds pass, and so does a lower bound above the upper one.
void check_bounds(const std::string& name, double lb, double ub) {
  if (std::isnan(lb) || std::isnan(ub)) {
    throw std::invalid_argument(zelk::format("LpModel: a bound of variable '{}' is not a number", name));
  }
}

}  // namespace

// The copied columns keep their order, so the objective and the rows, which name columns by
// number, fit the copy unchanged.
LpModel::LpModel(const LpModel& other) : name(other.name), objective_(other.objective_), sense_(other.sense_) {
  vars_.reserve(other.vars_.size());
  for (const LpVarPtr& var : other.vars_) vars_.push_back(var->copy());
  set_constraints(other.constraints_);
}

// Taking `other` by value puts the copying before the assignment: if that throws, this model is
// untouched, and a model can be assigned to itself.
LpModel& LpModel::operator=(LpModel other) noexcept {
  name = std::move(other.name);
  vars_ = std::move(other.vars_);
  constraints_ = std::move(other.constraints_);
  objective_ = std::move(other.objective_);
  sense_ = other.sense_;
  return *this;
}

LpVarPtr LpModel::add_column(std::string name, double lb, double ub, bool is_int) {
  check_bounds(name, lb, ub);
  const auto idx = static_cast<std::int32_t>(vars_.size());
  return vars_.emplace_back(var_blocks_.make(idx, std::move(name), lb, ub, is_int));
}

LpVarPtr LpModel::add_var(std::string name, double lb, double ub) { return add_column(std::move(name), lb, ub, false); }

LpVarPtr LpModel::add_int(std::string name, double lb, double ub) { return add_column(std::move(name), lb, ub, true); }

LpCstPtr LpModel::add_cst(LpCst constraint, std::string name) {
  constraint.idx = constraints_.size();
  constraint.is_in_model = true;
  if (!name.empty()) constraint.name = std::move(name);
  return constraints_.emplace_back(row_blocks_.make(std::move(constraint)));
}

void LpModel::set_var_bounds(const LpVar& var, double lb, double ub) {
  // A negative idx becomes a huge unsigned number, so the one comparison below refuses it as well.
  const auto column = static_cast<std::size_t>(var.idx);
  if (column >= vars_.size()) {
    throw std::out_of_range(zelk::format("LpModel::set_var_bounds: variable '{}' is not in the model", var.name));
  }
  check_bounds(var.name, lb, ub);
  vars_[column]->lb = lb;
  vars_[column]->ub = ub;
}

// The new rows are built apart and moved in last. A null pointer among them thus leaves the old
// rows in place, and `constraints` may be this model's own list. A constraint given twice becomes
// two rows.
void LpModel::set_constraints(const std::vector<LpCstPtr>& constraints) {
  std::vector<LpCstPtr> rows;
  rows.reserve(constraints.size());
  for (const LpCstPtr& constraint : constraints) {
    if (!constraint) throw std::invalid_argument("LpModel: there is no constraint");
    const LpCstPtr& row = rows.emplace_back(std::make_shared<LpCst>(*constraint));
    row->idx = rows.size() - 1;
    row->is_in_model = true;
  }
  constraints_ = std::move(rows);
}

void LpModel::optimize(LpExp expression, LpSense sense) {
  LpCst::validate(expression);
  objective_ = std::move(expression);
  sense_ = sense;
}

LpResult LpModel::solve(MIPSolvers solver, bool verbose, int threads, const LpResult& before) const {
  if (solver != MIPSolvers::HIGHS) std::cout << "Unrecognized solver, running with Highs...\n";  // Promise: this text
  return HighsInterface(*this, verbose, threads, before);
}

bool LpModel::writeLP(const std::string& filename) const {
  // Made before the file is opened, so that an exception here does not empty an existing file.
  const std::string text = toString();
  std::ofstream file(filename, std::ios::binary);
  file << text;
  // Closing writes out what is still buffered, so a failure at that point also reaches good().
  file.close();
  return file.good();
}

std::string LpModel::toString() const { return lp_header(*this) + lp_text(*this); }

void LpModel::print() const { std::cout << lp_text(*this) << std::flush; }

}  // namespace zelk

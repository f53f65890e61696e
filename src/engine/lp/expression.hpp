#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "engine/lp/coefficient_map.hpp"

namespace zelk {

/// A bound of this size or more is none.
inline constexpr double lp_infinity = 1e20;

/// By which an answer may miss a bound or an integer, as solvers count it.
inline constexpr double lp_tolerance = 1e-6;

/// A column of a model: a quantity that the solver chooses.
struct LpVar {
  std::int32_t idx;  // its position in the model
  std::string name;
  double lb;
  double ub;
  bool is_int;
  bool is_dependent = false;  // follows from other columns, as an angle from powers: solving begins with them chosen
  bool is_stored = false;     // such a column that ties steps together, as the energy of a battery

  /// Without a name it is called "x" and its position.
  LpVar(std::int32_t idx, std::string name, double lb, double ub, bool is_int);

  std::shared_ptr<LpVar> copy() const { return std::make_shared<LpVar>(*this); }
};

using LpVarPtr = std::shared_ptr<LpVar>;

/// offset + sum of coefficient * column. It knows its columns by their positions alone, not their model.
///
/// Columns and numbers become expressions by themselves, so that 3.0 * x + y - 1.0 is one. Operators return new values;
/// += and addTerm build long sums without a copy.
struct LpExp {
  double offset = 0.0;
  CoefficientMap coefficients;

  LpExp() = default;
  LpExp(double offset) : offset(offset) {}
  LpExp(const LpVarPtr& var);

  static LpExp fromVar(const LpVar& var, double offset = 0.0);
  static LpExp fromTerm(std::uint64_t column, double coefficient, double offset = 0.0);

  /// A coefficient that becomes exactly 0 leaves the expression.
  void addTerm(std::uint64_t column, double coefficient);
  void addTerm(const LpVar& var, double coefficient) { addTerm(static_cast<std::uint64_t>(var.idx), coefficient); }
  /// Adds factor * other.
  void addExp(const LpExp& other, double factor = 1.0);

  LpExp& operator+=(const LpExp& other);
  LpExp& operator-=(const LpExp& other);
  LpExp& operator+=(const LpVarPtr& var);
  LpExp& operator-=(const LpVarPtr& var);
  LpExp& operator+=(double number);
  LpExp& operator-=(double number);
  LpExp& operator*=(double factor);
  LpExp& operator/=(double divisor);

  /// Removes the terms of at most this size.
  void prune_zeros(double eps);

  /// Its terms, without the offset: " 2.000000 x + y". `vars` are the columns of its model.
  std::string toString(const std::vector<LpVarPtr>& vars, bool sorted) const;
};

using LpExpPtr = std::shared_ptr<LpExp>;

LpExp operator+(LpExp left, const LpExp& right);
LpExp operator-(LpExp left, const LpExp& right);
LpExp operator-(LpExp expression);
LpExp operator*(LpExp expression, double factor);
LpExp operator*(double factor, LpExp expression);
LpExp operator/(LpExp expression, double divisor);
LpExp operator/(const LpVarPtr& var, double divisor);

}  // namespace zelk

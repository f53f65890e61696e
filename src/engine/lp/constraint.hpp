#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "engine/core/enumerations.hpp"
#include "engine/lp/expression.hpp"

namespace zelk {

/// A row of a model: expr <= val, expr >= val or expr == val.
struct LpCst {
  LpExp expr;
  LpConstraintType sense;
  double val;
  std::string name;
  std::uint64_t idx = 0;  // its position in the model
  bool is_in_model = false;

  /// Refuses what is not a number.
  LpCst(LpExp expr, LpConstraintType sense, double val);

  /// Refuses an expression that holds what is not a number.
  static void validate(const LpExp& expr);

  /// The right-hand side once the offset of the expression has moved there.
  double val_total() const { return val - expr.offset; }

  /// "c1:  2.000000 x + y <= 6.000000". `vars` are the columns of its model.
  std::string toString(const std::vector<LpVarPtr>& vars) const;
};

using LpCstPtr = std::shared_ptr<LpCst>;

LpCst operator<=(LpExp left, const LpExp& right);
LpCst operator>=(LpExp left, const LpExp& right);
LpCst operator==(LpExp left, const LpExp& right);
LpCst operator<=(LpExp left, double right);
LpCst operator>=(LpExp left, double right);
LpCst operator==(LpExp left, double right);
LpCst operator<=(double left, LpExp right);
LpCst operator>=(double left, LpExp right);
LpCst operator==(double left, LpExp right);
// Without these, two variables would compare as pointers.
LpCst operator<=(const LpVarPtr& left, const LpVarPtr& right);
LpCst operator>=(const LpVarPtr& left, const LpVarPtr& right);
LpCst operator==(const LpVarPtr& left, const LpVarPtr& right);

}  // namespace zelk

#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "engine/lp/constraint.hpp"

namespace zelk {

class LpModel;

/// The names of the columns as they are.
std::vector<std::string_view> stored_names(const std::vector<LpVarPtr>& vars);

/// " 2.000000 x + y". A column beyond `names` is refused with std::out_of_range.
std::string terms_text(const LpExp& expression, const std::vector<std::string_view>& names, bool sorted);

/// "c1:  2.000000 x + y <= 6.000000"; the label is left out where the name is empty.
std::string row_text(const LpCst& constraint, std::string_view name, const std::string& terms);

std::string lp_header(const LpModel& model);

/// The model in the CPLEX LP format. Names that the format forbids are changed, and no two are the same.
std::string lp_text(const LpModel& model);

}  // namespace zelk

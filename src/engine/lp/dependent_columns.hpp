#pragma once

#include <Highs.h>

#include <optional>
#include <vector>

namespace zelk {

/// Solves a model without integers from a corner near its answer: presolve, scaling and exact weights take longer than
/// they would save. Where stores tie many steps together, it may be far. Then the columns that are basic in `start`,
/// which has the stores among the others, are left out first. Each iteration visits all rows, so that small models have
/// time for more of them before that.
HighsModelStatus run_from_corner(Highs& highs, const HighsBasis& corner, const HighsBasis& start,
                                 HighsInt rows_to_visit = 200'000'000);

/// Solves a model with integers without the columns that are basic in `start`, which the equations make functions of
/// the others. These columns are continuous and cost nothing. The model without integers is solved from `corner` first.
/// Returns the values of the others, or nothing where the model has no such basis or no optimum.
std::optional<std::vector<double>> solve_without_dependent_columns(const HighsLp& model, const HighsBasis& corner,
                                                                   const HighsBasis& start, HighsInt threads);

}  // namespace zelk

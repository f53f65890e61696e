#pragma once

#include <Highs.h>

#include <optional>
#include <vector>

namespace zelk {

/// Solves a model with integers without the columns that are basic in `start`, which the equations make functions of
/// the others. These columns are continuous and cost nothing. Returns the values of the others, or nothing where the
/// model has no such basis or no optimum.
std::optional<std::vector<double>> solve_without_dependent_columns(const HighsLp& model, const HighsBasis& start,
                                                                   HighsInt threads);

}  // namespace zelk

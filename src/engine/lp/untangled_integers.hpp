#pragma once

#include <Highs.h>

#include <vector>

namespace zelk {

/// How far from the best answer of the continuous model integers without bounds are sought.
inline constexpr double far_away = 1e4;

/// The integers with more than two values.
std::vector<HighsInt> integers_to_untangle(const HighsLp& lp);

/// The same model with others in their columns, on which branching soon ends. What they were is the value of a row of
/// its own for each, in their order, behind the rows of the model.
HighsLp untangle_integers(const HighsLp& model, const HighsOptions& options);

}  // namespace zelk

#pragma once

#include <Highs.h>

#include <optional>
#include <vector>

namespace zelk {

/// An integer y = x + times * other took the place of x, which has no bounds.
struct IntegerChange {
  HighsInt x;
  HighsInt other;
  double times;
};

/// Takes other integers in place of those without bounds. Where two of them make up for each other, as in 2 a + 2 b =
/// 1, branching on one alone never ends. The model keeps its columns. Nothing where terms of a row have no common
/// measure.
std::optional<std::vector<IntegerChange>> untangle_integers(HighsLp& lp);

/// Turns the values of the columns into those that they have in the model before.
void take_back(const std::vector<IntegerChange>& changes, std::vector<double>& values);

}  // namespace zelk

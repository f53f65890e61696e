#pragma once

#include <Highs.h>

#include <optional>
#include <vector>

namespace zelk {

/// A model without the columns that have only one value left, and without the rows that no values can break.
struct SmallerModel {
  HighsLp lp;
  std::vector<HighsInt> columns;  // where each of its columns stands in the model before
  std::vector<double> values;     // of the columns before: those that are gone have theirs

  /// The values of all columns, from those that the smaller model has.
  std::vector<double> whole(const std::vector<double>& smaller) const;
};

/// Changes nothing but what follows from the bounds of single rows, so that answers stay answers. Nothing where a row
/// can't be met.
std::optional<SmallerModel> make_smaller(HighsLp model);

}  // namespace zelk

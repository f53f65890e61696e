#pragma once

#include <Highs.h>

#include <utility>
#include <vector>

namespace zelk {

/// Looks for a good answer of a model with integers once HiGHS has strengthened its relaxation: nearly all integers
/// keep the value that they have there, and what is left is solved as a model of its own.
///
/// HiGHS does the same by itself, but presolves that smaller model, at which version 1.14 may end the process.
class SearchNearRoot {
 public:
  /// `model` lives as long as this.
  SearchNearRoot(const HighsLp& model, const HighsOptions& options) : model_(model), options_(options) {}

  /// `cuts`: what HiGHS has found out about the integers.
  void run(const HighsCallbackOutput& cuts);

  /// The answer, once; nothing where there is none.
  std::vector<double> take() { return std::exchange(answer_, {}); }

 private:
  const HighsLp& model_;
  const HighsOptions& options_;
  std::vector<double> answer_;
};

}  // namespace zelk

#pragma once

#include <Highs.h>

#include <optional>

namespace zelk {

/// A cheaper answer than the one that `highs` holds for a model with integers, if a short search finds any.
///
/// At the root, HiGHS 1.14 may cut off the best answer and call another one optimal. This search cuts nothing: it
/// branches on one integer after the other and solves what is left as a continuous model. It does about as much work as
/// the solve that it checks.
/// See A. H. Land and A. G. Doig, "An Automatic Method of Solving Discrete Programming Problems", 1960.
std::optional<HighsSolution> find_cheaper_answer(const Highs& highs);

/// Solves a model with integers that is not unbounded by the same search alone, and leaves the answer in `highs`.
/// `kIterationLimit` where so many iterations don't suffice: what it leaves then is the best answer so far, if any.
HighsModelStatus branch_on_integers(Highs& highs, HighsInt most_iterations);

}  // namespace zelk

#pragma once

#include <Highs.h>

namespace zelk {

/// Whether a column is an integer that lacks a bound.
bool is_endless_integer(const HighsLp& lp, HighsInt column);

/// The same model with other integers in the columns of those that lack a bound. Where two of these make up for each
/// other, as in 2 a + 2 b = 1, branching on one alone never ends. What they were is the value of a row of its own for
/// each, in their order, behind the others.
HighsLp untangle_integers(HighsLp lp);

}  // namespace zelk

#pragma once

#include <Highs.h>

namespace zelk {

/// Solves the model that `highs` holds, and returns what became of it; whoever solves with HiGHS calls this in place of
/// `run`. `kNotset` stands for a run that failed.
///
/// An unbounded model is found out before, as HiGHS may end the process at one: then `highs` has no status. Before
/// version 1.15 its presolve calls wrong answers of models with integers optimal, so that those are solved without it.
/// Options are as before afterwards. The time limit counts for this run alone, and so does the number of threads. A
/// user who stops the study ends the run with `Interrupted`.
///
/// The bounds of integer columns are rounded inward and stay so: HiGHS forgets its answer when a bound changes. A model
/// with integers must have no row without any bound, at which HiGHS ends the process. Where its terms may get so large
/// that rounding errors would do so, it is made smaller or solved by plain branching, and `highs` gets
/// the values alone.
HighsModelStatus run_highs(Highs& highs);

}  // namespace zelk

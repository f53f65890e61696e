#pragma once

#include <Highs.h>

namespace zelk {

/// Solves the model that `highs` holds; whoever solves with HiGHS calls this in place of `run`.
///
/// Before version 1.15 its presolve calls wrong answers of models with integers optimal, so that those are solved
/// without it. A continuous model that presolve finds infeasible may be unbounded: that verdict is confirmed without
/// presolve. Options are as before afterwards. The time limit counts for this run alone, and so does the number of
/// threads. A user who stops the study ends the run with `Interrupted`.
///
/// The bounds of integer columns are rounded inward and stay so: HiGHS forgets its answer when a bound changes.
/// A model with integers must have no row without any bound, at which HiGHS ends the process.
HighsStatus run_highs(Highs& highs);

}  // namespace zelk

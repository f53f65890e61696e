#pragma once

#include <Highs.h>

namespace zelk {

/// Solves the model that `highs` holds, and returns what became of it; whoever solves with HiGHS calls this in place of
/// `run`. `kNotset` stands for a run that failed.
///
/// HiGHS may end the process at a model that is unbounded, or whose numbers lie far apart. An unbounded one is found
/// out before. One with integers is made smaller and solved by plain branching first: few go on to HiGHS's own search,
/// and `highs` gets the values alone.
///
/// Options are as before afterwards. The time limit counts for this run alone, and so does the number of threads. A
/// user who stops the study ends the run with `Interrupted`.
HighsModelStatus run_highs(Highs& highs);

}  // namespace zelk

#pragma once

#include "engine/lp/result.hpp"

namespace zelk {

class LpModel;

/// Solves the model with HiGHS. 0 threads leave the number to HiGHS. What it has to say goes to the console if
/// `verbose`. Solving begins at the corner of the answer `before`, if it has one.
LpResult HighsInterface(const LpModel& model, bool verbose, int threads, const LpResult& before);

}  // namespace zelk

#pragma once

#include <vector>

#include "engine/devices/generator.hpp"

namespace zelk {

/// The reactive power Q that a curve allows at each active power P from pmin to pmax, as far as straight lines can say
/// it: where the curve bends inwards, they run across the bend.
struct CapabilityLines {
  /// sign · (Q - value - slope P) <= 0
  struct Line {
    double sign;
    double value;
    double slope;
  };

  double lowest = 0.0;
  double highest = 0.0;
  std::vector<Line> sloping;
};

CapabilityLines capability_lines(const GeneratorQCurve& curve, double pmin, double pmax);

}  // namespace zelk

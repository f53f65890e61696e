#pragma once

#include <algorithm>
#include <cmath>

#include "engine/core/unlimited.hpp"

namespace zelk {

/// What a device can deliver, for those that deliver something together.
struct Range {
  double lower;
  double upper;
  double idle = std::max(lower, std::min(upper, 0.0));  // its output beside others without limits

  double width() const { return upper - lower; }
  bool has_limits() const { return std::abs(width()) < unlimited_power; }
  double nearest(double output) const { return std::max(lower, std::min(upper, output)); }
};

/// Who delivers together stands at the same fraction of the ranges. Devices without limits take what the others leave,
/// evenly; where nobody has a range all take part evenly.
class Sharing {
 public:
  void add(const Range& range) {
    ++devices_;
    idle_ += range.idle;
    if (range.has_limits()) {
      lower_ += range.lower;
      width_ += range.width();
    } else {
      ++without_limits_;
    }
  }

  /// Output of a device that has been added, where all of them deliver `total`.
  double part(const Range& range, double total) const {
    constexpr double no_width = 1e-12;  // what rounding leaves of it
    if (without_limits_ > 0) return range.idle + (range.has_limits() ? 0.0 : (total - idle_) / without_limits_);
    return range.lower + (width_ > no_width ? range.width() / width_ : 1.0 / devices_) * (total - lower_);
  }

 private:
  int devices_ = 0;
  int without_limits_ = 0;
  double idle_ = 0.0;
  double lower_ = 0.0;  // of those with limits
  double width_ = 0.0;
};

}  // namespace zelk

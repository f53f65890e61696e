#pragma once

#include <numbers>

namespace zelk {

/// In radians, as the engine has its angles.
inline constexpr double degree = std::numbers::pi / 180.0;

inline constexpr double seconds_per_hour = 3600.0;

}  // namespace zelk

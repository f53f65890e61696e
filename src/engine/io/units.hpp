#pragma once

#include <numbers>

namespace zelk {

/// Files give angles in degrees.
inline constexpr double degree = std::numbers::pi / 180.0;

}  // namespace zelk

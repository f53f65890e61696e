#pragma once

namespace zelk {

/// MW or MVAr: a device whose range or size is as large has no limits. Being finite, it can be added up and shared.
inline constexpr double unlimited_power = 1e9;

/// MW or MVAr: rounding may leave so much of a sum that such devices have left.
inline constexpr double no_power = 1e-6;

}  // namespace zelk

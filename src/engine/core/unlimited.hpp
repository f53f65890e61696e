#pragma once

namespace zelk {

/// MW or MVAr: a device whose range or size is as large has no limits. Being finite, it can be added up and shared.
inline constexpr double unlimited_power = 1e9;

}  // namespace zelk

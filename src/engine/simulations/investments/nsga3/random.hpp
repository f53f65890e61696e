#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <limits>
#include <random>

namespace zelk {

// A seed gives the same numbers wherever the engine runs: the standard fixes this generator, but not what its
// distributions make of it.
using RandomEngine = std::mt19937_64;

/// A number in [0, 1).
inline double uniform01(RandomEngine& engine) {
  return std::min(std::ldexp(static_cast<double>(engine()), -64), std::nextafter(1.0, 0.0));
}

/// A number below n, each as likely as the others.
inline std::uint64_t uniform_index(RandomEngine& engine, std::uint64_t n) {
  const std::uint64_t scale = std::numeric_limits<std::uint64_t>::max() / n;
  std::uint64_t r = engine();
  while (r >= n * scale) r = engine();
  return r / scale;
}

}  // namespace zelk

#pragma once

#include <parallel_hashmap/phmap.h>

#include <cstdint>

namespace zelk {

/// The coefficients of a linear expression by the number of their variable.
using CoefficientMap = phmap::flat_hash_map<std::uint64_t, double>;

}  // namespace zelk

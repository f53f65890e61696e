#pragma once

#include "engine/grid/assets.hpp"

namespace zelk {

/// Empties the lists of a grid that ends, and frees the devices that only refer to one another.
void release_devices(Assets& assets);

}  // namespace zelk

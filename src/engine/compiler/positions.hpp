#pragma once

#include <parallel_hashmap/phmap.h>

#include "engine/grid/multi_circuit.hpp"

namespace zelk {

/// Where each device of a list stands, by its address.
template <typename Device>
class Positions {
 public:
  /// A device that is listed twice keeps its first position.
  explicit Positions(const DeviceList<Device>& devices) {
    positions_.reserve(devices.size());
    std::int64_t i = 0;
    for (const auto& device : devices) positions_.emplace(device.get(), i++);
  }

  /// -1: not in the list, or no device at all.
  std::int64_t operator[](const std::shared_ptr<Device>& device) const {
    const auto entry = positions_.find(device.get());
    return entry == positions_.end() ? -1 : entry->second;
  }

 private:
  phmap::flat_hash_map<const Device*, std::int64_t> positions_;
};

}  // namespace zelk

#pragma once

#include <functional>
#include <string>
#include <vector>

#include "engine/compiler/circuit_sizes.hpp"
#include "engine/grid/multi_circuit.hpp"

namespace zelk {

/// The devices behind one of the sizes, in the order of the results.
struct DeviceFamily {
  std::size_t CircuitSizes::* size;
  const char* name;
  const char* one;  // what help calls each of them
  std::vector<std::string> idtags;
  std::function<std::string()> make_table;  // a CSV file that describes them; some need none
};

/// All families of a grid, which has to last as long as they do.
std::vector<DeviceFamily> device_families(const MultiCircuit& grid);

const DeviceFamily& find_family(const std::vector<DeviceFamily>& families, std::size_t CircuitSizes::* size);

}  // namespace zelk

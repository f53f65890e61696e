#pragma once

#include <optional>

#include "engine/core/logger.hpp"
#include "engine/grid/multi_circuit.hpp"

namespace zelk {

/// The grid of a MATPOWER case file; nothing when the file cannot be read or has no bus table.
std::optional<MultiCircuit> read_matpower_file(const std::string& file_name, Logger& logger);

}  // namespace zelk

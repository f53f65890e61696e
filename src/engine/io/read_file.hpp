#pragma once

#include <optional>
#include <string>

#include "engine/core/logger.hpp"
#include "engine/grid/multi_circuit.hpp"

namespace zelk {

/// The grid that a file holds, whose kind its name's ending tells. Without one the logger tells why, or standard error
/// where an archive cannot be opened or a RAW file is missing.
std::optional<MultiCircuit> read_file(const std::string& file_name, Logger& logger, int verbose = 0);

}  // namespace zelk

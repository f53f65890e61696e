#pragma once

#include <optional>

#include "engine/core/logger.hpp"
#include "engine/grid/multi_circuit.hpp"

namespace zelk {

/// The grid of a PSS/E RAW file of the versions 29 to 36; nothing when there is no such file.
std::optional<MultiCircuit> read_raw_file(const std::string& file_name, Logger& logger);

/// The same from the text of a file.
MultiCircuit read_raw_text(std::string_view text, std::string name, Logger& logger);

}  // namespace zelk

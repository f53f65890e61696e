#pragma once

#include <optional>
#include <string>

#include "engine/core/logger.hpp"
#include "engine/grid/multi_circuit.hpp"

namespace zelk {

/// The grid of an archive that the desktop application saved. There is none when the file cannot be used; standard
/// error tells why. What is wrong within the documents is logged, or thrown when it cannot be read around.
///
/// Any `verbose` but 0 shows the progress on standard output, and 2 or more lists the archive's entries first.
std::optional<MultiCircuit> read_model_archive(const std::string& file_name, Logger& logger, int verbose = 0);

}  // namespace zelk

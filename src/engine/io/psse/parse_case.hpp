#pragma once

#include <string_view>

#include "engine/core/logger.hpp"
#include "engine/io/psse/case.hpp"

namespace zelk {

/// The records of a file, whose version its first line tells.
PSSeCircuit parse_raw_case(std::string_view text, Logger& logger);

}  // namespace zelk

#pragma once

#include "engine/core/logger.hpp"
#include "engine/io/psse/case.hpp"
#include "engine/io/psse/sections.hpp"

namespace zelk {

/// The records of a file, whose version its first line tells.
PSSeCircuit parse_raw_case(RawSections sections, Logger& logger);

}  // namespace zelk

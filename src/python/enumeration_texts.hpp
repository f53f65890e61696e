#pragma once

#include <string_view>

#include "engine/core/enumerations.hpp"

namespace zelk {

const char* summary_of(std::string_view enumeration);

/// The sentence of a member. An enumeration without any shows the texts that files do.
const char* text_of(std::string_view enumeration, const EnumMember& member);

}  // namespace zelk

#pragma once

#include <string_view>

#include "engine/core/enumerations.hpp"

namespace zelk {

const char* summary_of(std::string_view enumeration);

/// The sentence of a member, or the text that files show for it.
const char* text_of(std::string_view enumeration, const EnumMember& member);

}  // namespace zelk

#pragma once

#include <string>
#include <string_view>

namespace zelk {

/// The text as it stands when it is valid UTF-8; any other is taken for Latin-1, as old files hold it.
std::string valid_utf8(std::string text);

/// Changes the letters A to Z alone.
std::string lower_case(std::string_view text);

}  // namespace zelk

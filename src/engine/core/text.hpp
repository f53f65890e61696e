#pragma once

#include <string>

namespace zelk {

/// The text as it stands when it is valid UTF-8; any other is taken for Latin-1, as old files hold it.
std::string valid_utf8(std::string text);

}  // namespace zelk

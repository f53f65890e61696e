#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace zelk {

/// Names for the LP format in place of the given ones, each once. Good ones stay; empty ones stay empty.
std::vector<std::string> sound_lp_names(const std::vector<std::string_view>& names);

}  // namespace zelk

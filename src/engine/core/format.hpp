#pragma once

#include <format>
#include <string>
#include <string_view>

namespace zelk {

std::string format_arguments(std::string_view text, std::format_args arguments);

/// std::format, whose own costs each source that calls it two seconds of compiling.
template <typename... Args>
std::string format(std::format_string<Args...> text, Args&&... arguments) {
  return format_arguments(text.get(), std::make_format_args(arguments...));
}

}  // namespace zelk

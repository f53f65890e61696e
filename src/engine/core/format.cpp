/*
 * Formats type-erased arguments with std::vformat, which throws std::format_error when the text
 * does not fit them.
 */
#include "engine/core/format.hpp"

namespace zelk {

std::string format_arguments(std::string_view text, std::format_args arguments) {
  return std::vformat(text, arguments);
}

}  // namespace zelk

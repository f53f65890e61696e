#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>

// What the readers of text files share. White space and numbers are those of the C locale, whatever the host's is.

namespace zelk {

/// The member of a record that a column of its file fills.
template <typename Record>
using Entry = std::variant<std::int32_t Record::*, double Record::*, std::string Record::*>;

/// The bytes of a file without the byte order mark of some editors; nothing when it cannot be read.
std::optional<std::string> read_text_file(const std::string& file_name);

constexpr bool is_space(char c) { return c == ' ' || (c >= '\t' && c <= '\r'); }

/// A text of a file as grids and messages hold it: valid UTF-8, and no longer than a thousand bytes or so. Messages
/// repeat names, and a name of megabytes would fill the memory.
std::string clean_text(std::string_view text);

/// The text without the white space at its ends.
std::string_view trim(std::string_view text);
std::string_view trim_front(std::string_view text);

/// Takes the text up to the separator off the front, and the separator with it.
std::string_view take_until(std::string_view& text, std::string_view separator);

/// Reads the number at the front of the text and moves past it; nothing when there is none. Beyond the range of a
/// double it is the largest one, or 0.
std::optional<double> take_number(std::string_view& text);

/// Truncates toward zero. What has no place in 32 bits becomes the smallest number of all.
std::int32_t to_integer(double value);

}  // namespace zelk

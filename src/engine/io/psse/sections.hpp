#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "engine/core/logger.hpp"

namespace zelk {

/// The lines of a RAW file by record group. They refer to the text of the file.
using RawSections = std::map<std::string, std::vector<std::string_view>, std::less<>>;

/// Takes the first three lines off a file, which tell what it is, and returns the one that counts: "0, 100.0, 33, ...".
/// Empty when the file has no line at all.
std::string_view take_header(std::string_view& text);

/// The record groups behind the header. A line "0" ends a group. Mostly its comment names the next one; where it does
/// not, the order of the groups does, which is fixed for each version. The groups go by the names of that order: "bus",
/// "load", "two-terminal dc line" and so on.
RawSections split_raw_text(std::string_view text, int version, Logger& logger);

/// A line without its comment: what stands before the first slash outside quotes.
std::string_view strip_comment(std::string_view line);

/// Takes the text up to the first comma outside quotes off the front, and the comma with it.
std::string_view take_token(std::string_view& line);

}  // namespace zelk

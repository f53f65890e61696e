#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "engine/core/logger.hpp"

namespace zelk {

/// The lines of a RAW file by record group: "bus", "load", "two-terminal dc" and so on, as the markers between the
/// groups name them, and the first line as "info". They refer to the text of the file.
using RawSections = std::map<std::string, std::vector<std::string_view>, std::less<>>;

RawSections split_raw_text(std::string_view text, Logger& logger);

/// A line without its comment: what stands before the first slash outside quotes.
std::string_view strip_comment(std::string_view line);

/// Takes the text up to the first comma outside quotes off the front, and the comma with it.
std::string_view take_token(std::string_view& line);

}  // namespace zelk

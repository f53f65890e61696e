#pragma once

#include <optional>
#include <vector>

#include "engine/core/json.hpp"
#include "engine/core/logger.hpp"

// The values of an archive's documents that need more than a look at their JSON type.

namespace zelk {

/// The idtag that a reference names. There is none when the member is missing, null, empty or "None"; a member of
/// another type is skipped with a warning.
std::optional<std::string_view> json_get_string_member(const JsonObject& object, std::string_view name, Logger& logger);

/// A number, or the one that a text begins with.
double json_get_double(const JsonValue& value, std::string_view name);

std::vector<double> json_get_double_array(const JsonValue& value);

}  // namespace zelk

#pragma once

#include <string>

namespace zelk {

/// A new random identifier: the 32 hexadecimal digits of a version 4 UUID, without hyphens.
std::string new_idtag();

/// The identifier to store for a given text: a new one for an empty text, a UUID without its separators,
/// any other text as it is.
std::string normalize_idtag(const std::string& idtag);

}  // namespace zelk

/*
 * Brings text into valid UTF-8 and changes letters to lower case without regard to the locale. A
 * text is checked character by character, and one invalid place makes the whole of it be converted
 * as Latin-1, byte by byte.
 */
#include "engine/core/text.hpp"

#include <algorithm>
#include <string_view>

namespace zelk {

namespace {

bool is_ascii(char c) { return static_cast<unsigned char>(c) < 0x80; }

/// Number of bytes of the character at the front of the text; 0 when it is none. Surrogates, overlong forms and code
/// points beyond the last are none.
std::size_t character_length(std::string_view text) {
  // Bytes beyond the end read as 0, which continues no character, so one that is cut off counts as
  // invalid.
  const auto byte = [&](std::size_t i) { return static_cast<unsigned char>(i < text.size() ? text[i] : 0); };
  const auto follows = [&](std::size_t i) { return (byte(i) & 0xC0) == 0x80; };
  const unsigned char lead = byte(0);
  if (lead < 0x80) return 1;
  // The leads 0xC0 and 0xC1 could only begin overlong forms and fall through to 0.
  if (lead >= 0xC2 && lead <= 0xDF) return follows(1) ? 2 : 0;
  if ((lead & 0xF0) == 0xE0) {
    // After 0xE0 a low second byte means an overlong form, after 0xED a high one means a
    // surrogate.
    const bool outside = (lead == 0xE0 && byte(1) < 0xA0) || (lead == 0xED && byte(1) > 0x9F);
    return !outside && follows(1) && follows(2) ? 3 : 0;
  }
  if (lead >= 0xF0 && lead <= 0xF4) {
    // Likewise 0xF0 guards against overlong forms and 0xF4 against code points above U+10FFFF.
    const bool outside = (lead == 0xF0 && byte(1) < 0x90) || (lead == 0xF4 && byte(1) > 0x8F);
    return !outside && follows(1) && follows(2) && follows(3) ? 4 : 0;
  }
  return 0;
}

bool is_valid_utf8(std::string_view text) {
  while (!text.empty()) {
    const std::size_t length = character_length(text);
    if (length == 0) return false;
    text.remove_prefix(length);
  }
  return true;
}

}  // namespace

std::string valid_utf8(std::string text) {
  if (std::ranges::all_of(text, is_ascii) || is_valid_utf8(text)) return text;
  std::string converted;
  for (const char c : text) {
    if (is_ascii(c)) {
      converted += c;
    } else {
      const auto code = static_cast<unsigned char>(c);
      // The upper two bits go into the first byte and the lower six into the second: 0xE9 becomes
      // 0xC3 0xA9.
      converted += static_cast<char>(0xC0 | code >> 6);
      converted += static_cast<char>(0x80 | (code & 0x3F));
    }
  }
  return converted;
}

std::string lower_case(std::string_view text) {
  std::string lower(text);
  for (char& c : lower) {
    // Bytes of longer UTF-8 characters are 0x80 or above and never match, so they stay whole.
    if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
  }
  return lower;
}

}  // namespace zelk

/*
 * Checks how clean_text repairs bytes that are no UTF-8 and shortens long texts without splitting
 * a character.
 */
#include "engine/io/text.hpp"

#include <doctest/doctest.h>

using namespace zelk;

TEST_CASE("texts of a file become valid UTF-8 of a sane length") {
  const std::string long_text(999, 'x');
  CHECK(clean_text("Z\xC3\xBCrich") == "Z\xC3\xBCrich");
  CHECK(clean_text("Z\xFCrich") == "Z\xC3\xBCrich");
  CHECK(clean_text(long_text + "yz") == long_text + "y");
  // The euro sign stays whole, though its three bytes run to byte 1002.
  CHECK(clean_text(long_text + "\xE2\x82\xAC z") == long_text + "\xE2\x82\xAC");
}

/*
 * Checks that valid_utf8 returns well-formed UTF-8 unchanged and otherwise reads the bytes above
 * 0x7F as Latin-1 characters, two bytes each in the result.
 */
#include "engine/core/text.hpp"

#include <doctest/doctest.h>

using namespace zelk;

TEST_CASE("texts of old files become valid UTF-8") {
  struct Case {
    const char* stored;
    const char* read;
  };
  // In the cut euro sign, E2 and 82 become C3 A2 and C2 82. The last case would lie above
  // U+10FFFF.
  for (const Case& c : {
           Case{"Zurich", "Zurich"},
           Case{"Z\xC3\xBCrich \xE2\x82\xAC \xF0\x9F\x98\x80", "Z\xC3\xBCrich \xE2\x82\xAC \xF0\x9F\x98\x80"},
           Case{"Z\xFCrich", "Z\xC3\xBCrich"},
           Case{"cut \xE2\x82", "cut \xC3\xA2\xC2\x82"},
           Case{"\xED\xA0\x80", "\xC3\xAD\xC2\xA0\xC2\x80"},  // a surrogate, which Python refuses
           Case{"\xC0\xAF", "\xC3\x80\xC2\xAF"},              // an overlong slash
           Case{"\xF4\x90\x80\x80", "\xC3\xB4\xC2\x90\xC2\x80\xC2\x80"},
       }) {
    CHECK(valid_utf8(c.stored) == c.read);
  }
}

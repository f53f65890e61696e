/*
 * Ends the reading of a malformed series, showing the offending JSON before it throws, since the
 * exception's text does not carry it.
 */
#include "engine/core/profile_json.hpp"

#include <rapidjson/stringbuffer.h>
#include <rapidjson/writer.h>

#include <iostream>

namespace zelk {

void refuse_profile(const JsonValue& object) {
  using Text = rapidjson::GenericStringBuffer<rapidjson::UTF8<>, JsonMemory>;
  Text text;
  // Without the flag the writer would stop at the first NaN or infinity and leave the text cut off
  // there.
  rapidjson::Writer<Text, rapidjson::UTF8<>, rapidjson::UTF8<>, JsonMemory, rapidjson::kWriteNanAndInfFlag> writer(
      text);
  object.Accept(writer);
  std::cerr << text.GetString() << '\n';
  throw std::runtime_error("This is not a profile :(");  // Promise: this text
}

}  // namespace zelk

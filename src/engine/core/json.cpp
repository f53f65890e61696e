/*
 * Parses JSON text into a document and reads typed values out of it. A syntax error comes back
 * from parse_json as a code, while the typed readers and get_member throw std::runtime_error with
 * the field's name. Lookups hand out pointers into the document instead of copies, so it has to
 * outlive them unchanged.
 */
#include "engine/core/json.hpp"

#include <rapidjson/reader.h>

namespace zelk {

void refuse_json(const char* condition) {
  throw std::runtime_error(std::string("The JSON document is not built as expected: ") + condition);
}

namespace {

// Takes the stored length rather than looking for a terminator, so a text with a null character
// inside stays whole.
std::string_view text_of(const JsonValue& value) { return {value.GetString(), value.GetStringLength()}; }

[[noreturn]] void refuse(std::string_view name, const char* expected) {
  throw std::runtime_error("Field '" + std::string(name) + "' is not " + expected);
}

/// RapidJSON has no limit of its own: whoever walks the document afterwards may do so by recursion.
class BoundedDocument : public JsonDocument {
 public:
  // Objects and arrays share one counter: the 1000th open level still passes, the 1001st returns
  // false, and that makes the reader stop with an error.
  bool StartObject() { return ++depth_ <= deepest && JsonDocument::StartObject(); }
  bool EndObject(rapidjson::SizeType count) { return --depth_, JsonDocument::EndObject(count); }
  bool StartArray() { return ++depth_ <= deepest && JsonDocument::StartArray(); }
  bool EndArray(rapidjson::SizeType count) { return --depth_, JsonDocument::EndArray(count); }

  rapidjson::ParseErrorCode parse(const std::string& text) {
    // The iterative flag keeps the reader from recursing, so nesting does not cost call stack
    // while parsing.
    constexpr unsigned flags =
        rapidjson::kParseNanAndInfFlag | rapidjson::kParseFullPrecisionFlag | rapidjson::kParseIterativeFlag;
    rapidjson::ParseResult result;
    const auto fill = [&](JsonDocument&) {
      rapidjson::StringStream stream(text.c_str());
      // The handler has to be *this: StartObject and its kin are not virtual, and through a plain
      // JsonDocument nothing would count the depth.
      result = rapidjson::GenericReader<rapidjson::UTF8<>, rapidjson::UTF8<>, JsonMemory>().Parse<flags>(stream, *this);
      return !result.IsError();
    };
    // Populate takes the finished value off the parse stack only when fill returns true.
    Populate(fill);
    return result.Code();
  }

 private:
  static constexpr int deepest = 1000;
  int depth_ = 0;
};

}  // namespace

std::expected<JsonDocument, rapidjson::ParseErrorCode> parse_json(const std::string& text) {
  BoundedDocument document;
  const rapidjson::ParseErrorCode error = document.parse(text);
  if (error != rapidjson::kParseErrorNone) return std::unexpected(error);
  return document;
}

template <>
bool json_to(const JsonValue& value, std::string_view name) {
  if (!value.IsBool()) refuse(name, "true or false");
  return value.GetBool();
}

template <>
double json_to(const JsonValue& value, std::string_view name) {
  if (!value.IsNumber()) refuse(name, "a number");
  return value.GetDouble();
}

template <>
std::int64_t json_to(const JsonValue& value, std::string_view name) {
  // What counts is how the number was read: 2.0 is held as a double and refused, as is an integer
  // beyond the signed 64-bit range.
  if (!value.IsInt64()) refuse(name, "an integer");
  return value.GetInt64();
}

template <>
std::string json_to(const JsonValue& value, std::string_view name) {
  if (!value.IsString()) refuse(name, "a text");
  return std::string(text_of(value));
}

// A linear walk, in which the first of several equal names wins.
const JsonValue* find_member(const JsonValue& object, std::string_view name) {
  if (!object.IsObject()) return nullptr;
  for (const auto& member : object.GetObject()) {
    if (text_of(member.name) == name) return &member.value;
  }
  return nullptr;
}

const JsonValue& get_member(const JsonValue& object, std::string_view name) {
  const JsonValue* member = find_member(object, name);
  if (!member) throw std::runtime_error("Field '" + std::string(name) + "' is not present");
  return *member;
}

// Of members with the same name the first one counts.
JsonObject::JsonObject(const JsonValue& object) {
  if (!object.IsObject()) throw std::runtime_error("A device is not given as a JSON object");
  members_.reserve(object.MemberCount());
  for (const auto& member : object.GetObject()) members_.emplace(text_of(member.name), &member.value);
}

}  // namespace zelk

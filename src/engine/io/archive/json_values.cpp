/*
 * Converts JSON values whose type alone does not tell whether they can be used: a text member that
 * may stand for nothing, a number that may come as text, and an array of numbers. An unusable text
 * member gives an empty result, while an unusable number or array throws.
 */
#include "engine/io/archive/json_values.hpp"

#include <charconv>

#include "engine/io/text.hpp"

namespace zelk {

std::optional<std::string_view> json_get_string_member(const JsonObject& object, std::string_view name,
                                                       Logger& logger) {
  const JsonValue* member = object.find(name);
  if (!member || member->IsNull()) return std::nullopt;
  if (!member->IsString()) {
    logger.add_warning("Skipping non-string JSON member", std::string(name));
    return std::nullopt;
  }
  // The view points into the JSON document's own storage, so it must not be used after the
  // document is gone.
  const std::string_view text(member->GetString(), member->GetStringLength());
  if (text.empty() || text == "None") return std::nullopt;
  return text;
}

double json_get_double(const JsonValue& value, std::string_view name) {
  if (value.IsNumber()) return value.GetDouble();
  const std::string field = "Field '" + std::string(name) + "' is ";
  if (!value.IsString()) throw std::runtime_error(field + "neither a number nor a string");
  std::string_view text = trim({value.GetString(), value.GetStringLength()});
  // from_chars takes a minus but refuses a plus, so "+1.5" is parsed as "1.5".
  if (text.starts_with('+')) text.remove_prefix(1);
  double number = 0.0;
  if (std::from_chars(text.data(), text.data() + text.size(), number).ec != std::errc()) {
    throw std::runtime_error(field + "a string but not a valid double: '" + json_to<std::string>(value, name) + "'");
  }
  return number;
}

std::vector<double> json_get_double_array(const JsonValue& value) {
  // Promise: this text
  if (!value.IsArray()) throw std::invalid_argument("The provided rapidjson::Value is not an array.");
  std::vector<double> numbers;
  numbers.reserve(value.Size());
  for (const JsonValue& element : value.GetArray()) {
    // Integers pass as numbers, but unlike in json_get_double a number written as text does not.
    if (!element.IsNumber()) throw std::invalid_argument("Array element is not a double.");
    numbers.push_back(element.GetDouble());
  }
  return numbers;
}

}  // namespace zelk

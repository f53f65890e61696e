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
  const std::string_view text(member->GetString(), member->GetStringLength());
  if (text.empty() || text == "None") return std::nullopt;
  return text;
}

double json_get_double(const JsonValue& value, std::string_view name) {
  if (value.IsNumber()) return value.GetDouble();
  const std::string field = "Field '" + std::string(name) + "' is ";
  if (!value.IsString()) throw std::runtime_error(field + "neither a number nor a string");
  std::string_view text = trim({value.GetString(), value.GetStringLength()});
  if (text.starts_with('+')) text.remove_prefix(1);
  double number = 0.0;
  if (std::from_chars(text.data(), text.data() + text.size(), number).ec != std::errc()) {
    throw std::runtime_error(field + "a string but not a valid double: '" + json_to<std::string>(value, name) + "'");
  }
  return number;
}

std::vector<double> json_get_double_array(const JsonValue& value) {
  if (!value.IsArray()) throw std::invalid_argument("The provided rapidjson::Value is not an array.");
  std::vector<double> numbers;
  numbers.reserve(value.Size());
  for (const JsonValue& element : value.GetArray()) {
    if (!element.IsNumber()) throw std::invalid_argument("Array element is not a double.");
    numbers.push_back(element.GetDouble());
  }
  return numbers;
}

namespace {

using Members = std::span<const EnumMember>;

// Texts that differ from those of the enumerations.
constexpr EnumMember action_texts[] = {
    {"NoAction", 0, "No action"}, {"Add", 1, "Add"}, {"Modify", 2, "Modify"}, {"Delete", 3, "Delete"}};
constexpr EnumMember branch_group_texts[] = {{"LineSegmentsGroup", 0, "Line segments group"},
                                             {"TransformerGroup", 1, "Transformer group"},
                                             {"GenericGroup", 2, "Generic group"}};
constexpr EnumMember hvdc_control_texts[] = {{"type_0_free", 0, "0:Free"}, {"type_1_Pset", 1, "1:Pdc"}};

template <typename E>
E member_by_text(Members members, const std::string& text, const std::string& refusal) {
  for (const EnumMember& member : members) {
    if (text == member.text) return static_cast<E>(member.value);
  }
  throw std::runtime_error(refusal);
}

}  // namespace

#define ENUMERATION_BY_TEXT(Enumeration, members, refusal)               \
  template <>                                                            \
  Enumeration json_to(const JsonValue& value, std::string_view name) {   \
    const std::string text = json_to<std::string>(value, name);          \
    return member_by_text<Enumeration>(Members(members), text, refusal); \
  }
ENUMERATION_BY_TEXT(ActionType, action_texts, "Unrecognized ActionType " + text)
ENUMERATION_BY_TEXT(BranchGroupTypes, branch_group_texts, "Unrecognized BranchGroupTypes " + text)
ENUMERATION_BY_TEXT(ExternalGridMode, enum_members<ExternalGridMode>(), "ExternalGridMode from string failed")
ENUMERATION_BY_TEXT(GeneratorControlMode, enum_members<GeneratorControlMode>(),
                    "Unrecognized GeneratorControlMode " + text)
ENUMERATION_BY_TEXT(HvdcControlType, hvdc_control_texts, "Unrecognized HvdcControlType " + text)
ENUMERATION_BY_TEXT(ShuntControlMode, enum_members<ShuntControlMode>(), "Unrecognized ShuntControlMode " + text)
ENUMERATION_BY_TEXT(WindingsConnection, enum_members<WindingsConnection>(), "Unrecognized WindingsConnection " + text)
#undef ENUMERATION_BY_TEXT

}  // namespace zelk

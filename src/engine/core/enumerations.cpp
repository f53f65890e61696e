/*
 * Converts between enumeration values and their texts by searching the member tables generated
 * from enumerations.def. Both directions are linear searches that take the first match, and a
 * failed one throws std::runtime_error. The two specialisations of parse_enum replace the general
 * template of the header for types with extra texts or a message of their own.
 */
#include "engine/core/enumerations.hpp"

#include <algorithm>

namespace zelk {

namespace {

// The caller gives the message, because a value outside the table has no text to show.
template <typename E>
std::string to_text(E value, const char* message) {
  for (const EnumMember& member : enum_members<E>()) {
    if (static_cast<int>(value) == member.value) return member.text;
  }
  throw std::runtime_error(message);
}

}  // namespace

// The text must match in full, including case. The result points into `members` and is not a copy.
const EnumMember* find_by_text(std::span<const EnumMember> members, std::string_view text) {
  const auto found = std::ranges::find(members, text, &EnumMember::text);
  return found == members.end() ? nullptr : &*found;
}

// Archives have a second text for some types.
template <>
DeviceType parse_enum(const std::string& text) {
  // These texts are accepted for reading only; device_type_to_text writes what the table holds.
  if (text == "TransformerNW") return DeviceType::TransformerNWDevice;
  if (text == "Vsc") return DeviceType::VscDevice;
  if (text == "Upfc") return DeviceType::UpfcDevice;
  const EnumMember* member = find_by_text(enum_members<DeviceType>(), text);
  if (!member) throw std::runtime_error("Cannot parse " + text);
  return static_cast<DeviceType>(member->value);
}

template <>
ExternalGridMode parse_enum(const std::string& text) {
  const EnumMember* member = find_by_text(enum_members<ExternalGridMode>(), text);
  if (!member) throw std::runtime_error("ExternalGridMode from string failed");  // Promise: this text
  return static_cast<ExternalGridMode>(member->value);
}

std::string device_type_to_text(DeviceType value) { return to_text(value, "Unknown DeviceType"); }

std::string log_severity_to_text(LogSeverity value) { return to_text(value, "Unrecognized LogSeverity value"); }

std::string winding_type_to_text(WindingType value) { return to_text(value, "Unrecognized WindingType value"); }

std::string converter_control_type_to_text(ConverterControlType value) {
  return to_text(value, "Unrecognized ConverterControlType value");
}

std::string solver_type_to_text(SolverType value) { return to_text(value, "SolverType to string failed"); }

}  // namespace zelk

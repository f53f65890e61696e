#pragma once

#include <span>
#include <stdexcept>
#include <string>
#include <string_view>

namespace zelk {

#define MEMBER(name, value) name = value,
#define TEXT_MEMBER(name, value, text) name = value,
#define ENUMERATION(name, members) enum class name : int { members };
#include "engine/core/enumerations.def"

struct EnumMember {
  const char* name;
  int value;
  const char* text;
};

template <typename E>
inline constexpr EnumMember enum_table[] = {{"", 0, ""}};
template <typename E>
inline constexpr const char* enum_name = "";

#define MEMBER(name, value) EnumMember{#name, value, #name},
#define TEXT_MEMBER(name, value, text) EnumMember{#name, value, text},
#define ENUMERATION(name, members)                            \
  template <>                                                 \
  inline constexpr EnumMember enum_table<name>[] = {members}; \
  template <>                                                 \
  inline constexpr const char* enum_name<name> = #name;
#include "engine/core/enumerations.def"

/// The members of an enumeration in their order, with the text that files and messages show for each.
template <typename E>
constexpr std::span<const EnumMember> enum_members() {
  return enum_table<E>;
}

/// Null when no member has this text.
const EnumMember* find_by_text(std::span<const EnumMember> members, std::string_view text);

/// Text to value. A text that is no member's is refused with std::runtime_error.
template <typename E>
E parse_enum(const std::string& text) {
  const EnumMember* member = find_by_text(enum_members<E>(), text);
  if (!member) throw std::runtime_error(std::string("Unrecognized ") + enum_name<E> + " " + text);
  return static_cast<E>(member->value);
}
template <>
DeviceType parse_enum(const std::string& text);
template <>
ExternalGridMode parse_enum(const std::string& text);

// Value to text. A value outside the enumeration is refused with std::runtime_error.
std::string device_type_to_text(DeviceType value);
std::string log_severity_to_text(LogSeverity value);
std::string winding_type_to_text(WindingType value);
std::string converter_control_type_to_text(ConverterControlType value);
std::string solver_type_to_text(SolverType value);

}  // namespace zelk

#include "engine/core/enumerations.hpp"

#include <stdexcept>
#include <unordered_map>

namespace zelk {

namespace {

template <typename E>
E parse(const std::string& text, const char* message) {
  for (const EnumMember& member : enum_members<E>()) {
    if (text == member.text) return static_cast<E>(member.value);
  }
  throw std::runtime_error(message + text);
}

template <typename E>
std::string to_text(E value, const char* message) {
  for (const EnumMember& member : enum_members<E>()) {
    if (static_cast<int>(value) == member.value) return member.text;
  }
  throw std::runtime_error(message);
}

std::unordered_map<std::string_view, DeviceType> device_types_by_text() {
  std::unordered_map<std::string_view, DeviceType> types;
  for (const EnumMember& member : enum_members<DeviceType>()) {
    types.emplace(member.text, static_cast<DeviceType>(member.value));
  }
  types.emplace("TransformerNW", DeviceType::TransformerNWDevice);
  types.emplace("Vsc", DeviceType::VscDevice);
  types.emplace("Upfc", DeviceType::UpfcDevice);
  return types;
}

}  // namespace

// Every device of an archive names its type: a hash, not a walk over a hundred texts.
DeviceType parse_device_type(const std::string& text) {
  static const auto types = device_types_by_text();
  const auto found = types.find(text);
  if (found == types.end()) throw std::runtime_error("Cannot parse " + text);
  return found->second;
}

BuildStatus parse_build_status(const std::string& text) {
  return parse<BuildStatus>(text, "Unrecognized BuildStatus ");
}

ContingencyOperationTypes parse_contingency_operation_type(const std::string& text) {
  return parse<ContingencyOperationTypes>(text, "Unrecognized ContingencyOperationTypes ");
}

TapModuleControl parse_tap_module_control(const std::string& text) {
  return parse<TapModuleControl>(text, "Unrecognized TapModuleControl ");
}

TapPhaseControl parse_tap_phase_control(const std::string& text) {
  return parse<TapPhaseControl>(text, "Unrecognized TapPhaseControl ");
}

ConverterControlType parse_converter_control_type(const std::string& text) {
  return parse<ConverterControlType>(text, "Unrecognized ConverterControlType ");
}

std::string device_type_to_text(DeviceType value) { return to_text(value, "Unknown DeviceType"); }

std::string log_severity_to_text(LogSeverity value) { return to_text(value, "Unrecognized LogSeverity value"); }

std::string winding_type_to_text(WindingType value) { return to_text(value, "Unrecognized WindingType value"); }

std::string converter_control_type_to_text(ConverterControlType value) {
  return to_text(value, "Unrecognized ConverterControlType value");
}

std::string solver_type_to_text(SolverType value) { return to_text(value, "SolverType to string failed"); }

}  // namespace zelk

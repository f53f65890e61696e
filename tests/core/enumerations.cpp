/*
 * Checks the texts of enumerations in both directions: parse_enum from text to member, and the
 * functions ending in _to_text back again. The texts belong to the file format and can differ from
 * the names in the code, so renaming a member must not change them. Whatever is not known has to
 * throw instead of yielding some default.
 */
#include "engine/core/enumerations.hpp"

#include <doctest/doctest.h>

#include <stdexcept>

using namespace zelk;

TEST_CASE("every device type prints as a text that gives it back") {
  // Goes through the members that enum_members lists, so a type added there is tested without a
  // change here.
  for (const EnumMember& member : enum_members<DeviceType>()) {
    const auto type = static_cast<DeviceType>(member.value);
    CHECK(parse_enum<DeviceType>(device_type_to_text(type)) == type);
  }
  CHECK(device_type_to_text(DeviceType::LambdaDevice) == "Loading from the base situation ($\\lambda$)");
  // Two texts lead to this type, and only the one with the small w is ever printed. Files with
  // either spelling can be read.
  CHECK(parse_enum<DeviceType>("TransformerNW") == DeviceType::TransformerNWDevice);
  CHECK(device_type_to_text(DeviceType::TransformerNWDevice) == "TransformerNw");
  CHECK(parse_enum<DeviceType>("Vsc") == DeviceType::VscDevice);
  CHECK(parse_enum<DeviceType>("Upfc") == DeviceType::UpfcDevice);
}

TEST_CASE("file texts are not always the members' names") {
  // The text has a capital although the member is spelled fixed.
  CHECK(parse_enum<TapModuleControl>("Fixed") == TapModuleControl::fixed);
  CHECK(parse_enum<TapPhaseControl>("Pf") == TapPhaseControl::Pf);
  // A text need not be a word at all.
  CHECK(parse_enum<ContingencyOperationTypes>("%") == ContingencyOperationTypes::PowerPercentage);
  CHECK(parse_enum<BuildStatus>("PlannedDecommission") == BuildStatus::PlannedDecommission);
  CHECK(parse_enum<ConverterControlType>("P_dc") == ConverterControlType::P_dc);
  CHECK(solver_type_to_text(SolverType::Linear) == "Linear DC");
  CHECK(winding_type_to_text(WindingType::ZigZag) == "ZigZag");
}

TEST_CASE("an unknown text or value is refused") {
  // Blanks are not trimmed, so the trailing one makes the text unknown and appears in the message.
  // Device types have a message of their own, while the others name their enumeration.
  CHECK_THROWS_WITH(parse_enum<DeviceType>("Bus "), "Cannot parse Bus ");
  CHECK_THROWS_WITH(parse_enum<DeviceType>(""), "Cannot parse ");
  // Capitals count.
  CHECK_THROWS_WITH(parse_enum<BuildStatus>("planned"), "Unrecognized BuildStatus planned");
  CHECK_THROWS_WITH(parse_enum<ContingencyOperationTypes>("Active"), "Unrecognized ContingencyOperationTypes Active");
  // The member's name is no substitute for its text, which is Fixed.
  CHECK_THROWS_WITH(parse_enum<TapModuleControl>("fixed"), "Unrecognized TapModuleControl fixed");
  CHECK_THROWS_WITH(parse_enum<TapPhaseControl>("fixed"), "Unrecognized TapPhaseControl fixed");
  CHECK_THROWS_WITH(parse_enum<ConverterControlType>("x"), "Unrecognized ConverterControlType x");
  // A cast can produce a number that no member has, so the functions must throw when nothing
  // matches.
  CHECK_THROWS_WITH(device_type_to_text(DeviceType(-1)), "Unknown DeviceType");
  CHECK_THROWS_WITH(log_severity_to_text(LogSeverity(4)), "Unrecognized LogSeverity value");
  CHECK_THROWS_WITH(winding_type_to_text(WindingType(-1)), "Unrecognized WindingType value");
  // Zero is not a member here, so a value that was merely zero-initialised is refused too.
  CHECK_THROWS_WITH(converter_control_type_to_text(ConverterControlType(0)), "Unrecognized ConverterControlType value");
  CHECK_THROWS_WITH(solver_type_to_text(SolverType(25)), "SolverType to string failed");
}

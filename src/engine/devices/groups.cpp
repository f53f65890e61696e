/*
 * Builds the groupings of devices and the records that refer to a device, and holds the little
 * logic they have. Contingencies, remedial actions and investments store the target's idtag as
 * text and share ownership of their group, so they neither keep the target alive nor check that it
 * exists. An area keeps its reserve requirement both as a scalar and as a series, and its setter
 * writes both.
 */
#include "engine/devices/groups.hpp"

namespace zelk {

GenericAreaGroup::GenericAreaGroup(DeviceType dtype, std::string name, const std::string& idtag, std::string code)
    : EditableDevice(std::move(name), idtag, std::move(code), dtype) {}

// The series starts with one step that equals the scalar, so both agree until one is assigned
// directly.
Area::Area(std::string name, const std::string& idtag, std::string code, double spinning_reserve_requirement)
    : GenericAreaGroup(DeviceType::AreaDevice, std::move(name), idtag, std::move(code)),
      spinning_reserve_requirement(spinning_reserve_requirement),
      spinning_reserve_requirement_prof(1, spinning_reserve_requirement) {}

// Use this to change the requirement for all steps: assigning the scalar alone would leave the old
// values in the series, which is read first.
void Area::set_spinning_reserve_requirement_val(double val) {
  spinning_reserve_requirement = val;
  spinning_reserve_requirement_prof.fill(val);
}

// With a series of one step, t = 0 reads the series and t = 5 falls back to the scalar.
double Area::get_spinning_reserve_requirement_at(std::size_t t) const {
  return t < spinning_reserve_requirement_prof.size() ? spinning_reserve_requirement_prof.get(t)
                                                      : spinning_reserve_requirement;
}

BranchGroup::BranchGroup(std::string name, const std::string& idtag, std::string code, BranchGroupTypes group_type)
    : EditableDevice(std::move(name), idtag, std::move(code), DeviceType::BranchGroupDevice), group_type(group_type) {}

ContingencyGroup::ContingencyGroup(std::string name, const std::string& idtag, std::string code, std::string category,
                                   bool active)
    : EditableDevice(std::move(name), idtag, std::move(code), DeviceType::ContingencyGroupDevice),
      category(std::move(category)),
      active(active) {}

// A `value` of 40 as a percentage leaves 0.4 of the power. The number is not clamped, so 150 gives
// 1.5. For a switching event `value` is ignored and the result is empty, which callers must tell
// apart from a share of 0.
std::optional<double> remaining_share(ContingencyOperationTypes prop, double value) {
  switch (prop) {
    case ContingencyOperationTypes::Active:
      break;
    case ContingencyOperationTypes::PowerPercentage:
      return value / 100.0;
  }
  return std::nullopt;
}

Contingency::Contingency(ContingencyArgs a)
    : EditableDevice(std::move(a.name), a.idtag, std::move(a.code), DeviceType::ContingencyDevice),
      device_idtag(std::move(a.device_idtag)),
      prop(a.prop),
      value(a.value),
      group(std::move(a.group)),
      tpe(a.tpe) {}

RemedialAction::RemedialAction(RemedialActionArgs a)
    : EditableDevice(std::move(a.name), a.idtag, std::move(a.code), DeviceType::RemedialActionDevice),
      device_idtag(std::move(a.device_idtag)),
      prop(a.prop),
      value(a.value),
      group(std::move(a.group)) {}

Investment::Investment(InvestmentArgs a)
    : EditableDevice(std::move(a.name), a.idtag, std::move(a.code), DeviceType::InvestmentDevice),
      device_idtag(std::move(a.device_idtag)),
      CAPEX(a.CAPEX),
      OPEX(a.OPEX),
      group(std::move(a.group)),
      status(a.status) {}

ModellingAuthority::ModellingAuthority(std::string name, const std::string& idtag, std::string code)
    : EditableDevice(std::move(name), idtag, std::move(code), DeviceType::ModellingAuthority) {}

// Here and in `Owner`, `code` comes before `idtag`, unlike in the other groups; both are strings,
// so a swapped call still compiles.
MarketUnit::MarketUnit(std::string name, std::string code, const std::string& idtag, std::string color)
    : EditableDevice(std::move(name), idtag, std::move(code), DeviceType::MarketUnitDevice), color(std::move(color)) {}

Owner::Owner(std::string name, std::string code, const std::string& idtag, std::string color)
    : EditableDevice(std::move(name), idtag, std::move(code), DeviceType::Owner), color(std::move(color)) {}

// The sets hold positions, not devices, so they do not follow when buses are reordered or removed.
InterAggregationInfo::InterAggregationInfo(std::unordered_set<std::size_t> up_buses,
                                           std::unordered_set<std::size_t> down_buses, std::string name,
                                           const std::string& idtag, std::string code)
    : EditableDevice(std::move(name), idtag, std::move(code), DeviceType::InterAggregationInfo),
      up_buses(std::move(up_buses)),
      down_buses(std::move(down_buses)) {}

}  // namespace zelk

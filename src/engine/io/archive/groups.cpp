// Devices without electrical data of their own, the catalogue, the buses and what sits on their base classes.

#include "engine/io/archive/read_device.hpp"

namespace zelk {

void read_device(const Element& element, EditableDevice& device) {
  read_fields(element, device,
              {FIELD(idtag), FIELD(name), FIELD(code), FIELD(device_type), FIELD(comment), FIELD(action)});
}

void read_device(const Element& element, GenericAreaGroup& device) {
  read_fields_after<EditableDevice>(element, device, {NUMBER_OR_TEXT(latitude), NUMBER_OR_TEXT(longitude)});
}

namespace {

/// Without an authority of its own, a device belongs to the one that "group" names. On a branch the same key names a
/// branch group too; whoever reads that one tells when neither exists.
void read_modelling_authority(const Element& element, const char* key, PhysicalDevice& device) {
  if (json_get_string_member(element.json, key, element.logger)) {
    element.read(key, device.modelling_authority);
  } else if (dynamic_cast<const BranchParent*>(&device)) {
    const JsonValue* group = element.json.find("group");
    if (group && group->IsString())
      device.modelling_authority = element.lookup.get<ModellingAuthority>(group->GetString());
  } else {
    element.read("group", device.modelling_authority);
  }
}

}  // namespace

void read_device(const Element& element, PhysicalDevice& device) {
  read_fields_after<EditableDevice>(element, device,
                                    {{"modelling_authority", read_modelling_authority}, IF_TEXT(build_status)});
}

namespace {

void read_reserve(const Element& element, const char* key, Area& area) {
  parseJsonProfile<double>(
      key, element.json, [&](Profile<double> series) { area.spinning_reserve_requirement_prof = std::move(series); },
      [&](double value) { area.set_spinning_reserve_requirement_val(value); }, element.nt);
}

}  // namespace

void read_device(const Element& element, Area& device) {
  read_fields_after<GenericAreaGroup>(element, device, {{"spinning_reserve_requirement", read_reserve}});
}

void read_device(const Element& element, Technology& device) {
  read_fields_after<EditableDevice>(element, device, {FIELD(name2), FIELD(name3), FIELD(name4), FIELD(color)});
}

void read_device(const Element& element, Fuel& device) {
  read_fields_after<EditableDevice>(element, device, {FIELD(color), FIELD(cost)});
}

void read_device(const Element& element, EmissionGas& device) {
  read_fields_after<EditableDevice>(element, device, {FIELD(color), FIELD(cost)});
}

void read_device(const Element& element, Substation& device) {
  read_fields_after<GenericAreaGroup>(
      element, device,
      {FIELD(country), FIELD(community), FIELD(area), FIELD(zone), FIELD(region), FIELD(municipality)});
}

void read_device(const Element& element, VoltageLevel& device) {
  read_fields_after<PhysicalDevice>(element, device, {NUMBER_OR_TEXT(Vnom), FIELD(substation)});
}

void read_device(const Element& element, Bus& device) {
  read_fields_after<PhysicalDevice>(element, device,
                                    {
                                        FIELD(active),
                                        FIELD(is_slack),
                                        FIELD(Vm0),
                                        FIELD(Va0),
                                        FIELD(is_dc),
                                        FIELD(is_internal),
                                        FIELD(Vnom),
                                        {"Vmin", read_member<&Bus::vmin>},
                                        {"Vmax", read_member<&Bus::vmax>},
                                        FIELD(Vm_cost),
                                        FIELD(angle_min),
                                        FIELD(angle_max),
                                        FIELD(angle_cost),
                                        FIELD(r_fault),
                                        FIELD(x_fault),
                                        FIELD(x),
                                        FIELD(y),
                                        FIELD(h),
                                        FIELD(w),
                                        FIELD(country),
                                        FIELD(area),
                                        FIELD(zone),
                                        FIELD(substation),
                                        FIELD(voltage_level),
                                        FIELD(longitude),
                                        FIELD(latitude),
                                    });
}

void read_device(const Element& element, BusBar& device) {
  read_fields_after<PhysicalDevice>(element, device, {FIELD(voltage_level)});
}

// Archives keep nothing of a catalogue entry but its identity.
void read_device(const Element& element, SequenceLineType& device) {
  read_device(element, static_cast<EditableDevice&>(device));
  device.n_circuits = 1;
}

void read_device(const Element& element, FluidNode& device) {
  read_fields_after<PhysicalDevice>(element, device,
                                    {
                                        NUMBER_OR_TEXT(min_level),
                                        NUMBER_OR_TEXT(max_level),
                                        NUMBER_OR_TEXT(initial_level),
                                        {"current_level", read_number_or_text<&FluidNode::initial_level>},
                                        IF_TEXT(color),
                                        FIELD(bus),
                                        FIELD(min_soc),
                                        FIELD(max_soc),
                                        FIELD(spillage_cost),
                                        FIELD(inflow),
                                    });
}

void read_device(const Element& element, FluidPath& device) {
  read_fields_after<PhysicalDevice>(
      element, device,
      {FIELD(source), FIELD(target), NUMBER_OR_TEXT(min_flow), NUMBER_OR_TEXT(max_flow), IF_TEXT(color)});
}

void read_device(const Element& element, FluidInjectionTemplate& device) {
  read_fields_after<PhysicalDevice>(element, device,
                                    {
                                        NUMBER_OR_TEXT(efficiency),
                                        NUMBER_OR_TEXT(max_flow_rate),
                                        FIELD(plant),
                                        {"reservoir", read_member<&FluidInjectionTemplate::plant>},
                                        FIELD(generator),
                                        FIELD(facility),
                                        FIELD(active),
                                    });
}

void read_device(const Element& element, BranchGroup& device) {
  read_fields_after<EditableDevice>(element, device, {FIELD(group_type)});
}

void read_device(const Element& element, ContingencyGroup& device) {
  read_fields_after<EditableDevice>(element, device, {FIELD(category)});
}

void read_device(const Element& element, Contingency& device) {
  read_fields_after<EditableDevice>(element, device,
                                    {FIELD(device_idtag), FIELD(prop), FIELD(value), FIELD(group), FIELD(tpe)});
}

void read_device(const Element& element, InvestmentGroup& device) {
  read_fields_after<EditableDevice>(element, device, {FIELD(category)});
}

void read_device(const Element& element, Investment& device) {
  read_fields_after<EditableDevice>(element, device,
                                    {FIELD(device_idtag), FIELD(CAPEX), FIELD(OPEX), FIELD(status), FIELD(group)});
}

void read_device(const Element& element, RemedialActionGroup& device) {
  read_fields_after<EditableDevice>(element, device, {FIELD(category)});
}

void read_device(const Element& element, RemedialAction& device) {
  read_fields_after<EditableDevice>(element, device, {FIELD(device_idtag), FIELD(prop), FIELD(value), FIELD(group)});
}

}  // namespace zelk

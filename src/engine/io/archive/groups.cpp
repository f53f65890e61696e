// What stands above the devices: their base classes, groups, technologies and the catalogue.

#include "engine/io/archive/read_device.hpp"

namespace zelk {

// Each chain of base classes ends here, hence `read_fields` with no base to read first. The idtag
// is set here, and `register_device` keys its table on a view of that very string: a device must
// be registered after this and its idtag left alone from then on.
void read_device(const Element& element, EditableDevice& device) {
  read_fields(element, device, FIELD(idtag), FIELD(name), FIELD(code), FIELD(device_type), FIELD(comment),
              FIELD(action));
}

void read_device(const Element& element, GenericAreaGroup& device) {
  read_fields_after<EditableDevice>(element, device, NUMBER_OR_TEXT(latitude), NUMBER_OR_TEXT(longitude));
}

namespace {

/// Without an authority of its own, a device belongs to the one that "group" names. On a branch the same key names a
/// branch group too; whoever reads that one tells when neither exists.
void read_modelling_authority(const Element& element, const char* key, PhysicalDevice& device) {
  // An authority under the device's own key wins, and `read` logs it when it cannot be found.
  // "group" is then not consulted, even if the authority was missing.
  if (json_get_string_member(element.json, key, element.logger)) {
    element.read(key, device.modelling_authority);
  } else if (dynamic_cast<const BranchParent*>(&device)) {
    // `get` keeps silent here, because on a branch the idtag may rightly name a branch group. The
    // type is checked first, as `GetString` demands a text.
    const JsonValue* group = element.json.find("group");
    if (group && group->IsString())
      device.modelling_authority = element.lookup.get<ModellingAuthority>(group->GetString());
  } else {
    // On other devices "group" can mean nothing but an authority here, so a missing one is logged
    // and empties the target.
    element.read("group", device.modelling_authority);
  }
}

}  // namespace

// A `build_status` that is not text is passed over here. BranchParent and InjectionParent read the
// key again, without that check.
void read_device(const Element& element, PhysicalDevice& device) {
  read_fields_after<EditableDevice>(element, device, FIELD_BY("modelling_authority", read_modelling_authority),
                                    IF_TEXT(build_status));
}

namespace {

// A series is moved into the member as it is; a single number goes through the setter.
void read_reserve(const Element& element, const char* key, Area& area) {
  parseJsonProfile<double>(
      key, element.json, [&](Profile<double> series) { area.spinning_reserve_requirement_prof = std::move(series); },
      [&](double value) { area.set_spinning_reserve_requirement_val(value); }, element.nt);
}

}  // namespace

void read_device(const Element& element, Area& device) {
  read_fields_after<GenericAreaGroup>(element, device, FIELD_BY("spinning_reserve_requirement", read_reserve));
}

void read_device(const Element& element, Technology& device) {
  read_fields_after<EditableDevice>(element, device, FIELD(name2), FIELD(name3), FIELD(name4), FIELD(color));
}

void read_device(const Element& element, Fuel& device) {
  read_fields_after<EditableDevice>(element, device, FIELD(color), FIELD(cost));
}

void read_device(const Element& element, EmissionGas& device) {
  read_fields_after<EditableDevice>(element, device, FIELD(color), FIELD(cost));
}

// Archives keep nothing of a catalogue entry but its identity.
void read_device(const Element& element, SequenceLineType& device) {
  // The cast picks the overload for the base. Without it this function would call itself without
  // end.
  read_device(element, static_cast<EditableDevice&>(device));
  // The number of circuits is not read, so it is set for each entry.
  device.n_circuits = 1;
}

void read_device(const Element& element, BranchGroup& device) {
  read_fields_after<EditableDevice>(element, device, FIELD(group_type));
}

void read_device(const Element& element, ContingencyGroup& device) {
  read_fields_after<EditableDevice>(element, device, FIELD(category));
}

// The group is a reference, so contingency groups have to be registered before the contingencies
// that name them; otherwise the miss is logged and the group left empty.
void read_device(const Element& element, Contingency& device) {
  read_fields_after<EditableDevice>(element, device, FIELD(device_idtag), FIELD(prop), FIELD(value), FIELD(group),
                                    FIELD(tpe));
}

void read_device(const Element& element, InvestmentGroup& device) {
  read_fields_after<EditableDevice>(element, device, FIELD(category));
}

// Keys are the member names, letter for letter: an investment reads "CAPEX" where a branch reads
// "capex".
void read_device(const Element& element, Investment& device) {
  read_fields_after<EditableDevice>(element, device, FIELD(device_idtag), FIELD(CAPEX), FIELD(OPEX), FIELD(status),
                                    FIELD(group));
}

void read_device(const Element& element, RemedialActionGroup& device) {
  read_fields_after<EditableDevice>(element, device, FIELD(category));
}

void read_device(const Element& element, RemedialAction& device) {
  read_fields_after<EditableDevice>(element, device, FIELD(device_idtag), FIELD(prop), FIELD(value), FIELD(group));
}

}  // namespace zelk

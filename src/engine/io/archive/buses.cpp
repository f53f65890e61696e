/*
 * Fills substations, voltage levels, buses and bus bars from their JSON objects, each after the
 * fields of its base. They refer to one another by idtag, and a reference finds just what is
 * registered already: substations have to be read before voltage levels, and both before the buses
 * and bus bars that name them.
 */
#include "engine/io/archive/read_device.hpp"

namespace zelk {

void read_device(const Element& element, Substation& device) {
  read_fields_after<GenericAreaGroup>(element, device, FIELD(country), FIELD(community), FIELD(area), FIELD(zone),
                                      FIELD(region), FIELD(municipality));
}

void read_device(const Element& element, VoltageLevel& device) {
  read_fields_after<PhysicalDevice>(element, device, NUMBER_OR_TEXT(Vnom), FIELD(substation));
}

void read_device(const Element& element, Bus& device) {
  read_fields_after<PhysicalDevice>(
      element, device, FIELD(active), FIELD(is_slack), FIELD(Vm0), FIELD(Va0), FIELD(is_dc), FIELD(is_internal),
      FIELD(Vnom), FIELD_AS("Vmin", vmin), FIELD_AS("Vmax", vmax), FIELD(Vm_cost), FIELD(angle_min), FIELD(angle_max),
      FIELD(angle_cost), FIELD(r_fault), FIELD(x_fault), FIELD(x), FIELD(y), FIELD(h), FIELD(w), FIELD(country),
      FIELD(area), FIELD(zone), FIELD(substation), FIELD(voltage_level), FIELD(longitude), FIELD(latitude));
}

void read_device(const Element& element, BusBar& device) {
  read_fields_after<PhysicalDevice>(element, device, FIELD(voltage_level));
}

}  // namespace zelk

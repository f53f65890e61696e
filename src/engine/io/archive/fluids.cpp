/*
 * Fills fluid nodes, paths and injection templates from their JSON objects, after the fields they
 * share as physical devices.
 */
#include "engine/io/archive/read_device.hpp"

namespace zelk {

// "current_level" writes the same member as "initial_level" and comes later, so it wins when both
// are present.
void read_device(const Element& element, FluidNode& device) {
  read_fields_after<PhysicalDevice>(
      element, device, NUMBER_OR_TEXT(min_level), NUMBER_OR_TEXT(max_level), NUMBER_OR_TEXT(initial_level),
      FIELD_BY("current_level", read_number_or_text<&FluidNode::initial_level>), IF_TEXT(color), FIELD(bus),
      FIELD(min_soc), FIELD(max_soc), FIELD(spillage_cost), FIELD(inflow));
}

void read_device(const Element& element, FluidPath& device) {
  read_fields_after<PhysicalDevice>(element, device, FIELD(source), FIELD(target), NUMBER_OR_TEXT(min_flow),
                                    NUMBER_OR_TEXT(max_flow), IF_TEXT(color));
}

// "plant" and "reservoir" fill one member; a "reservoir" that names no known device empties it
// again.
void read_device(const Element& element, FluidInjectionTemplate& device) {
  read_fields_after<PhysicalDevice>(element, device, NUMBER_OR_TEXT(efficiency), NUMBER_OR_TEXT(max_flow_rate),
                                    FIELD(plant), FIELD_AS("reservoir", plant), FIELD(generator), FIELD(facility),
                                    FIELD(active));
}

}  // namespace zelk

/*
 * Turns the argument structs of the fluid devices into objects: the structs arrive by value, so
 * their strings and pointers can be moved on, and a single number given for a time-dependent
 * quantity is spread over `nt` steps.
 */
#include "engine/devices/fluid.hpp"

#include "engine/devices/line.hpp"

namespace zelk {

FluidNode::FluidNode(FluidNodeArgs a)
    : PhysicalDevice(std::move(a.name), a.idtag, std::move(a.code), DeviceType::FluidNodeDevice, "", a.build_status),
      min_level(a.min_level),
      max_level(a.max_level),
      min_soc(a.nt, a.min_soc),
      max_soc(a.nt, a.max_soc),
      initial_level(a.current_level),
      spillage_cost(a.nt, a.spillage_cost),
      inflow(a.nt, a.inflow),
      bus(std::move(a.bus)),
      color(std::move(a.color)) {}

// Makes a new `LineLocations` for the path, which takes the full type from line.hpp, as the fluid
// header only declares it.
FluidPath::FluidPath(FluidPathArgs a)
    : PhysicalDevice(std::move(a.name), a.idtag, std::move(a.code), DeviceType::FluidPathDevice, "", a.build_status),
      source(std::move(a.source)),
      target(std::move(a.target)),
      min_flow(a.min_flow),
      max_flow(a.max_flow),
      color(std::move(a.color)),
      locations(std::make_shared<LineLocations>()) {}

// The arguments carry no build status and no facility, so the first takes the default of
// `PhysicalDevice` and the second stays null.
FluidInjectionTemplate::FluidInjectionTemplate(FluidInjectionArgs a, DeviceType device_type)
    : PhysicalDevice(std::move(a.name), a.idtag, std::move(a.code), device_type),
      active(a.nt, true),
      efficiency(a.efficiency),
      max_flow_rate(a.max_flow_rate),
      plant(std::move(a.plant)),
      generator(std::move(a.generator)) {}

}  // namespace zelk

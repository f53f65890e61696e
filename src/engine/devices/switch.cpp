/*
 * Builds a switch as a branch that is marked reducible and has a fixed cost of zero. The base
 * arguments are listed by hand, and fields left out keep the defaults of their struct.
 */
#include "engine/devices/switch.hpp"

namespace zelk {

// The designated initializers must stay in the order in which the base's argument struct declares
// its fields.
Switch::Switch(SwitchArgs a)
    : BranchParent({.nt = a.nt,
                    .name = a.name,
                    .idtag = a.idtag,
                    .code = a.code,
                    .bus_from = a.bus_from,
                    .bus_to = a.bus_to,
                    .active = a.active,
                    .reducible = true,
                    .rate = a.rate,
                    .contingency_factor = a.contingency_factor,
                    .protection_rating_factor = a.protection_rating_factor,
                    .cost = 0.0,
                    .device_type = DeviceType::SwitchDevice}),
      R(a.r),
      X(a.x),
      retained(a.retained),
      normal_open(a.normal_open),
      rated_current(a.rated_current) {}

}  // namespace zelk

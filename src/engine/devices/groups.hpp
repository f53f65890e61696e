#pragma once

#include "engine/core/profile.hpp"
#include "engine/devices/editable_device.hpp"

namespace zelk {

class GenericAreaGroup : public EditableDevice {
 public:
  using EditableDevice::EditableDevice;
};
class Area : public GenericAreaGroup {};
class Zone : public GenericAreaGroup {};
class Country : public GenericAreaGroup {};
class Facility : public GenericAreaGroup {};
class Substation : public GenericAreaGroup {};
class BranchGroup : public EditableDevice {};
class ModellingAuthority : public EditableDevice {};
class VoltageLevel : public PhysicalDevice {};

}  // namespace zelk

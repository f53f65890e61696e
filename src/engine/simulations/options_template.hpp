#pragma once

#include "engine/devices/editable_device.hpp"

namespace zelk {

/// Base of every study's options.
class OptionsTemplate : public EditableDevice {
 public:
  explicit OptionsTemplate(std::string name)
      : EditableDevice(std::move(name), "", "", DeviceType::SimulationOptionsDevice) {}
};

}  // namespace zelk

#pragma once

#include "engine/devices/editable_device.hpp"

namespace zelk {

class OverheadLineType : public EditableDevice {};
class SequenceLineType : public EditableDevice {};
class UndergroundLineType : public EditableDevice {};

}  // namespace zelk

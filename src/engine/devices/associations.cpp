/*
 * Ties a device to a fuel, technology or emission gas with a weight. The constructor and the
 * setter both pass the reference through checked, so the idtag lookup and the comparison
 * dereference it without a test of their own.
 */
#include "engine/devices/associations.hpp"

#include <stdexcept>

namespace zelk {

namespace {

Association::Object checked(Association::Object object) {
  if (std::visit([](const auto& record) { return record == nullptr; }, object)) {
    throw std::invalid_argument("An association needs a fuel, a technology or an emission gas");
  }
  return object;
}

}  // namespace

Technology::Technology(std::string name, const std::string& idtag, std::string code)
    : EditableDevice(std::move(name), idtag, std::move(code), DeviceType::Technology) {}

Association::Association(Object api_object, double value) : value(value), api_object_(checked(std::move(api_object))) {}

void Association::set_api_object(Object api_object) { api_object_ = checked(std::move(api_object)); }

std::string Association::get_api_object_idtag() const {
  return std::visit([](const auto& record) { return record->idtag; }, api_object_);
}

// The value is compared exactly, with no tolerance: 0.3 and 0.1 + 0.2 count as different.
bool Association::operator==(const Association& other) const {
  return value == other.value && get_api_object_idtag() == other.get_api_object_idtag();
}

}  // namespace zelk

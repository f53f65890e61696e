/*
 * Sets up the identity fields of devices and the devices that point to another one. A pointer
 * device keeps its target's idtag, name and type beside the pointer, and set_device rewrites them
 * together.
 */
#include "engine/devices/editable_device.hpp"

#include "engine/core/idtag.hpp"

namespace zelk {

// The member holds what normalize_idtag returns, so compare against it and not against the string
// passed in.
EditableDevice::EditableDevice(std::string name, const std::string& idtag, std::string code, DeviceType device_type,
                               std::string comment)
    : idtag(normalize_idtag(idtag)),
      name(std::move(name)),
      code(std::move(code)),
      device_type(device_type),
      comment(std::move(comment)) {}

PhysicalDevice::PhysicalDevice(std::string name, const std::string& idtag, std::string code, DeviceType device_type,
                               std::string comment, BuildStatus build_status)
    : EditableDevice(std::move(name), idtag, std::move(code), device_type, std::move(comment)),
      build_status(build_status) {}

PointerDeviceParent::PointerDeviceParent(const std::string& idtag, const std::shared_ptr<EditableDevice>& device,
                                         std::string name, std::string code, std::string comment,
                                         DeviceType device_type)
    : EditableDevice(std::move(name), idtag, std::move(code), device_type, std::move(comment)) {
  set_device(device);
}

// Renaming the target later does not update device_name until this runs again. Null is accepted
// and stores the "No device" state.
void PointerDeviceParent::set_device(std::shared_ptr<EditableDevice> device) {
  device_ = std::move(device);
  device_idtag = device_ ? device_->idtag : "";
  device_name = device_ ? device_->name : "No device";
  tpe = device_ ? device_->device_type : DeviceType::NoDevice;
}

// Swaps in another instance of the same record, matched by the stored idtag; a null or differing
// candidate changes nothing.
void PointerDeviceParent::rebind_device_references(const std::shared_ptr<EditableDevice>& candidate) {
  if (candidate && candidate->idtag == device_idtag) set_device(candidate);
}

}  // namespace zelk

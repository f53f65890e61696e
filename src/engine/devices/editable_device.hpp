#pragma once

#include <memory>
#include <string>

#include "engine/core/enumerations.hpp"

namespace zelk {

class ModellingAuthority;

/// Root of every model object: its identity, its kind, a comment and a pending edit.
class EditableDevice {
 public:
  std::string idtag;
  std::string name;
  std::string code;
  DeviceType device_type;
  std::string comment;
  ActionType action = ActionType::NoAction;

  /// The idtag is normalised; an empty one is replaced by a new one.
  EditableDevice(std::string name, const std::string& idtag, std::string code, DeviceType device_type,
                 std::string comment = "");
  EditableDevice(const EditableDevice&) = default;
  EditableDevice& operator=(const EditableDevice&) = default;
  virtual ~EditableDevice() = default;
};

/// Base of the equipment that stands in the grid.
class PhysicalDevice : public EditableDevice {
 public:
  std::shared_ptr<ModellingAuthority> modelling_authority;
  BuildStatus build_status;

  PhysicalDevice(std::string name, const std::string& idtag, std::string code, DeviceType device_type,
                 std::string comment = "", BuildStatus build_status = BuildStatus::Commissioned);
};

/// Base of the records about another device. They keep its identity, so that files can name it and a copied grid can
/// find it again.
class PointerDeviceParent : public EditableDevice {
 public:
  std::string device_idtag;
  std::string device_name;
  DeviceType tpe;

  PointerDeviceParent(const std::string& idtag, const std::shared_ptr<EditableDevice>& device, std::string name,
                      std::string code, std::string comment, DeviceType device_type);

  const std::shared_ptr<EditableDevice>& device() const { return device_; }
  void set_device(std::shared_ptr<EditableDevice> device);

  /// Points to the candidate when it is the device that this record names.
  void rebind_device_references(const std::shared_ptr<EditableDevice>& candidate);

 private:
  std::shared_ptr<EditableDevice> device_;
};

}  // namespace zelk

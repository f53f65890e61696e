#pragma once

#include <parallel_hashmap/phmap.h>

#include <type_traits>

#include "engine/core/logger.hpp"
#include "engine/grid/device_classes.hpp"

namespace zelk {

/// How the table of kinds calls the devices of a class, and a log a reference to them.
template <typename T>
struct DeviceKind;
#define KIND(list_name, Class, singular, words)     \
  template <>                                       \
  struct DeviceKind<Class> {                        \
    static constexpr const char* list = #list_name; \
    static constexpr const char* name = #Class;     \
  };
#include "engine/grid/device_kinds.def"
template <>
struct DeviceKind<BranchParent> {
  static constexpr const char* list = "BranchParent";
};
template <>
struct DeviceKind<PhysicalDevice> {
  static constexpr const char* list = "physical_device";
};

/// The devices of an archive by idtag, each kind apart: references find what was read before them.
class AssetsLookup {
 public:
  /// Of several devices with one idtag, references find the first.
  template <typename T>
  void register_device(const std::shared_ptr<T>& device, Logger& logger) {
    if (!devices_of(std::type_identity<T>()).emplace(device->idtag, std::shared_ptr<EditableDevice>(device)).second) {
      logger.add_error("UUID existing already", device->name, device->idtag);
    }
  }

  /// Null when there is none. A branch or a device of any kind is looked for in the kinds that may be referred to so.
  template <typename T>
  std::shared_ptr<T> get(std::string_view idtag) const {
    if constexpr (std::is_same_v<T, BranchParent>) {
      return first_of<T, Line, Transformer2W, Winding, DcLine, SeriesReactance, HvdcLine, Vsc, Upfc>(idtag);
    } else if constexpr (std::is_same_v<T, PhysicalDevice>) {
      return first_of<T, Bus, Line, Transformer2W, Winding, SeriesReactance>(idtag);
    } else {
      const auto& devices = devices_of(std::type_identity<T>());
      const auto found = devices.find(idtag);
      return found == devices.end() ? nullptr : std::static_pointer_cast<T>(found->second);
    }
  }

  /// The same for a reference: "None" means no device, and one that is missing is logged.
  template <typename T>
  std::shared_ptr<T> find(std::string_view idtag, Logger& logger) const {
    if (idtag == "None" || (std::is_same_v<T, Bus> && idtag.empty())) return nullptr;
    std::shared_ptr<T> device = get<T>(idtag);
    if (!device) logger.add_error("UUID not found", DeviceKind<T>::list, std::string(idtag));
    return device;
  }

 private:
  // The keys are the idtags of the devices themselves. One type for all kinds is compiled once.
  using ByIdtag = phmap::flat_hash_map<std::string_view, std::shared_ptr<EditableDevice>>;

#define KIND(list, Class, singular, words) \
  auto& devices_of(this auto& self, std::type_identity<Class>) { return self.list; }
#include "engine/grid/device_kinds.def"

  template <typename Base, typename... T>
  std::shared_ptr<Base> first_of(std::string_view idtag) const {
    std::shared_ptr<Base> device;
    static_cast<void>(((device = get<T>(idtag)) || ...));
    return device;
  }

#define KIND(list, Class, singular, words) ByIdtag list;
#include "engine/grid/device_kinds.def"
};

}  // namespace zelk

#pragma once

// What exported results say about the devices whose values they hold: one record a device, its fields in the order of
// the columns.

#include <string>
#include <vector>

#include "engine/grid/assets.hpp"

namespace zelk {

class BranchParent;
class EditableDevice;
class InjectionParent;

struct DeviceInfo {
  std::string idtag;
  std::string name;
  std::string device_type;
};

struct InjectionInfo : DeviceInfo {
  std::string bus_idtag;  // empty without a bus
  std::string bus_name;
};

struct BranchInfo : DeviceInfo {
  std::string bus_from_idtag;  // empty without a bus
  std::string bus_from_name;
  std::string bus_to_idtag;
  std::string bus_to_name;
};

/// Ratings in MVA, at the first time step whatever steps a study covers.
struct RatedBranchInfo : BranchInfo {
  double rate;
  double contingency_rate;
};

std::string device_idtag(const EditableDevice& device);
DeviceInfo device_info(const EditableDevice& device);
InjectionInfo injection_info(const InjectionParent& injection);
BranchInfo branch_info(const BranchParent& branch);
RatedBranchInfo rated_branch_info(const BranchParent& branch);

/// Walks the lists one after the other.
template <typename Info, typename Device, typename... T>
std::vector<Info> describe_devices(Info (*describe)(const Device&), const DeviceList<T>&... lists) {
  std::vector<Info> records;
  records.reserve((lists.size() + ...));
  const auto append = [&](const auto& list) {
    for (const auto& device : list) records.push_back(describe(*device));
  };
  (append(lists), ...);
  return records;
}

inline constexpr auto get_idtags = [](const auto&... lists) { return describe_devices(device_idtag, lists...); };

}  // namespace zelk

/*
 * Turns devices into plain text and number records for export, each richer record starting from
 * the simpler one. Missing buses give empty strings.
 */
#include "engine/grid/device_info.hpp"

#include "engine/devices/branch.hpp"
#include "engine/devices/injection.hpp"

namespace zelk {

namespace {

std::string idtag_of(const std::shared_ptr<Bus>& bus) { return bus ? bus->idtag : ""; }
std::string name_of(const std::shared_ptr<Bus>& bus) { return bus ? bus->name : ""; }

}  // namespace

std::string device_idtag(const EditableDevice& device) { return device.idtag; }

DeviceInfo device_info(const EditableDevice& device) {
  return {device.idtag, device.name, device_type_to_text(device.device_type)};
}

InjectionInfo injection_info(const InjectionParent& injection) {
  return {device_info(injection), idtag_of(injection.bus), name_of(injection.bus)};
}

BranchInfo branch_info(const BranchParent& branch) {
  // The values follow the order of the fields, base record first; reordering either side alone
  // would swap columns silently.
  return {device_info(branch), idtag_of(branch.bus_from), name_of(branch.bus_from), idtag_of(branch.bus_to),
          name_of(branch.bus_to)};
}

RatedBranchInfo rated_branch_info(const BranchParent& branch) {
  const double rate = branch.rate().get(0);
  // The contingency factor scales the normal rate: 100 with a factor of 1.4 gives 140.
  return {branch_info(branch), rate, rate * branch.contingency_factor.get(0)};
}

}  // namespace zelk

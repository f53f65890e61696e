#pragma once

#include <string>
#include <vector>

#include "engine/grid/device_info.hpp"

namespace zelk {

// The CSV files in which an export describes the devices of its results, one line a device. Each function returns a
// whole file.
std::string make_bus_info_csv(const std::vector<DeviceInfo>& buses);
std::string make_injection_info_csv(const std::vector<InjectionInfo>& injections);
std::string make_branch_info_csv(const std::vector<BranchInfo>& branches);
std::string make_rated_branch_info_csv(const std::vector<RatedBranchInfo>& branches);

}  // namespace zelk

#pragma once

#include "engine/core/results_export.hpp"
#include "engine/simulations/results/series.hpp"

namespace zelk {

/// Adds the series as files below "results/". Results and families have to last until the archive is written.
template <typename Results>
void add_series(std::vector<ZipEntry>& entries, const Results& results, const std::vector<DeviceFamily>& families) {
  for_each_series<Results>([&](const auto& series) {
    const DeviceFamily& family = find_family(families, series.family);
    add_results(entries, series.file, results.time_array, family.idtags, results.*series.matrix);
  });
}

/// Adds a file below "metadata/" for every family that the results have series of.
template <typename Results>
void add_device_tables(std::vector<ZipEntry>& entries, const std::vector<DeviceFamily>& families) {
  for (const DeviceFamily& family : families) {
    if (!family.make_table) continue;
    bool is_used = false;
    for_each_series<Results>([&](const auto& series) { is_used = is_used || series.family == family.size; });
    if (is_used) entries.push_back({std::string("metadata/") + family.name + ".csv", {family.make_table}});
  }
}

}  // namespace zelk

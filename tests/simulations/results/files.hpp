#pragma once

#include <doctest/doctest.h>

#include <set>

#include "engine/core/zip.hpp"
#include "engine/simulations/results/series.hpp"

namespace zelk::test {

/// Each series of the results has a file of its own in their archive, and so have these.
template <typename Results>
void check_files(const std::string& path, std::initializer_list<const char*> others) {
  const auto entries = list_zip_entries(open_zip(path));
  const std::set<std::string> files(entries.begin(), entries.end());
  CHECK(files.size() == entries.size());
  for_each_series<Results>([&](const auto& series) {
    const std::string name = std::string("results/") + series.file;
    CHECK_MESSAGE((files.contains(name + ".csv") || files.contains(name + "_i.csv")), name);
  });
  for (const char* file : others) CHECK_MESSAGE(files.contains(file), file);
}

}  // namespace zelk::test

#pragma once

#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "engine/core/zip.hpp"
#include "engine/io/read_file.hpp"

namespace zelk::test {

/// Texts by document: "bus" stands for the devices in "model_data/bus.model"; a name with a dot is a whole entry.
using Documents = std::vector<std::pair<std::string, std::string>>;

/// A model archive that goes with the test.
class ArchiveFile {
 public:
  explicit ArchiveFile(const Documents& documents) {
    std::vector<ZipEntry> entries;
    for (const auto& [name, text] : documents) {
      const bool is_entry = name.contains('.');
      entries.push_back({is_entry ? name : "model_data/" + name + ".model", {[&text] { return text; }}});
    }
    write_zip(path(), std::move(entries));
  }
  ~ArchiveFile() { std::filesystem::remove(path()); }
  ArchiveFile(const ArchiveFile&) = delete;
  ArchiveFile& operator=(const ArchiveFile&) = delete;

  std::string path() const {
    return std::filesystem::temp_directory_path() / ("zelk-" + std::to_string(getpid()) + ".Tarnwick");
  }
};

/// The grid of an archive with these documents, and those without which no archive is whole.
inline std::optional<MultiCircuit> read_archive(Documents documents, Logger& logger) {
  for (const char* name : {"circuit", "time"}) {
    if (!std::ranges::contains(documents, name, &Documents::value_type::first)) documents.emplace_back(name, "{}");
  }
  return read_file(ArchiveFile(documents).path(), logger);
}

/// The same for documents in which nothing is wrong.
inline MultiCircuit read_archive(const Documents& documents) {
  Logger logger;
  auto grid = read_archive(documents, logger);
  if (!grid || logger.has_logs()) throw std::runtime_error("The archive is not read without complaint");
  return std::move(*grid);
}

}  // namespace zelk::test

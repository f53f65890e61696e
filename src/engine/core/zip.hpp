#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "engine/core/json.hpp"

struct zip;

namespace zelk {

struct CloseZip {
  void operator()(zip* archive) const noexcept;
};

/// An archive opened for reading.
using ZipArchive = std::unique_ptr<zip, CloseZip>;

/// Null when the file is missing or no zip archive.
ZipArchive open_zip(const std::string& path);

/// The names of the entries, in the archive's order.
std::vector<std::string> list_zip_entries(const ZipArchive& archive);

// An entry whose name differs only in its letter case is found too. When an entry cannot be read, one line on standard
// error says so and nothing comes back.
std::optional<std::string> read_zip_entry(const ZipArchive& archive, const std::string& name);
std::optional<JsonDocument> read_zip_json(const ZipArchive& archive, const std::string& name);

/// A file to write into an archive. Its text is made part by part when its turn comes, several parts at once, and
/// dropped after it: the texts of a study may be larger than the memory together.
struct ZipEntry {
  std::string name;
  std::vector<std::function<std::string()>> parts;
};

/// Writes the archive, and the folders on its path. Throws when that fails; then a file that stood there still stands.
void write_zip(const std::string& path, std::vector<ZipEntry> entries);

}  // namespace zelk

#pragma once

#include <algorithm>
#include <optional>
#include <string>
#include <vector>

#include "engine/core/logger.hpp"
#include "engine/core/zip.hpp"

namespace zelk {

/// The file as it lies on the disk: a zip archive with one JSON document for each kind of device.
class ModelArchive {
 public:
  explicit ModelArchive(const std::string& file_name);

  bool is_open() const { return zip_ != nullptr; }
  /// Bytes on the disk.
  std::size_t size() const { return size_; }
  const std::vector<std::string>& entries() const { return entries_; }
  bool has(const std::string& entry) const { return std::ranges::contains(entries_, entry); }

  std::optional<std::string> read_text(const std::string& entry) const { return read_zip_entry(zip_, entry); }
  /// A document that is there and cannot be read is logged.
  std::optional<JsonDocument> read_json(const std::string& entry, Logger& logger,
                                        const char* message = "The document is damaged and is not read") const;

 private:
  ZipArchive zip_;
  std::size_t size_ = 0;
  std::vector<std::string> entries_;
};

/// The folder of the grid's documents. An archive may hold a tree of variants, each with a folder of its own: then it
/// is that of the root. Nothing comes back, and the logger tells why, when the tree has no usable root.
std::optional<std::string> find_document_folder(const ModelArchive& archive, Logger& logger);

}  // namespace zelk

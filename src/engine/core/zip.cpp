#include "engine/core/zip.hpp"

#include <zip.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <exception>
#include <filesystem>
#include <iostream>
#include <stdexcept>

#include "engine/core/interrupt.hpp"
#include "engine/core/text.hpp"

namespace zelk {

void CloseZip::operator()(zip* archive) const noexcept { zip_discard(archive); }

ZipArchive open_zip(const std::string& path) { return ZipArchive(::zip_open(path.c_str(), ZIP_RDONLY, nullptr)); }

std::vector<std::string> list_zip_entries(const ZipArchive& archive) {
  std::vector<std::string> names;
  const zip_int64_t count = zip_get_num_entries(archive.get(), 0);
  for (zip_int64_t i = 0; i < count; ++i) {
    if (const char* name = zip_get_name(archive.get(), static_cast<zip_uint64_t>(i), 0)) {
      names.emplace_back(name);
    } else {
      std::cerr << "Failed to get name of file at index " << i << std::endl;
    }
  }
  return names;
}

bool has_zip_entry(const std::vector<std::string>& names, const std::string& name) {
  return std::ranges::contains(names, name);
}

namespace {

struct CloseZipFile {
  void operator()(zip_file_t* file) const noexcept { zip_fclose(file); }
};

std::optional<std::string> extract(const ZipArchive& archive, const std::string& name) {
  zip_int64_t index = zip_name_locate(archive.get(), name.c_str(), 0);
  if (index < 0) index = zip_name_locate(archive.get(), name.c_str(), ZIP_FL_NOCASE);
  if (index < 0) return std::nullopt;
  const std::unique_ptr<zip_file_t, CloseZipFile> file(
      zip_fopen_index(archive.get(), static_cast<zip_uint64_t>(index), 0));
  if (!file) return std::nullopt;

  // The size that the archive states is not believed: the text grows with what there is.
  std::string text;
  std::array<char, 1 << 16> block;
  zip_int64_t read = 0;
  while ((read = zip_fread(file.get(), block.data(), block.size())) > 0) {
    check_interrupt();
    text.append(block.data(), static_cast<std::size_t>(read));
  }
  if (read < 0) return std::nullopt;
  return text;
}

}  // namespace

std::optional<std::string> read_zip_entry(const ZipArchive& archive, const std::string& name) {
  std::optional<std::string> text = extract(archive, name);
  if (!text) std::cerr << "Failed to extract file from ZIP: " << name << "\n\n";
  return text;
}

std::optional<JsonDocument> read_zip_json(const ZipArchive& archive, const std::string& name) {
  std::optional<std::string> text = read_zip_entry(archive, name);
  if (!text) return std::nullopt;
  auto document = parse_json(valid_utf8(std::move(*text)));
  if (!document) {
    std::cerr << "Error " << document.error() << " @" << name << '\n';
    return std::nullopt;
  }
  return std::move(*document);
}

namespace {

/// One entry as libzip asks for it while it writes the archive.
class TextSource {
 public:
  TextSource(ZipEntry entry, std::exception_ptr& failure) : entry_(std::move(entry)), failure_(failure) {}

  static zip_int64_t answer(void* source, void* data, zip_uint64_t length, zip_source_cmd_t command) {
    return static_cast<TextSource*>(source)->answer(data, length, command);
  }

 private:
  zip_int64_t answer(void* data, zip_uint64_t length, zip_source_cmd_t command) {
    switch (command) {
      case ZIP_SOURCE_SUPPORTS:
        return ZIP_SOURCE_SUPPORTS_READABLE;
      case ZIP_SOURCE_STAT:
        zip_stat_init(static_cast<zip_stat_t*>(data));
        return sizeof(zip_stat_t);
      case ZIP_SOURCE_OPEN:
        return open();
      case ZIP_SOURCE_READ:
        return read(static_cast<char*>(data), length);
      case ZIP_SOURCE_CLOSE:
        text_ = {};
        return 0;
      case ZIP_SOURCE_ERROR:
        return zip_error_to_data(&error_, data, length);
      case ZIP_SOURCE_FREE:
        delete this;
        return 0;
      default:
        zip_error_set(&error_, ZIP_ER_OPNOTSUPP, 0);
        return -1;
    }
  }

  zip_int64_t open() {
    return guarded([&] {
      text_ = entry_.text();
      position_ = 0;
      return 0;
    });
  }

  zip_int64_t read(char* data, zip_uint64_t length) {
    return guarded([&] {
      check_interrupt();
      const std::size_t count = text_.copy(data, length, position_);
      position_ += count;
      return static_cast<zip_int64_t>(count);
    });
  }

  /// Nothing may be thrown through libzip.
  template <typename F>
  zip_int64_t guarded(F&& f) {
    try {
      return f();
    } catch (...) {
      failure_ = std::current_exception();
      zip_error_set(&error_, ZIP_ER_INTERNAL, 0);
      return -1;
    }
  }

  ZipEntry entry_;
  std::exception_ptr& failure_;
  std::string text_;
  std::size_t position_ = 0;
  zip_error_t error_{};
};

void add_entry(const ZipArchive& archive, ZipEntry entry, std::exception_ptr& failure) {
  const std::string name = entry.name;
  auto text = std::make_unique<TextSource>(std::move(entry), failure);
  zip_source_t* source = zip_source_function(archive.get(), TextSource::answer, text.get());
  if (source) text.release();  // the source frees it
  const zip_int64_t index = source ? zip_file_add(archive.get(), name.c_str(), source, ZIP_FL_ENC_UTF_8) : -1;
  if (index < 0) {
    zip_source_free(source);
    throw std::runtime_error("Failed to add " + name + " to zip archive");
  }
  constexpr int fastest = 1;
  zip_set_file_compression(archive.get(), static_cast<zip_uint64_t>(index), ZIP_CM_DEFLATE, fastest);
}

}  // namespace

// libzip writes beside the file that stood there, and puts the new one in its place at the end.
void write_zip(const std::string& path, std::vector<ZipEntry> entries) {
  const std::filesystem::path folder = std::filesystem::path(path).parent_path();
  if (!folder.empty()) std::filesystem::create_directories(folder);

  std::exception_ptr failure;
  ZipArchive archive(::zip_open(path.c_str(), ZIP_CREATE | ZIP_TRUNCATE, nullptr));
  if (!archive) throw std::runtime_error("Failed to create zip archive: " + path);
  for (ZipEntry& entry : entries) add_entry(archive, std::move(entry), failure);
  if (zip_close(archive.get()) == 0) {
    archive.release();  // closing freed it
    return;
  }
  if (failure) std::rethrow_exception(failure);
  const bool cannot_write = zip_error_code_zip(zip_get_error(archive.get())) == ZIP_ER_TMPOPEN;
  throw std::runtime_error((cannot_write ? "Failed to create zip archive: " : "Failed to finalize zip archive: ") +
                           path);
}

}  // namespace zelk

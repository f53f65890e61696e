/*
 * Reads entries of zip archives as text or JSON, and writes archives whose entries are compressed
 * on several threads. For writing, `write_zip` first registers a source for each entry; the work
 * happens inside `zip_close`, which pulls the data out of these sources. A source makes and
 * compresses a batch of parts whenever its buffer is used up, and joins them into one deflate
 * stream with one checksum. Exceptions cannot pass through libzip, so a source stores them in a
 * variable of `write_zip`, which throws them again after the close has failed.
 */
#include "engine/core/zip.hpp"

#include <zip.h>
#include <zlib.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <exception>
#include <filesystem>
#include <iostream>
#include <new>
#include <stdexcept>
#include <string_view>

#include "engine/core/interrupt.hpp"
#include "engine/core/parallel.hpp"
#include "engine/core/text.hpp"
#include "utils/memory.hpp"

namespace zelk {

// Discarding drops pending changes, so an archive that fails while being written leaves the old
// file alone.
void CloseZip::operator()(zip* archive) const noexcept { zip_discard(archive); }

ZipArchive open_zip(const std::string& path) { return ZipArchive(::zip_open(path.c_str(), ZIP_RDONLY, nullptr)); }

std::vector<std::string> list_zip_entries(const ZipArchive& archive) {
  std::vector<std::string> names;
  const zip_int64_t count = zip_get_num_entries(archive.get(), 0);
  for (zip_int64_t i = 0; i < count; ++i) {
    // Entries without a readable name are skipped, so a position in the list need not be the index
    // in the archive.
    if (const char* name = zip_get_name(archive.get(), static_cast<zip_uint64_t>(i), 0)) {
      names.emplace_back(name);
    } else {
      std::cerr << "Failed to get name of file at index " << i << std::endl;
    }
  }
  return names;
}

namespace {

struct CloseZipFile {
  void operator()(zip_file_t* file) const noexcept { zip_fclose(file); }
};

std::optional<std::string> extract(const ZipArchive& archive, const std::string& name) {
  // The exact name goes first, so that of two entries that differ only in letter case the one
  // asked for is found.
  zip_int64_t index = zip_name_locate(archive.get(), name.c_str(), 0);
  if (index < 0) index = zip_name_locate(archive.get(), name.c_str(), ZIP_FL_NOCASE);
  if (index < 0) return std::nullopt;
  const std::unique_ptr<zip_file_t, CloseZipFile> file(
      zip_fopen_index(archive.get(), static_cast<zip_uint64_t>(index), 0));
  if (!file) return std::nullopt;

  // The size that the archive states may be wrong. It is a reason to refuse an entry, but none to take memory: the text
  // grows with what there is.
  zip_stat_t entry;
  if (zip_stat_index(archive.get(), static_cast<zip_uint64_t>(index), 0, &entry) != 0) return std::nullopt;
  std::string text;
  std::array<char, 1 << 16> block;
  zip_int64_t read = 0;
  while ((read = zip_fread(file.get(), block.data(), block.size())) > 0) {
    check_interrupt();
    // Asked again for each block: the stated size counts from the start, and the size reached
    // takes over once the entry turns out longer than stated.
    require_memory(static_cast<double>(std::max(entry.size, text.size())));
    text.append(block.data(), static_cast<std::size_t>(read));
  }
  // Zero is the end of the entry, a negative number an error; what was read until then is dropped.
  if (read < 0) return std::nullopt;
  return text;
}

}  // namespace

std::optional<std::string> read_zip_entry(const ZipArchive& archive, const std::string& name) {
  std::optional<std::string> text = extract(archive, name);
  if (!text) std::cerr << "Failed to extract file from ZIP: " << name << "\n\n";  // Promise: this text
  return text;
}

std::optional<JsonDocument> read_zip_json(const ZipArchive& archive, const std::string& name) {
  std::optional<std::string> text = read_zip_entry(archive, name);
  if (!text) return std::nullopt;
  // A value of the document takes 16 bytes, and as few as two of the text.
  const auto values = static_cast<double>(std::ranges::count(*text, ','));
  // Commas stand for the number of values. A text of 1,000,000 bytes with 500,000 commas asks for
  // 1,000,000 + 500,000 * 16 = 9,000,000 bytes.
  require_memory(static_cast<double>(text->size()) + values * sizeof(JsonValue));
  auto document = parse_json(valid_utf8(std::move(*text)));
  if (!document) {
    std::cerr << "Error " << document.error() << " @" << name << '\n';  // Promise: this text
    return std::nullopt;
  }
  return std::move(*document);
}

namespace {

/// A text as an archive holds it.
struct Deflated {
  std::string data;
  uLong crc = crc32(0, nullptr, 0);
  // Length before compression, which is needed to combine the checksums of parts.
  zip_uint64_t text_size = 0;
};

/// The compressed text ends on a whole byte, so that another one can follow it.
Deflated deflate_part(std::string text) {
  // Negative window bits give a bare deflate stream, without the zlib header and trailer that an
  // archive entry does not have and that would stand between joined parts.
  constexpr int no_header = -MAX_WBITS;
  z_stream stream{};
  if (deflateInit2(&stream, Z_BEST_SPEED, Z_DEFLATED, no_header, MAX_MEM_LEVEL, Z_DEFAULT_STRATEGY) != Z_OK) {
    throw std::bad_alloc();
  }
  // Frees zlib's state whichever way the function is left, also by an exception.
  const std::unique_ptr<z_stream, decltype(&deflateEnd)> end(&stream, deflateEnd);

  Deflated part;
  part.text_size = text.size();
  std::array<char, 1 << 16> block;
  // Goes in blocks of 64 KiB, so that the counts fit zlib's `uInt` and an interrupt is noticed in
  // between. An empty text skips the loop and gives no data at all.
  for (std::size_t position = 0; position < text.size(); position += block.size()) {
    check_interrupt();
    const std::size_t count = std::min(block.size(), text.size() - position);
    auto* const bytes = reinterpret_cast<Bytef*>(text.data() + position);
    part.crc = crc32(part.crc, bytes, static_cast<uInt>(count));
    stream.next_in = bytes;
    stream.avail_in = static_cast<uInt>(count);
    do {
      stream.next_out = reinterpret_cast<Bytef*>(block.data());
      stream.avail_out = block.size();
      // Of 100,000 bytes the first 65,536 go in without a flush and the last 34,464 with one. The
      // flush pushes out everything up to a byte boundary but does not mark the stream as ended,
      // as `Z_FINISH` would; the end comes after the last part of the entry.
      deflate(&stream, position + count == text.size() ? Z_SYNC_FLUSH : Z_NO_FLUSH);
      part.data.append(block.data(), block.size() - stream.avail_out);
    } while (stream.avail_out == 0);
  }
  return part;
}

/// One entry as libzip asks for it while it writes the archive: already compressed. Size and checksum are known once
/// all of it has been read.
class DeflatedSource {
 public:
  DeflatedSource(ZipEntry entry, std::exception_ptr& failure) : entry_(std::move(entry)), failure_(failure) {}

  static zip_int64_t answer(void* source, void* data, zip_uint64_t length, zip_source_cmd_t command) {
    return static_cast<DeflatedSource*>(source)->answer(data, length, command);
  }

 private:
  zip_int64_t answer(void* data, zip_uint64_t length, zip_source_cmd_t command) {
    switch (command) {
      case ZIP_SOURCE_SUPPORTS:
        // Reading goes forward only: compressed data is replaced by the next batch, so there is
        // nothing to seek back to.
        return ZIP_SOURCE_SUPPORTS_READABLE;
      case ZIP_SOURCE_STAT:
        return describe(*static_cast<zip_stat_t*>(data));
      case ZIP_SOURCE_OPEN:
        return 0;
      case ZIP_SOURCE_READ:
        return read(static_cast<char*>(data), length);
      case ZIP_SOURCE_CLOSE:
        // The swap gives the memory back, which `clear` need not do.
        std::string().swap(data_);  // libzip keeps the sources until the archive ends
        return 0;
      case ZIP_SOURCE_ERROR:
        return zip_error_to_data(&error_, data, length);
      case ZIP_SOURCE_FREE:
        // Requires that the object came from `new` and that nothing touches it afterwards.
        delete this;
        return 0;
      default:
        zip_error_set(&error_, ZIP_ER_OPNOTSUPP, 0);
        return -1;
    }
  }

  zip_int64_t describe(zip_stat_t& stat) const {
    zip_stat_init(&stat);
    // Naming the method tells libzip that the data is compressed already, so that it is not
    // deflated a second time.
    stat.comp_method = ZIP_CM_DEFLATE;
    stat.valid = ZIP_STAT_COMP_METHOD;
    // Until the last part is done these are sums of the parts so far, so they are not declared
    // valid.
    if (is_complete_) {
      stat.size = text_size_;
      stat.crc = static_cast<zip_uint32_t>(crc_);
      stat.valid |= ZIP_STAT_SIZE | ZIP_STAT_CRC;
    }
    return sizeof stat;
  }

  /// Nothing may be thrown through libzip.
  zip_int64_t read(char* data, zip_uint64_t length) {
    try {
      check_interrupt();
      while (position_ == data_.size() && !is_complete_) deflate_next_parts();
      // Returning 0 means the end to libzip. The loop before therefore goes on while a batch gives
      // no bytes, as empty texts do, and leaves the buffer used up only when all parts are done.
      const std::size_t count = data_.copy(data, length, position_);
      position_ += count;
      return static_cast<zip_int64_t>(count);
    } catch (...) {
      // libzip passes on no more than an error code; keeping the exception preserves its type and
      // message.
      failure_ = std::current_exception();
      zip_error_set(&error_, ZIP_ER_INTERNAL, 0);
      return -1;
    }
  }

  void deflate_next_parts() {
    data_.clear();
    position_ = 0;
    constexpr std::size_t parts_per_thread = 8;  // they end together, and need little memory
    // With 8 threads and 100 parts the batches have 64 and 36. An entry without parts gets an
    // empty batch, is complete at once and still receives its end marker.
    std::vector<Deflated> parts(std::min(parts_per_thread * default_thread_count(), entry_.parts.size() - next_part_));
    // Each thread writes to its own slot, so no lock is needed, and the loop below joins the slots
    // in the order of the text.
    ParallelFor(std::size_t{0}, parts.size(),
                [&](std::size_t i) { parts[i] = deflate_part(entry_.parts[next_part_ + i]()); });
    for (const Deflated& part : parts) {
      data_ += part.data;
      // Gives the checksum of the joined text from both checksums and the length of the second
      // text, without reading it again. The order of the parts matters.
      crc_ = crc32_combine(crc_, part.crc, static_cast<z_off_t>(part.text_size));
      text_size_ += part.text_size;
    }
    next_part_ += parts.size();
    is_complete_ = next_part_ == entry_.parts.size();
    // The length is spelled out because the second byte is zero, where a plain literal would be
    // taken to end.
    constexpr std::string_view end_of_text("\3\0", 2);  // an empty block that calls itself the last one
    if (is_complete_) data_ += end_of_text;
  }

  ZipEntry entry_;
  // Belongs to `write_zip` and is shared by the sources of all entries.
  std::exception_ptr& failure_;
  std::size_t next_part_ = 0;
  std::string data_;  // compressed and not yet read from `position_` on
  std::size_t position_ = 0;
  uLong crc_ = crc32(0, nullptr, 0);
  zip_uint64_t text_size_ = 0;
  bool is_complete_ = false;
  zip_error_t error_{};
};

void add_entry(const ZipArchive& archive, ZipEntry entry, std::exception_ptr& failure) {
  // Copied because the entry is moved away before the name is used.
  const std::string name = entry.name;
  auto deflated = std::make_unique<DeflatedSource>(std::move(entry), failure);
  zip_source_t* source = zip_source_function(archive.get(), DeflatedSource::answer, deflated.get());
  // Until the source exists the unique pointer owns the object; from here on the command
  // `ZIP_SOURCE_FREE` deletes it.
  if (source) deflated.release();  // the source frees it
  const zip_int64_t index = source ? zip_file_add(archive.get(), name.c_str(), source, ZIP_FL_ENC_UTF_8) : -1;
  if (index < 0) {
    // The archive takes over the source only when adding succeeds, so it is freed here otherwise;
    // a null source is ignored.
    zip_source_free(source);
    throw std::runtime_error("Failed to add " + name + " to zip archive");
  }
}

}  // namespace

// libzip writes beside the file that stood there, and puts the new one in its place at the end.
void write_zip(const std::string& path, std::vector<ZipEntry> entries) {
  const std::filesystem::path folder = std::filesystem::path(path).parent_path();
  if (!folder.empty()) std::filesystem::create_directories(folder);

  // Declared before the archive and so destroyed after it, as the archive's sources refer to it.
  std::exception_ptr failure;
  ZipArchive archive(::zip_open(path.c_str(), ZIP_CREATE | ZIP_TRUNCATE, nullptr));
  if (!archive) throw std::runtime_error("Failed to create zip archive: " + path);
  // Only registers the entries; none of their texts is made yet.
  for (ZipEntry& entry : entries) add_entry(archive, std::move(entry), failure);
  // A failed close leaves the archive open, and the unique pointer then discards it.
  if (zip_close(archive.get()) == 0) {
    archive.release();  // closing freed it
    return;
  }
  // Goes first, since libzip's own error would only say that a source failed, not why.
  if (failure) std::rethrow_exception(failure);
  const bool cannot_write = zip_error_code_zip(zip_get_error(archive.get())) == ZIP_ER_TMPOPEN;
  throw std::runtime_error((cannot_write ? "Failed to create zip archive: " : "Failed to finalize zip archive: ") +
                           path);
}

}  // namespace zelk

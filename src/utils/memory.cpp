#include "utils/memory.hpp"

#include <malloc.h>
#include <sys/mman.h>
#include <sys/sysinfo.h>
#include <unistd.h>

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <format>
#include <fstream>
#include <limits>
#include <new>
#include <string>

namespace zelk {

namespace {

// From this size on, blocks come fresh from the system and go back to it; smaller ones are kept. glibc takes no more.
constexpr std::size_t fresh_block = 32 << 20;

struct TooLittleMemory : std::bad_alloc {
  std::string message;
  explicit TooLittleMemory(std::string message) : message(std::move(message)) {}
  const char* what() const noexcept override { return message.c_str(); }
};

}  // namespace

void keep_freed_memory() {
  mallopt(M_MMAP_THRESHOLD, fresh_block);
  mallopt(M_TRIM_THRESHOLD, 256 << 20);
}

void clear_memory(void* block, std::size_t bytes, bool stays_empty) {
  if (bytes >= (stays_empty ? 1 << 20 : fresh_block)) {
    const std::size_t page = sysconf(_SC_PAGESIZE);
    char* const begin = static_cast<char*>(block);
    const std::size_t before = -reinterpret_cast<std::uintptr_t>(begin) % page;
    const std::size_t pages = (bytes - before) / page * page;
    // A huge page holds 2 MB: whoever touches a value of it would take them all.
    if (stays_empty) madvise(begin + before, pages, MADV_NOHUGEPAGE);
    if (madvise(begin + before, pages, MADV_DONTNEED) == 0) {
      std::memset(begin, 0, before);
      std::memset(begin + before + pages, 0, bytes - before - pages);
      return;
    }
  }
  if (bytes > 0) std::memset(block, 0, bytes);
}

double memory_limit(const std::filesystem::path& root) {
  double limit = std::numeric_limits<double>::infinity();
  std::ifstream groups(root / "proc/self/cgroup");
  for (std::string line; std::getline(groups, line);) {
    // A group has at most what those around it have. A container may see its own as the outermost one.
    for (std::filesystem::path group = line.substr(line.find('/') + 1);; group = group.parent_path()) {
      for (const auto& file : {root / "sys/fs/cgroup" / group / "memory.max",
                               root / "sys/fs/cgroup/memory" / group / "memory.limit_in_bytes"}) {
        double bytes;
        if (std::ifstream(file) >> bytes) limit = std::min(limit, bytes);
      }
      if (group.empty()) break;
    }
  }
  return limit;
}

double usable_memory() {
  static const double usable = [] {  // to find it out takes longer than a small power flow
    struct sysinfo machine;
    if (sysinfo(&machine) != 0) return std::numeric_limits<double>::infinity();
    const double unit = machine.mem_unit;
    return std::min(double(machine.totalram) * unit, memory_limit()) + double(machine.totalswap) * unit;
  }();
  return usable;
}

void require_memory(double bytes) {
  const double usable = usable_memory();
  if (bytes <= usable) return;
  throw TooLittleMemory(
      std::format("This needs {:.1f} GB of memory, and this process can have {:.1f} GB", bytes / 1e9, usable / 1e9));
}

}  // namespace zelk

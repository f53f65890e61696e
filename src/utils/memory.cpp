#include "utils/memory.hpp"

#include <malloc.h>
#include <sys/mman.h>
#include <sys/sysinfo.h>
#include <unistd.h>

#include <cstdint>
#include <cstring>
#include <format>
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

void clear_memory(void* block, std::size_t bytes) {
  if (bytes >= fresh_block) {
    const std::size_t page = sysconf(_SC_PAGESIZE);
    char* const begin = static_cast<char*>(block);
    const std::size_t before = -reinterpret_cast<std::uintptr_t>(begin) % page;
    const std::size_t pages = (bytes - before) / page * page;
    if (madvise(begin + before, pages, MADV_DONTNEED) == 0) {
      std::memset(begin, 0, before);
      std::memset(begin + before + pages, 0, bytes - before - pages);
      return;
    }
  }
  if (bytes > 0) std::memset(block, 0, bytes);
}

void require_memory(double bytes) {
  struct sysinfo machine;
  if (sysinfo(&machine) != 0) return;
  const double available = (double(machine.totalram) + double(machine.totalswap)) * machine.mem_unit;
  if (bytes <= available) return;
  throw TooLittleMemory(std::format("The results need {:.1f} GB of memory, and this machine has {:.1f} GB", bytes / 1e9,
                                    available / 1e9));
}

}  // namespace zelk

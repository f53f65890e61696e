#include "utils/memory.hpp"

#include <malloc.h>

namespace zelk {

void keep_freed_memory() {
  [[maybe_unused]] static const bool done = [] {
    constexpr int kept_bytes = 256 << 20;
    return mallopt(M_MMAP_THRESHOLD, 32 << 20) != 0 && mallopt(M_TRIM_THRESHOLD, kept_bytes) != 0;
  }();
}

}  // namespace zelk

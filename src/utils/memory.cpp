#include "utils/memory.hpp"

#include <malloc.h>

namespace zelk {

void keep_freed_memory() {
  mallopt(M_MMAP_THRESHOLD, 32 << 20);  // the most that it takes
  mallopt(M_TRIM_THRESHOLD, 256 << 20);
}

}  // namespace zelk

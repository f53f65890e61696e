#include "utils/memory.hpp"

#include <doctest/doctest.h>
#include <sys/mman.h>

#include <algorithm>
#include <new>
#include <vector>

using namespace zelk;

TEST_CASE("cleared memory is zero up to its edges, and takes none until it is touched") {
  constexpr std::size_t page = 4096;
  constexpr std::size_t edge = 100;
  std::vector<unsigned char> bytes(40 << 20, 1);
  for (const std::size_t size : {std::size_t{0}, std::size_t{10}, bytes.size() - 2 * edge}) {
    std::ranges::fill(bytes, 1);
    clear_memory(bytes.data() + edge, size);
    if (size > page) {
      unsigned char resident = 1;
      const auto middle = reinterpret_cast<std::uintptr_t>(bytes.data() + size / 2) / page * page;
      REQUIRE(mincore(reinterpret_cast<void*>(middle), page, &resident) == 0);
      CHECK((resident & 1) == 0);
    }
    CHECK(std::ranges::count(bytes, 0) == size);
    CHECK(std::ranges::count(bytes.begin() + edge, bytes.begin() + edge + size, 0) == size);
  }
}

TEST_CASE("results that the machine can't hold are refused") {
  CHECK_NOTHROW(require_memory(1e6));
  CHECK_THROWS_AS(require_memory(1e18), std::bad_alloc);
}

/*
 * Checks the memory helpers against the system itself. The clearing is judged by its bytes and by
 * the pages that mincore reports as resident, and the limits by a made-up tree of proc and cgroup
 * files under a temporary root.
 */
#include "utils/memory.hpp"

#include <doctest/doctest.h>
#include <sys/mman.h>

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <fstream>
#include <new>
#include <vector>

#include "tests/folder.hpp"

using namespace zelk;

TEST_CASE("cleared memory is zero up to its edges, and takes none until it is touched") {
  constexpr std::size_t page = 4096;
  // An odd offset at both ends makes the range begin and end inside pages, where the neighbouring
  // bytes must stay as they are.
  constexpr std::size_t edge = 100;
  std::vector<unsigned char> bytes(40 << 20, 1);
  for (const std::size_t size : {std::size_t{0}, std::size_t{10}, bytes.size() - 2 * edge}) {
    // Every byte is set to one again, which also makes the pages resident before they are cleared.
    std::ranges::fill(bytes, 1);
    clear_memory(bytes.data() + edge, size);
    if (size > page) {
      unsigned char resident = 1;
      // Rounded down to the start of a page, since mincore refuses other addresses. This has to
      // come before the counts below, because reading a page can make it resident.
      const auto middle = reinterpret_cast<std::uintptr_t>(bytes.data() + size / 2) / page * page;
      REQUIRE(mincore(reinterpret_cast<void*>(middle), page, &resident) == 0);
      CHECK((resident & 1) == 0);
    }
    // The first count is over the whole buffer and the second over the range: if both equal the
    // size, no zero lies outside it.
    CHECK(std::ranges::count(bytes, 0) == size);
    CHECK(std::ranges::count(bytes.begin() + edge, bytes.begin() + edge + size, 0) == size);
  }
}

TEST_CASE("a value written into memory that stays empty takes a page, where the system gives out huge ones too") {
  constexpr std::size_t size = 16 << 20;
  void* const block = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  REQUIRE(block != MAP_FAILED);
  // Asks for huge pages. With one of 2 MiB, the single write below would make 512 small pages
  // resident instead of one.
  madvise(block, size, MADV_HUGEPAGE);
  clear_memory(block, size, true);
  static_cast<char*>(block)[size / 2] = 1;
  std::vector<unsigned char> resident(size / 4096);
  REQUIRE(mincore(block, size, resident.data()) == 0);
  CHECK(std::ranges::count_if(resident, [](unsigned char page) { return page & 1; }) == 1);
  munmap(block, size);
}

TEST_CASE("the limits of all control groups around the process count") {
  const test::Folder folder;
  const std::filesystem::path root = folder.path;
  const auto write = [&](const char* file, const char* text) {
    std::filesystem::create_directories((root / file).parent_path());
    std::ofstream(root / file) << text;
  };
  // Without any files there is no limit, which is given as infinity.
  CHECK(std::isinf(memory_limit(root)));
  write("proc/self/cgroup", "0::/batch/job\n");
  write("sys/fs/cgroup/batch/job/memory.max", "max\n");
  CHECK(std::isinf(memory_limit(root)));
  write("sys/fs/cgroup/batch/memory.max", "8000000000\n");
  // The job's own group says max, but the one above it holds 8e9. The root's 6e9 is smaller still
  // and then wins.
  CHECK(memory_limit(root) == 8e9);
  write("sys/fs/cgroup/memory.max", "6000000000\n");
  CHECK(memory_limit(root) == 6e9);

  // The older layout, with a line for each controller. The group's own folder doesn't exist here,
  // so the limit has to come from the top of the memory hierarchy.
  write("proc/self/cgroup", "5:cpu:/elsewhere\n4:memory:/docker/a1\n");
  write("sys/fs/cgroup/memory/memory.limit_in_bytes", "4000000000\n");
  CHECK(memory_limit(root) == 4e9);
}

TEST_CASE("results that the machine can't hold are refused") {
  CHECK_NOTHROW(require_memory(1e6));
  CHECK_THROWS_AS(require_memory(1e18), std::bad_alloc);
}

#include "engine/core/parallel.hpp"

#include <doctest/doctest.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <thread>

#include "tests/console.hpp"

using namespace zelk;

TEST_CASE("every index is dealt once, whatever the number of threads") {
  for (const unsigned threads : {0U, 1U, 4U, 64U}) {
    for (const int count : {0, 1, 5, 1000}) {
      std::vector<std::atomic<int>> calls(static_cast<std::size_t>(count));
      ParallelFor(-3, count - 3, [&](int i) { ++calls[static_cast<std::size_t>(i + 3)]; }, threads);
      for (const auto& times : calls) REQUIRE(times == 1);
    }
  }
}

TEST_CASE("a failing index stops the others, and the exception of the lowest one arrives") {
  std::atomic<int> calls = 0;
  const auto f = [&](int i) {
    if (i > 5) throw std::runtime_error("index " + std::to_string(i));
    std::this_thread::sleep_for(std::chrono::microseconds(100));
    if (i == 5) throw std::runtime_error("index 5");
    ++calls;
  };
  CHECK_THROWS_WITH(ParallelFor(0, 100'000, f, 4), "index 5");
  CHECK(calls < 10'000);
}

TEST_CASE("batches are consecutive, and the last one takes the rest") {
  const auto sizes = [](std::size_t indices, unsigned n) {
    std::vector<std::uint64_t> all(indices);
    for (std::size_t i = 0; i < indices; ++i) all[i] = 10 + i;
    std::vector<std::uint64_t> joined;
    std::vector<std::size_t> lengths;
    for (const auto& batch : split_into_batches(all, n)) {
      joined.insert(joined.end(), batch.begin(), batch.end());
      lengths.push_back(batch.size());
    }
    CHECK(joined == all);
    return lengths;
  };
  CHECK(sizes(10, 4) == std::vector<std::size_t>{2, 2, 2, 4});
  CHECK(sizes(3, 8) == std::vector<std::size_t>{1, 1, 1});
  CHECK(sizes(10, 1) == std::vector<std::size_t>{10});
  CHECK(sizes(0, 1) == std::vector<std::size_t>{0});
  CHECK(sizes(0, 4).empty());
}

TEST_CASE("ticks from many threads are all counted") {
  ProgressBar bar(1000, "", true);
  ParallelFor(0, 1000, [&](int) { bar.tick(); }, 8);
  CHECK(bar.count() == 1000);
}

TEST_CASE("a bar writes no more than there is to see") {
  const Captured console(std::cout);
  ProgressBar bar(10'000);
  for (int i = 0; i < 10'000; ++i) bar.tick();
  CHECK(std::ranges::count(console.text(), '\r') == 101);  // 0 to 100 %
}

TEST_CASE("the bar shows the share that is done") {
  const auto drawn = [](std::uint64_t total, int ticks) {
    const Captured console(std::cout);
    ProgressBar bar(total, "label");
    bar.redraw();
    for (int i = 0; i < ticks; ++i) bar.tick();
    return console.text().substr(console.text().rfind('\r'));
  };
  const std::string full = "\r100% [" + std::string(50, '.') + "] label";
  CHECK(drawn(3, 1) == "\r 33% [" + std::string(16, '.') + std::string(34, ' ') + "] label");
  CHECK(drawn(3, 3) == full);
  CHECK(drawn(3, 9) == full);
  CHECK(drawn(0, 0) == full);
}

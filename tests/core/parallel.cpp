/*
 * Checks the parallel loop and the progress bar that its workers share. ParallelFor covers a
 * half-open range and returns only when its workers are done, so results can be read right after
 * it. The bar draws to std::cout, which Captured diverts to look at the text.
 */
#include "engine/core/parallel.hpp"

#include <doctest/doctest.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <thread>

#include "tests/console.hpp"

using namespace zelk;

TEST_CASE("every index is dealt once, whatever the number of threads") {
  // Zero threads must work as well, and so must 64 threads for a single index.
  for (const unsigned threads : {0U, 1U, 4U, 64U}) {
    for (const int count : {0, 1, 5, 1000}) {
      std::vector<std::atomic<int>> calls(static_cast<std::size_t>(count));
      // The range starts below zero, and adding 3 turns an index into a position in calls.
      ParallelFor(-3, count - 3, [&](int i) { ++calls[static_cast<std::size_t>(i + 3)]; }, threads);
      for (const auto& times : calls) REQUIRE(times == 1);
    }
  }
}

TEST_CASE("a failing index stops the others, and the exception of the lowest one arrives") {
  std::atomic<int> calls = 0;
  const auto f = [&](int i) {
    // Higher indices fail at once, while index 5 sleeps first. Its exception may thus be the later
    // one and must still be the one that arrives.
    if (i > 5) throw std::runtime_error("index " + std::to_string(i));
    std::this_thread::sleep_for(std::chrono::microseconds(100));
    if (i == 5) throw std::runtime_error("index 5");
    ++calls;
  };
  CHECK_THROWS_WITH(ParallelFor(0, 100'000, f, 4), "index 5");
  CHECK(calls < 10'000);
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
  // One percent is 100 ticks here, so most ticks draw nothing.
  CHECK(std::ranges::count(console.text(), '\r') == 101);  // 0 to 100 %
}

TEST_CASE("the bar shows the share that is done") {
  const auto drawn = [](std::uint64_t total, int ticks) {
    const Captured console(std::cout);
    ProgressBar bar(total, "label");
    for (int i = 0; i < ticks; ++i) bar.tick();
    // Each drawing starts with a carriage return, so the text from the last one on is what remains
    // visible.
    return console.text().substr(console.text().rfind('\r'));
  };
  const std::string full = "\r100% [" + std::string(50, '.') + "] label";
  // One of three is 33 %, and a third of 50 dots is cut down to 16.
  CHECK(drawn(3, 1) == "\r 33% [" + std::string(16, '.') + std::string(34, ' ') + "] label");
  CHECK(drawn(3, 3) == full);
  // Ticks beyond the total leave the bar full.
  CHECK(drawn(3, 9) == full);
  // A total of zero counts as done, without a division by it.
  CHECK(drawn(0, 1) == full);
}

/*
 * Collects the logs of steps that may run in parallel and joins them into one. Each step fills a
 * Logger of its own and hands it in with its number; finish() then puts the entries in the order
 * of the steps, behind those the collector was built with. It also merges repetitions and cuts
 * long runs of similar entries, closing them with a line that counts the rest.
 */
#include "engine/core/step_logs.hpp"

#include <doctest/doctest.h>

#include <algorithm>
#include <chrono>
#include <thread>

#include "engine/core/parallel.hpp"

using namespace zelk;

namespace {

// Joins message, device and value with slashes, so that a missing field still shows: "before//".
std::vector<std::string> texts(const Logger& log) {
  std::vector<std::string> texts;
  for (const LogEntry& entry : log.entries) texts.push_back(entry.msg + "/" + entry.device + "/" + entry.value);
  return texts;
}

}  // namespace

TEST_CASE("steps speak in their order, whichever thread is first, and after the caller's entries") {
  Logger before;
  before.append("before");
  for (const unsigned threads : {1U, 8U}) {
    StepLogs logs(before);
    ParallelFor(
        0, 20,
        [&](int step) {
          // Steps wait 0, 300 or 600 microseconds in turn, so that with 8 threads they finish out
          // of order.
          std::this_thread::sleep_for(std::chrono::microseconds(step % 3 * 300));
          Logger log;
          log.add_warning("odd", std::to_string(step));
          logs.add(static_cast<std::size_t>(step), std::move(log));
        },
        threads);
    std::vector<std::string> expected{"before//"};
    for (int step = 0; step < 20; ++step) expected.push_back("odd/" + std::to_string(step) + "/");
    CHECK(texts(logs.finish()) == expected);
  }
}

TEST_CASE("a step that hands in no log hides no later ones") {
  StepLogs logs({});
  // Step 3 arrives before step 1, and steps 0 and 2 never arrive.
  for (const std::size_t step : {3, 1}) {
    Logger log;
    log.add_warning("odd", std::to_string(step));
    logs.add(step, std::move(log));
  }
  CHECK(texts(logs.finish()) == std::vector<std::string>{"odd/1/", "odd/3/"});
}

TEST_CASE("what steps repeat is said once, and what they vary a hundred times") {
  StepLogs logs({});
  for (std::size_t step = 0; step < 1000; ++step) {
    Logger log;
    log.add_warning("no rating", "L1");
    log.add_warning("no rating", "L2");
    log.add_error("not solved", "A", std::to_string(step));
    logs.add(step, std::move(log));
  }
  const std::vector<std::string> said = texts(logs.finish());
  // Two warnings are identical in all steps and appear once each. The error differs by its value:
  // 100 are listed, and the closing line counts the other 900.
  REQUIRE(said.size() == 2 + 100 + 1);
  CHECK(said[1] == "no rating/L2/");
  CHECK(said[101] == "not solved/A/99");
  CHECK(said[102] == "Further entries of this kind are not listed: not solved//900");
}

TEST_CASE("a device whose trouble begins late in the year is named, and the log stays short") {
  StepLogs logs({});
  for (std::size_t step = 0; step < 8760; ++step) {
    const std::string t = std::to_string(step);
    Logger log;
    log.add_error("no solution", "north@t=" + t);
    // South first fails at step 5001, long after north has used up its 100 entries, and must still
    // be listed.
    if (step > 5000) log.add_error("no solution", "south@t=" + t);
    log.add_info("status", "t=" + t);
    log.add_info("tried", "combination " + t);
    logs.add(step, std::move(log));
  }
  const std::vector<std::string> said = texts(logs.finish());
  CHECK(std::ranges::contains(said, "no solution/south@t=5001/"));
  // These 1204 entries stand for 30039 that were handed in: three in each of 8760 steps, plus 3759
  // for south.
  CHECK(said.size() == 100 + 1 + 100 + 1000 + 3);
}

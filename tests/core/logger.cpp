/*
 * Checks how log entries are added, merged, filtered and printed. Adding and merging may happen at
 * once from several threads, but entries is read directly only after those threads have ended. A
 * merge appends copies with a new time, and add_divergence keeps only differences above its
 * tolerance.
 */
#include "engine/core/logger.hpp"

#include <doctest/doctest.h>

#include <atomic>
#include <cmath>
#include <locale>
#include <set>
#include <thread>

#include "tests/console.hpp"

using namespace zelk;

TEST_CASE("eight threads add to one logger while others merge it, and nothing is lost") {
  constexpr int threads = 8;
  constexpr int additions = 5000;
  Logger shared;
  Logger merged;
  {
    // The threads are joined where this block ends, which makes the direct reads of entries below
    // possible.
    std::vector<std::jthread> workers;
    for (int t = 0; t < threads; ++t) {
      // t is copied, since the loop changes it while the threads run.
      workers.emplace_back([&, t] {
        for (int i = 0; i < additions; ++i) {
          // Thread and addition together make each entry unique, so the set below finds one that
          // was overwritten by another.
          shared.add_info(std::to_string(t), std::to_string(i));
          // Each thread merges five times, at 0, 1000 and so on to 4000, while the others go on
          // adding.
          if (i % 1000 == 0) merged.merge(shared);
        }
      });
    }
  }
  REQUIRE(shared.entries.size() == threads * additions);
  std::set<std::pair<std::string, std::string>> seen;
  for (const LogEntry& entry : shared.entries) seen.emplace(entry.msg, entry.device);
  CHECK(seen.size() == threads * additions);

  // How much has been merged so far depends on timing, so only the growth by one more merge is
  // checked.
  const std::size_t before = merged.entries.size();
  merged.merge(shared);
  CHECK(merged.entries.size() == before + threads * additions);
}

TEST_CASE("a merged entry carries the time of the merge, and a logger can be merged into itself") {
  Logger log;
  log.entries.emplace_back("long ago", "m", LogSeverity::Error, "d", "v", "e", "c", "p");
  log.debug_entries = {"line"};
  // Source and target are the same list here. The merge must take only the entries present at its
  // start and must not read through iterators that its own appending invalidates.
  log.merge(log);
  REQUIRE(log.entries.size() == 2);
  CHECK(log.entries[0].time == "long ago");
  CHECK(log.entries[1].time.size() == 19);
  CHECK(log.entries[1].to_list_reduced() == std::vector<std::string>{log.entries[1].time, "c", "p", "d", "v", "e"});
  Logger other;
  other.merge(log);
  // Debug lines stay behind in a merge.
  CHECK(other.debug_entries.empty());
}

TEST_CASE("only a true difference is a divergence") {
  struct Comma : std::numpunct<char> {
    char do_decimal_point() const override { return ','; }
  };
  const std::locale before = std::locale::global(std::locale(std::locale(), new Comma));
  Logger log;
  // A difference of 0.2 is within 0.5. In the next line the difference equals the tolerance
  // exactly, which does not count either, and a comparison with NaN is never true.
  log.add_divergence("m", "d", 1.0, 1.2, 0.5);
  log.add_divergence("m", "d", 1.5, 1.0, 0.5);
  log.add_divergence("m", "d", NAN, 1.0, 0.5);
  CHECK_FALSE(log.has_logs());
  log.add_divergence("m", "d", 1.0, 1.2, 0.1);
  REQUIRE(log.has_logs());
  // Six decimals with a point, although the global locale asks for a comma.
  CHECK(log.entries[0].value == "1.000000");
  CHECK(log.entries[0].expected_value == "1.200000");
  std::locale::global(before);
}

TEST_CASE("the log prints one line an entry") {
  Logger log;
  log.entries.emplace_back("T", "m", LogSeverity::Error, "", "", "", "", "");
  const Captured console(std::cout);
  log.print();
  // Empty fields keep their separators, hence the three blanks at the end.
  CHECK(console.text() == "--------------- Logger -----------------------\nT Error: m   \n");
}

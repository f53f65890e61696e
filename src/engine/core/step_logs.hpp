#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "engine/core/logger.hpp"

namespace zelk {

/// Makes one log of what the steps of a study say: in their order, whichever threads they run on.
///
/// A year of trouble has to stay readable. What an earlier step has said word for word is not repeated, and a message
/// that each step tells with values of its own is kept from a hundred steps; of the others their number.
class StepLogs {
 public:
  /// The steps' entries follow those of `before`.
  explicit StepLogs(Logger before) : log_(std::move(before)) {}

  /// Takes what step number `i` of 0, 1, 2 ... says. Every step is handed in once, by any thread.
  void add(std::size_t i, Logger step);

  /// The log, after the last step.
  Logger finish();

 private:
  struct Message {
    std::size_t steps = 0;  // that have told it with something new
    std::size_t last_step = 0;
    std::uint64_t omitted = 0;
  };

  void append(std::vector<LogEntry> entries);

  std::mutex mutex_;
  Logger log_;
  std::size_t next_ = 0;                                // the first step that has not been handed in
  std::map<std::size_t, std::vector<LogEntry>> early_;  // of the steps after it
  std::set<std::vector<std::string>> said_;
  std::map<std::pair<LogSeverity, std::string>, Message> messages_;
};

}  // namespace zelk

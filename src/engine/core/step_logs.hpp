#pragma once

#include <cstdint>
#include <map>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "engine/core/in_order.hpp"
#include "engine/core/logger.hpp"

namespace zelk {

/// Makes one log of what the steps of a study say: in their order, whichever threads they run on.
///
/// A year of trouble has to stay readable. What an earlier step has said word for word is not repeated. A message that
/// each step tells with values of its own is kept from a hundred steps, and from later ones where it names a device for
/// the first time; of the others their number.
class StepLogs {
 public:
  /// The steps' entries follow those of `before`.
  explicit StepLogs(Logger before)
      : log_(std::move(before)), steps_([this](std::vector<LogEntry> entries) { append(std::move(entries)); }) {}

  /// Takes what step number `i` of 0, 1, 2 ... says. A step is handed in once, by any thread.
  void add(std::size_t i, Logger step) { steps_.add(i, std::move(step.entries)); }

  /// The log, after the last step.
  Logger finish();

 private:
  struct Message {
    std::size_t steps = 0;  // that are kept whole
    std::size_t last_step = 0;
    std::set<std::string> devices;
    std::uint64_t omitted = 0;
  };

  void append(std::vector<LogEntry> entries);

  Logger log_;
  std::size_t count_ = 0;  // of the steps that the log holds
  std::set<std::vector<std::string>> said_;
  std::map<std::pair<LogSeverity, std::string>, Message> messages_;
  InOrder<std::vector<LogEntry>> steps_;
};

}  // namespace zelk

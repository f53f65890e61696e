/*
 * Thins out the entries of the steps and joins them to one log. Each batch is one step: exact
 * repeats are dropped first, then each pair of severity and message is held to its limits. What
 * exceeds them is only counted, and `finish` adds those counts as closing entries.
 */
#include "engine/core/step_logs.hpp"

namespace zelk {

namespace {

/// "L1@" of "L1@t=5": a log names the step behind the device, or alone.
std::string without_step(const std::string& device) { return device.substr(0, device.rfind("t=")); }

}  // namespace

void StepLogs::append(std::vector<LogEntry> entries) {
  constexpr std::size_t most_steps = 100;
  constexpr std::size_t most_devices = 1000;  // some studies name combinations of devices, each another one
  ++count_;
  for (LogEntry& entry : entries) {
    std::vector<std::string> words = entry.to_list();
    words.front().clear();  // the time
    if (said_.contains(words)) continue;

    Message& message = messages_[{entry.severity, entry.msg}];
    // Once the set of devices is full, nothing counts as a first mention any more, which bounds
    // its memory.
    const bool is_first_of_device =
        message.devices.size() < most_devices && message.devices.insert(without_step(entry.device)).second;
    // A step already counted for this message keeps its further entries without using up another
    // of the hundred.
    if (message.last_step != count_) {
      if (message.steps < most_steps) {
        ++message.steps;
        message.last_step = count_;
      } else if (!is_first_of_device) {
        ++message.omitted;
        continue;
      }
    }
    // Only kept entries are remembered, so a repeated entry that was left out is counted each
    // time.
    said_.insert(std::move(words));
    log_.entries.push_back(std::move(entry));
  }
}

Logger StepLogs::finish() {
  steps_.finish();
  for (const auto& [key, message] : messages_) {
    const auto& [severity, text] = key;
    if (message.omitted == 0) continue;
    log_.entries.emplace_back("", "Further entries of this kind are not listed: " + text, severity, "",
                              std::to_string(message.omitted), "", "", "");
  }
  return std::move(log_);
}

}  // namespace zelk

#include "engine/core/step_logs.hpp"

namespace zelk {

void StepLogs::append(std::vector<LogEntry> entries) {
  constexpr std::size_t most_steps = 100;
  ++count_;
  for (LogEntry& entry : entries) {
    std::vector<std::string> words = entry.to_list();
    words.front().clear();  // the time
    if (said_.contains(words)) continue;

    Message& message = messages_[{entry.severity, entry.msg}];
    if (message.steps == 0 || message.last_step != count_) {
      if (message.steps == most_steps) {
        ++message.omitted;
        continue;
      }
      ++message.steps;
      message.last_step = count_;
    }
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

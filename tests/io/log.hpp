#pragma once

#include <string>
#include <vector>

#include "engine/core/logger.hpp"

namespace zelk {

/// "message|device" of every entry of one severity.
inline std::vector<std::string> log_of(const Logger& logger, LogSeverity severity) {
  std::vector<std::string> texts;
  for (const LogEntry& entry : logger.entries) {
    if (entry.severity == severity) texts.push_back(entry.msg + "|" + entry.device);
  }
  return texts;
}

}  // namespace zelk

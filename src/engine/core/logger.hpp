#pragma once

#include <map>
#include <string>
#include <tuple>
#include <vector>

#include "engine/core/enumerations.hpp"

namespace zelk {

/// One problem that did not stop the work.
struct LogEntry {
  std::string time;
  std::string msg;
  LogSeverity severity;
  std::string device;
  std::string device_class;
  std::string device_property;
  std::string value;
  std::string expected_value;

  /// An empty time becomes the current local time.
  LogEntry(std::string time, std::string msg, LogSeverity severity, std::string device, std::string value,
           std::string expected_value, std::string device_class, std::string device_property);

  std::vector<std::string> to_list() const;
  std::vector<std::string> to_list_reduced() const;
  std::string toString() const;
};

/// The diagnostics list that readers and studies fill. Any thread may add to it; one mutex serves all loggers.
class Logger {
 public:
  std::vector<LogEntry> entries;
  std::vector<std::string> debug_entries;

  void add_error(std::string msg, std::string device = "", std::string value = "", std::string expected_value = "",
                 std::string device_class = "", std::string comment = "", std::string device_property = "");
  void add_warning(std::string msg, std::string device = "", std::string value = "", std::string expected_value = "",
                   std::string device_class = "", std::string comment = "", std::string device_property = "");
  void add_info(std::string msg, std::string device = "", std::string value = "", std::string expected_value = "",
                std::string device_class = "", std::string comment = "", std::string device_property = "");

  /// Adds an entry when the two numbers differ by more than the tolerance; a NaN never does.
  void add_divergence(std::string msg, std::string device, double value, double expected_value, double tol);

  void append(std::string txt);

  bool has_logs() const;

  using Occurrence = std::tuple<std::string, std::string, std::string, std::string>;
  /// Severity, then message, then (time, device class, device property, device) of each entry.
  std::map<std::string, std::map<std::string, std::vector<Occurrence>>> to_dict() const;

  void print() const;

  /// Adds a copy of every entry of the other logger, stamped with the time of now.
  void merge(const Logger& other);

 private:
  void add(LogSeverity severity, std::string msg, std::string device = "", std::string value = "",
           std::string expected_value = "", std::string device_class = "", std::string device_property = "");
};

}  // namespace zelk

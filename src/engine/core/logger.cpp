/*
 * Collects diagnostic entries from several threads and gives them out as lists, a nested map or
 * console text. The public add methods and append all end in the private add, which stamps the
 * entry with the local time and puts it at the end of the list. Methods that walk the list hold
 * the same mutex, but code that uses the public entries directly gets no such protection.
 */
#include "engine/core/logger.hpp"

#include <cmath>
#include <ctime>
#include <iostream>
#include <mutex>

#include "engine/core/format.hpp"

namespace zelk {

namespace {

// With one mutex for all loggers, merge can hold two of them without a lock order to keep. It is
// not recursive: a method that holds it must not call another that locks.
std::mutex logger_mutex;

/// Readers log thousands of entries a second, and the time of day is slow to find out. A std::string in its place would
/// end the process when a thread has run out of memory before its first entry.
std::string local_time() {
  // Each thread keeps the text of the second it last formatted, so no lock is needed, and further
  // entries within that second only copy it.
  thread_local std::time_t second = -1;
  thread_local char text[sizeof "2000-01-01 00:00:00"];
  const std::time_t now = std::time(nullptr);
  if (now == second) return text;
  std::tm parts{};
  localtime_r(&now, &parts);
  second = now;
  std::strftime(text, sizeof text, "%Y-%m-%d %H:%M:%S", &parts);
  return text;
}

}  // namespace

// In the initializers the names mean the parameters, not the fields. The values come before the
// device class here but after it among the fields, and as all are strings the compiler does not
// notice a swap.
LogEntry::LogEntry(std::string time, std::string msg, LogSeverity severity, std::string device, std::string value,
                   std::string expected_value, std::string device_class, std::string device_property)
    : time(time.empty() ? local_time() : std::move(time)),
      msg(std::move(msg)),
      severity(severity),
      device(std::move(device)),
      device_class(std::move(device_class)),
      device_property(std::move(device_property)),
      value(std::move(value)),
      expected_value(std::move(expected_value)) {}

std::vector<std::string> LogEntry::to_list() const {
  return {time, log_severity_to_text(severity), msg, device_class, device_property, device, value, expected_value};
}

std::vector<std::string> LogEntry::to_list_reduced() const {
  return {time, device_class, device_property, device, value, expected_value};
}

// Leaves out device class and property. Empty fields keep their separators, so an entry with only
// a message ends in three spaces.
std::string LogEntry::toString() const {
  return time + " " + log_severity_to_text(severity) + ": " + msg + " " + device + " " + value + " " + expected_value;
}

void Logger::add(LogSeverity severity, std::string msg, std::string device, std::string value,
                 std::string expected_value, std::string device_class, std::string device_property) {
  // Built before the lock is taken, to hold it briefly. Two threads may therefore append in
  // another order than their times suggest.
  LogEntry entry("", std::move(msg), severity, std::move(device), std::move(value), std::move(expected_value),
                 std::move(device_class), std::move(device_property));
  const std::lock_guard lock(logger_mutex);
  entries.push_back(std::move(entry));
}

// The comment is accepted but not stored; a caller still has to pass it to reach device_property.
void Logger::add_error(std::string msg, std::string device, std::string value, std::string expected_value,
                       std::string device_class, std::string /*comment*/, std::string device_property) {
  add(LogSeverity::Error, std::move(msg), std::move(device), std::move(value), std::move(expected_value),
      std::move(device_class), std::move(device_property));
}

void Logger::add_warning(std::string msg, std::string device, std::string value, std::string expected_value,
                         std::string device_class, std::string /*comment*/, std::string device_property) {
  add(LogSeverity::Warning, std::move(msg), std::move(device), std::move(value), std::move(expected_value),
      std::move(device_class), std::move(device_property));
}

void Logger::add_info(std::string msg, std::string device, std::string value, std::string expected_value,
                      std::string device_class, std::string /*comment*/, std::string device_property) {
  add(LogSeverity::Information, std::move(msg), std::move(device), std::move(value), std::move(expected_value),
      std::move(device_class), std::move(device_property));
}

void Logger::add_divergence(std::string msg, std::string device, double value, double expected_value, double tol) {
  // Written as a negation so that a NaN difference returns too, as between two equal infinities. A
  // difference equal to the tolerance adds nothing: 1.0 against 1.5 with 0.5.
  if (!(std::abs(value - expected_value) > tol)) return;
  add(LogSeverity::Divergence, std::move(msg), std::move(device), zelk::format("{:.6f}", value),
      zelk::format("{:.6f}", expected_value));
}

void Logger::append(std::string txt) { add(LogSeverity::Information, std::move(txt)); }

bool Logger::has_logs() const {
  const std::lock_guard lock(logger_mutex);
  return !entries.empty();
}

std::map<std::string, std::map<std::string, std::vector<Logger::Occurrence>>> Logger::to_dict() const {
  const std::lock_guard lock(logger_mutex);
  std::map<std::string, std::map<std::string, std::vector<Occurrence>>> dict;
  for (const LogEntry& entry : entries) {
    // Entries with the same severity and message share one list, in the order they were added.
    dict[log_severity_to_text(entry.severity)][entry.msg].emplace_back(entry.time, entry.device_class,
                                                                       entry.device_property, entry.device);
  }
  return dict;
}

void Logger::print() const {
  const std::lock_guard lock(logger_mutex);
  std::cout << "--------------- Logger -----------------------\n";
  for (const LogEntry& entry : entries) std::cout << entry.toString() << '\n';
  std::cout.flush();
}

// Copies by position under one lock: others may append to either logger meanwhile, and both may be the same one.
void Logger::merge(const Logger& other) {
  const std::lock_guard lock(logger_mutex);
  // Fixed before the loop, so that merging a logger into itself ends: 3 entries become 6.
  const std::size_t count = other.entries.size();
  entries.reserve(entries.size() + count);
  const std::string now = count > 0 ? local_time() : "";
  for (std::size_t i = 0; i < count; ++i) {
    entries.push_back(other.entries[i]);
    entries.back().time = now;
  }
}

}  // namespace zelk

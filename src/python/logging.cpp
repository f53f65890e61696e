#include "engine/core/logger.hpp"

#include "python/bind.hpp"
#include "python/bindings.hpp"

namespace zelk {

namespace {

void bind_log_entry(py::module_& m) {
  py::class_<LogEntry>(m, "LogEntry", "One problem that did not stop the work, or one remark.")
      .def(py::init<std::string, std::string, LogSeverity, std::string, std::string, std::string, std::string,
                    std::string>(),
           py::arg("time") = "", py::arg("msg") = "", py::arg("severity") = LogSeverity::Information,
           py::arg("device") = "", py::arg("value") = "", py::arg("expected_value") = "", py::arg("device_class") = "",
           py::arg("device_property") = "", "Make an entry. Without a time it is that of now.")
      .def("to_list", &LogEntry::to_list, "Get the list representation of the log entry.")
      .def("to_list_reduced", &LogEntry::to_list_reduced, "Get a reduced list representation of the log entry.")
      .def("toString", &LogEntry::toString, "Get string representation of the log entry.")
      .def_readwrite("time", &LogEntry::time, "Local time of the entry.")
      .def_readwrite("msg", &LogEntry::msg, "What is the matter.")
      .def_readwrite("severity", &LogEntry::severity, "How grave it is.")
      .def_readwrite("device", &LogEntry::device, "Name of the device.")
      .def_readwrite("device_class", &LogEntry::device_class, "Kind of the device, or the document that it is in.")
      .def_readwrite("device_property", &LogEntry::device_property, "Attribute of the device.")
      .def_readwrite("value", &LogEntry::value, "Value that was found.")
      .def_readwrite("expected_value", &LogEntry::expected_value, "Value that was expected, or that is taken instead.");
}

using Adder = void (Logger::*)(std::string msg, std::string device, std::string value, std::string expected_value,
                               std::string device_class, std::string comment, std::string device_property);

void def_add(py::class_<Logger>& cls, const char* name, Adder add, const char* doc) {
  cls.def(name, add, py::arg("msg"), py::arg("device") = "", py::arg("value") = "", py::arg("expected_value") = "",
          py::arg("device_class") = "", py::arg("comment") = "", py::arg("device_property") = "", doc);
}

void bind_logger(py::module_& m) {
  py::class_<Logger> cls(m, "Logger", "List of what readers and studies have to say.");
  cls.def(py::init<>(), "Make an empty log.")
      .def("append", &Logger::append, py::arg("txt"), "Append a log entry.")
      .def("has_logs", &Logger::has_logs, "Check if there are logs.");
  def_add(cls, "add_info", &Logger::add_info, "Add an info log entry.");
  def_add(cls, "add_warning", &Logger::add_warning, "Add a warning log entry.");
  def_add(cls, "add_error", &Logger::add_error, "Add an error log entry.");
  cls.def("add_divergence", &Logger::add_divergence, py::arg("msg"), py::arg("device") = "", py::arg("value") = 0.0,
          py::arg("expected_value") = 0.0, py::arg("tol") = 1e-6, "Add a divergence log entry.")
      .def("to_dict", &Logger::to_dict, "Convert logs to a dictionary.")
      .def("print", &Logger::print, "Print all log entries.")
      // Copies: an entry that refers into the list would hang in the air after the next addition.
      .def_property_readonly(
          "entries", [](const Logger& logger) { return logger.entries; }, "List of entries")
      .def_readonly("debug_entries", &Logger::debug_entries, "List of entries");
}

}  // namespace

void bind_logging(py::module_& m) {
  bind_log_entry(m);
  bind_logger(m);
}

}  // namespace zelk

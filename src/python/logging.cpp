/*
 * Makes the log of readers and studies available in Python, as a list class and the class of its
 * entries. Python code adds entries through the methods of the list, which fill in empty texts for
 * what is left out, and reads them back as copies, as a dictionary or in print. The entry class is
 * registered first, because the list returns entries.
 */
#include "engine/core/logger.hpp"

#include "python/bind.hpp"

namespace zelk {

namespace {

void bind_log_entry(py::module_& m) {
  using E = LogEntry;
  py::class_<E> cls(m, "LogEntry", "One problem that did not stop the work, or one remark.");
  cls.def("to_list", &E::to_list,
          "Time, severity, message, device class, property, device, value and expected value, as text.")
      .def("to_list_reduced", &E::to_list_reduced, "The same without severity and message.")
      .def("toString", &E::toString, "The entry on one line.")
      .def("__repr__", &E::toString)
      .def_readwrite("time", &E::time, "Local time of the entry.")
      .def_readwrite("msg", &E::msg, "What is the matter.")
      .def_readwrite("severity", &E::severity, "How grave it is.")
      .def_readwrite("device", &E::device, "Name of the device.")
      .def_readwrite("device_class", &E::device_class, "Kind of the device, or the document that it is in.")
      .def_readwrite("device_property", &E::device_property, "Attribute of the device.")
      .def_readwrite("value", &E::value, "Value that was found.")
      .def_readwrite("expected_value", &E::expected_value, "Value that was expected, or that is taken instead.");
  // The list gives names without texts. Keep this below the properties of the same names, since
  // the class is handed over together with them.
  const std::string doc = constructor_doc(cls, "Make an entry. Without a time it is that of now.",
                                          {{"time"},
                                           {"msg"},
                                           {"severity"},
                                           {"device"},
                                           {"value"},
                                           {"expected_value"},
                                           {"device_class"},
                                           {"device_property"}});
  // Seven of the eight parameters are strings, so the compiler does not notice two that are
  // swapped. The names must follow the order of the C++ constructor. The default severity is
  // converted to Python while this line runs, so LogSeverity must be known to pybind11 by then.
  cls.def(py::init<std::string, std::string, LogSeverity, std::string, std::string, std::string, std::string,
                   std::string>(),
          py::arg("time") = "", py::arg("msg") = "", py::arg("severity") = LogSeverity::Information,
          py::arg("device") = "", py::arg("value") = "", py::arg("expected_value") = "", py::arg("device_class") = "",
          py::arg("device_property") = "", doc.c_str());
}

using Adder = void (Logger::*)(std::string msg, std::string device, std::string value, std::string expected_value,
                               std::string device_class, std::string comment, std::string device_property);

// The three methods that add entries share one signature, and so one set of names and defaults;
// only `msg` is required. `comment` stands before `device_property`: a sixth argument given by
// position is the comment, and the property is the seventh.
void def_add(py::class_<Logger>& cls, const char* name, Adder add, const char* doc) {
  cls.def(name, add, py::arg("msg"), py::arg("device") = "", py::arg("value") = "", py::arg("expected_value") = "",
          py::arg("device_class") = "", py::arg("comment") = "", py::arg("device_property") = "", doc);
}

// Each read of `entries` copies the whole list. Setting `msg` on an element of it changes the copy
// and not the log, and a loop should read the property once.
void bind_logger(py::module_& m) {
  py::class_<Logger> cls(m, "Logger", "List of what readers and studies have to say.");
  cls.def(py::init<>(), "Make an empty log.")
      .def("append", &Logger::append, py::arg("txt"), "Add a remark.")
      .def("has_logs", &Logger::has_logs, "Whether there are entries.");
  def_add(cls, "add_info", &Logger::add_info, "Add a remark. `comment` is not stored.");
  def_add(cls, "add_warning", &Logger::add_warning, "Add a warning. `comment` is not stored.");
  def_add(cls, "add_error", &Logger::add_error, "Add an error. `comment` is not stored.");
  // Here the two values are numbers and not texts. With the default `tol`, 1.0 against 1.0000005
  // adds nothing, while 1.0 against 1.00001 adds an entry.
  cls.def("add_divergence", &Logger::add_divergence, py::arg("msg"), py::arg("device") = "", py::arg("value") = 0.0,
          py::arg("expected_value") = 0.0, py::arg("tol") = 1e-6,
          "Add an entry if the two values differ by more than `tol`.")
      .def("to_dict", &Logger::to_dict,
           "By severity and message: time, device class, property and device of each entry.")
      .def("print", &Logger::print, "Print all log entries.")
      // Copies: an entry that refers into the list would hang in the air after the next addition.
      .def_property_readonly(
          "entries", [](const Logger& logger) { return logger.entries; }, "Copies of the entries, in their order.")
      .def_readonly("debug_entries", &Logger::debug_entries, "Empty: kept for scripts that read it.");
}

}  // namespace

// pybind11 writes a signature when a method is defined, and can name LogEntry in that of `entries`
// only if the class is registered by then.
void bind_logging(py::module_& m) {
  bind_log_entry(m);
  bind_logger(m);
}

}  // namespace zelk

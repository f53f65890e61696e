// pybind11 leaves the functions behind a property without a name. An error would speak of "(): incompatible function
// arguments", or of the property ''.

#include <cstring>

#include "python/bind.hpp"

namespace zelk {

namespace {

void set_name(py::handle accessor, const std::string& name) {
  const py::handle function = py::detail::get_function(accessor);
  if (!function || !PyCFunction_Check(function.ptr())) return;
  py::detail::function_record* record =
      py::detail::function_record_ptr_from_PyObject(PyCFunction_GET_SELF(function.ptr()));
  if (!record) return;
  std::free(const_cast<char*>(record->name));
  record->name = strdup(name.c_str());  // the record frees it
}

}  // namespace

void name_properties(py::module_& m) {
  for (const auto& [_, member] : m.attr("__dict__").cast<py::dict>()) {
    if (!py::isinstance<py::type>(member)) continue;
    for (const auto& [name, property] : py::dict(member.attr("__dict__"))) {
      if (!PyObject_TypeCheck(property.ptr(), &PyProperty_Type)) continue;
      property.attr("__name__") = name;
      for (const char* accessor : {"fget", "fset"}) set_name(property.attr(accessor), name.cast<std::string>());
    }
  }
}

}  // namespace zelk

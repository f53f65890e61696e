// What pybind11 does badly when Python calls something. Where an object doesn't hold what belongs there, it hands the
// engine memory that holds nothing, or throws through Python's own C functions, which ends the process. Where an
// argument has a name that the function doesn't know, it answers with a page of signatures.

#include <algorithm>
#include <ranges>

#include "python/bind.hpp"

namespace zelk {

namespace {

using FunctionRecord = py::detail::function_record;

/// A Python class that derives from one of the module's may use its object before it has called super().__init__(). The
/// memory for what the object holds is allocated then, and that is where it is refused.
void* refuse(std::size_t /*size*/) {
  throw py::type_error("The object is not initialised: call super().__init__() before using it");
}

ternaryfunc pybind11_make = nullptr;

/// Makes an object of a class. Python calls the common base of all classes by itself, which has nothing to hold, to
/// pickle an object by the oldest protocols.
PyObject* make(PyObject* cls, PyObject* args, PyObject* kwargs) {
  if (!py::detail::all_type_info(reinterpret_cast<PyTypeObject*>(cls)).empty()) return pybind11_make(cls, args, kwargs);
  PyErr_SetString(PyExc_TypeError, "cannot pickle this object by protocol 0 or 1");
  return nullptr;
}

FunctionRecord* record_of(PyObject* function) { return py::detail::function_record_ptr_from_PyObject(function); }

bool knows(const FunctionRecord* overload, PyObject* name) {
  return overload->has_kwargs ||
         std::ranges::any_of(overload->args, [name](const py::detail::argument_record& argument) {
           return argument.name && PyUnicode_EqualToUTF8(name, argument.name);
         });
}

/// Replaces the exception of a call that has an argument too many or too few by one that names it. `names` are those of
/// the arguments behind the first `count`. While an exception is set, Python's functions can't be called.
void tell_argument(const FunctionRecord& function, Py_ssize_t count, const std::vector<PyObject*>& names) {
  for (PyObject* name : names) {
    const FunctionRecord* overload = &function;
    while (overload && !knows(overload, name)) overload = overload->next;
    if (!overload) return (void)PyErr_Format(PyExc_TypeError, "%s() has no argument '%U'", function.name, name);
  }
  if (function.next) return;
  for (const py::detail::argument_record& argument : function.args | std::views::drop(count)) {
    const auto is_given = [&](PyObject* name) { return PyUnicode_EqualToUTF8(name, argument.name); };
    if (!argument.name || argument.value || std::ranges::any_of(names, is_given)) continue;
    return (void)PyErr_Format(PyExc_TypeError, "%s() needs the argument '%s'", function.name, argument.name);
  }
}

PyCFunctionFastWithKeywords pybind11_call = nullptr;  // the same for all functions

PyObject* call(PyObject* function, PyObject* const* args, Py_ssize_t count, PyObject* names) {
  try {
    PyObject* result = pybind11_call(function, args, count, names);
    if (!result) {
      PyObject** const first = names ? &PyTuple_GET_ITEM(names, 0) : nullptr;
      tell_argument(*record_of(function), count, {first, first + (names ? PyTuple_GET_SIZE(names) : 0)});
    }
    return result;
  } catch (const std::exception&) {
    PyErr_SetString(PyExc_TypeError, "This is not the constructor of the object's class: call super().__init__()");
    return nullptr;
  }
}

void guard(py::handle member) {
  const py::handle function = py::detail::get_function(member);
  if (!function || !PyCFunction_Check(function.ptr())) return;
  PyObject* const self = PyCFunction_GET_SELF(function.ptr());
  FunctionRecord* record = self ? record_of(self) : nullptr;
  if (!record) return;
  PyMethodDef& definition = *reinterpret_cast<PyCFunctionObject*>(function.ptr())->m_ml;
  const auto before = reinterpret_cast<PyCFunctionFastWithKeywords>(reinterpret_cast<void (*)()>(definition.ml_meth));
  if (before != call) pybind11_call = before;  // an alias has been here already
  definition.ml_meth = reinterpret_cast<PyCFunction>(reinterpret_cast<void (*)()>(call));
  // Methods without named arguments would take None for their object.
  for (; record; record = record->next) {
    if (!record->is_method || !record->args.empty()) continue;
    record->args.emplace_back(nullptr, nullptr, py::handle(), /*convert=*/true, /*none=*/false);
  }
}

void guard_class(py::handle cls) {
  for (py::detail::type_info* type : py::detail::all_type_info(reinterpret_cast<PyTypeObject*>(cls.ptr()))) {
    type->operator_new = refuse;
  }
  for (const auto& [_, member] : py::dict(cls.attr("__dict__"))) {
    guard(member);
    if (!PyObject_TypeCheck(member.ptr(), &PyProperty_Type)) continue;
    for (const char* accessor : {"fget", "fset"}) guard(member.attr(accessor));
  }
}

}  // namespace

void guard_calls(py::module_& m) {
  for (const auto& [_, member] : m.attr("__dict__").cast<py::dict>()) {
    py::isinstance<py::type>(member) ? guard_class(member) : guard(member);
  }
  pybind11_make = std::exchange(py::detail::get_internals().default_metaclass->tp_call, make);
}

}  // namespace zelk

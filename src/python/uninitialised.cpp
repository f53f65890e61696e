// A Python class that derives from one of the module's may use its object before it has called super().__init__().
// pybind11 would hand the engine memory that holds nothing yet; the allocation of that memory is where it is refused.

#include "python/bind.hpp"
#include "python/bindings.hpp"

namespace zelk {

namespace {

void* refuse(std::size_t /*size*/) {
  throw py::type_error("The object is not initialised: call super().__init__() before using it");
}

}  // namespace

void refuse_uninitialised_objects(py::module_& m) {
  for (const auto& [name, member] : m.attr("__dict__").cast<py::dict>()) {
    if (!py::isinstance<py::type>(member)) continue;
    for (py::detail::type_info* type : py::detail::all_type_info(reinterpret_cast<PyTypeObject*>(member.ptr()))) {
      type->operator_new = refuse;
    }
  }
}

}  // namespace zelk

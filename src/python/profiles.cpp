/*
 * Gives Python the engine's containers for values that change over the time steps. Two templates
 * describe the sparse array and the series once, and bind_profiles instantiates both for the same
 * nine value types, with a suffix that tells the Python classes apart. A series hands out its
 * sparse array as an object, so the two classes of a value type belong together. Nothing is
 * calculated here: the methods and properties lead straight to C++ members.
 */
#include "engine/core/profile.hpp"

#include "engine/devices/bus.hpp"
#include "engine/lp/coefficient_map.hpp"
#include "python/bind.hpp"

namespace zelk {

namespace {

// pybind11 converts arguments before it calls a member. A negative n doesn't fit std::size_t, so
// it ends in a TypeError and the constructor never runs.
template <typename T>
void bind_sparse_array(py::module_& m, const std::string& suffix) {
  using Array = SparseArray<T>;
  device_class<Array>(m, ("SpaseArray" + suffix).c_str(),  // Promise: this name
                      "A default value, and the steps that differ from it.")
      .def(py::init<std::size_t, T>(), py::arg("n"), py::arg("default_value"),
           "Make an array that is the default at n steps.")
      .def("__len__", &Array::size, "Number of steps.")
      .def("size", &Array::size, "Number of steps.")
      .def("fill", &Array::fill, py::arg("value"), "Set every step to one value.")
      .def("init", &Array::init, py::arg("size"), py::arg("default_value"), py::arg("data"),
           "Replace everything; *data* maps steps to values.")
      .def("set", &Array::set, py::arg("index"), py::arg("value"), "Set the value of a step.")
      .def("get", &Array::get, py::arg("index"), "Get the value of a step. Beyond the last one it is the default.")
      .def("resize", &Array::resize, py::arg("newSize"), "Change the number of steps; new ones are the default.")
      .def("to_list", &Array::to_list, "Get the value of every step.")
      .def_property_readonly("sparsity", &Array::sparsity, "Share of the steps that are the default (0-1).")
      .def_property_readonly("data", &Array::data, "Copy of the values that differ from the default, by step.")
      .def_property_readonly("default_value", &Array::default_value, "Value of all other steps.");
}

template <typename T>
void bind_profile(py::module_& m, const std::string& suffix) {
  using Series = Profile<T>;
  // arr stands before pos_only, so init_dense(values) works and init_dense(arr=values) is a
  // TypeError. The threshold counts when init_dense runs, so set it first: at 0.9 a list with 95
  // of 100 steps equal stays sparse, and one with 50 becomes dense.
  device_class<Series>(m, ("Profile" + suffix).c_str(), R"(Series of a device's attribute: one value a time step.

It is kept sparse, as a default and the steps that differ, or dense, as a value for every step. Beyond its last step a
sparse series holds its default, and a dense one has no value.)")
      .def(py::init<std::size_t, T, bool>(), py::arg("n"), py::arg("defaultVal"), py::arg("is_sparse"),
           "Make a series that is the default at n steps.")
      .def("init_dense", &Series::init_dense, py::arg("arr"), py::pos_only(),
           "Take a value for every step from a list.")
      .def("init_sparse", &Series::init_sparse, py::arg("default_value"), py::arg("data"),
           "Take a default, and the steps that differ from a dictionary.")
      .def_property_readonly("dense_array", &Series::dense_array,
                             "The values of a dense series; of a sparse one nothing.")
      .def_property_readonly("sparse_array", &Series::sparse_array,
                             "The sparse form itself: changing it changes the series.")
      .def_property_readonly("is_sparse", &Series::is_sparse, "Whether the series is kept sparse.")
      .def_property("sparsity_threshold", &Series::sparsity_threshold, &Series::set_sparsity_threshold,
                    "Share of equal steps (0-1) above which `init_dense` keeps the series sparse.")
      .def("__len__", &Series::size, "Number of steps.")
      .def("size", &Series::size, "Number of steps.")
      .def("fill", &Series::fill, py::arg("value"), "Set every step to one value.")
      .def("set", &Series::set, py::arg("index"), py::arg("value"), "Set the value of a step.")
      .def("get", &Series::get, py::arg("index"), "Get the value of a step.")
      .def("to_list", &Series::to_list, "Get the value of every step.");
}

}  // namespace

void bind_profiles(py::module_& m) {
  // Python holds it and hands it back, no more.
  device_class<CoefficientMap>(m, "HashMapsize_t_double", "Coefficients of a linear expression by variable.");

  // The arrays come before the series. pybind11 writes a signature when it binds a method, and a
  // class that isn't registered by then appears in the help under its C++ name.
  bind_sparse_array<double>(m, "double");
  bind_sparse_array<bool>(m, "bool");
  bind_sparse_array<std::int64_t>(m, "int");
  bind_sparse_array<std::uint64_t>(m, "uint");
  // An empty shared_ptr reaches Python as None, so a step can be without a bus.
  bind_sparse_array<std::shared_ptr<Bus>>(m, "Bus");
  bind_sparse_array<TapModuleControl>(m, "TapModuleControl");
  bind_sparse_array<TapPhaseControl>(m, "TapPhaseControl");
  bind_sparse_array<ConverterControlType>(m, "ConverterControlType");
  bind_sparse_array<std::shared_ptr<PhysicalDevice>>(m, "PhysicalDevicePtr");

  // Types and suffixes repeat the list above. Without its SparseArray<T> a series would still
  // bind, but reading its sparse_array would raise a TypeError.
  bind_profile<double>(m, "double");
  bind_profile<bool>(m, "bool");
  bind_profile<std::int64_t>(m, "int");
  bind_profile<std::uint64_t>(m, "uint");
  bind_profile<std::shared_ptr<Bus>>(m, "Bus");
  bind_profile<TapModuleControl>(m, "TapModuleControl");
  bind_profile<TapPhaseControl>(m, "TapPhaseControl");
  bind_profile<ConverterControlType>(m, "ConverterControlType");
  bind_profile<std::shared_ptr<PhysicalDevice>>(m, "PhysicalDevicePtr");
}

}  // namespace zelk

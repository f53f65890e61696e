#include "engine/core/profile.hpp"

#include "engine/devices/bus.hpp"
#include "engine/lp/coefficient_map.hpp"
#include "python/bind.hpp"
#include "python/bindings.hpp"

namespace zelk {

namespace {

template <typename T>
void bind_sparse_array(py::module_& m, const std::string& suffix) {
  using Array = SparseArray<T>;
  device_class<Array>(m, ("SpaseArray" + suffix).c_str())
      .def(py::init<std::size_t, T>(), py::arg("n"), py::arg("default_value"))
      .def("__len__", &Array::size)
      .def("size", &Array::size)
      .def("fill", &Array::fill, py::arg("value"))
      .def("init", &Array::init, py::arg("size"), py::arg("default_value"), py::arg("data"))
      .def("set", &Array::set, py::arg("index"), py::arg("value"))
      .def("get", &Array::get, py::arg("index"))
      .def("resize", &Array::resize, py::arg("newSize"))
      .def("to_list", &Array::to_list)
      .def_property_readonly("sparsity", &Array::sparsity)
      .def_property_readonly("data", &Array::data)
      .def_property_readonly("default_value", &Array::default_value);
}

template <typename T>
void bind_profile(py::module_& m, const std::string& suffix) {
  using Series = Profile<T>;
  device_class<Series>(m, ("Profile" + suffix).c_str())
      .def(py::init<std::size_t, T, bool>(), py::arg("n"), py::arg("defaultVal"), py::arg("is_sparse"))
      .def("init_dense", &Series::init_dense)
      .def("init_sparse", &Series::init_sparse, py::arg("default_value"), py::arg("data"))
      .def_property_readonly("dense_array", &Series::dense_array)
      .def_property_readonly("sparse_array", &Series::sparse_array)
      .def_property_readonly("is_sparse", &Series::is_sparse)
      .def_property("sparsity_threshold", &Series::sparsity_threshold, &Series::set_sparsity_threshold)
      .def("__len__", &Series::size)
      .def("size", &Series::size)
      .def("fill", &Series::fill, py::arg("value"))
      .def("set", &Series::set, py::arg("index"), py::arg("value"))
      .def("get", &Series::get, py::arg("index"))
      .def("to_list", &Series::to_list);
}

}  // namespace

void bind_profiles(py::module_& m) {
  device_class<CoefficientMap>(m, "HashMapsize_t_double");  // Python holds it and hands it back, no more

  bind_sparse_array<double>(m, "double");
  bind_sparse_array<bool>(m, "bool");
  bind_sparse_array<std::int64_t>(m, "int");
  bind_sparse_array<std::uint64_t>(m, "uint");
  bind_sparse_array<std::shared_ptr<Bus>>(m, "Bus");
  bind_sparse_array<TapModuleControl>(m, "TapModuleControl");
  bind_sparse_array<TapPhaseControl>(m, "TapPhaseControl");
  bind_sparse_array<ConverterControlType>(m, "ConverterControlType");
  bind_sparse_array<std::shared_ptr<PhysicalDevice>>(m, "PhysicalDevicePtr");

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

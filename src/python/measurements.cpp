#include "engine/devices/measurements.hpp"

#include "python/bind.hpp"
#include "python/bindings.hpp"

namespace zelk {

namespace {

void bind_template(py::module_& m) {
  auto cls = device_class<MeasurementTemplate, PointerDeviceParent>(m, "MeasurementTemplate");
  cls.def(py::init<std::size_t, double, double, const std::shared_ptr<EditableDevice>&, std::string, const std::string&,
                   DeviceType>(),
          py::arg("nt") = 1, py::arg("value") = 0.0, py::arg("uncertainty") = 0.0, py::arg("api_obj") = py::none(),
          py::arg("name") = "", py::arg("idtag") = "", py::arg("device_type") = DeviceType::PiMeasurementDevice)
      .def_readwrite("value", &MeasurementTemplate::value_prof)
      .def_readwrite("value_prof", &MeasurementTemplate::value_prof)
      .def_readwrite("sigma", &MeasurementTemplate::sigma_prof)
      .def_readwrite("sigma_prof", &MeasurementTemplate::sigma_prof)
      .def("get_value_pu_at", &MeasurementTemplate::get_value_pu_at, py::arg("t"), py::arg("Sbase"))
      .def("get_standard_deviation_pu_at", &MeasurementTemplate::get_standard_deviation_pu_at, py::arg("t"),
           py::arg("Sbase"));
  def_fill(cls, "set_value_val", &MeasurementTemplate::value_prof);
  def_get_at(cls, "get_value_at", &MeasurementTemplate::value_prof);
  def_fill(cls, "set_sigma_val", &MeasurementTemplate::sigma_prof);
  def_get_at(cls, "get_sigma_at", &MeasurementTemplate::sigma_prof);
}

template <typename Kind>
void bind_kind(py::module_& m, const char* name) {
  device_class<Kind, MeasurementTemplate>(m, name).def(
      py::init<std::size_t, double, double, const std::shared_ptr<EditableDevice>&, std::string, const std::string&>(),
      py::arg("nt") = 1, py::arg("value") = 0.0, py::arg("uncertainty") = 0.0, py::arg("api_obj") = py::none(),
      py::arg("name") = "", py::arg("idtag") = "");
}

}  // namespace

void bind_measurements(py::module_& m) {
  bind_template(m);
  bind_kind<PiMeasurement>(m, "PiMeasurement");
  bind_kind<QiMeasurement>(m, "QiMeasurement");
  bind_kind<PgMeasurement>(m, "PgMeasurement");
  bind_kind<QgMeasurement>(m, "QgMeasurement");
  bind_kind<PfMeasurement>(m, "PfMeasurement");
  bind_kind<QfMeasurement>(m, "QfMeasurement");
  bind_kind<PtMeasurement>(m, "PtMeasurement");
  bind_kind<QtMeasurement>(m, "QtMeasurement");
  bind_kind<VmMeasurement>(m, "VmMeasurement");
  bind_kind<VaMeasurement>(m, "VaMeasurement");
  bind_kind<IfMeasurement>(m, "IfMeasurement");
  bind_kind<ItMeasurement>(m, "ItMeasurement");
}

}  // namespace zelk

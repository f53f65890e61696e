/*
 * Completes the Python classes of measurements with properties, per-unit getters, fill functions
 * and constructors. The template carries what the kinds have in common, the value and its standard
 * deviation, and its constructor takes a device type as well; for the kinds, a constructor without
 * it is all that is added here. The classes come from `declared`, so the module that the entry
 * function gets goes unused.
 */
#include "engine/devices/measurements.hpp"

#include "python/bind.hpp"

namespace zelk {

namespace {

void bind_template() {
  auto cls = declared<MeasurementTemplate>();
  // Two names reach one field, so setting `value` from Python changes `value_prof` too. The same
  // holds for `sigma` and `sigma_prof`.
  cls.def_readwrite("value", &MeasurementTemplate::value_prof, "Measured value, in the unit of its class.")
      .def_readwrite("value_prof", &MeasurementTemplate::value_prof, "Alias for value.")
      .def_readwrite("sigma", &MeasurementTemplate::sigma_prof, "Standard deviation of the value, in the same unit.")
      .def_readwrite("sigma_prof", &MeasurementTemplate::sigma_prof, "Alias for sigma.")
      .def("get_value_pu_at", &MeasurementTemplate::get_value_pu_at, py::arg("t"), py::arg("Sbase"),
           "Get the value of a step, a power, per unit.\n\n:param t: Time step.\n:param Sbase: Base power (MVA).")
      .def("get_standard_deviation_pu_at", &MeasurementTemplate::get_standard_deviation_pu_at, py::arg("t"),
           py::arg("Sbase"),
           "Get the standard deviation of a step, of a power, per unit.\n\n:param t: Time step.\n:param Sbase: Base "
           "power (MVA).");
  def_fill(cls, "set_value_val", &MeasurementTemplate::value_prof);
  def_get_at(cls, "get_value_at", &MeasurementTemplate::value_prof);
  def_fill(cls, "set_sigma_val", &MeasurementTemplate::sigma_prof);
  def_get_at(cls, "get_sigma_at", &MeasurementTemplate::sigma_prof);
  // None for `api_obj` arrives as an empty pointer. The pairs in the text tie an argument to a
  // property of another name, such as `uncertainty` to `sigma`.
  cls.def(
      py::init<std::size_t, double, double, const std::shared_ptr<EditableDevice>&, std::string, const std::string&,
               DeviceType>(),
      py::arg("nt") = 1, py::arg("value") = 0.0, py::arg("uncertainty") = 0.0, py::arg("api_obj") = py::none(),
      py::arg("name") = "", py::arg("idtag") = "", py::arg("device_type") = DeviceType::PiMeasurementDevice,
      constructor_doc(
          cls, "Constructor for a measurement.",
          {{"nt"}, {"value"}, {"uncertainty", "sigma"}, {"api_obj", "device"}, {"name"}, {"idtag"}, {"device_type"}})
          .c_str());
}

// A kind must have a constructor with just these six arguments; the device type is not among them.
template <typename Kind>
void bind_kind() {
  auto cls = declared<Kind>();
  cls.def(
      py::init<std::size_t, double, double, const std::shared_ptr<EditableDevice>&, std::string, const std::string&>(),
      py::arg("nt") = 1, py::arg("value") = 0.0, py::arg("uncertainty") = 0.0, py::arg("api_obj") = py::none(),
      py::arg("name") = "", py::arg("idtag") = "",
      constructor_doc(cls, "Constructor for a measurement.",
                      {{"nt"}, {"value"}, {"uncertainty", "sigma"}, {"api_obj", "device"}, {"name"}, {"idtag"}})
          .c_str());
}

}  // namespace

void bind_measurements(py::module_&) {
  // The template comes first: it defines `value` and `sigma`, which the constructor texts of the
  // kinds name.
  bind_template();
  bind_kind<PiMeasurement>();
  bind_kind<QiMeasurement>();
  bind_kind<PgMeasurement>();
  bind_kind<QgMeasurement>();
  bind_kind<PfMeasurement>();
  bind_kind<QfMeasurement>();
  bind_kind<PtMeasurement>();
  bind_kind<QtMeasurement>();
  bind_kind<VmMeasurement>();
  bind_kind<VaMeasurement>();
  bind_kind<IfMeasurement>();
  bind_kind<ItMeasurement>();
}

}  // namespace zelk

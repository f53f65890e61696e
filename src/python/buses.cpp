#include "engine/devices/bus.hpp"

#include "engine/devices/substation.hpp"
#include "python/bind.hpp"
#include "python/bindings.hpp"

namespace zelk {

namespace {

void bind_substation() {
  auto cls = declared<Substation>();
  cls.def(py::init<std::size_t, std::string, const std::string&, std::string>(), py::arg("nt"), py::arg("name") = "",
          py::arg("idtag") = "", py::arg("code") = "",
          "Constructor for Substation.\n\n:param nt: Number of timesteps\n:param name: Name of the substation\n:param "
          "idtag: ID tag for the substation\n:param code: Code for the substation");
  def_member(cls, "area", &Substation::area, "The associated area.", "area");
  def_member(cls, "zone", &Substation::zone, "The associated zone.", "zone");
  def_member(cls, "country", &Substation::country, "The associated country.", "country");
  def_member(cls, "community", &Substation::community, "The associated community.", "community");
  def_member(cls, "region", &Substation::region, "The associated region.", "region");
  def_member(cls, "municipality", &Substation::municipality, "The associated municipality.", "municipality");
  def_member(cls, "irradiation", &Substation::irradiation, "The irradiation profile.", "irradiation profile");
  def_member(cls, "temperature", &Substation::temperature, "The temperature profile.", "temperature profile");
  def_member(cls, "wind_speed", &Substation::wind_speed, "The wind speed profile.", "wind speed profile");
  def_member(cls, "terrain_roughness", &Substation::terrain_roughness, "The terrain roughness value.",
             "terrain roughness");
}

void bind_voltage_levels() {
  auto level = declared<VoltageLevel>();
  level.def(py::init<std::string, const std::string&, std::string, double, std::shared_ptr<Substation>>(),
            py::arg("name") = "VoltageLevel", py::arg("idtag") = "", py::arg("code") = "", py::arg("Vnom") = 1.0,
            py::arg("substation") = py::none(),
            "Constructor for VoltageLevel.\n\n:param name: Name of the voltage level\n:param idtag: ID tag for the "
            "voltage level\n:param code: Code for the voltage level\n:param Vnom: Nominal voltage\n:param substation: "
            "Associated substation");
  def_member(level, "Vnom", &VoltageLevel::Vnom, "Nominal voltage of the voltage level.", "nominal voltage");
  def_member(level, "substation", &VoltageLevel::substation, "Associated substation.", "associated substation");

  declared<VoltageLevelTemplate>()
      .def(py::init<std::string, std::string, const std::string&, DeviceType, double, int>(), py::arg("name") = "",
           py::arg("code") = "", py::arg("idtag") = "", py::arg("device_type") = DeviceType::GenericArea,
           py::arg("voltage") = 10.0, py::arg("n_bays") = 1,
           "Constructor for VoltageLevelTemplate.\n\n:param name: Name of the template\n:param code: Code for the "
           "template\n:param idtag: ID tag for the template\n:param device_type: Device type\n:param voltage: Nominal "
           "voltage (kV)\n:param n_bays: Number of bays")
      .def_readwrite("voltage", &VoltageLevelTemplate::voltage, "Nominal voltage (kV).")
      .def_readwrite("n_bays", &VoltageLevelTemplate::n_bays, "Number of bays.")
      .def_readwrite("add_disconnectors", &VoltageLevelTemplate::add_disconnectors,
                     "Whether each bay has disconnectors.");
}

void bind_bus() {
  auto cls = declared<Bus>();
  def_init(
      cls, "Constructor for Bus.", optional(&BusArgs::nt, "nt", "Number of time steps"),
      optional(&BusArgs::name, "name", "Name of the bus"), optional(&BusArgs::idtag, "idtag", "ID tag for the bus"),
      optional(&BusArgs::code, "code", "Code for the bus"), optional(&BusArgs::Vnom, "Vnom", "Nominal voltage"),
      optional(&BusArgs::vmin, "vmin", "Minimum voltage"), optional(&BusArgs::vmax, "vmax", "Maximum voltage"),
      optional(&BusArgs::angle_min, "angle_min", "Minimum angle"),
      optional(&BusArgs::angle_max, "angle_max", "Maximum angle"),
      optional(&BusArgs::r_fault, "r_fault", "Fault resistance"),
      optional(&BusArgs::x_fault, "x_fault", "Fault reactance"), optional(&BusArgs::xpos, "xpos", "X position"),
      optional(&BusArgs::ypos, "ypos", "Y position"), optional(&BusArgs::height, "height", "Height of the bus"),
      optional(&BusArgs::width, "width", "Width of the bus"),
      optional(&BusArgs::active_default, "active_default", "Default active state"),
      optional(&BusArgs::is_slack, "is_slack", "Whether the bus is slack"),
      optional(&BusArgs::is_dc, "is_dc", "Whether the bus is DC"),
      optional(&BusArgs::is_internal, "is_internal", "Whether the bus is internal"),
      optional(&BusArgs::area, "area", "Associated area"), optional(&BusArgs::zone, "zone", "Associated zone"),
      optional(&BusArgs::substation, "substation", "Associated substation"),
      optional(&BusArgs::voltage_level, "voltage_level", "Associated voltage level"),
      optional(&BusArgs::country, "country", "Associated country"),
      optional(&BusArgs::longitude, "longitude", "Longitude"), optional(&BusArgs::latitude, "latitude", "Latitude"),
      optional(&BusArgs::Vm0, "Vm0", "Initial voltage magnitude"),
      optional(&BusArgs::Va0, "Va0", "Initial voltage angle"));
  cls.def_readwrite("active", &Bus::active, "Active state.")
      .def_readwrite("Vnom", &Bus::Vnom, "Nominal voltage.")
      .def_readwrite("vmin", &Bus::vmin, "Minimum voltage.")
      .def_readwrite("vmax", &Bus::vmax, "Maximum voltage.")
      .def_readwrite("Vm0", &Bus::Vm0, "Initial voltage magnitude profile.")
      .def_readwrite("Va0", &Bus::Va0, "Initial voltage angle profile.")
      .def_readwrite("angle_min", &Bus::angle_min, "Minimum angle.")
      .def_readwrite("angle_max", &Bus::angle_max, "Maximum angle.")
      .def_readwrite("angle_cost", &Bus::angle_cost, "Cost of angle deviation.")
      .def_readwrite("Qmin_sum", &Bus::Qmin_sum, "Sum of minimum reactive power.")
      .def_readwrite("Qmax_sum", &Bus::Qmax_sum, "Sum of maximum reactive power.")
      .def_readwrite("r_fault", &Bus::r_fault, "Fault resistance.")
      .def_readwrite("x_fault", &Bus::x_fault, "Fault reactance.")
      .def_readwrite("longitude", &Bus::longitude, "Longitude of the bus.")
      .def_readwrite("latitude", &Bus::latitude, "Latitude of the bus.")
      .def_readwrite("x", &Bus::x, "X position.")
      .def_readwrite("y", &Bus::y, "Y position.")
      .def_readwrite("h", &Bus::h, "Height of the bus.")
      .def_readwrite("w", &Bus::w, "Width of the bus.")
      .def_readwrite("country", &Bus::country, "Associated country.")
      .def_readwrite("area", &Bus::area, "Associated area.")
      .def_readwrite("zone", &Bus::zone, "Associated zone.")
      .def_readwrite("substation", &Bus::substation, "Associated substation.")
      .def_readwrite("voltage_level", &Bus::voltage_level, "Associated voltage level.")
      .def_readwrite("type", &Bus::type, "Bus type.")
      .def_readwrite("is_slack", &Bus::is_slack, "Slack-bus profile.")
      .def_readwrite("is_dc", &Bus::is_dc, "Whether the bus is DC.")
      .def_readwrite("is_internal", &Bus::is_internal, "Whether the bus is internal.")
      .def("get_voltage_guess", &Bus::get_voltage_guess, py::arg("use_stored_guess") = false, py::arg("t_idx") = 0,
           "Get the voltage guess.\n\n:param use_stored_guess: Whether to use the stored guess.\n:param t_idx: Time "
           "index to read from the profiles.\n:return: Complex voltage guess.")
      .def(
          "set_active_val", [](Bus& bus, bool val) { bus.active.fill(val); }, py::arg("val"), py::pos_only(),
          "set all the active profile values");
  def_fill(cls, "set_vm0_val", &Bus::Vm0, "set all the Vm0 profile values");
  def_fill(cls, "set_va0_val", &Bus::Va0, "set all the Va0 profile values");
  def_fill(cls, "set_is_slack_val", &Bus::is_slack, "set all the is_slack profile values");
}

void bind_bus_bar() {
  declared<BusBar>()
      .def(py::init<std::string, const std::string&, std::string>(), py::arg("name") = "", py::arg("idtag") = "",
           py::arg("code") = "",
           "Constructor for BusBar.\n\n:param name: Name of the bar\n:param idtag: ID tag for the bar\n:param code: "
           "Code "
           "for the bar")
      .def_readwrite("voltage_level", &BusBar::voltage_level, "Associated voltage level.")
      .def_readwrite("bus", &BusBar::bus, "Associated bus.");
}

}  // namespace

void bind_buses() {
  bind_substation();
  bind_voltage_levels();
  bind_bus();
  bind_bus_bar();
}

}  // namespace zelk

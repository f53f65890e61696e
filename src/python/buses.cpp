/*
 * Gives Python the members and constructors of substations, voltage levels and their templates,
 * buses and bus bars. The classes must be registered beforehand: `declared` looks each up by its
 * C++ type, which throws if there is none. Each function binds the properties first and the
 * constructor last, because the constructor's help is put together from the help of the
 * properties. Bus takes its arguments through the aggregate `BusArgs`, the other classes by a
 * plain list of types.
 */
#include "engine/devices/bus.hpp"

#include "engine/devices/substation.hpp"
#include "python/bind.hpp"

namespace zelk {

namespace {

void bind_substation() {
  auto cls = declared<Substation>();
  // In this chain the properties are bound before `constructor_doc` runs, as C++ evaluates the
  // object of a call before its arguments. `nt` has no default, so Python has to give it. Where no
  // property is called `nt`, its help comes from the table in `text_of_argument`, provided that
  // the class has `get_idtag`. The measured values, such as `irradiation`, are no arguments and
  // are set afterwards.
  cls.def_readwrite("area", &Substation::area, "Area that it lies in (only stored), or None.")
      .def_readwrite("zone", &Substation::zone, "Zone that it lies in (only stored), or None.")
      .def_readwrite("country", &Substation::country,
                     "Country that it lies in, or None. Curtailment moves the generators of one country.")
      .def_readwrite("community", &Substation::community, "Community that it lies in (only stored), or None.")
      .def_readwrite("region", &Substation::region, "Region that it lies in (only stored), or None.")
      .def_readwrite("municipality", &Substation::municipality, "Municipality that it lies in (only stored), or None.")
      .def_readwrite("irradiation", &Substation::irradiation, "Solar irradiation (only stored).")
      .def_readwrite("temperature", &Substation::temperature, "Air temperature (only stored).")
      .def_readwrite("wind_speed", &Substation::wind_speed, "Wind speed (only stored).")
      .def_readwrite("terrain_roughness", &Substation::terrain_roughness, "Roughness of the terrain (only stored).")
      .def(py::init<std::size_t, std::string, const std::string&, std::string>(), py::arg("nt"), py::arg("name") = "",
           py::arg("idtag") = "", py::arg("code") = "",
           constructor_doc(cls, "Constructor for Substation.", {{"nt"}, {"name"}, {"idtag"}, {"code"}}).c_str());
}

void bind_voltage_levels() {
  auto level = declared<VoltageLevel>();
  // The types in `py::init` and the `py::arg` entries are matched by position, and pybind11
  // refuses to compile if their numbers differ. Nothing checks the list for `constructor_doc`: a
  // name left out there only loses its line of help. None as `substation` arrives as an empty
  // pointer.
  level.def_readwrite("Vnom", &VoltageLevel::Vnom, "Nominal voltage (kV, only stored): studies read that of the buses.")
      .def_readwrite("substation", &VoltageLevel::substation, "Substation that it belongs to, or None.")
      .def(py::init<std::string, const std::string&, std::string, double, std::shared_ptr<Substation>>(),
           py::arg("name") = "VoltageLevel", py::arg("idtag") = "", py::arg("code") = "", py::arg("Vnom") = 1.0,
           py::arg("substation") = py::none(),
           constructor_doc(level, "Constructor for VoltageLevel.",
                           {{"name"}, {"idtag"}, {"code"}, {"Vnom"}, {"substation"}})
               .c_str());

  auto entry = declared<VoltageLevelTemplate>();
  // `code` comes before `idtag` here, the other way round than in VoltageLevel. Both are strings,
  // so swapping the two names would compile and hand each value to the wrong argument. The default
  // `DeviceType::GenericArea` becomes a Python object right here, so the enum has to be registered
  // by now. `add_disconnectors` is no argument and is set afterwards.
  entry.def_readwrite("voltage", &VoltageLevelTemplate::voltage, "Nominal voltage (kV).")
      .def_readwrite("n_bays", &VoltageLevelTemplate::n_bays, "Number of bays.")
      .def_readwrite("add_disconnectors", &VoltageLevelTemplate::add_disconnectors,
                     "Whether each bay has disconnectors.")
      .def(py::init<std::string, std::string, const std::string&, DeviceType, double, int>(), py::arg("name") = "",
           py::arg("code") = "", py::arg("idtag") = "", py::arg("device_type") = DeviceType::GenericArea,
           py::arg("voltage") = 10.0, py::arg("n_bays") = 1,
           constructor_doc(entry, "Constructor for VoltageLevelTemplate.",
                           {{"name"}, {"code"}, {"idtag"}, {"device_type"}, {"voltage"}, {"n_bays"}})
               .c_str());
}

void bind_bus() {
  using Args = BusArgs;
  auto cls = declared<Bus>();
  // `active`, `Vm0`, `Va0` and `is_slack` are series: Python gets a reference to the one in the
  // bus, so filling it changes the bus. Assigning a plain number, as in `bus.Vm0 = 1.0`, raises
  // the TypeError of the Profile caster. `set_active_val` is written out here because it takes
  // `val` by position only, while `def_fill` lets callers name it.
  cls.def_readwrite("active", &Bus::active, "Whether the bus is in service.")
      .def_readwrite("Vnom", &Bus::Vnom, "Nominal voltage (kV).")
      .def_readwrite("vmin", &Bus::vmin,
                     "Lowest voltage that optimal power flows allow (pu). Power flows don't look at it.")
      .def_readwrite("vmax", &Bus::vmax,
                     "Highest voltage that optimal power flows allow (pu). Power flows don't look at it.")
      .def_readwrite("Vm0", &Bus::Vm0,
                     "Voltage that power flows start from with the option `use_stored_guess` (pu): it then replaces "
                     "the set points of machines, too.")
      .def_readwrite("Va0", &Bus::Va0,
                     "Voltage angle that power flows start from with the option `use_stored_guess` (rad).")
      .def_readwrite("angle_min", &Bus::angle_min, "Lowest voltage angle that linear optimal power flows allow (rad).")
      .def_readwrite("angle_max", &Bus::angle_max, "Highest voltage angle that linear optimal power flows allow (rad).")
      .def_readwrite("angle_cost", &Bus::angle_cost,
                     "What each rad beyond the angle limits counts where an investment study scores a power flow.")
      .def_readwrite("Qmin_sum", &Bus::Qmin_sum,
                     "Lowest reactive power of all machines at the bus (MVAr, only stored).")
      .def_readwrite("Qmax_sum", &Bus::Qmax_sum,
                     "Highest reactive power of all machines at the bus (MVAr, only stored).")
      .def_readwrite("r_fault", &Bus::r_fault, "Fault resistance (only stored).")
      .def_readwrite("x_fault", &Bus::x_fault, "Fault reactance (only stored).")
      .def_readwrite("longitude", &Bus::longitude, "Longitude (deg, only stored).")
      .def_readwrite("latitude", &Bus::latitude, "Latitude (deg, only stored).")
      .def_readwrite("x", &Bus::x, "Place in a diagram, from the left (only stored).")
      .def_readwrite("y", &Bus::y, "Place in a diagram, from the top (only stored).")
      .def_readwrite("h", &Bus::h, "Height in a diagram (only stored).")
      .def_readwrite("w", &Bus::w, "Width in a diagram (only stored).")
      .def_readwrite("country", &Bus::country,
                     "Country of the bus (only stored), or None: studies read that of its substation.")
      .def_readwrite("area", &Bus::area, "Control area of the bus, or None.")
      .def_readwrite("zone", &Bus::zone, "Zone of the bus (only stored), or None.")
      .def_readwrite("substation", &Bus::substation, "Substation that the bus stands in, or None.")
      .def_readwrite("voltage_level", &Bus::voltage_level,
                     "Voltage level of the substation that the bus belongs to (only stored), or None.")
      .def_readwrite("type", &Bus::type,
                     "Only stored: `is_slack` and the devices at the bus say what a power flow holds there.")
      .def_readwrite(
          "is_slack", &Bus::is_slack,
          "Whether a power flow balances the grid here. The voltage is 1 per unit with an angle of 0, unless "
          "a device holds another.")
      .def_readwrite("is_dc", &Bus::is_dc, "Whether the bus carries direct current.")
      .def_readwrite("is_internal", &Bus::is_internal,
                     "Whether the bus is a part of a device, as the star bus of a TransformerNW is (only stored).")
      .def("get_voltage_guess", &Bus::get_voltage_guess, py::arg("use_stored_guess") = false, py::arg("t_idx") = 0,
           "Get the voltage that a power flow starts from.\n\n:param use_stored_guess: Whether to take `Vm0` and `Va0` "
           "in place of 1.\n:param t_idx: Time step.\n:return: Complex voltage (pu).")
      .def(
          "set_active_val", [](Bus& bus, bool val) { bus.active.fill(val); }, py::arg("val"), py::pos_only(),
          "set all the active profile values");
  // `def_series` would derive `set_Vm0_val` from the name of the property. The lower-case names
  // that Python sees here need `def_fill`, which takes the method's name as it is.
  def_fill(cls, "set_vm0_val", &Bus::Vm0, "set all the Vm0 profile values");
  def_fill(cls, "set_va0_val", &Bus::Va0, "set all the Va0 profile values");
  def_fill(cls, "set_is_slack_val", &Bus::is_slack, "set all the is_slack profile values");
  // The order is that of positional arguments in Python, so a new one in the middle shifts those
  // behind it. Defaults are read from a fresh `BusArgs`, except that shared references such as
  // `area` default to None. A second entry names the property that lends its help: `xpos` has no
  // property of its own name here, so its line becomes ":param xpos: Place in a diagram, from the
  // left (only stored)." Likewise `active_default` borrows the text of `active`.
  def_init(cls, "Constructor for Bus.", OPTIONAL(nt), OPTIONAL(name), OPTIONAL(idtag), OPTIONAL(code), OPTIONAL(Vnom),
           OPTIONAL(vmin), OPTIONAL(vmax), OPTIONAL(angle_min), OPTIONAL(angle_max), OPTIONAL(r_fault),
           OPTIONAL(x_fault), OPTIONAL(xpos, "x"), OPTIONAL(ypos, "y"), OPTIONAL(height, "h"), OPTIONAL(width, "w"),
           OPTIONAL(active_default, "active"), OPTIONAL(is_slack), OPTIONAL(is_dc), OPTIONAL(is_internal),
           OPTIONAL(area), OPTIONAL(zone), OPTIONAL(substation), OPTIONAL(voltage_level), OPTIONAL(country),
           OPTIONAL(longitude), OPTIONAL(latitude), OPTIONAL(Vm0), OPTIONAL(Va0));
}

void bind_bus_bar() {
  auto cls = declared<BusBar>();
  // Neither reference is an argument of the constructor: a script assigns `voltage_level` and
  // `bus` once the bar exists.
  cls.def_readwrite("voltage_level", &BusBar::voltage_level, "Voltage level that the bar belongs to, or None.")
      .def_readwrite("bus", &BusBar::bus, "Bus that the bar is a part of, or None.")
      .def(py::init<std::string, const std::string&, std::string>(), py::arg("name") = "", py::arg("idtag") = "",
           py::arg("code") = "",
           constructor_doc(cls, "Constructor for BusBar.", {{"name"}, {"idtag"}, {"code"}}).c_str());
}

}  // namespace

// The module goes unused, since nothing new is registered in it. The four calls can stand in any
// order: each works on its own classes, and those must all exist before the first call.
void bind_buses(py::module_&) {
  bind_substation();
  bind_voltage_levels();
  bind_bus();
  bind_bus_bar();
}

}  // namespace zelk

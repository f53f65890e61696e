#include "engine/devices/catalogue.hpp"

#include <pybind11/numpy.h>

#include "python/bind.hpp"
#include "python/bindings.hpp"

namespace zelk {

namespace {

void bind_wires() {
  auto wire = declared<Wire>();
  def_init(wire, "Constructor for Wire.", optional(&WireArgs::name, "name", "Readable wire name."),
           optional(&WireArgs::idtag, "idtag", "Stable unique identifier tag."),
           optional(&WireArgs::gmr, "gmr", "Geometric-mean radius **GMR** (m)."),
           optional(&WireArgs::r, "r", "AC resistance **R** (Ω/km) at operating temperature."),
           optional(&WireArgs::x, "x", "Inductive reactance **X** (Ω/km)."),
           optional(&WireArgs::max_current, "max_current", "Continuous current rating **I<sub>max</sub>** (kA)."),
           optional(&WireArgs::stranding, "stranding", "Stranding description (e.g. \"54/7\", \"AAC\")."),
           optional(&WireArgs::material, "material", "Conductor material (e.g. *Aluminium*, *Copper*)."),
           optional(&WireArgs::diameter, "diameter", "Overall outside diameter (mm)."),
           optional(&WireArgs::code, "code", "Utility or manufacturer code for this wire."));
  wire.def_readwrite("stranding", &Wire::stranding, "Stranding configuration (e.g. \"54/7\").")
      .def_readwrite("material", &Wire::material, "Conductor material.")
      .def_readwrite("diameter", &Wire::diameter, "Outside diameter (mm).")
      .def_readwrite("R", &Wire::R, "AC resistance **R** (Ω/km).")
      .def_readwrite("X", &Wire::X, "Inductive reactance **X** (Ω/km).")
      .def_readwrite("GMR", &Wire::GMR, "Geometric-mean radius **GMR** (m).")
      .def_readwrite("max_current", &Wire::max_current, "Maximum continuous current **I<sub>max</sub>** (kA).");

  declared_value<WireInTower>()
      .def(py::init<std::string, double, double, int>(), py::arg("name") = "", py::arg("xpos") = 0.0,
           py::arg("ypos") = 0.0, py::arg("phase") = 1,
           "Constructor for WireInTower.\n\n:param name: Name of the wire\n:param xpos: x position in meters\n:param "
           "ypos: y position in meters\n:param phase: Phase (0 -> Neutral, 1 -> A, 2 -> B, 3 -> C)")
      .def_readwrite("wire", &WireInTower::wire, "The Wire instance.")
      .def_readwrite("name", &WireInTower::name, "Name of the wire.")
      .def_readwrite("xpos", &WireInTower::xpos, "x position in meters.")
      .def_readwrite("ypos", &WireInTower::ypos, "y position in meters.")
      .def_readwrite("phase", &WireInTower::phase, "Phase (0 -> Neutral, 1 -> A, 2 -> B, 3 -> C).")
      .def_readwrite("device_type", &WireInTower::device_type, "Device type (assumed to be WireDevice).");

  declared<OverheadLineType>()
      .def(py::init<std::string, const std::string&>(), py::arg("name") = "Tower", py::arg("idtag") = "",
           "Constructor for OverheadLineType.\n\n:param name: Name of the overhead line type\n:param idtag: ID tag for "
           "the overhead line type")
      .def("add_wire_relationship", &OverheadLineType::add_wire_relationship, py::arg("wire"), py::arg("xpos") = 0.0,
           py::arg("ypos") = 0.0, py::arg("phase") = 1,
           "Add a wire relationship to the tower.\n\n:param wire: Wire instance\n:param xpos: x position in "
           "meters\n:param ypos: y position in meters\n:param phase: Phase (0 -> Neutral, 1 -> A, 2 -> B, 3 -> C)");
}

/// Binds `get_values`, with the values in the order of the record.
template <typename Class>
void def_get_values(Class& cls, const char* doc) {
  using LineType = typename Class::type;
  cls.def(
      "get_values",
      [](const LineType& type, double Sbase, double length) {
        const auto [R, X, B, R0, X0, B0, rate] = type.get_values(Sbase, length);
        return std::tuple{R, X, B, R0, X0, B0, rate};
      },
      py::arg("Sbase"), py::arg("length"), doc);
}

void bind_sequence_line_type() {
  using Args = SequenceLineTypeArgs;
  auto cls = declared<SequenceLineType>();
  def_init(cls, "Constructor for SequenceLineType.", optional(&Args::name, "name", "Name of the sequence line type"),
           optional(&Args::idtag, "idtag", "ID tag for the sequence line type"),
           optional(&Args::Imax, "Imax", "Line rating current in kA"),
           optional(&Args::Vnom, "Vnom", "Nominal voltage in kV"),
           optional(&Args::R, "R", "Positive-sequence resistance per unit length"),
           optional(&Args::X, "X", "Positive-sequence reactance per unit length"),
           optional(&Args::B, "B", "Positive-sequence susceptance per unit length"),
           optional(&Args::R0, "R0", "Zero-sequence resistance per unit length"),
           optional(&Args::X0, "X0", "Zero-sequence reactance per unit length"),
           optional(&Args::B0, "B0", "Zero-sequence susceptance per unit length"),
           optional(&Args::Cnf, "Cnf", "Capacitance (nano Farads)"),
           optional(&Args::Cnf0, "Cnf0", "Zero-sequence Capacitance (nano Farads)"),
           optional(&Args::n_circuits, "n_circuits", "Number of circuits"),
           optional(&Args::capex, "capex", "CAPEX per unit length"),
           optional(&Args::opex, "opex", "OPEX per unit length"));
  cls.def_readwrite("Imax", &SequenceLineType::Imax, "Nominal current.")
      .def_readwrite("Vnom", &SequenceLineType::Vnom, "Nominal voltage.")
      .def_readwrite("R", &SequenceLineType::R, "Positive sequence resistance.")
      .def_readwrite("X", &SequenceLineType::X, "Positive sequence reactance.")
      .def_readwrite("B", &SequenceLineType::B, "Positive sequence susceptance.")
      .def_readwrite("R0", &SequenceLineType::R0, "Zero sequence resistance.")
      .def_readwrite("X0", &SequenceLineType::X0, "Zero sequence reactance.")
      .def_readwrite("B0", &SequenceLineType::B0, "Zero sequence susceptance.")
      .def_readwrite("Cnf", &SequenceLineType::Cnf, "Capacitance (nF).")
      .def_readwrite("Cnf0", &SequenceLineType::Cnf0, "Zero-sequence capacitance (nF).")
      .def_readwrite("n_circuits", &SequenceLineType::n_circuits, "Number of circuits.")
      .def_readwrite("capex", &SequenceLineType::capex, "Capital expenditure per km.")
      .def_readwrite("opex", &SequenceLineType::opex, "Operational expenditure per km.");
  def_get_values(cls,
                 "Get the per-unit values for the sequence line.\n\n:param Sbase: Base power in MVA\n:param length: "
                 "Line length in kilometers\n:return: PerUnitValues object.");
}

void bind_underground_line_type() {
  using Args = UndergroundLineTypeArgs;
  auto cls = declared<UndergroundLineType>();
  def_init(cls, "Constructor for UndergroundLineType.", optional(&Args::name, "name", "Readable type name."),
           optional(&Args::idtag, "idtag", "Stable unique identifier tag."),
           optional(&Args::Imax, "Imax", "Continuous current rating **I<sub>max</sub>** (kA)."),
           optional(&Args::Vnom, "Vnom", "Nominal voltage **V<sub>nom</sub>** (kV)."),
           optional(&Args::R, "R", "Positive-sequence series resistance **R** (Ω/km)."),
           optional(&Args::X, "X", "Positive-sequence series reactance **X** (Ω/km)."),
           optional(&Args::B, "B", "Positive-sequence shunt susceptance **B** (µS/km)."),
           optional(&Args::R0, "R0", "Zero-sequence resistance **R₀** (Ω/km)."),
           optional(&Args::X0, "X0", "Zero-sequence reactance **X₀** (Ω/km)."),
           optional(&Args::B0, "B0", "Zero-sequence susceptance **B₀** (µS/km)."));
  cls.def_readwrite("Imax", &UndergroundLineType::Imax, "Current rating **I<sub>max</sub>** (kA).")
      .def_readwrite("Vnom", &UndergroundLineType::Vnom, "Nominal voltage **V<sub>nom</sub>** (kV).")
      .def_readwrite("R", &UndergroundLineType::R, "Positive-sequence resistance **R** (Ω/km).")
      .def_readwrite("X", &UndergroundLineType::X, "Positive-sequence reactance **X** (Ω/km).")
      .def_readwrite("B", &UndergroundLineType::B, "Positive-sequence susceptance **B** (µS/km).")
      .def_readwrite("R0", &UndergroundLineType::R0, "Zero-sequence resistance **R₀** (Ω/km).")
      .def_readwrite("X0", &UndergroundLineType::X0, "Zero-sequence reactance **X₀** (Ω/km).")
      .def_readwrite("B0", &UndergroundLineType::B0, "Zero-sequence susceptance **B₀** (µS/km).")
      .def("z_series", &UndergroundLineType::z_series, "Positive-sequence series impedance (Ω per km).")
      .def("y_shunt", &UndergroundLineType::y_shunt, "Positive-sequence shunt admittance (S per km).")
      .def("change_base", &UndergroundLineType::change_base, py::arg("Sbase_old"), py::arg("Sbase_new"),
           "Convert the stored per-unit values to a new base.\n\n:param Sbase_old: Old base power (MVA).\n:param "
           "Sbase_new: New base power (MVA).");
  def_get_values(cls,
                 "Get per-unit impedance/admittance values for the line.\n\n:param Sbase: System base power "
                 "(MVA).\n:param length: Line length (km).\n:return: *PerUnitValues* object.");
}

py::array_t<double> to_array(const std::vector<double>& values) {
  return py::array_t<double>(static_cast<py::ssize_t>(values.size()), values.data());
}

void bind_tap_changer() {
  auto cls = declared_value<TapChanger>();
  // The constructor and `initialize` take the same settings.
  const auto def_with_settings = [](const std::string& summary, const std::string& type_doc, auto def) {
    const std::string doc = summary +
                            "\n\n:param total_positions: Total number of discrete tap positions."
                            "\n:param neutral_position: Index of the neutral (0 pu) position."
                            "\n:param normal_position: Index of the normal operating position."
                            "\n:param dV: Voltage increment per tap step (pu)."
                            "\n:param asymmetry_angle: Phase-asymmetry angle between tap limbs (deg)."
                            "\n:param tc_type: " +
                            type_doc;
    def(py::arg("total_positions") = 5, py::arg("neutral_position") = 2, py::arg("normal_position") = 2,
        py::arg("dV") = 0.01, py::arg("asymmetry_angle") = 90.0, py::arg("tc_type") = TapChangerTypes::NoRegulation,
        doc.c_str());
  };
  def_with_settings("Constructor for TapChanger.", "Tap-changer type (e.g. on-load, off-load).",
                    [&](const auto&... settings) {
                      cls.def(py::init<int, int, int, double, double, TapChangerTypes>(), settings...);
                    });
  def_with_settings("Re-initialise the tap-changer with new settings.", "Tap-changer type.",
                    [&](const auto&... settings) {
                      cls.def(
                          "initialize",
                          [](TapChanger& changer, int total, int neutral, int normal, double dV, double angle,
                             TapChangerTypes type) { changer = TapChanger(total, neutral, normal, dV, angle, type); },
                          settings...);
                    });
  cls.def_property("total_positions", &TapChanger::total_positions, &TapChanger::set_total_positions,
                   "Total number of discrete tap positions.")
      .def_property("tap_position", &TapChanger::tap_position, &TapChanger::set_tap_position,
                    "Current tap position index.")
      .def_readwrite("neutral_position", &TapChanger::neutral_position, "Neutral (0 pu) tap position index.")
      .def_property_readonly(
          "tau_array", [](const TapChanger& changer) { return to_array(changer.tau_array()); },
          "Array of phase shifts (rad) for all positions.")
      .def_property_readonly(
          "m_array", [](const TapChanger& changer) { return to_array(changer.m_array()); },
          "Array of magnitude values (pu) for all positions.")
      .def("get_tap_module_2", &TapChanger::get_tap_module_2, py::arg("tap_position"),
           "Return the magnitude (pu) at the specified *tap_position*.\n\n:param tap_position: Tap index (integer).")
      .def("get_tap_phase_2", &TapChanger::get_tap_phase_2, py::arg("tap_position"),
           "Return the phase shift (rad) at the specified *tap_position*.\n\n:param tap_position: Tap index (integer).")
      .def(
          "tap_up", [](TapChanger& changer) { changer.tap_up(); },
          "Increase the tap position by one step (if possible).")
      .def(
          "tap_down", [](TapChanger& changer) { changer.tap_down(); },
          "Decrease the tap position by one step (if possible).")
      .def(
          "reset", [](TapChanger& changer) { changer.reset(); }, "Reset the tap position to the neutral setting.")
      .def(
          "to_dict",
          [](const TapChanger& changer, py::dict dict) {
            for (const auto& [key, value] : changer.to_dict()) dict[py::str(key)] = value;
          },
          py::arg("data"), "Serialise the tap-changer state to a Python *dict*.")
      .def("from_dict", &TapChanger::from_dict, py::arg("data"), "Load the tap-changer state from a Python *dict*.")
      .def("print_details", &TapChanger::print_details, "Print a detailed textual description to *stdout*.");
}

void bind_transformer_type() {
  using Args = TransformerTypeArgs;
  auto cls = declared<TransformerType>();
  def_init(cls, "Constructor for TransformerType.",
           optional(&Args::hv_nominal_voltage, "hv_nominal_voltage", "High-voltage (HV) nominal voltage **kV**."),
           optional(&Args::lv_nominal_voltage, "lv_nominal_voltage", "Low-voltage (LV) nominal voltage **kV**."),
           optional(&Args::nominal_power, "nominal_power", "Apparent power rating **S<sub>n</sub>** in **MVA**."),
           optional(&Args::copper_losses, "copper_losses", "Full-load copper losses **P<sub>cu</sub>** in **kW**."),
           optional(&Args::iron_losses, "iron_losses", "No-load iron/core losses **P<sub>fe</sub>** in **kW**."),
           optional(&Args::no_load_current, "no_load_current",
                    "No-load exciting current **I₀** in percent of rated current."),
           optional(&Args::short_circuit_voltage, "short_circuit_voltage",
                    "Short-circuit voltage **V<sub>sc</sub>** in percent."),
           optional(&Args::gr_hv1, "gr_hv1", "Fraction of series resistance allocated to the HV side (0 – 1)."),
           optional(&Args::gx_hv1, "gx_hv1", "Fraction of series reactance allocated to the HV side (0 – 1)."),
           optional(&Args::total_positions, "total_positions", "Total discrete tap positions available."),
           optional(&Args::neutral_position, "neutral_position", "Index of the neutral (0 pu) tap position."),
           optional(&Args::normal_position, "normal_position", "Index of the normal operating tap position."),
           optional(&Args::dV, "dV", "Voltage increment per tap step (pu)."),
           optional(&Args::asymmetry_angle, "asymmetry_angle", "Phase-asymmetry angle between tap limbs (deg)."),
           optional(&Args::tc_type, "tc_type", "Tap-changer type (on-load, off-load, etc.)."),
           optional(&Args::name, "name", "Readable name for this transformer type."),
           optional(&Args::idtag, "idtag", "Stable unique identifier tag."));
  cls.def_readwrite("hv", &TransformerType::hv, "High-voltage nominal voltage (kV).")
      .def_readwrite("lv", &TransformerType::lv, "Low-voltage nominal voltage (kV).")
      .def_readwrite("sn", &TransformerType::sn, "Nominal apparent power **S<sub>n</sub>** (MVA).")
      .def_readwrite("pcu", &TransformerType::pcu, "Full-load copper losses **P<sub>cu</sub>** (kW).")
      .def_readwrite("pfe", &TransformerType::pfe, "No-load iron/core losses **P<sub>fe</sub>** (kW).")
      .def_readwrite("i0", &TransformerType::i0, "No-load exciting current **I₀** ( %  of rated current).")
      .def_readwrite("vsc", &TransformerType::vsc, "Short-circuit voltage **V<sub>sc</sub>** ( % ).")
      .def_readwrite("gr_hv1", &TransformerType::gr_hv1, "Fraction of series resistance on the HV side.")
      .def_readwrite("gx_hv1", &TransformerType::gx_hv1, "Fraction of series reactance on the HV side.")
      .def_readwrite("tap_changer", &TransformerType::tap_changer, "Embedded tap-changer settings.");
}

}  // namespace

void bind_catalogue() {
  bind_wires();
  bind_sequence_line_type();
  bind_tap_changer();
  bind_transformer_type();
  bind_underground_line_type();
}

}  // namespace zelk

/*
 * Makes the equipment catalogue usable from Python: conductors and towers, two kinds of line
 * types, tap changers and transformer types. Each bind function takes the class handle of a type
 * and hangs attributes and methods on it. Where a class gets both attributes and a constructor,
 * the attributes come first, since the help of the constructor is built from the handle and the
 * attribute names. The two line types share one helper for what they have in common.
 * `bind_catalogue` is the entry point and runs the bind functions one after the other.
 */
#include "engine/devices/catalogue.hpp"

#include <pybind11/numpy.h>

#include "python/bind.hpp"
#include "python/branch_members.hpp"

namespace zelk {

namespace {

// The three classes belong in one function: the tower's method for placing a conductor needs the
// handle `placed` for its help. The alias `Args` goes with the `OPTIONAL` entries of `def_init`.
// The functions here that use such entries have one; `bind_tap_changer`, which writes its
// arguments out, has none.
void bind_wires() {
  using Args = WireArgs;
  auto wire = declared<Wire>();
  wire.def_readwrite("stranding", &Wire::stranding, "Strands of the conductor, \"54/7\" for one.")
      .def_readwrite("material", &Wire::material, "Material of the conductor.")
      .def_readwrite("diameter", &Wire::diameter, "Outer diameter (mm).")
      .def_readwrite("R", &Wire::R, "Resistance (Ω/km).")
      .def_readwrite("X", &Wire::X, "Reactance (Ω/km).")
      .def_readwrite("GMR", &Wire::GMR, "Geometric mean radius (m).")
      .def_readwrite("max_current", &Wire::max_current, "Highest continuous current (kA).");
  // Three keywords differ in case from their attributes: Python passes `gmr`, `r` and `x`, but
  // reads back `GMR`, `R` and `X`. Scripts depend on both spellings, so keep the pairs as they
  // are.
  def_init(wire, "Constructor for Wire.", OPTIONAL(name), OPTIONAL(idtag), OPTIONAL(gmr, "GMR"), OPTIONAL(r, "R"),
           OPTIONAL(x, "X"), OPTIONAL(max_current), OPTIONAL(stranding), OPTIONAL(material), OPTIONAL(diameter),
           OPTIONAL(code));

  auto placed = declared_value<WireInTower>();
  placed.def_readwrite("wire", &WireInTower::wire, "The conductor.")
      .def_readwrite("name", &WireInTower::name, "Name of the conductor.")
      .def_readwrite("xpos", &WireInTower::xpos, "Horizontal position in the tower (m).")
      .def_readwrite("ypos", &WireInTower::ypos, "Vertical position in the tower (m).")
      .def_readwrite("phase", &WireInTower::phase, "Phase: 1 is A, 2 is B, 3 is C, 0 the neutral conductor.")
      .def_readwrite("device_type", &WireInTower::device_type, "Kind of the device, as a number.");
  // The types in `py::init` and the `py::arg` entries are matched by position: xpos and ypos are
  // both double, so the compiler would not notice a swap. Left out, the phase is 1, so a neutral
  // conductor must be given 0 explicitly. The text from `constructor_doc` is a temporary; that is
  // enough, because pybind11 copies the help while `def` runs.
  placed.def(
      py::init<std::string, double, double, int>(), py::arg("name") = "", py::arg("xpos") = 0.0, py::arg("ypos") = 0.0,
      py::arg("phase") = 1,
      constructor_doc(placed, "Constructor for WireInTower.", {{"name"}, {"xpos"}, {"ypos"}, {"phase"}}).c_str());

  auto tower = declared<OverheadLineType>();
  // The method's help is built with `placed` rather than `tower`, because xpos, ypos and phase are
  // attributes of `WireInTower`. As the method places a copy, changing the conductor in Python
  // afterwards does not change the tower.
  tower
      .def(py::init<std::string, const std::string&>(), py::arg("name") = "Tower", py::arg("idtag") = "",
           constructor_doc(tower, "Constructor for OverheadLineType.", {{"name"}, {"idtag"}}).c_str())
      .def("add_wire_relationship", &OverheadLineType::add_wire_relationship, py::arg("wire"), py::arg("xpos") = 0.0,
           py::arg("ypos") = 0.0, py::arg("phase") = 1,
           constructor_doc(placed, "Place a copy of a conductor in the tower.",
                           {{"wire"}, {"xpos"}, {"ypos"}, {"phase"}})
               .c_str());
}

/// Binds what both types of lines have: their values by length and `get_values`, in the order of the record.
template <typename Class>
void def_line_values(Class& cls) {
  using LineType = typename Class::type;
  // `LineType` is the C++ class behind the handle, so the attributes are bound to each line type
  // itself and the two need no common base class in Python. An attribute added here must exist
  // under the same name in both types, or one of the two uses no longer compiles.
  cls.def_readwrite("Imax", &LineType::Imax, "Highest continuous current (kA).")
      .def_readwrite("Vnom", &LineType::Vnom, "Nominal voltage (kV).")
      .def_readwrite("R", &LineType::R, "Series resistance (Ω/km).")
      .def_readwrite("X", &LineType::X, "Series reactance (Ω/km).")
      .def_readwrite("B", &LineType::B, "Shunt susceptance (µS/km).")
      .def_readwrite("R0", &LineType::R0, "Zero-sequence resistance (Ω/km).")
      .def_readwrite("X0", &LineType::X0, "Zero-sequence reactance (Ω/km).")
      .def_readwrite("B0", &LineType::B0, "Zero-sequence susceptance (µS/km).")
      .def(
          "get_values",
          [](const LineType& type, double Sbase, double length) {
            // The binding takes the parts by position and needs exactly as many names as the
            // result has. A further part stops the build here, but two parts that change places
            // would pass unnoticed. An example of the rounding: at 100 MVA and 380 kV the base
            // impedance is 380² / 100 = 1444 Ω; 40 m at 0.01 Ω/km are 0.0004 Ω or about 2.8e-7 pu,
            // which becomes 0.
            const auto [R, X, B, R0, X0, B0, rate] = type.get_values(Sbase, length);
            // Python gets a plain tuple in this order, and callers unpack it by position. Keep the
            // order in step with the help text below.
            return std::tuple{R, X, B, R0, X0, B0, rate};
          },
          py::arg("Sbase"), py::arg("length"),
          "Get the values of a line of this type.\n\n:param Sbase: Base power of the grid (MVA).\n:param length: "
          "Length of the line (km).\n:return: R, X, B, R0, X0 and B0 of the whole line (pu, rounded to 1e-6: 40 m of a "
          "380 kV cable have R = 0), and its rating (MVA).");
}

void bind_sequence_line_type() {
  using Args = SequenceLineTypeArgs;
  auto cls = declared<SequenceLineType>();
  // The shared attributes have to be on the class before `def_init` below, which describes R, X, B
  // and the others by name alone.
  def_line_values(cls);
  cls.def_readwrite("Cnf", &SequenceLineType::Cnf, "Capacitance (nF, only stored): `B` counts.")
      .def_readwrite("Cnf0", &SequenceLineType::Cnf0, "Zero-sequence capacitance (nF, only stored): `B0` counts.")
      .def_readwrite("n_circuits", &SequenceLineType::n_circuits, "Number of circuits (only stored).")
      .def_readwrite("capex", &SequenceLineType::capex, "What building a km costs (only stored).")
      .def_readwrite("opex", &SequenceLineType::opex, "What a year of operation costs per km (only stored).");
  // The arguments follow the attributes, with the shared ones before the five that are only
  // stored. A value given for `Cnf` does not stand in for `B`: whoever has a capacitance must work
  // out the susceptance first.
  def_init(cls, "Constructor for SequenceLineType.", OPTIONAL(name), OPTIONAL(idtag), OPTIONAL(Imax), OPTIONAL(Vnom),
           OPTIONAL(R), OPTIONAL(X), OPTIONAL(B), OPTIONAL(R0), OPTIONAL(X0), OPTIONAL(B0), OPTIONAL(Cnf),
           OPTIONAL(Cnf0), OPTIONAL(n_circuits), OPTIONAL(capex), OPTIONAL(opex));
}

void bind_underground_line_type() {
  using Args = UndergroundLineTypeArgs;
  auto cls = declared<UndergroundLineType>();
  def_line_values(cls);
  // These three methods are bound here and not in `def_line_values`, so a `SequenceLineType`
  // doesn't have them in Python.
  cls.def("z_series", &UndergroundLineType::z_series, "Get the series impedance (Ω/km).")
      .def("y_shunt", &UndergroundLineType::y_shunt, "Get the shunt admittance (S/km).")
      .def("change_base", &UndergroundLineType::change_base, py::arg("Sbase_old"), py::arg("Sbase_new"),
           "Convert values that are per unit to a new base.\n\nNot for a type in Ω/km and µS/km, which `get_values` "
           "needs: its lines would get other impedances.\n\n:param Sbase_old: Old base power (MVA).\n:param Sbase_new: "
           "New base power (MVA).");
  def_init(cls, "Constructor for UndergroundLineType.", OPTIONAL(name), OPTIONAL(idtag), OPTIONAL(Imax), OPTIONAL(Vnom),
           OPTIONAL(R), OPTIONAL(X), OPTIONAL(B), OPTIONAL(R0), OPTIONAL(X0), OPTIONAL(B0));
}

// Without an owner object, `py::array_t` copies the values. The array therefore stays valid when
// the vector is gone, and writing to it in Python does not reach the object that it came from. An
// empty vector gives an array of length 0.
py::array_t<double> to_array(const std::vector<double>& values) {
  return py::array_t<double>(static_cast<py::ssize_t>(values.size()), values.data());
}

void bind_tap_changer() {
  auto cls = declared_value<TapChanger>();
  // The two positions go through setters, as setting them does more than store a number, while
  // `neutral_position` is a plain field. To move the neutral position, write it first and then set
  // `total_positions`, which brings the values of the positions up to date. The lambdas around
  // `tap_up`, `tap_down` and `reset` return nothing, so Python gets None from them.
  cls.def_property("total_positions", &TapChanger::total_positions, &TapChanger::set_total_positions,
                   tap_changer_text::total_positions)
      .def_property("tap_position", &TapChanger::tap_position, &TapChanger::set_tap_position,
                    "Present position, counted from 0. One beyond the last is not taken.")
      .def_readwrite("neutral_position", &TapChanger::neutral_position,
                     (std::string(tap_changer_text::neutral_position) +
                      "\n\nA new one changes the values of the positions when `total_positions` is set.")
                         .c_str())
      .def_property_readonly(
          "tau_array", [](const TapChanger& changer) { return to_array(changer.tau_array()); },
          "Phase shift of each position (rad).")
      .def_property_readonly(
          "m_array", [](const TapChanger& changer) { return to_array(changer.m_array()); },
          "Tap ratio of each position (pu).")
      .def("get_tap_module_2", &TapChanger::get_tap_module_2, py::arg("tap_position"),
           "Get the tap ratio of a position (pu).\n\n:param tap_position: Position, counted from 0.")
      .def("get_tap_phase_2", &TapChanger::get_tap_phase_2, py::arg("tap_position"),
           "Get the phase shift of a position (rad).\n\n:param tap_position: Position, counted from 0.")
      .def(
          "tap_up", [](TapChanger& changer) { changer.tap_up(); }, "Go one position up, if there is one.")
      .def(
          "tap_down", [](TapChanger& changer) { changer.tap_down(); }, "Go one position down, if there is one.")
      .def(
          "reset", [](TapChanger& changer) { changer.reset(); }, "Go to the neutral position.")
      .def(
          "to_dict",
          [](const TapChanger& changer, py::dict dict) {
            // `dict` is a handle to the caller's own dictionary, so the entries show up there
            // without a return value. Entries with the same key are replaced and others stay.
            for (const auto& [key, value] : changer.to_dict()) dict[py::str(key)] = value;
          },
          py::arg("data"), "Write the settings into a dictionary, all but the type.\n\n:param data: The dictionary.")
      .def("from_dict", &TapChanger::from_dict, py::arg("data"),
           "Take the settings from a dictionary that `to_dict` has filled.\n\n:param data: The dictionary.")
      .def("print_details", &TapChanger::print_details, "Print the settings.");
  // The constructor and `initialize` take the same settings.
  const auto def_with_settings = [&](const char* summary, auto def) {
    // The first two settings are attributes of the class, so their name is enough for the help.
    // The other four are not bound as attributes and bring their own text. This must run after the
    // attributes are bound above.
    const std::string doc = constructor_doc(cls, summary,
                                            {{"total_positions"},
                                             {"neutral_position"},
                                             {"normal_position", tap_changer_text::normal_position},
                                             {"dV", tap_changer_text::dV},
                                             {"asymmetry_angle", tap_changer_text::asymmetry_angle},
                                             {"tc_type", tap_changer_text::tc_type}});
    // `def` is the function handed in, not a method of the class. It gets the argument
    // descriptions and the help as one pack. The default of `tc_type` is turned into a Python
    // object at this point, so pybind11 must already be able to convert the enumeration. With 5
    // positions counted from 0, the default neutral position 2 is the middle one, with two steps
    // to either side.
    def(py::arg("total_positions") = 5, py::arg("neutral_position") = 2, py::arg("normal_position") = 2,
        py::arg("dV") = 0.01, py::arg("asymmetry_angle") = 90.0, py::arg("tc_type") = TapChangerTypes::NoRegulation,
        doc.c_str());
  };
  def_with_settings("Constructor for TapChanger.", [&](const auto&... settings) {
    // The types must follow the order of the arguments above: three whole numbers, two real
    // numbers, then the type. Total, neutral and normal position are all int, so a swap would
    // still compile.
    cls.def(py::init<int, int, int, double, double, TapChangerTypes>(), settings...);
  });
  def_with_settings("Begin again with new settings.", [&](const auto&... settings) {
    cls.def(
        "initialize",
        [](TapChanger& changer, int total, int neutral, int normal, double dV, double angle, TapChangerTypes type) {
          // The assignment replaces the whole state, not just the settings that were passed: those
          // left out go back to their defaults. The Python object stays the same, so other names
          // for it see the new state.
          changer = TapChanger(total, neutral, normal, dV, angle, type);
        },
        settings...);
  });
}

void bind_transformer_type() {
  using Args = TransformerTypeArgs;
  auto cls = declared<TransformerType>();
  // Units differ between the fields: powers are in MVA but losses in kW, and `i0` and `vsc` are in
  // percent while the two shares are fractions. So 300 kW of copper losses at 100 MVA are 0.003 of
  // the rated power, a short-circuit voltage of 10 % is written 10, and a share of one half is
  // 0.5.
  cls.def_readwrite("hv", &TransformerType::hv, "Rated voltage of the high-voltage side (kV).")
      .def_readwrite("lv", &TransformerType::lv, "Rated voltage of the low-voltage side (kV).")
      .def_readwrite("sn", &TransformerType::sn, "Rated power (MVA).")
      .def_readwrite("pcu", &TransformerType::pcu, "Copper losses at full load (kW).")
      .def_readwrite("pfe", &TransformerType::pfe, "Iron losses without load (kW).")
      .def_readwrite("i0", &TransformerType::i0, "Current without load (% of the rated current).")
      .def_readwrite("vsc", &TransformerType::vsc, "Short-circuit voltage (% of the rated voltage).")
      .def_readwrite("gr_hv1", &TransformerType::gr_hv1,
                     "Share of the series resistance on the high-voltage side (0-1).")
      .def_readwrite("gx_hv1", &TransformerType::gx_hv1,
                     "Share of the series reactance on the high-voltage side (0-1).")
      .def_readwrite("tap_changer", &TransformerType::tap_changer, "Positions of the tap changer.");
  // The long keywords set the short attributes: `copper_losses` is read back as `pcu`,
  // `nominal_power` as `sn`. The tap changer is given by its single settings and not as an object.
  // They take the texts that `TapChanger` uses too, so a change of wording reaches both classes.
  def_init(cls, "Constructor for TransformerType.", OPTIONAL(hv_nominal_voltage, "hv"),
           OPTIONAL(lv_nominal_voltage, "lv"), OPTIONAL(nominal_power, "sn"), OPTIONAL(copper_losses, "pcu"),
           OPTIONAL(iron_losses, "pfe"), OPTIONAL(no_load_current, "i0"), OPTIONAL(short_circuit_voltage, "vsc"),
           OPTIONAL(gr_hv1), OPTIONAL(gx_hv1), OPTIONAL(total_positions, tap_changer_text::total_positions),
           OPTIONAL(neutral_position, tap_changer_text::neutral_position),
           OPTIONAL(normal_position, tap_changer_text::normal_position), OPTIONAL(dV, tap_changer_text::dV),
           OPTIONAL(asymmetry_angle, tap_changer_text::asymmetry_angle), OPTIONAL(tc_type, tap_changer_text::tc_type),
           OPTIONAL(name), OPTIONAL(idtag));
}

}  // namespace

// The module has no name here because it isn't used: the handles come from `declared` and
// `declared_value`.
void bind_catalogue(py::module_&) {
  bind_wires();
  bind_sequence_line_type();
  bind_tap_changer();
  bind_transformer_type();
  bind_underground_line_type();
}

}  // namespace zelk

/*
 * Adds the Python attributes, methods and constructors of four transformer classes: one with two
 * windings, the winding itself, and those with three or any number of windings around a star bus.
 * Each function takes its class from `declared`, chains the members onto it and ends with
 * `def_init`, which lists the fields of an argument struct. Values without side effects are bound
 * as plain members; where a change has to reach something else, such as a winding, the property
 * goes through a setter. The documentation strings are what Python users read, so they have to
 * change together with the behaviour.
 */
#include "engine/devices/transformer_multi.hpp"

#include "engine/core/format.hpp"
#include "engine/devices/catalogue.hpp"
#include "python/bind.hpp"
#include "python/branch_members.hpp"

namespace zelk {

namespace {

// Binds the transformer with two windings. `Args` is the struct whose fields the list in
// `def_init` names, so a new constructor argument needs a field there as well as an entry in the
// list.
void bind_transformer_2w() {
  using Args = Transformer2WArgs;
  // The class comes back without a name or a module being given here: this function only adds
  // members to it.
  auto cls = declared<Transformer2W>();
  // Most of these are plain members: writing one stores the number and changes nothing else. So a
  // new `copper_losses` leaves `R` as it was, and a new `HV` leaves `LV`. `conn` is the exception,
  // since `set_conn` also sets both ends. To give the ends different connections, set `conn` first
  // and `conn_f` or `conn_t` after it; the other way round, `conn` overwrites them.
  cls.def_readwrite(
         "HV", &Transformer2W::HV,
         "Rated voltage of the high-voltage winding (kV). 0: the nominal voltage of its bus. Between buses of equal "
         "nominal voltage it belongs to the to end.")
      .def_readwrite("LV", &Transformer2W::LV,
                     "Rated voltage of the low-voltage winding (kV). 0: the nominal voltage of its bus.")
      .def_readwrite("nominal_power", &Transformer2W::nominal_power,
                     "Rated power on the nameplate (MVA): studies read `rate`.")
      .def_readwrite("copper_losses", &Transformer2W::copper_losses,
                     "Copper losses at rated power on the nameplate (kW): studies read `R`.")
      .def_readwrite("iron_losses", &Transformer2W::iron_losses, "Iron losses on the nameplate (kW): studies read `G`.")
      .def_readwrite("no_load_current", &Transformer2W::no_load_current,
                     "No-load current on the nameplate (% of the rated current): studies read `B`.")
      .def_readwrite("short_circuit_voltage", &Transformer2W::short_circuit_voltage,
                     "Short-circuit voltage on the nameplate (%): studies read `X`.")
      .def_property("conn", &Transformer2W::conn, &Transformer2W::set_conn,
                    "Connection of the windings, for three-phase power flows. Setting it sets `conn_f` and `conn_t`.")
      .def_readwrite("conn_f", &Transformer2W::conn_f, "Connection at the from end, for three-phase power flows.")
      .def_readwrite("conn_t", &Transformer2W::conn_t, "Connection at the to end, for three-phase power flows.")
      .def_readwrite("template", &Transformer2W::template_, "Catalogue type (only stored), or None.")
      .def_readwrite("possible_transformer_types", &Transformer2W::possible_transformer_types,
                     "Catalogue types that it may become (only stored).")
      .def("set_hv_and_lv", &Transformer2W::set_hv_and_lv, py::arg("HV_val"), py::arg("LV_val"),
           "Set both rated voltages (kV). 0 takes the higher nominal voltage of the two buses for `HV`, the lower one "
           "for `LV`.")
      .def("get_from_to_nominal_voltages", &Transformer2W::get_from_to_nominal_voltages,
           "Get the rated voltages at the from end and at the to end (kV).");
  // Only `nt` is required. `template` is a keyword in C++, so the field is called `template_`, and
  // its entry calls `optional` directly to spell the name that the attribute has in Python.
  def_init(cls, "Constructor for Transformer2W.", REQUIRED(nt), OPTIONAL(name), OPTIONAL(idtag), OPTIONAL(code),
           OPTIONAL(bus_from), OPTIONAL(bus_to), OPTIONAL(HV), OPTIONAL(LV), OPTIONAL(nominal_power),
           OPTIONAL(copper_losses), OPTIONAL(iron_losses), OPTIONAL(no_load_current), OPTIONAL(short_circuit_voltage),
           OPTIONAL(active), OPTIONAL(rate), OPTIONAL(r, "R"), OPTIONAL(x, "X"), OPTIONAL(g, "G"), OPTIONAL(b, "B"),
           OPTIONAL(tap_module), OPTIONAL(tap_module_max), OPTIONAL(tap_module_min), OPTIONAL(tap_phase),
           OPTIONAL(tap_phase_max), OPTIONAL(tap_phase_min), OPTIONAL(tolerance), OPTIONAL(cost), OPTIONAL(mttf),
           OPTIONAL(mttr), OPTIONAL(vset), OPTIONAL(Pset), OPTIONAL(Qset), OPTIONAL(temp_base), OPTIONAL(temp_oper),
           OPTIONAL(alpha), OPTIONAL(tap_module_control_mode), OPTIONAL(tap_phase_control_mode),
           OPTIONAL(contingency_factor), OPTIONAL(protection_rating_factor), OPTIONAL(monitor_loading),
           OPTIONAL(r0, "R0"), OPTIONAL(x0, "X0"), OPTIONAL(g0, "G0"), OPTIONAL(b0, "B0"), OPTIONAL(r2, "R2"),
           OPTIONAL(x2, "X2"), OPTIONAL(g2, "G2"), OPTIONAL(b2, "B2"), OPTIONAL(conn), OPTIONAL(capex), OPTIONAL(opex),
           OPTIONAL(build_status), OPTIONAL(tc_total_positions, tap_changer_text::total_positions),
           OPTIONAL(tc_neutral_position, tap_changer_text::neutral_position),
           OPTIONAL(tc_normal_position, tap_changer_text::normal_position), OPTIONAL(tc_dV, tap_changer_text::dV),
           OPTIONAL(tc_asymmetry_angle, tap_changer_text::asymmetry_angle),
           OPTIONAL(tc_type, tap_changer_text::tc_type), optional(&Args::template_, "template"), OPTIONAL(design_rate),
           OPTIONAL(contingency_enabled));
}

// Binds only a constructor for the winding; no attribute or method is added here.
void bind_winding() {
  using Args = WindingArgs;
  auto cls = declared<Winding>();
  // These are the fields of `Transformer2W` without the tap changer's `tc_` values, `template`,
  // `design_rate` and `contingency_enabled`. The order differs too: the buses come before `name`,
  // `rate` after `b`, and `active` after the tap phase limits. An argument common to both classes
  // has to be added to both lists.
  def_init(cls, "Constructor for Winding.", REQUIRED(nt), OPTIONAL(bus_from), OPTIONAL(bus_to), OPTIONAL(name),
           OPTIONAL(idtag), OPTIONAL(code), OPTIONAL(HV), OPTIONAL(LV), OPTIONAL(nominal_power),
           OPTIONAL(copper_losses), OPTIONAL(iron_losses), OPTIONAL(no_load_current), OPTIONAL(short_circuit_voltage),
           OPTIONAL(r, "R"), OPTIONAL(x, "X"), OPTIONAL(g, "G"), OPTIONAL(b, "B"), OPTIONAL(rate), OPTIONAL(tap_module),
           OPTIONAL(tap_module_max), OPTIONAL(tap_module_min), OPTIONAL(tap_phase), OPTIONAL(tap_phase_max),
           OPTIONAL(tap_phase_min), OPTIONAL(active), OPTIONAL(tolerance), OPTIONAL(cost), OPTIONAL(mttf),
           OPTIONAL(mttr), OPTIONAL(vset), OPTIONAL(Pset), OPTIONAL(Qset), OPTIONAL(temp_base), OPTIONAL(temp_oper),
           OPTIONAL(alpha), OPTIONAL(tap_module_control_mode), OPTIONAL(tap_phase_control_mode),
           OPTIONAL(contingency_factor), OPTIONAL(protection_rating_factor), OPTIONAL(monitor_loading),
           OPTIONAL(r0, "R0"), OPTIONAL(x0, "X0"), OPTIONAL(g0, "G0"), OPTIONAL(b0, "B0"), OPTIONAL(r2, "R2"),
           OPTIONAL(x2, "X2"), OPTIONAL(g2, "G2"), OPTIONAL(b2, "B2"), OPTIONAL(conn), OPTIONAL(capex), OPTIONAL(opex),
           OPTIONAL(build_status));
}

// Binds the transformer with three windings. Its windings are numbered from 1 and the pairs run in
// a circle, 12, 23 and 31, so the last pair is 31 and not 13.
void bind_transformer_3w() {
  using Args = Transformer3WArgs;
  auto cls = declared<Transformer3W>();
  // The text is a temporary at each use below, and `c_str()` points into it. It lives until the
  // end of the whole chained statement, which is long enough because pybind11 copies documentation
  // strings.
  const auto winding_doc = [](int k) {
    // For k = 2 the text begins with "Winding from `bus2` to the star bus."
    return zelk::format(
        "Winding from `bus{}` to the star bus. One that None or another replaces stays in the grid, where it goes on "
        "supplying its bus until `grid.delete_winding(winding)`.",
        k);
  };
  // `bus0` and `central_node` share one getter and one setter, so they can't differ. The buses,
  // windings and rated voltages go through setters. The test values `Pcu12` to `Vsc31` are plain
  // members that do nothing until `recompute` is called: set them and the ratings first, then call
  // it, with `Sbase` if the grid's base isn't 100 MVA. `active` is a plain member here as well,
  // unlike in `TransformerNW`, where a setter switches the windings.
  cls.def_readonly("nt", &Transformer3W::nt, "Number of time steps.")
      .def_property("bus0", &Transformer3W::bus0, &Transformer3W::set_bus0,
                    "Star bus. None: a new one. Add it to the grid, and the three windings as well.")
      .def_property("central_node", &Transformer3W::bus0, &Transformer3W::set_bus0, "Alias for bus0.")
      .def_property("bus1", &Transformer3W::bus1, &Transformer3W::set_bus1, "Bus of winding 1, or None.")
      .def_property("bus2", &Transformer3W::bus2, &Transformer3W::set_bus2, "Bus of winding 2, or None.")
      .def_property("bus3", &Transformer3W::bus3, &Transformer3W::set_bus3, "Bus of winding 3, or None.")
      .def_property("winding1", &Transformer3W::winding1, &Transformer3W::set_winding1, winding_doc(1).c_str())
      .def_property("winding2", &Transformer3W::winding2, &Transformer3W::set_winding2, winding_doc(2).c_str())
      .def_property("winding3", &Transformer3W::winding3, &Transformer3W::set_winding3, winding_doc(3).c_str())
      .def_readwrite("active", &Transformer3W::active,
                     "Whether the transformer is in service. If not, its windings aren't either.")
      .def_property("V1", &Transformer3W::V1, &Transformer3W::set_V1,
                    "Rated voltage of winding 1 (kV). With the nominal voltage of `bus1` it makes a fixed tap.")
      .def_property("V2", &Transformer3W::V2, &Transformer3W::set_V2,
                    "Rated voltage of winding 2 (kV). With the nominal voltage of `bus2` it makes a fixed tap.")
      .def_property("V3", &Transformer3W::V3, &Transformer3W::set_V3,
                    "Rated voltage of winding 3 (kV). With the nominal voltage of `bus3` it makes a fixed tap.")
      .def_readwrite("Pcu12", &Transformer3W::Pcu12,
                     "Copper losses in the short-circuit test of windings 1 and 2 (kW), for `recompute`.")
      .def_readwrite("Vsc12", &Transformer3W::Vsc12,
                     "Voltage in the short-circuit test of windings 1 and 2 (%), for `recompute`.")
      .def_readwrite("Pcu23", &Transformer3W::Pcu23,
                     "Copper losses in the short-circuit test of windings 2 and 3 (kW), for `recompute`.")
      .def_readwrite("Vsc23", &Transformer3W::Vsc23,
                     "Voltage in the short-circuit test of windings 2 and 3 (%), for `recompute`.")
      .def_readwrite("Pcu31", &Transformer3W::Pcu31,
                     "Copper losses in the short-circuit test of windings 3 and 1 (kW), for `recompute`.")
      .def_readwrite("Vsc31", &Transformer3W::Vsc31,
                     "Voltage in the short-circuit test of windings 3 and 1 (%), for `recompute`.")
      .def_readwrite("Pfe", &Transformer3W::Pfe, "Iron losses (kW, only stored).")
      .def_readwrite("I0", &Transformer3W::I0, "No-load current (%, only stored).")
      .def_readwrite("x", &Transformer3W::x, "Place in a diagram, from the left (only stored).")
      .def_readwrite("y", &Transformer3W::y, "Place in a diagram, from the top (only stored).")
      .def("recompute", &Transformer3W::recompute, py::arg("Sbase") = 100.0,
           "Compute the impedances from the short-circuit tests, made at the powers `rate12`, `rate23` and "
           "`rate31`.\n\nWithout a test or its power, an impedance stays.\n\n:param Sbase: Base power of the grid "
           "(MVA).");

  // Binds one getter and setter under two names, so that a value written under one is read under
  // the other. The parameters are `auto` because the getters and setters are member pointers of
  // different types.
  const auto def_both = [&cls](const char* name, const char* alias, auto get, auto set, const char* doc) {
    cls.def_property(name, get, set, doc).def_property(alias, get, set, doc);
  };
  // The lower-case alias is also the name of the constructor's field, so `r12` works in both
  // places.
  def_both("R12", "r12", &Transformer3W::r12, &Transformer3W::set_r12,
           "Series resistance between windings 1 and 2 (pu).");
  def_both("R23", "r23", &Transformer3W::r23, &Transformer3W::set_r23,
           "Series resistance between windings 2 and 3 (pu).");
  def_both("R31", "r31", &Transformer3W::r31, &Transformer3W::set_r31,
           "Series resistance between windings 3 and 1 (pu).");
  // Like the resistances, these can be written directly, but a later `recompute` replaces those
  // whose test and power are given.
  def_both("X12", "x12", &Transformer3W::x12, &Transformer3W::set_x12,
           "Series reactance between windings 1 and 2 (pu).");
  def_both("X23", "x23", &Transformer3W::x23, &Transformer3W::set_x23,
           "Series reactance between windings 2 and 3 (pu).");
  def_both("X31", "x31", &Transformer3W::x31, &Transformer3W::set_x31,
           "Series reactance between windings 3 and 1 (pu).");
  // One number has two uses: it is the rating of winding 1 and the power at which windings 1 and 2
  // were tested. After `rate1 = 40`, `rate12` is 40 too, and the next `recompute` takes `Pcu12`
  // and `Vsc12` as measured at 40 MVA. If the test was made at another power, set that one, call
  // `recompute`, and set the rating afterwards.
  def_both("rate1", "rate12", &Transformer3W::rate12, &Transformer3W::set_rate12,
           "Rating of winding 1 (MVA). 0: the winding keeps its own, 1 MVA at first.");
  // Winding 2 shares its value with the test of windings 2 and 3.
  def_both("rate2", "rate23", &Transformer3W::rate23, &Transformer3W::set_rate23,
           "Rating of winding 2 (MVA). 0: the winding keeps its own, 1 MVA at first.");
  // Winding 3 shares its value with the test of windings 3 and 1.
  def_both("rate3", "rate31", &Transformer3W::rate31, &Transformer3W::set_rate31,
           "Rating of winding 3 (MVA). 0: the winding keeps its own, 1 MVA at first.");
  // Here even `nt` is optional. The impedances can be given directly, but the short-circuit tests,
  // `Pfe` and `I0` can't: they are set on the finished object, followed by `recompute` if the
  // impedances are to come from the tests. The windings aren't arguments either, only their
  // identifiers.
  def_init(cls, "Constructor for Transformer3W.", OPTIONAL(nt), OPTIONAL(idtag), OPTIONAL(code), OPTIONAL(name),
           OPTIONAL(bus0), OPTIONAL(bus1), OPTIONAL(bus2), OPTIONAL(bus3),
           OPTIONAL(w1_idtag, "Identifier of winding 1. Empty: it gets a new one."),
           OPTIONAL(w2_idtag, "Identifier of winding 2. Empty: it gets a new one."),
           OPTIONAL(w3_idtag, "Identifier of winding 3. Empty: it gets a new one."), OPTIONAL(V1), OPTIONAL(V2),
           OPTIONAL(V3), OPTIONAL(active), OPTIONAL(r12), OPTIONAL(r23), OPTIONAL(r31), OPTIONAL(x12), OPTIONAL(x23),
           OPTIONAL(x31), OPTIONAL(rate12), OPTIONAL(rate23), OPTIONAL(rate31), OPTIONAL(x), OPTIONAL(y));
}

// Binds the transformer with a variable number of windings. They are reached by an index from 0,
// so `get_winding(0)` is the counterpart of `winding1` in `Transformer3W`.
void bind_transformer_nw() {
  using Args = TransformerNWArgs;
  auto cls = declared<TransformerNW>();
  // `buses` and `windings` have no setter: changes go through `set_bus`, `set_winding`,
  // `add_winding` and `delete_winding`. `set_winding` refuses None, so a place can't be emptied
  // with it. Setting `Pfe` or `I0` computes at once for 100 MVA. On a grid of 50 MVA, set both and
  // then call `recalculate_windings_from_definition(50)`, or give both to
  // `fill_from_design_values` with `Sbase=50`; otherwise the admittance stays on the wrong base.
  cls.def_readonly("nt", &TransformerNW::nt, "Number of time steps.")
      .def_property("bus0", &TransformerNW::bus0, &TransformerNW::set_bus0,
                    "Star bus, of 1 kV. None: a new one. `add_transformer_nw` puts it and the windings into the grid.")
      .def_property("central_node", &TransformerNW::bus0, &TransformerNW::set_bus0, "Alias for bus0.")
      .def_property("winding_count", &TransformerNW::winding_count, &TransformerNW::set_winding_count,
                    "Number of windings. Setting it adds default windings or drops the last ones. In the constructor 0 "
                    "makes three.")
      .def_property_readonly("buses", &TransformerNW::buses, "Bus of each winding, or None.")
      .def_property_readonly("windings", &TransformerNW::windings, "The windings.")
      .def_property("active", &TransformerNW::active, &TransformerNW::set_active,
                    "Whether the transformer is in service. Setting it switches all windings at all steps.")
      .def_property("Pfe", &TransformerNW::Pfe, &TransformerNW::set_Pfe,
                    "Iron losses (kW). `recalculate_windings_from_definition` makes an admittance of them and `I0`, "
                    "and so does setting one of them, for a grid of 100 MVA.")
      .def_property("I0", &TransformerNW::I0, &TransformerNW::set_I0,
                    "No-load current (% of the rated current of the first winding). It counts together with `Pfe`.")
      .def_readwrite("x", &TransformerNW::x, "Place in a diagram, from the left (only stored).")
      .def_readwrite("y", &TransformerNW::y, "Place in a diagram, from the top (only stored).")
      .def("all_connected", &TransformerNW::all_connected, "Whether every winding has a bus.")
      .def("get_bus", &TransformerNW::get_bus, py::arg("index"),
           "Get the bus of a winding.\n\n:param index: Place of the winding, from 0.")
      .def("get_winding", &TransformerNW::get_winding, py::arg("index"),
           "Get a winding.\n\n:param index: Place of the winding, from 0.")
      .def("set_bus", &TransformerNW::set_bus, py::arg("index"), py::arg("bus"),
           "Connect a winding to another bus.\n\n:param index: Place of the winding, from 0.\n:param bus: The bus.")
      .def(
          "set_winding", &TransformerNW::set_winding, py::arg("index"), py::arg("winding").none(false),
          py::arg("bus") = py::none(),
          "Replace a winding.\n\n:param index: Place of the winding, from 0.\n:param winding: The new winding.\n:param "
          "bus: Its bus; by default the one it starts from.")
      .def(
          "add_winding", &TransformerNW::add_winding, py::arg("bus") = py::none(), py::arg("winding") = py::none(),
          py::arg("w_idtag") = "", py::arg("nominal_voltage") = -1.0, py::arg("nominal_power") = 0.0,
          "Add a winding, and return it.\n\n:param bus: Its bus.\n:param winding: The winding; without one it is made "
          "of the other values.\n:param w_idtag: Unique ID (generated if not provided).\n:param nominal_voltage: Rated "
          "voltage (kV); by default that of the bus.\n:param nominal_power: Rated power (MVA). 0: no limit.")
      .def("delete_winding", &TransformerNW::delete_winding, py::arg("index"),
           "Remove a winding, and return it.\n\nThe grid still has it, and it goes on supplying its bus until "
           "`grid.delete_winding(winding)`.\n\n:param index: Place of the winding, from 0.")
      .def(
          "recalculate_windings_from_definition", &TransformerNW::recalculate_windings_from_definition,
          py::arg("Sbase") = 100.0,
          "Compute the windings' impedances (pu) from their nameplates.\n\n:param Sbase: Base power of the grid (MVA).")
      .def("fill_from_design_values", &TransformerNW::fill_from_design_values, py::arg("Pfe"), py::arg("I0"),
           py::arg("Sbase") = 100.0,
           "Set the open-circuit test and compute the windings anew, rounded to 1e-6 per unit.\n\n:param Pfe: Iron "
           "losses (kW).\n:param I0: No-load current (%).\n:param Sbase: Base power of the grid (MVA).");
  // The constructor takes a number of windings and their buses, but no windings, ratings or
  // voltages: those are given through the windings themselves or through `add_winding`.
  def_init(cls, "Constructor for TransformerNW.", OPTIONAL(nt), OPTIONAL(idtag), OPTIONAL(code), OPTIONAL(name),
           OPTIONAL(bus0), OPTIONAL(winding_count), OPTIONAL(buses), OPTIONAL(active), OPTIONAL(Pfe), OPTIONAL(I0),
           OPTIONAL(x), OPTIONAL(y));
}

}  // namespace

// The module stays unnamed because nothing is added to it directly: the four functions work on the
// classes that `declared` returns.
void bind_transformers(py::module_&) {
  bind_transformer_2w();
  bind_winding();
  bind_transformer_3w();
  bind_transformer_nw();
}

}  // namespace zelk

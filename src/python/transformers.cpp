#include "engine/devices/transformer_multi.hpp"

#include "engine/devices/catalogue.hpp"
#include "python/bind.hpp"
#include "python/bindings.hpp"
#include "python/branch_members.hpp"

namespace zelk {

namespace {

void bind_transformer_2w() {
  auto cls = declared<Transformer2W>();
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
  def_init(cls, "Constructor for Transformer2W.", required(&Transformer2WArgs::nt, "nt"),
           optional(&Transformer2WArgs::name, "name"), optional(&Transformer2WArgs::idtag, "idtag"),
           optional(&Transformer2WArgs::code, "code"), optional(&Transformer2WArgs::bus_from, "bus_from"),
           optional(&Transformer2WArgs::bus_to, "bus_to"), optional(&Transformer2WArgs::HV, "HV"),
           optional(&Transformer2WArgs::LV, "LV"), optional(&Transformer2WArgs::nominal_power, "nominal_power"),
           optional(&Transformer2WArgs::copper_losses, "copper_losses"),
           optional(&Transformer2WArgs::iron_losses, "iron_losses"),
           optional(&Transformer2WArgs::no_load_current, "no_load_current"),
           optional(&Transformer2WArgs::short_circuit_voltage, "short_circuit_voltage"),
           optional(&Transformer2WArgs::active, "active"), optional(&Transformer2WArgs::rate, "rate"),
           optional(&Transformer2WArgs::r, "r", "R"), optional(&Transformer2WArgs::x, "x", "X"),
           optional(&Transformer2WArgs::g, "g", "G"), optional(&Transformer2WArgs::b, "b", "B"),
           optional(&Transformer2WArgs::tap_module, "tap_module"),
           optional(&Transformer2WArgs::tap_module_max, "tap_module_max"),
           optional(&Transformer2WArgs::tap_module_min, "tap_module_min"),
           optional(&Transformer2WArgs::tap_phase, "tap_phase"),
           optional(&Transformer2WArgs::tap_phase_max, "tap_phase_max"),
           optional(&Transformer2WArgs::tap_phase_min, "tap_phase_min"),
           optional(&Transformer2WArgs::tolerance, "tolerance"), optional(&Transformer2WArgs::cost, "cost"),
           optional(&Transformer2WArgs::mttf, "mttf"), optional(&Transformer2WArgs::mttr, "mttr"),
           optional(&Transformer2WArgs::vset, "vset"), optional(&Transformer2WArgs::Pset, "Pset"),
           optional(&Transformer2WArgs::Qset, "Qset"), optional(&Transformer2WArgs::temp_base, "temp_base"),
           optional(&Transformer2WArgs::temp_oper, "temp_oper"), optional(&Transformer2WArgs::alpha, "alpha"),
           optional(&Transformer2WArgs::tap_module_control_mode, "tap_module_control_mode"),
           optional(&Transformer2WArgs::tap_phase_control_mode, "tap_phase_control_mode"),
           optional(&Transformer2WArgs::contingency_factor, "contingency_factor"),
           optional(&Transformer2WArgs::protection_rating_factor, "protection_rating_factor"),
           optional(&Transformer2WArgs::monitor_loading, "monitor_loading"),
           optional(&Transformer2WArgs::r0, "r0", "R0"), optional(&Transformer2WArgs::x0, "x0", "X0"),
           optional(&Transformer2WArgs::g0, "g0", "G0"), optional(&Transformer2WArgs::b0, "b0", "B0"),
           optional(&Transformer2WArgs::r2, "r2", "R2"), optional(&Transformer2WArgs::x2, "x2", "X2"),
           optional(&Transformer2WArgs::g2, "g2", "G2"), optional(&Transformer2WArgs::b2, "b2", "B2"),
           optional(&Transformer2WArgs::conn, "conn"), optional(&Transformer2WArgs::capex, "capex"),
           optional(&Transformer2WArgs::opex, "opex"), optional(&Transformer2WArgs::build_status, "build_status"),
           optional(&Transformer2WArgs::tc_total_positions, "tc_total_positions", tap_changer_text::total_positions),
           optional(&Transformer2WArgs::tc_neutral_position, "tc_neutral_position", tap_changer_text::neutral_position),
           optional(&Transformer2WArgs::tc_normal_position, "tc_normal_position", tap_changer_text::normal_position),
           optional(&Transformer2WArgs::tc_dV, "tc_dV", tap_changer_text::dV),
           optional(&Transformer2WArgs::tc_asymmetry_angle, "tc_asymmetry_angle", tap_changer_text::asymmetry_angle),
           optional(&Transformer2WArgs::tc_type, "tc_type", tap_changer_text::tc_type),
           optional(&Transformer2WArgs::template_, "template"),
           optional(&Transformer2WArgs::design_rate, "design_rate"),
           optional(&Transformer2WArgs::contingency_enabled, "contingency_enabled"));
}

void bind_winding() {
  auto cls = declared<Winding>();
  def_init(
      cls, "Constructor for Winding.", required(&WindingArgs::nt, "nt"), optional(&WindingArgs::bus_from, "bus_from"),
      optional(&WindingArgs::bus_to, "bus_to"), optional(&WindingArgs::name, "name"),
      optional(&WindingArgs::idtag, "idtag"), optional(&WindingArgs::code, "code"), optional(&WindingArgs::HV, "HV"),
      optional(&WindingArgs::LV, "LV"), optional(&WindingArgs::nominal_power, "nominal_power"),
      optional(&WindingArgs::copper_losses, "copper_losses"), optional(&WindingArgs::iron_losses, "iron_losses"),
      optional(&WindingArgs::no_load_current, "no_load_current"),
      optional(&WindingArgs::short_circuit_voltage, "short_circuit_voltage"), optional(&WindingArgs::r, "r", "R"),
      optional(&WindingArgs::x, "x", "X"), optional(&WindingArgs::g, "g", "G"), optional(&WindingArgs::b, "b", "B"),
      optional(&WindingArgs::rate, "rate"), optional(&WindingArgs::tap_module, "tap_module"),
      optional(&WindingArgs::tap_module_max, "tap_module_max"),
      optional(&WindingArgs::tap_module_min, "tap_module_min"), optional(&WindingArgs::tap_phase, "tap_phase"),
      optional(&WindingArgs::tap_phase_max, "tap_phase_max"), optional(&WindingArgs::tap_phase_min, "tap_phase_min"),
      optional(&WindingArgs::active, "active"), optional(&WindingArgs::tolerance, "tolerance"),
      optional(&WindingArgs::cost, "cost"), optional(&WindingArgs::mttf, "mttf"), optional(&WindingArgs::mttr, "mttr"),
      optional(&WindingArgs::vset, "vset"), optional(&WindingArgs::Pset, "Pset"), optional(&WindingArgs::Qset, "Qset"),
      optional(&WindingArgs::temp_base, "temp_base"), optional(&WindingArgs::temp_oper, "temp_oper"),
      optional(&WindingArgs::alpha, "alpha"),
      optional(&WindingArgs::tap_module_control_mode, "tap_module_control_mode"),
      optional(&WindingArgs::tap_phase_control_mode, "tap_phase_control_mode"),
      optional(&WindingArgs::contingency_factor, "contingency_factor"),
      optional(&WindingArgs::protection_rating_factor, "protection_rating_factor"),
      optional(&WindingArgs::monitor_loading, "monitor_loading"), optional(&WindingArgs::r0, "r0", "R0"),
      optional(&WindingArgs::x0, "x0", "X0"), optional(&WindingArgs::g0, "g0", "G0"),
      optional(&WindingArgs::b0, "b0", "B0"), optional(&WindingArgs::r2, "r2", "R2"),
      optional(&WindingArgs::x2, "x2", "X2"), optional(&WindingArgs::g2, "g2", "G2"),
      optional(&WindingArgs::b2, "b2", "B2"), optional(&WindingArgs::conn, "conn"),
      optional(&WindingArgs::capex, "capex"), optional(&WindingArgs::opex, "opex"),
      optional(&WindingArgs::build_status, "build_status"));
}

void bind_transformer_3w() {
  auto cls = declared<Transformer3W>();
  cls.def_readonly("nt", &Transformer3W::nt, "Number of time steps.")
      .def_property("bus0", &Transformer3W::bus0, &Transformer3W::set_bus0,
                    "Star bus. None: a new one. Add it to the grid, and the three windings as well.")
      .def_property("central_node", &Transformer3W::bus0, &Transformer3W::set_bus0, "Alias for bus0.")
      .def_property("bus1", &Transformer3W::bus1, &Transformer3W::set_bus1, "Bus of winding 1, or None.")
      .def_property("bus2", &Transformer3W::bus2, &Transformer3W::set_bus2, "Bus of winding 2, or None.")
      .def_property("bus3", &Transformer3W::bus3, &Transformer3W::set_bus3, "Bus of winding 3, or None.")
      .def_property("winding1", &Transformer3W::winding1, &Transformer3W::set_winding1,
                    "Winding from `bus1` to the star bus.")
      .def_property("winding2", &Transformer3W::winding2, &Transformer3W::set_winding2,
                    "Winding from `bus2` to the star bus.")
      .def_property("winding3", &Transformer3W::winding3, &Transformer3W::set_winding3,
                    "Winding from `bus3` to the star bus.")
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

  const auto def_both = [&cls](const char* name, const char* alias, auto get, auto set, const char* doc) {
    cls.def_property(name, get, set, doc).def_property(alias, get, set, doc);
  };
  def_both("R12", "r12", &Transformer3W::r12, &Transformer3W::set_r12,
           "Series resistance between windings 1 and 2 (pu).");
  def_both("R23", "r23", &Transformer3W::r23, &Transformer3W::set_r23,
           "Series resistance between windings 2 and 3 (pu).");
  def_both("R31", "r31", &Transformer3W::r31, &Transformer3W::set_r31,
           "Series resistance between windings 3 and 1 (pu).");
  def_both("X12", "x12", &Transformer3W::x12, &Transformer3W::set_x12,
           "Series reactance between windings 1 and 2 (pu).");
  def_both("X23", "x23", &Transformer3W::x23, &Transformer3W::set_x23,
           "Series reactance between windings 2 and 3 (pu).");
  def_both("X31", "x31", &Transformer3W::x31, &Transformer3W::set_x31,
           "Series reactance between windings 3 and 1 (pu).");
  def_both("rate1", "rate12", &Transformer3W::rate12, &Transformer3W::set_rate12,
           "Rating of winding 1 (MVA). 0: the winding keeps its own, 1 MVA at first.");
  def_both("rate2", "rate23", &Transformer3W::rate23, &Transformer3W::set_rate23,
           "Rating of winding 2 (MVA). 0: the winding keeps its own, 1 MVA at first.");
  def_both("rate3", "rate31", &Transformer3W::rate31, &Transformer3W::set_rate31,
           "Rating of winding 3 (MVA). 0: the winding keeps its own, 1 MVA at first.");
  def_init(cls, "Constructor for Transformer3W.", optional(&Transformer3WArgs::nt, "nt"),
           optional(&Transformer3WArgs::idtag, "idtag"), optional(&Transformer3WArgs::code, "code"),
           optional(&Transformer3WArgs::name, "name"), optional(&Transformer3WArgs::bus0, "bus0"),
           optional(&Transformer3WArgs::bus1, "bus1"), optional(&Transformer3WArgs::bus2, "bus2"),
           optional(&Transformer3WArgs::bus3, "bus3"),
           optional(&Transformer3WArgs::w1_idtag, "w1_idtag", "Identifier of winding 1. Empty: it gets a new one."),
           optional(&Transformer3WArgs::w2_idtag, "w2_idtag", "Identifier of winding 2. Empty: it gets a new one."),
           optional(&Transformer3WArgs::w3_idtag, "w3_idtag", "Identifier of winding 3. Empty: it gets a new one."),
           optional(&Transformer3WArgs::V1, "V1"), optional(&Transformer3WArgs::V2, "V2"),
           optional(&Transformer3WArgs::V3, "V3"), optional(&Transformer3WArgs::active, "active"),
           optional(&Transformer3WArgs::r12, "r12"), optional(&Transformer3WArgs::r23, "r23"),
           optional(&Transformer3WArgs::r31, "r31"), optional(&Transformer3WArgs::x12, "x12"),
           optional(&Transformer3WArgs::x23, "x23"), optional(&Transformer3WArgs::x31, "x31"),
           optional(&Transformer3WArgs::rate12, "rate12"), optional(&Transformer3WArgs::rate23, "rate23"),
           optional(&Transformer3WArgs::rate31, "rate31"), optional(&Transformer3WArgs::x, "x"),
           optional(&Transformer3WArgs::y, "y"));
}

void bind_transformer_nw() {
  auto cls = declared<TransformerNW>();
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
           "Remove a winding, and return it.\n\n:param index: Place of the winding, from 0.")
      .def(
          "recalculate_windings_from_definition", &TransformerNW::recalculate_windings_from_definition,
          py::arg("Sbase") = 100.0,
          "Compute the windings' impedances (pu) from their nameplates.\n\n:param Sbase: Base power of the grid (MVA).")
      .def("fill_from_design_values", &TransformerNW::fill_from_design_values, py::arg("Pfe"), py::arg("I0"),
           py::arg("Sbase") = 100.0,
           "Set the open-circuit test and compute the windings anew.\n\n:param Pfe: Iron losses (kW).\n:param I0: "
           "No-load current (%).\n:param Sbase: Base power of the grid (MVA).");
  def_init(cls, "Constructor for TransformerNW.", optional(&TransformerNWArgs::nt, "nt"),
           optional(&TransformerNWArgs::idtag, "idtag"), optional(&TransformerNWArgs::code, "code"),
           optional(&TransformerNWArgs::name, "name"), optional(&TransformerNWArgs::bus0, "bus0"),
           optional(&TransformerNWArgs::winding_count, "winding_count"), optional(&TransformerNWArgs::buses, "buses"),
           optional(&TransformerNWArgs::active, "active"), optional(&TransformerNWArgs::Pfe, "Pfe"),
           optional(&TransformerNWArgs::I0, "I0"), optional(&TransformerNWArgs::x, "x"),
           optional(&TransformerNWArgs::y, "y"));
}

}  // namespace

void bind_transformers() {
  bind_transformer_2w();
  bind_winding();
  bind_transformer_3w();
  bind_transformer_nw();
}

}  // namespace zelk

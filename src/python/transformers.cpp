#include "engine/devices/transformer_multi.hpp"

#include "engine/devices/catalogue.hpp"
#include "python/bind.hpp"
#include "python/bindings.hpp"

namespace zelk {

namespace {

void bind_transformer_2w() {
  auto cls = declared<Transformer2W>();
  def_init(
      cls, "Constructor for Transformer2W.", required(&Transformer2WArgs::nt, "nt", "Number of simulation timesteps."),
      optional(&Transformer2WArgs::name, "name", "Human-readable device name."),
      optional(&Transformer2WArgs::idtag, "idtag", "Stable unique identifier tag."),
      optional(&Transformer2WArgs::code, "code", "Engineering code or label."),
      optional(&Transformer2WArgs::bus_from, "bus_from", "Pointer to the high-voltage (HV) bus."),
      optional(&Transformer2WArgs::bus_to, "bus_to", "Pointer to the low-voltage (LV) bus."),
      optional(&Transformer2WArgs::HV, "HV", "Rated HV winding voltage (kV)."),
      optional(&Transformer2WArgs::LV, "LV", "Rated LV winding voltage (kV)."),
      optional(&Transformer2WArgs::nominal_power, "nominal_power", "Rated apparent power **S<sub>n</sub>** (MVA)."),
      optional(&Transformer2WArgs::copper_losses, "copper_losses", "Full-load copper losses **P<sub>cu</sub>** (kW)."),
      optional(&Transformer2WArgs::iron_losses, "iron_losses", "No-load iron/core losses **P<sub>fe</sub>** (kW)."),
      optional(&Transformer2WArgs::no_load_current, "no_load_current", "Exciting current at no-load (**%** of rated)."),
      optional(&Transformer2WArgs::short_circuit_voltage, "short_circuit_voltage",
               "Short-circuit voltage **V<sub>sc</sub>** ( % )."),
      optional(&Transformer2WArgs::active, "active", "Initial active state profile."),
      optional(&Transformer2WArgs::rate, "rate", "Continuous thermal rating **S<sub>max</sub>** (MVA)."),
      optional(&Transformer2WArgs::r, "r", "Positive-sequence series impedance and shunt admittance components (pu).",
               "r/x/g/b"),
      optional(&Transformer2WArgs::x, "x"), optional(&Transformer2WArgs::g, "g"), optional(&Transformer2WArgs::b, "b"),
      optional(&Transformer2WArgs::tap_module, "tap_module", "Initial tap magnitude (pu)."),
      optional(&Transformer2WArgs::tap_module_max, "tap_module_max", "Tap magnitude limits (pu).",
               "tap_module_max|min"),
      optional(&Transformer2WArgs::tap_module_min, "tap_module_min"),
      optional(&Transformer2WArgs::tap_phase, "tap_phase", "Initial tap phase shift (rad)."),
      optional(&Transformer2WArgs::tap_phase_max, "tap_phase_max", "Phase-shift limits (rad).", "tap_phase_max|min"),
      optional(&Transformer2WArgs::tap_phase_min, "tap_phase_min"),
      optional(&Transformer2WArgs::tolerance, "tolerance", "Tolerance of the resistance (%)."),
      optional(&Transformer2WArgs::cost, "cost", "Operating cost per unit energy or time."),
      optional(&Transformer2WArgs::mttf, "mttf", "Mean time to failure / repair (h).", "mttf/mttr"),
      optional(&Transformer2WArgs::mttr, "mttr"),
      optional(&Transformer2WArgs::vset, "vset", "Voltage and power set-points.", "vset, Pset, Qset"),
      optional(&Transformer2WArgs::Pset, "Pset"), optional(&Transformer2WArgs::Qset, "Qset"),
      optional(&Transformer2WArgs::temp_base, "temp_base", "Reference and operating temperatures (°C).",
               "temp_base/temp_oper"),
      optional(&Transformer2WArgs::temp_oper, "temp_oper"),
      optional(&Transformer2WArgs::alpha, "alpha", "Temperature coefficient of resistance (1/°C)."),
      optional(&Transformer2WArgs::tap_module_control_mode, "tap_module_control_mode",
               "Control strategy for tap magnitude."),
      optional(&Transformer2WArgs::tap_phase_control_mode, "tap_phase_control_mode", "Control strategy for tap phase."),
      optional(&Transformer2WArgs::contingency_factor, "contingency_factor",
               "Multiplicative contingency rating factor."),
      optional(&Transformer2WArgs::protection_rating_factor, "protection_rating_factor",
               "Protection-based rating factor."),
      optional(&Transformer2WArgs::monitor_loading, "monitor_loading", "Enable automatic loading alarms."),
      optional(&Transformer2WArgs::r0, "r0", "Zero-sequence impedance/admittance components (pu).", "r0/x0/g0/b0"),
      optional(&Transformer2WArgs::x0, "x0"), optional(&Transformer2WArgs::g0, "g0"),
      optional(&Transformer2WArgs::b0, "b0"),
      optional(&Transformer2WArgs::r2, "r2", "Negative-sequence impedance/admittance components (pu).", "r2/x2/g2/b2"),
      optional(&Transformer2WArgs::x2, "x2"), optional(&Transformer2WArgs::g2, "g2"),
      optional(&Transformer2WArgs::b2, "b2"),
      optional(&Transformer2WArgs::conn, "conn", "Winding connection enumeration (e.g. *YNd* ⇒ GG)."),
      optional(&Transformer2WArgs::capex, "capex", "Capital and annual operating expenditure (currency units).",
               "capex/opex"),
      optional(&Transformer2WArgs::opex, "opex"),
      optional(&Transformer2WArgs::build_status, "build_status", "Construction / service status enumeration."),
      optional(&Transformer2WArgs::tc_total_positions, "tc_total_positions", "Total discrete tap-changer positions."),
      optional(&Transformer2WArgs::tc_neutral_position, "tc_neutral_position", "Neutral (0 pu) tap index."),
      optional(&Transformer2WArgs::tc_normal_position, "tc_normal_position", "Normal operating tap index."),
      optional(&Transformer2WArgs::tc_dV, "tc_dV", "Voltage increment per tap step (pu)."),
      optional(&Transformer2WArgs::tc_asymmetry_angle, "tc_asymmetry_angle",
               "Phase-asymmetry angle between tap limbs (deg)."),
      optional(&Transformer2WArgs::tc_type, "tc_type", "Tap-changer type (on-load, off-load, etc.)."),
      optional(&Transformer2WArgs::template_, "template"), optional(&Transformer2WArgs::design_rate, "design_rate"),
      optional(&Transformer2WArgs::contingency_enabled, "contingency_enabled"));
  cls.def_readwrite("HV", &Transformer2W::HV, "High-voltage winding rating (kV).")
      .def_readwrite("LV", &Transformer2W::LV, "Low-voltage winding rating (kV).")
      .def_readwrite("nominal_power", &Transformer2W::nominal_power, "Rated apparent power **S<sub>n</sub>** (MVA).")
      .def_readwrite("copper_losses", &Transformer2W::copper_losses, "Full-load copper losses **P<sub>cu</sub>** (kW).")
      .def_readwrite("iron_losses", &Transformer2W::iron_losses, "No-load iron/core losses **P<sub>fe</sub>** (kW).")
      .def_readwrite("no_load_current", &Transformer2W::no_load_current, "Exciting current at no-load ( %  of rated).")
      .def_readwrite("short_circuit_voltage", &Transformer2W::short_circuit_voltage,
                     "Short-circuit voltage **V<sub>sc</sub>** ( % ).")
      .def_property("conn", &Transformer2W::conn, &Transformer2W::set_conn, "Winding connection enumeration.")
      .def_readwrite("conn_f", &Transformer2W::conn_f, "From-side three-phase winding type.")
      .def_readwrite("conn_t", &Transformer2W::conn_t, "To-side three-phase winding type.")
      .def_readwrite("template", &Transformer2W::template_, "Associated transformer-type template (if any).")
      .def_readwrite("possible_transformer_types", &Transformer2W::possible_transformer_types,
                     "Possible transformer-type templates that may be assigned.")
      .def("set_hv_and_lv", &Transformer2W::set_hv_and_lv, py::arg("HV_val"), py::arg("LV_val"),
           "Set both HV and LV nominal voltages (kV).")
      .def("get_from_to_nominal_voltages", &Transformer2W::get_from_to_nominal_voltages,
           "Return a tuple *(HV, LV)* of rated voltages (kV).")
      .def("get_virtual_taps", &Transformer2W::get_virtual_taps, "Return the vector of virtual tap positions (pu).");
}

void bind_winding() {
  auto cls = declared<Winding>();
  def_init(
      cls, "Constructor for Winding.", required(&WindingArgs::nt, "nt", "Number of simulation timesteps."),
      optional(&WindingArgs::bus_from, "bus_from", "AC buses at each side of the winding.", "bus_from/bus_to"),
      optional(&WindingArgs::bus_to, "bus_to"),
      optional(&WindingArgs::name, "name", "Readable name and identifiers.", "name, idtag, code"),
      optional(&WindingArgs::idtag, "idtag"), optional(&WindingArgs::code, "code"),
      optional(&WindingArgs::HV, "HV", "Rated voltages of the high- and low-voltage sides (kV).", "HV/LV"),
      optional(&WindingArgs::LV, "LV"),
      optional(&WindingArgs::nominal_power, "nominal_power", "Rated apparent power **S<sub>n</sub>** (MVA)."),
      optional(&WindingArgs::copper_losses, "copper_losses", "Losses at rated load and no-load (kW).",
               "copper_losses / iron_losses"),
      optional(&WindingArgs::iron_losses, "iron_losses"),
      optional(&WindingArgs::no_load_current, "no_load_current", "Exciting current at no load ( %  of rated)."),
      optional(&WindingArgs::short_circuit_voltage, "short_circuit_voltage",
               "Short-circuit voltage **V<sub>sc</sub>** ( % )."),
      optional(&WindingArgs::r, "r", "Positive-sequence impedance/admittance components (pu).", "r/x/g/b"),
      optional(&WindingArgs::x, "x"), optional(&WindingArgs::g, "g"), optional(&WindingArgs::b, "b"),
      optional(&WindingArgs::rate, "rate", "Continuous thermal rating **S<sub>max</sub>** (MVA)."),
      optional(&WindingArgs::tap_module, "tap_module", "Initial tap settings and bounds.",
               "tap_module & limits / tap_phase & limits"),
      optional(&WindingArgs::tap_module_max, "tap_module_max"),
      optional(&WindingArgs::tap_module_min, "tap_module_min"), optional(&WindingArgs::tap_phase, "tap_phase"),
      optional(&WindingArgs::tap_phase_max, "tap_phase_max"), optional(&WindingArgs::tap_phase_min, "tap_phase_min"),
      optional(&WindingArgs::active, "active", "Whether the winding is energised in the base case."),
      optional(&WindingArgs::tolerance, "tolerance", "Tolerance of the resistance (%)."),
      optional(&WindingArgs::cost, "cost", "Economic and reliability parameters.", "cost, mttf, mttr"),
      optional(&WindingArgs::mttf, "mttf"), optional(&WindingArgs::mttr, "mttr"),
      optional(&WindingArgs::vset, "vset", "Voltage and power set-points.", "vset, Pset, Qset"),
      optional(&WindingArgs::Pset, "Pset"), optional(&WindingArgs::Qset, "Qset"),
      optional(&WindingArgs::temp_base, "temp_base", "Reference and operating temperatures (°C).",
               "temp_base/temp_oper"),
      optional(&WindingArgs::temp_oper, "temp_oper"),
      optional(&WindingArgs::alpha, "alpha", "Temperature coefficient of resistance (1/°C)."),
      optional(&WindingArgs::tap_module_control_mode, "tap_module_control_mode", "Tap-changer control strategies.",
               "tap_module_control_mode / tap_phase_control_mode"),
      optional(&WindingArgs::tap_phase_control_mode, "tap_phase_control_mode"),
      optional(&WindingArgs::contingency_factor, "contingency_factor", "Rating multipliers.",
               "contingency_factor / protection_rating_factor"),
      optional(&WindingArgs::protection_rating_factor, "protection_rating_factor"),
      optional(&WindingArgs::monitor_loading, "monitor_loading", "Enable automatic loading alarms."),
      optional(&WindingArgs::r0, "r0", "Zero- and negative-sequence parameters (pu).", "r0/x0/g0/b0 & r2/x2/g2/b2"),
      optional(&WindingArgs::x0, "x0"), optional(&WindingArgs::g0, "g0"), optional(&WindingArgs::b0, "b0"),
      optional(&WindingArgs::r2, "r2"), optional(&WindingArgs::x2, "x2"), optional(&WindingArgs::g2, "g2"),
      optional(&WindingArgs::b2, "b2"), optional(&WindingArgs::conn, "conn", "Winding connection enumeration."),
      optional(&WindingArgs::capex, "capex", "Capital and annual operating expenditure.", "capex/opex"),
      optional(&WindingArgs::opex, "opex"),
      optional(&WindingArgs::build_status, "build_status", "Construction / service status enumeration."));
}

void bind_transformer_3w() {
  auto cls = declared<Transformer3W>();
  def_init(cls, "Constructor for Transformer3W.",
           optional(&Transformer3WArgs::nt, "nt", "Number of simulation timesteps."),
           optional(&Transformer3WArgs::idtag, "idtag", "Stable unique identifier for the transformer."),
           optional(&Transformer3WArgs::code, "code", "Short engineering code or label."),
           optional(&Transformer3WArgs::name, "name", "Human-readable transformer name."),
           optional(&Transformer3WArgs::bus0, "bus0", "Pointer to the reference bus (*star point* or neutral)."),
           optional(&Transformer3WArgs::bus1, "bus1", "Pointer to the first connected bus (winding 1)."),
           optional(&Transformer3WArgs::bus2, "bus2", "Pointer to the second connected bus (winding 2)."),
           optional(&Transformer3WArgs::bus3, "bus3", "Pointer to the third connected bus (winding 3)."),
           optional(&Transformer3WArgs::w1_idtag, "w1_idtag", "Identifier tag for winding 1 object."),
           optional(&Transformer3WArgs::w2_idtag, "w2_idtag", "Identifier tag for winding 2 object."),
           optional(&Transformer3WArgs::w3_idtag, "w3_idtag", "Identifier tag for winding 3 object."),
           optional(&Transformer3WArgs::V1, "V1", "Rated voltage of winding 1 (kV)."),
           optional(&Transformer3WArgs::V2, "V2", "Rated voltage of winding 2 (kV)."),
           optional(&Transformer3WArgs::V3, "V3", "Rated voltage of winding 3 (kV)."),
           optional(&Transformer3WArgs::active, "active", "Whether the transformer is enabled in the base case."),
           optional(&Transformer3WArgs::r12, "r12", "Series resistances between winding pairs 1-2, 2-3, 3-1 (pu).",
                    "r12/r23/r31"),
           optional(&Transformer3WArgs::r23, "r23"), optional(&Transformer3WArgs::r31, "r31"),
           optional(&Transformer3WArgs::x12, "x12", "Series reactances between winding pairs 1-2, 2-3, 3-1 (pu).",
                    "x12/x23/x31"),
           optional(&Transformer3WArgs::x23, "x23"), optional(&Transformer3WArgs::x31, "x31"),
           optional(&Transformer3WArgs::rate12, "rate12", "Apparent-power ratings of each winding pair (MVA).",
                    "rate12/rate23/rate31"),
           optional(&Transformer3WArgs::rate23, "rate23"), optional(&Transformer3WArgs::rate31, "rate31"),
           optional(&Transformer3WArgs::x, "x", "Optional graphical coordinates for single-line diagrams.", "x, y"),
           optional(&Transformer3WArgs::y, "y"));
  cls.def_readonly("nt", &Transformer3W::nt, "Number of timesteps.")
      .def_property("bus0", &Transformer3W::bus0, &Transformer3W::set_bus0, "Reference bus (bus0).")
      .def_property("central_node", &Transformer3W::bus0, &Transformer3W::set_bus0,
                    "Alias for Tarnwick's central star-point bus.")
      .def_property("bus1", &Transformer3W::bus1, &Transformer3W::set_bus1, "First bus (bus1).")
      .def_property("bus2", &Transformer3W::bus2, &Transformer3W::set_bus2, "Second bus (bus2).")
      .def_property("bus3", &Transformer3W::bus3, &Transformer3W::set_bus3, "Third bus (bus3).")
      .def_property("winding1", &Transformer3W::winding1, &Transformer3W::set_winding1, "First winding object.")
      .def_property("winding2", &Transformer3W::winding2, &Transformer3W::set_winding2, "Second winding object.")
      .def_property("winding3", &Transformer3W::winding3, &Transformer3W::set_winding3, "Third winding object.")
      .def_readwrite("active", &Transformer3W::active, "Whether the transformer is active.")
      .def_property("V1", &Transformer3W::V1, &Transformer3W::set_V1, "Nominal voltage of winding 1 (kV).")
      .def_property("V2", &Transformer3W::V2, &Transformer3W::set_V2, "Nominal voltage of winding 2 (kV).")
      .def_property("V3", &Transformer3W::V3, &Transformer3W::set_V3, "Nominal voltage of winding 3 (kV).")
      .def_property("R12", &Transformer3W::r12, &Transformer3W::set_r12,
                    "Series resistance between windings 1 and 2 (pu).")
      .def_property("r12", &Transformer3W::r12, &Transformer3W::set_r12,
                    "Alias for the series resistance between windings 1 and 2 (pu).")
      .def_property("R23", &Transformer3W::r23, &Transformer3W::set_r23,
                    "Series resistance between windings 2 and 3 (pu).")
      .def_property("r23", &Transformer3W::r23, &Transformer3W::set_r23,
                    "Alias for the series resistance between windings 2 and 3 (pu).")
      .def_property("R31", &Transformer3W::r31, &Transformer3W::set_r31,
                    "Series resistance between windings 3 and 1 (pu).")
      .def_property("r31", &Transformer3W::r31, &Transformer3W::set_r31,
                    "Alias for the series resistance between windings 3 and 1 (pu).")
      .def_property("X12", &Transformer3W::x12, &Transformer3W::set_x12,
                    "Series reactance between windings 1 and 2 (pu).")
      .def_property("x12", &Transformer3W::x12, &Transformer3W::set_x12,
                    "Alias for the series reactance between windings 1 and 2 (pu).")
      .def_property("X23", &Transformer3W::x23, &Transformer3W::set_x23,
                    "Series reactance between windings 2 and 3 (pu).")
      .def_property("x23", &Transformer3W::x23, &Transformer3W::set_x23,
                    "Alias for the series reactance between windings 2 and 3 (pu).")
      .def_property("X31", &Transformer3W::x31, &Transformer3W::set_x31,
                    "Series reactance between windings 3 and 1 (pu).")
      .def_property("x31", &Transformer3W::x31, &Transformer3W::set_x31,
                    "Alias for the series reactance between windings 3 and 1 (pu).")
      .def_property("rate1", &Transformer3W::rate12, &Transformer3W::set_rate12,
                    "Apparent-power rating of winding 1 (MVA).")
      .def_property("rate12", &Transformer3W::rate12, &Transformer3W::set_rate12,
                    "Alias for the winding-pair 1-2 apparent-power rating (MVA).")
      .def_property("rate2", &Transformer3W::rate23, &Transformer3W::set_rate23,
                    "Apparent-power rating of winding 2 (MVA).")
      .def_property("rate23", &Transformer3W::rate23, &Transformer3W::set_rate23,
                    "Alias for the winding-pair 2-3 apparent-power rating (MVA).")
      .def_property("rate3", &Transformer3W::rate31, &Transformer3W::set_rate31,
                    "Apparent-power rating of winding 3 (MVA).")
      .def_property("rate31", &Transformer3W::rate31, &Transformer3W::set_rate31,
                    "Alias for the winding-pair 3-1 apparent-power rating (MVA).")
      .def_readwrite("Pcu12", &Transformer3W::Pcu12, "Copper loss between windings 1 and 2 (kW).")
      .def_readwrite("Pcu23", &Transformer3W::Pcu23, "Copper loss between windings 2 and 3 (kW).")
      .def_readwrite("Pcu31", &Transformer3W::Pcu31, "Copper loss between windings 3 and 1 (kW).")
      .def_readwrite("Vsc12", &Transformer3W::Vsc12, "Short-circuit voltage between windings 1 and 2 (%).")
      .def_readwrite("Vsc23", &Transformer3W::Vsc23, "Short-circuit voltage between windings 2 and 3 (%).")
      .def_readwrite("Vsc31", &Transformer3W::Vsc31, "Short-circuit voltage between windings 3 and 1 (%).")
      .def_readwrite("Pfe", &Transformer3W::Pfe, "Iron loss (kW).")
      .def_readwrite("I0", &Transformer3W::I0, "No-load current (%).")
      .def_readwrite("x", &Transformer3W::x, "X coordinate for graphical layout.")
      .def_readwrite("y", &Transformer3W::y, "Y coordinate for graphical layout.")
      .def("recompute", &Transformer3W::recompute, py::arg("Sbase") = 100.0,
           "Recompute pair impedances from the stored short-circuit test values.");
}

void bind_transformer_nw() {
  auto cls = declared<TransformerNW>();
  def_init(cls, "Constructor for TransformerNW.",
           optional(&TransformerNWArgs::nt, "nt", "Number of simulation timesteps."),
           optional(&TransformerNWArgs::idtag, "idtag", "Stable unique identifier for the transformer."),
           optional(&TransformerNWArgs::code, "code", "Short engineering code or label."),
           optional(&TransformerNWArgs::name, "name", "Human-readable transformer name."),
           optional(&TransformerNWArgs::bus0, "bus0", "Star bus; without one it is made."),
           optional(&TransformerNWArgs::winding_count, "winding_count", "Number of windings, if more than buses."),
           optional(&TransformerNWArgs::buses, "buses", "Bus of each winding."),
           optional(&TransformerNWArgs::active, "active", "Whether the transformer is enabled in the base case."),
           optional(&TransformerNWArgs::Pfe, "Pfe", "Iron losses (kW)."),
           optional(&TransformerNWArgs::I0, "I0", "No-load current (%)."),
           optional(&TransformerNWArgs::x, "x", "Optional graphical coordinates for single-line diagrams.", "x, y"),
           optional(&TransformerNWArgs::y, "y"));
  cls.def_readonly("nt", &TransformerNW::nt, "Number of timesteps.")
      .def_property("bus0", &TransformerNW::bus0, &TransformerNW::set_bus0, "Star bus, of 1 kV.")
      .def_property("central_node", &TransformerNW::bus0, &TransformerNW::set_bus0, "Alias for bus0.")
      .def_property("winding_count", &TransformerNW::winding_count, &TransformerNW::set_winding_count,
                    "Number of windings. Setting it adds default windings or drops the last ones.")
      .def_property_readonly("buses", &TransformerNW::buses, "Bus of each winding.")
      .def_property_readonly("windings", &TransformerNW::windings, "The windings.")
      .def_property("active", &TransformerNW::active, &TransformerNW::set_active,
                    "Whether the transformer is active. Setting it switches all windings at all timesteps.")
      .def_property("Pfe", &TransformerNW::Pfe, &TransformerNW::set_Pfe,
                    "Iron losses (kW). Setting them computes the windings anew, for a grid of 100 MVA.")
      .def_property("I0", &TransformerNW::I0, &TransformerNW::set_I0,
                    "No-load current (%). Setting it computes the windings anew, for a grid of 100 MVA.")
      .def_readwrite("x", &TransformerNW::x, "X coordinate for graphical layout.")
      .def_readwrite("y", &TransformerNW::y, "Y coordinate for graphical layout.")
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
      .def("add_winding", &TransformerNW::add_winding, py::arg("bus") = py::none(), py::arg("winding") = py::none(),
           py::arg("w_idtag") = "", py::arg("nominal_voltage") = -1.0, py::arg("nominal_power") = 0.0,
           "Add a winding, and return it.\n\n:param bus: Its bus.\n:param winding: The winding; without one it is made "
           "of "
           "the other values.\n:param w_idtag: Unique ID (generated if not provided).\n:param nominal_voltage: Rated "
           "voltage (kV); by default that of the bus.\n:param nominal_power: Rated power (MVA).")
      .def("delete_winding", &TransformerNW::delete_winding, py::arg("index"),
           "Remove a winding, and return it.\n\n:param index: Place of the winding, from 0.")
      .def(
          "recalculate_windings_from_definition", &TransformerNW::recalculate_windings_from_definition,
          py::arg("Sbase") = 100.0,
          "Compute the windings' impedances (pu) from their nameplates.\n\n:param Sbase: Base power of the grid (MVA).")
      .def("fill_from_design_values", &TransformerNW::fill_from_design_values, py::arg("Pfe"), py::arg("I0"),
           py::arg("Sbase") = 100.0,
           "Set the open-circuit test and compute the windings anew.\n\n:param Pfe: Iron losses (kW).\n:param I0: "
           "No-load "
           "current (%).\n:param Sbase: Base power of the grid (MVA).");
}

}  // namespace

void bind_transformers() {
  bind_transformer_2w();
  bind_winding();
  bind_transformer_3w();
  bind_transformer_nw();
}

}  // namespace zelk

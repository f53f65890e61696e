#include "engine/devices/line.hpp"

#include <algorithm>

#include "engine/devices/catalogue.hpp"
#include "engine/devices/series_reactance.hpp"
#include "engine/devices/switch.hpp"
#include "python/bind.hpp"
#include "python/bindings.hpp"

namespace zelk {

namespace {

void bind_line_locations() {
  declared<LineLocation>()
      .def(py::init<double, double, double, int, std::string, const std::string&, std::string>(), py::arg("lat") = 0.0,
           py::arg("lon") = 0.0, py::arg("z") = 0.0, py::arg("seq") = 0, py::arg("name") = "", py::arg("idtag") = "",
           py::arg("code") = "",
           "Constructor for LineLocation.\n\n:param lat: Latitude (deg)\n:param lon: Longitude (deg)\n:param z: "
           "Altitude "
           "(m)\n:param seq: Place in the route\n:param name: Name of the point\n:param idtag: ID tag for the point\n"
           ":param code: Code for the point")
      .def_readwrite("lat", &LineLocation::latitude, "Latitude (deg).")
      .def_readwrite("long", &LineLocation::longitude, "Longitude (deg).")
      .def_readwrite("alt", &LineLocation::altitude, "Altitude (m).")
      .def_readwrite("seq", &LineLocation::seq, "Place in the route.");
  declared<LineLocations>()
      .def(py::init<std::string, const std::string&, std::string>(), py::arg("name") = "", py::arg("idtag") = "",
           py::arg("code") = "",
           "Constructor for LineLocations.\n\n:param name: Name of the route\n:param idtag: ID tag for the "
           "route\n:param "
           "code: Code for the route")
      .def_property(
          "data", [](const LineLocations& locations) { return locations.data; },
          [](LineLocations& locations, std::vector<std::shared_ptr<LineLocation>> data) {
            if (std::ranges::contains(data, nullptr)) throw py::type_error("data cannot hold None");
            locations.data = std::move(data);
          },
          "List of the points. Assign a whole list: changing the one returned leaves the route as it is.")
      .def("add", &LineLocations::add, py::arg("sequence"), py::arg("latitude"), py::arg("longitude"),
           py::arg("altitude") = 0.0, py::arg("idtag") = "",
           "Add a point.\n\n:param sequence: Place in the route.\n:param latitude: Latitude (deg).\n:param longitude: "
           "Longitude (deg).\n:param altitude: Altitude (m).\n:param idtag: Unique ID (generated if not provided).")
      .def(
          "add_location", &LineLocations::add_location, py::arg("lat"), py::arg("long"), py::arg("alt") = 0.0,
          "Add a point at the end.\n\n:param lat: Latitude (deg).\n:param long: Longitude (deg).\n:param alt: Altitude "
          "(m).")
      .def("remove", &LineLocations::remove, py::arg("loc").none(false), "Remove a point.\n\n:param loc: The point.")
      .def("__len__", [](const LineLocations& locations) { return locations.data.size(); }, "Number of points.");
}

void bind_line() {
  auto cls = declared<Line>();
  def_init(
      cls, "Constructor for Line.", required(&LineArgs::nt, "nt", "Number of simulation timesteps."),
      optional(&LineArgs::name, "name", "Human-readable line name."),
      optional(&LineArgs::idtag, "idtag", "Stable unique identifier tag."),
      optional(&LineArgs::code, "code", "Engineering code or label."),
      optional(&LineArgs::bus_from, "bus_from", "Pointer to the *from* bus."),
      optional(&LineArgs::bus_to, "bus_to", "Pointer to the *to* bus."),
      optional(&LineArgs::r, "r", "Positive-sequence series resistance **R** (pu)."),
      optional(&LineArgs::x, "x", "Positive-sequence series reactance **X** (pu)."),
      optional(&LineArgs::b, "b", "Positive-sequence shunt susceptance **B** (pu)."),
      optional(&LineArgs::rate, "rate", "Continuous thermal rating **S<sub>max</sub>** (MVA)."),
      optional(&LineArgs::active, "active", "Initial active state profile."),
      optional(&LineArgs::tolerance, "tolerance", "Tolerance of the resistance (%)."),
      optional(&LineArgs::cost, "cost", "Operating cost per unit energy or time."),
      optional(&LineArgs::mttf, "mttf", "Mean time to failure (h)."),
      optional(&LineArgs::mttr, "mttr", "Mean time to repair (h)."),
      optional(&LineArgs::r_fault, "r_fault", "Fault resistance (Ω, only stored)."),
      optional(&LineArgs::x_fault, "x_fault", "Fault reactance (Ω, only stored)."),
      optional(&LineArgs::fault_pos, "fault_pos", "Fault position as fraction (0 – 1) of line length."),
      optional(&LineArgs::length, "length", "Physical line length (km, only stored)."),
      optional(&LineArgs::temp_base, "temp_base", "Reference temperature for *R* values (°C)."),
      optional(&LineArgs::temp_oper, "temp_oper", "Operating temperature profile (°C)."),
      optional(&LineArgs::alpha, "alpha", "Temperature coefficient of resistance (1/°C)."),
      optional(&LineArgs::overhead_template, "overhead_template", "Pointer to overhead-line type template."),
      optional(&LineArgs::underground_template, "underground_template", "Pointer to underground-line type template."),
      optional(&LineArgs::sequence_template, "sequence_template", "Pointer to sequence-line type template."),
      optional(&LineArgs::contingency_factor, "contingency_factor", "Multiplicative contingency rating factor."),
      optional(&LineArgs::protection_rating_factor, "protection_rating_factor", "Protection-based rating factor."),
      optional(&LineArgs::monitor_loading, "monitor_loading", "Enable automatic loading alarms."),
      optional(&LineArgs::r0, "r0", "Zero-sequence resistance **R₀** (pu)."),
      optional(&LineArgs::x0, "x0", "Zero-sequence reactance **X₀** (pu)."),
      optional(&LineArgs::b0, "b0", "Zero-sequence susceptance **B₀** (pu)."),
      optional(&LineArgs::r2, "r2", "Negative-sequence resistance **R₂** (pu)."),
      optional(&LineArgs::x2, "x2", "Negative-sequence reactance **X₂** (pu)."),
      optional(&LineArgs::b2, "b2", "Negative-sequence susceptance **B₂** (pu)."),
      optional(&LineArgs::capex, "capex", "Capital expenditure (currency units)."),
      optional(&LineArgs::opex, "opex", "Annual operating expenditure (currency units)."),
      optional(&LineArgs::build_status, "build_status", "Construction / service status enumeration."),
      optional(&LineArgs::template_, "template"), optional(&LineArgs::circuit_idx, "circuit_idx"),
      optional(&LineArgs::design_rate, "design_rate"), optional(&LineArgs::contingency_enabled, "contingency_enabled"));
  cls.def_readwrite("length", &Line::length, "Length of the line (km, only stored).")
      .def_readwrite("locations", &Line::locations, "Line geographic locations.")
      .def_readwrite("template", &Line::template_, "Generic Tarnwick-compatible line template.")
      .def_readwrite("circuit_idx", &Line::circuit_idx, "Circuit index.")
      .def_readwrite("tolerance", &Line::tolerance, "Tolerance of the resistance (%).")
      .def_readwrite("r_fault", &Line::r_fault, "Fault resistance (Ω, only stored).")
      .def_readwrite("x_fault", &Line::x_fault, "Fault reactance (Ω, only stored).")
      .def_readwrite("fault_pos", &Line::fault_pos, "Fault position as fraction (0 – 1) of line length.")
      .def_readwrite("R", &Line::R, "Positive-sequence resistance **R** (pu).")
      .def_readwrite("X", &Line::X, "Positive-sequence reactance **X** (pu).")
      .def_readwrite("B", &Line::B, "Positive-sequence susceptance **B** (pu).")
      .def_readwrite("R0", &Line::R0, "Zero-sequence resistance **R₀** (pu).")
      .def_readwrite("X0", &Line::X0, "Zero-sequence reactance **X₀** (pu).")
      .def_readwrite("B0", &Line::B0, "Zero-sequence susceptance **B₀** (pu).")
      .def_readwrite("R2", &Line::R2, "Negative-sequence resistance **R₂** (pu).")
      .def_readwrite("X2", &Line::X2, "Negative-sequence reactance **X₂** (pu).")
      .def_readwrite("B2", &Line::B2, "Negative-sequence susceptance **B₂** (pu).")
      .def_readwrite("temp_base", &Line::temp_base, "Reference temperature for resistance (°C).")
      .def_readwrite("temp_oper", &Line::temp_oper, "Operating temperature profile (°C).")
      .def_readwrite("alpha", &Line::alpha, "Temperature coefficient of resistance (1/°C).")
      .def_readwrite("overhead_template", &Line::overhead_template, "Associated overhead-line type template.")
      .def_readwrite("underground_template", &Line::underground_template, "Associated underground-line type template.")
      .def_readwrite("sequence_template", &Line::sequence_template, "Associated sequence-line type template.")
      .def_readwrite("possible_tower_types", &Line::possible_tower_types, "Possible tower types for the line.")
      .def_readwrite("possible_underground_line_types", &Line::possible_underground_line_types,
                     "Possible underground line types for the line.")
      .def_readwrite("possible_sequence_line_types", &Line::possible_sequence_line_types,
                     "Possible sequence line types for the line.");
}

void bind_series_reactance() {
  auto cls = declared<SeriesReactance>();
  def_init(
      cls, "Constructor for SeriesReactance.",
      required(&SeriesReactanceArgs::nt, "nt", "Number of simulation timesteps."),
      optional(&SeriesReactanceArgs::name, "name", "Human-readable device name."),
      optional(&SeriesReactanceArgs::idtag, "idtag", "Stable unique identifier tag."),
      optional(&SeriesReactanceArgs::code, "code", "Engineering code or label."),
      optional(&SeriesReactanceArgs::bus_from, "bus_from", "Pointer to the *from* bus."),
      optional(&SeriesReactanceArgs::bus_to, "bus_to", "Pointer to the *to* bus."),
      optional(&SeriesReactanceArgs::r, "r", "Positive-sequence series resistance **R** (pu)."),
      optional(&SeriesReactanceArgs::x, "x", "Positive-sequence series reactance **X** (pu)."),
      optional(&SeriesReactanceArgs::rate, "rate", "Continuous power rating **S<sub>max</sub>** (MVA)."),
      optional(&SeriesReactanceArgs::active, "active", "Initial active state profile."),
      optional(&SeriesReactanceArgs::tolerance, "tolerance", "Tolerance of the resistance (%)."),
      optional(&SeriesReactanceArgs::cost, "cost", "Operating cost per unit energy or time."),
      optional(&SeriesReactanceArgs::mttf, "mttf", "Mean time to failure (h)."),
      optional(&SeriesReactanceArgs::mttr, "mttr", "Mean time to repair (h)."),
      optional(&SeriesReactanceArgs::r_fault, "r_fault", "Fault resistance (Ω, only stored)."),
      optional(&SeriesReactanceArgs::x_fault, "x_fault", "Fault reactance (Ω, only stored)."),
      optional(&SeriesReactanceArgs::fault_pos, "fault_pos", "Fault position as fraction (0 – 1) of device length."),
      optional(&SeriesReactanceArgs::temp_base, "temp_base", "Reference temperature for *R* values (°C)."),
      optional(&SeriesReactanceArgs::temp_oper, "temp_oper", "Operating temperature profile (°C)."),
      optional(&SeriesReactanceArgs::alpha, "alpha", "Temperature coefficient of resistance (1/°C)."),
      optional(&SeriesReactanceArgs::contingency_factor, "contingency_factor",
               "Multiplicative contingency rating factor."),
      optional(&SeriesReactanceArgs::protection_rating_factor, "protection_rating_factor",
               "Protection-based rating factor."),
      optional(&SeriesReactanceArgs::monitor_loading, "monitor_loading", "Enable automatic loading alarms."),
      optional(&SeriesReactanceArgs::r0, "r0", "Zero-sequence resistance **R₀** (pu)."),
      optional(&SeriesReactanceArgs::x0, "x0", "Zero-sequence reactance **X₀** (pu)."),
      optional(&SeriesReactanceArgs::r2, "r2", "Negative-sequence resistance **R₂** (pu)."),
      optional(&SeriesReactanceArgs::x2, "x2", "Negative-sequence reactance **X₂** (pu)."),
      optional(&SeriesReactanceArgs::capex, "capex", "Capital expenditure (currency units)."),
      optional(&SeriesReactanceArgs::opex, "opex", "Annual operating expenditure (currency units)."),
      optional(&SeriesReactanceArgs::build_status, "build_status", "Construction / service status enumeration."));
  cls.def_readwrite("tolerance", &SeriesReactance::tolerance, "Tolerance of the resistance (%).")
      .def_readwrite("r_fault", &SeriesReactance::r_fault, "Fault resistance (Ω, only stored).")
      .def_readwrite("x_fault", &SeriesReactance::x_fault, "Fault reactance (Ω, only stored).")
      .def_readwrite("fault_pos", &SeriesReactance::fault_pos, "Fault position as fraction (0 – 1) of device length.")
      .def_readwrite("R", &SeriesReactance::R, "Positive-sequence resistance **R** (pu).")
      .def("get_r_corrected", &SeriesReactance::get_r_corrected, py::arg("t_idx"),
           "Return temperature-corrected resistance at timestep *t_idx*.")
      .def_readwrite("X", &SeriesReactance::X, "Positive-sequence reactance **X** (pu).")
      .def_readwrite("R0", &SeriesReactance::R0, "Zero-sequence resistance **R₀** (pu).")
      .def_readwrite("X0", &SeriesReactance::X0, "Zero-sequence reactance **X₀** (pu).")
      .def_readwrite("R2", &SeriesReactance::R2, "Negative-sequence resistance **R₂** (pu).")
      .def_readwrite("X2", &SeriesReactance::X2, "Negative-sequence reactance **X₂** (pu).")
      .def_readwrite("temp_base", &SeriesReactance::temp_base, "Reference temperature for resistance (°C).")
      .def_readwrite("temp_oper", &SeriesReactance::temp_oper, "Operating temperature profile (°C).")
      .def_readwrite("alpha", &SeriesReactance::alpha, "Temperature coefficient of resistance (1/°C).");
  def_fill(cls, "set_temp_oper_val", &SeriesReactance::temp_oper,
           "Set *temp_oper* to a single value (°C) across all timesteps.");
}

void bind_switch() {
  auto cls = declared<Switch>();
  def_init(
      cls, "Constructor for Switch.", required(&SwitchArgs::nt, "nt", "Number of simulation timesteps."),
      optional(&SwitchArgs::bus_from, "bus_from", "Pointer to the *from* bus (may be *None*)."),
      optional(&SwitchArgs::bus_to, "bus_to", "Pointer to the *to* bus (may be *None*)."),
      optional(&SwitchArgs::name, "name", "Human-readable switch name."),
      optional(&SwitchArgs::idtag, "idtag", "Stable unique identifier tag."),
      optional(&SwitchArgs::code, "code", "Engineering code or label."),
      optional(&SwitchArgs::r, "r", "Series resistance **R** in per-unit (only stored)."),
      optional(&SwitchArgs::x, "x", "Series reactance **X** in per-unit (only stored)."),
      optional(&SwitchArgs::rate, "rate", "Continuous power rating **S<sub>max</sub>** (MVA)."),
      optional(&SwitchArgs::active, "active", "Initial active state profile."),
      optional(&SwitchArgs::contingency_factor, "contingency_factor", "Multiplicative contingency rating factor."),
      optional(&SwitchArgs::protection_rating_factor, "protection_rating_factor", "Protection-based rating factor."),
      optional(&SwitchArgs::retained, "retained", "Whether the switch remains in reduced equivalent networks."),
      optional(&SwitchArgs::normal_open, "normal_open", "Whether the switch is normally open in the base case."),
      optional(&SwitchArgs::rated_current, "rated_current", "Manufacturer’s rated current (only stored)."));
  cls.def_readwrite("R", &Switch::R, "Series resistance **R** (pu, only stored).")
      .def_readwrite("X", &Switch::X, "Series reactance **X** (pu, only stored).")
      .def_readwrite("retained", &Switch::retained, "Whether the switch is retained in reduced equivalents.")
      .def_readwrite("normal_open", &Switch::normal_open, "Whether the switch is normally open in the base case.")
      .def_readwrite("rated_current", &Switch::rated_current, "Manufacturer’s rated current (only stored).");
}

}  // namespace

void bind_lines() {
  bind_line_locations();
  bind_line();
  bind_series_reactance();
  bind_switch();
}

}  // namespace zelk

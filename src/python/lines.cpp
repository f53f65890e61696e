#include "engine/devices/line.hpp"

#include "engine/devices/catalogue.hpp"
#include "python/bind.hpp"
#include "python/bindings.hpp"

namespace zelk {

namespace {

void bind_line(py::module_& m) {
  auto cls = device_class<Line, BranchParent>(m, "Line");
  def_init(
      cls, "Constructor for Line.", required(&LineArgs::nt, "nt", "Number of simulation timesteps."),
      optional(&LineArgs::name, "name", "Human-readable line name."),
      optional(&LineArgs::idtag, "idtag", "Stable unique identifier tag."),
      optional(&LineArgs::code, "code", "Engineering code or label."),
      optional(&LineArgs::bus_from, "bus_from", "Pointer to the *from* bus."),
      optional(&LineArgs::bus_to, "bus_to", "Pointer to the *to* bus."),
      optional(&LineArgs::r, "r", "Positive-sequence series resistance **R** (Ω/km)."),
      optional(&LineArgs::x, "x", "Positive-sequence series reactance **X** (Ω/km)."),
      optional(&LineArgs::b, "b", "Positive-sequence shunt susceptance **B/2** (µS/km)."),
      optional(&LineArgs::rate, "rate", "Continuous thermal rating **I<sub>max</sub>** (kA)."),
      optional(&LineArgs::active, "active", "Initial active state profile."),
      optional(&LineArgs::tolerance, "tolerance", "Power-flow convergence tolerance (pu)."),
      optional(&LineArgs::cost, "cost", "Operating cost per unit energy or time."),
      optional(&LineArgs::mttf, "mttf", "Mean time to failure (h)."),
      optional(&LineArgs::mttr, "mttr", "Mean time to repair (h)."),
      optional(&LineArgs::r_fault, "r_fault", "Fault resistance (Ω)."),
      optional(&LineArgs::x_fault, "x_fault", "Fault reactance (Ω)."),
      optional(&LineArgs::fault_pos, "fault_pos", "Fault position as fraction (0 – 1) of line length."),
      optional(&LineArgs::length, "length", "Physical line length (km)."),
      optional(&LineArgs::temp_base, "temp_base", "Reference temperature for *R* values (°C)."),
      optional(&LineArgs::temp_oper, "temp_oper", "Operating temperature profile (°C)."),
      optional(&LineArgs::alpha, "alpha", "Temperature coefficient of resistance (1/°C)."),
      optional(&LineArgs::overhead_template, "overhead_template", "Pointer to overhead-line type template."),
      optional(&LineArgs::underground_template, "underground_template", "Pointer to underground-line type template."),
      optional(&LineArgs::sequence_template, "sequence_template", "Pointer to sequence-line type template."),
      optional(&LineArgs::contingency_factor, "contingency_factor", "Multiplicative contingency rating factor."),
      optional(&LineArgs::protection_rating_factor, "protection_rating_factor", "Protection-based rating factor."),
      optional(&LineArgs::monitor_loading, "monitor_loading", "Enable automatic loading alarms."),
      optional(&LineArgs::r0, "r0", "Zero-sequence resistance **R₀** (Ω/km)."),
      optional(&LineArgs::x0, "x0", "Zero-sequence reactance **X₀** (Ω/km)."),
      optional(&LineArgs::b0, "b0", "Zero-sequence susceptance **B₀/2** (µS/km)."),
      optional(&LineArgs::r2, "r2", "Negative-sequence resistance **R₂** (Ω/km)."),
      optional(&LineArgs::x2, "x2", "Negative-sequence reactance **X₂** (Ω/km)."),
      optional(&LineArgs::b2, "b2", "Negative-sequence susceptance **B₂/2** (µS/km)."),
      optional(&LineArgs::capex, "capex", "Capital expenditure (currency units)."),
      optional(&LineArgs::opex, "opex", "Annual operating expenditure (currency units)."),
      optional(&LineArgs::build_status, "build_status", "Construction / service status enumeration."),
      optional(&LineArgs::template_, "template"), optional(&LineArgs::circuit_idx, "circuit_idx"),
      optional(&LineArgs::design_rate, "design_rate"), optional(&LineArgs::contingency_enabled, "contingency_enabled"));
  cls.def_readwrite("length", &Line::length, "Length of the line (km).")
      .def_readwrite("locations", &Line::locations, "Line geographic locations.")
      .def_readwrite("template", &Line::template_, "Generic Tarnwick-compatible line template.")
      .def_readwrite("circuit_idx", &Line::circuit_idx, "Circuit index.")
      .def_readwrite("tolerance", &Line::tolerance, "Power-flow convergence tolerance (pu).")
      .def_readwrite("r_fault", &Line::r_fault, "Fault resistance (Ω).")
      .def_readwrite("x_fault", &Line::x_fault, "Fault reactance (Ω).")
      .def_readwrite("fault_pos", &Line::fault_pos, "Fault position as fraction (0 – 1) of line length.")
      .def_readwrite("R", &Line::R, "Positive-sequence resistance **R** (Ω/km).")
      .def_readwrite("X", &Line::X, "Positive-sequence reactance **X** (Ω/km).")
      .def_readwrite("B", &Line::B, "Positive-sequence susceptance **B/2** (µS/km).")
      .def_readwrite("R0", &Line::R0, "Zero-sequence resistance **R₀** (Ω/km).")
      .def_readwrite("X0", &Line::X0, "Zero-sequence reactance **X₀** (Ω/km).")
      .def_readwrite("B0", &Line::B0, "Zero-sequence susceptance **B₀/2** (µS/km).")
      .def_readwrite("R2", &Line::R2, "Negative-sequence resistance **R₂** (Ω/km).")
      .def_readwrite("X2", &Line::X2, "Negative-sequence reactance **X₂** (Ω/km).")
      .def_readwrite("B2", &Line::B2, "Negative-sequence susceptance **B₂/2** (µS/km).")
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

}  // namespace

void bind_lines(py::module_& m) { bind_line(m); }

}  // namespace zelk

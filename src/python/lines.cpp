/*
 * Adds the attributes, methods and constructors that Python sees on lines, their routes, series
 * reactances and switches. No class is created here: each function starts from the one that
 * declared gives it and adds to it, so the classes have to exist before bind_lines runs. Lines and
 * series reactances share the helpers for resistance, impedances and faults, while a switch has
 * its few values bound directly. In each class the attributes come before the constructor, whose
 * help is put together from the class.
 */
#include "engine/devices/line.hpp"

#include <algorithm>

#include "engine/devices/catalogue.hpp"
#include "engine/devices/series_reactance.hpp"
#include "engine/devices/switch.hpp"
#include "python/bind.hpp"
#include "python/branch_members.hpp"

namespace zelk {

namespace {

void bind_line_locations() {
  auto location = declared<LineLocation>();
  // The constructor calls two values lon and z where the attributes are long and alt, and the
  // pairs given to constructor_doc connect them. A keyword long is therefore refused by the
  // constructor, although add_location below takes it. In a chain of calls, C++17 finishes the
  // earlier ones before it evaluates the arguments of a later one, so the attributes are there
  // when constructor_doc receives the class.
  location.def_readwrite("lat", &LineLocation::latitude, "Latitude (deg).")
      .def_readwrite("long", &LineLocation::longitude, "Longitude (deg).")
      .def_readwrite("alt", &LineLocation::altitude, "Altitude (m).")
      .def_readwrite("seq", &LineLocation::seq, "Place in the route.")
      .def(py::init<double, double, double, int, std::string, const std::string&, std::string>(), py::arg("lat") = 0.0,
           py::arg("lon") = 0.0, py::arg("z") = 0.0, py::arg("seq") = 0, py::arg("name") = "", py::arg("idtag") = "",
           py::arg("code") = "",
           constructor_doc(location, "Constructor for LineLocation.",
                           {{"lat"}, {"lon", "long"}, {"z", "alt"}, {"seq"}, {"name"}, {"idtag"}, {"code"}})
               .c_str());

  auto locations = declared<LineLocations>();
  // Reading data copies the list but not the points, which are shared. So data.append(p) has no
  // effect on the route, while data[0].lat = 50 moves its first point. add, add_location and
  // remove change the route itself, and remove refuses None with a TypeError.
  locations
      .def(py::init<std::string, const std::string&, std::string>(), py::arg("name") = "", py::arg("idtag") = "",
           py::arg("code") = "",
           constructor_doc(locations, "Constructor for LineLocations.", {{"name"}, {"idtag"}, {"code"}}).c_str())
      .def_property(
          "data", [](const LineLocations& locations) { return locations.data; },
          [](LineLocations& locations, std::vector<std::shared_ptr<LineLocation>> data) {
            // Checked before the assignment, so that a list with None in it leaves the old route
            // untouched. Code that walks the route can then rely on what was assigned here holding
            // no null pointer.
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
  using Args = LineArgs;
  auto cls = declared<Line>();
  def_resistance(cls);
  def_impedances(cls);
  def_fault(cls);
  // The member is called template_ because template is a keyword of C++; Python sees it without
  // the underscore.
  cls.def_readwrite("length", &Line::length, "Length of the line (km, only stored).")
      .def_readwrite("locations", &Line::locations, "Route of the line (only stored).")
      .def_readwrite("template", &Line::template_, "Catalogue type of any kind (only stored), or None.")
      .def_readwrite("overhead_template", &Line::overhead_template, "Type of an overhead line (only stored), or None.")
      .def_readwrite("underground_template", &Line::underground_template, "Type of a cable (only stored), or None.")
      .def_readwrite("sequence_template", &Line::sequence_template, "Type by sequence values (only stored), or None.")
      .def_readwrite("possible_tower_types", &Line::possible_tower_types,
                     "Types of overhead lines that it may become (only stored).")
      .def_readwrite("possible_underground_line_types", &Line::possible_underground_line_types,
                     "Types of cables that it may become (only stored).")
      .def_readwrite("possible_sequence_line_types", &Line::possible_sequence_line_types,
                     "Types by sequence values that it may become (only stored).")
      .def_readwrite("circuit_idx", &Line::circuit_idx, "Number of the circuit on its towers (only stored).");
  // nt is the one argument that a caller has to give. The electrical values are lower case as
  // arguments and upper case as attributes, so that r=0.01 in the constructor is read back as R.
  // The entry for template is written out with its member pointer, since its Python name differs
  // from that of the field.
  def_init(cls, "Constructor for Line.", REQUIRED(nt), OPTIONAL(name), OPTIONAL(idtag), OPTIONAL(code),
           OPTIONAL(bus_from), OPTIONAL(bus_to), OPTIONAL(r, "R"), OPTIONAL(x, "X"), OPTIONAL(b, "B"), OPTIONAL(rate),
           OPTIONAL(active), OPTIONAL(tolerance), OPTIONAL(cost), OPTIONAL(mttf), OPTIONAL(mttr), OPTIONAL(r_fault),
           OPTIONAL(x_fault), OPTIONAL(fault_pos), OPTIONAL(length), OPTIONAL(temp_base), OPTIONAL(temp_oper),
           OPTIONAL(alpha), OPTIONAL(overhead_template), OPTIONAL(underground_template), OPTIONAL(sequence_template),
           OPTIONAL(contingency_factor), OPTIONAL(protection_rating_factor), OPTIONAL(monitor_loading),
           OPTIONAL(r0, "R0"), OPTIONAL(x0, "X0"), OPTIONAL(b0, "B0"), OPTIONAL(r2, "R2"), OPTIONAL(x2, "X2"),
           OPTIONAL(b2, "B2"), OPTIONAL(capex), OPTIONAL(opex), OPTIONAL(build_status),
           optional(&Args::template_, "template"), OPTIONAL(circuit_idx), OPTIONAL(design_rate),
           OPTIONAL(contingency_enabled));
}

void bind_series_reactance() {
  using Args = SeriesReactanceArgs;
  // Built from the same three helpers as a line, so a change in one of them reaches both classes.
  // The constructor differs: it takes no b, b0 or b2, and no length, circuit number or templates.
  auto cls = declared<SeriesReactance>();
  def_resistance(cls);
  def_impedances(cls);
  def_fault(cls);
  // Takes the step as an argument, because the operating temperature may differ from one step to
  // the next. It is a method and not an attribute for that reason.
  cls.def("get_r_corrected", &SeriesReactance::get_r_corrected, py::arg("t_idx"),
          "Get the resistance at the operating temperature of a step (pu).");
  def_fill(cls, "set_temp_oper_val", &SeriesReactance::temp_oper);
  def_init(cls, "Constructor for SeriesReactance.", REQUIRED(nt), OPTIONAL(name), OPTIONAL(idtag), OPTIONAL(code),
           OPTIONAL(bus_from), OPTIONAL(bus_to), OPTIONAL(r, "R"), OPTIONAL(x, "X"), OPTIONAL(rate), OPTIONAL(active),
           OPTIONAL(tolerance), OPTIONAL(cost), OPTIONAL(mttf), OPTIONAL(mttr), OPTIONAL(r_fault), OPTIONAL(x_fault),
           OPTIONAL(fault_pos), OPTIONAL(temp_base), OPTIONAL(temp_oper), OPTIONAL(alpha), OPTIONAL(contingency_factor),
           OPTIONAL(protection_rating_factor), OPTIONAL(monitor_loading), OPTIONAL(r0, "R0"), OPTIONAL(x0, "X0"),
           OPTIONAL(r2, "R2"), OPTIONAL(x2, "X2"), OPTIONAL(capex), OPTIONAL(opex), OPTIONAL(build_status));
}

void bind_switch() {
  using Args = SwitchArgs;
  auto cls = declared<Switch>();
  // rate is overloaded in C++, so its bare address would be ambiguous; the empty overload_cast
  // picks the version without arguments. Assignments from Python go through set_rate and not
  // straight into a field. R and X are bound here one by one, as a switch uses none of the helpers
  // that serve lines.
  cls.def_readwrite("active", &Switch::active, "Whether the switch is closed. Results show no flow through it.")
      .def_property("rate", py::overload_cast<>(&Switch::rate), &Switch::set_rate, "Rating (MVA, only stored).")
      .def_readwrite("R", &Switch::R, "Series resistance (pu, only stored).")
      .def_readwrite("X", &Switch::X, "Series reactance (pu, only stored).")
      .def_readwrite("retained", &Switch::retained, "Whether a reduced grid keeps the switch (only stored).")
      .def_readwrite("normal_open", &Switch::normal_open,
                     "Whether the switch is open in normal operation (only stored): `active` closes it.")
      .def_readwrite("rated_current", &Switch::rated_current, "Rated current (pu, only stored).");
  // The second name in an entry is that of the attribute where it differs from the argument: r
  // sets R, and x sets X. An argument added here needs its field in SwitchArgs as well.
  def_init(cls, "Constructor for Switch.", REQUIRED(nt), OPTIONAL(bus_from), OPTIONAL(bus_to), OPTIONAL(name),
           OPTIONAL(idtag), OPTIONAL(code), OPTIONAL(r, "R"), OPTIONAL(x, "X"), OPTIONAL(rate), OPTIONAL(active),
           OPTIONAL(contingency_factor), OPTIONAL(protection_rating_factor), OPTIONAL(retained), OPTIONAL(normal_open),
           OPTIONAL(rated_current));
}

}  // namespace

// The module goes unused, because the functions find their classes through declared. The parameter
// keeps the signature like that of the other bind functions.
void bind_lines(py::module_&) {
  bind_line_locations();
  bind_line();
  bind_series_reactance();
  bind_switch();
}

}  // namespace zelk

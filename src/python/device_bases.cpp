/*
 * Gives Python the members that devices have in common: identity, build status, references to
 * other devices, and the data of plain and controllable branches. The root class gets pairs of get
 * and set methods, while the classes after it mostly get properties that read and write the C++
 * members directly. The constructors of the first three classes are bound with py::init, those of
 * the two branch classes with def_init and a struct of arguments. Texts given to the branch
 * properties here are also read back when HVDC lines are bound, so bind_device_bases has to run
 * before that.
 */
#include "engine/devices/controllable_branch.hpp"
#include "engine/devices/editable_device.hpp"
#include "engine/devices/groups.hpp"
#include "python/bind.hpp"
#include "python/branch_members.hpp"

namespace zelk {

namespace {

/// Binds get_<x> and set_<x>: the root class offers methods where the others have properties.
template <typename Class, typename T>
void def_accessors(Class& cls, const std::string& member_name, T EditableDevice::* member, const char* words) {
  // The lambda captures the member pointer by value because it outlives this call; a reference
  // would dangle. It returns a copy, so changing the result in Python leaves the device as it is.
  // For idtag the text ends in "The ID tag as a string.", for a member that isn't a std::string,
  // such as the action, just in "The action type."
  cls.def(("get_" + member_name).c_str(), [member](const EditableDevice& device) { return device.*member; },
          (std::string("Get the ") + words + ".\n\n:return: The " + words +
           (std::is_same_v<T, std::string> ? " as a string." : "."))
              .c_str());
  // The Python parameter is named after the member, so set_name(name="A") works. T is deduced from
  // the member pointer, and pybind11 raises a TypeError for a value that it can't convert to T.
  // The strings built here need to last only until def returns, since pybind11 copies them.
  cls.def(("set_" + member_name).c_str(), [member](EditableDevice& device, T value) { device.*member = value; },
          py::arg(member_name.c_str()),
          (std::string("Set the ") + words + ".\n\n:param " + member_name + ": The new " + words + ".").c_str());
}

// Binds the identity that devices share. The fourth argument of def_accessors is the wording for
// the texts, which may differ from the member's name, as "ID tag" does for idtag.
void bind_editable_device() {
  auto cls = declared<EditableDevice>();
  def_accessors(cls, "idtag", &EditableDevice::idtag, "ID tag");
  def_accessors(cls, "action", &EditableDevice::action, "action type");
  def_accessors(cls, "comment", &EditableDevice::comment, "comment");
  def_accessors(cls, "device_type", &EditableDevice::device_type, "device type");
  def_accessors(cls, "code", &EditableDevice::code, "code");
  def_accessors(cls, "name", &EditableDevice::name, "name");
  // Three lists have to agree: the types of py::init, the py::arg entries and the names for
  // constructor_doc. The compiler catches a wrong number of py::arg entries but not a wrong order:
  // name, idtag and code are all strings, so swapping two would silently mix up the values.
  cls.def(py::init<std::string, const std::string&, std::string, DeviceType, std::string>(), py::arg("name"),
          py::arg("idtag"), py::arg("code"), py::arg("device_type"), py::arg("comment") = "",
          constructor_doc(cls, "Constructor for EditableDevice.",
                          {{"name"}, {"idtag"}, {"code"}, {"device_type"}, {"comment"}})
              .c_str());
  // Both forms return the bare name, so a printed Python list of devices shows names without
  // quotes, and two devices of the same name look alike. Use the ID tag to tell them apart.
  cls.def("__str__", [](const EditableDevice& device) { return device.name; });
  cls.def("__repr__", [](const EditableDevice& device) { return device.name; });
}

// Adds the build status to the constructor that EditableDevice has. pybind11 turns the default
// BuildStatus::Commissioned into a Python object while the constructor is being bound, so the
// enumeration must be registered with pybind11 before this runs; otherwise the import of the
// module fails.
void bind_physical_device() {
  auto cls = declared<PhysicalDevice>();
  cls.def_readwrite("modelling_authority", &PhysicalDevice::modelling_authority,
                    "Who maintains this part of the model (only stored). None: nobody is named.")
      .def_readwrite("build_status", &PhysicalDevice::build_status,
                     "Stage of construction. Expansion planning alone reads it, for generators that are a `Candidate`; "
                     "`active` takes a device out of service.")
      .def(py::init<std::string, const std::string&, std::string, DeviceType, std::string, BuildStatus>(),
           py::arg("name"), py::arg("idtag"), py::arg("code"), py::arg("device_type"), py::arg("comment") = "",
           py::arg("build_status") = BuildStatus::Commissioned,
           constructor_doc(cls, "Constructor for PhysicalDevice.",
                           {{"name"}, {"idtag"}, {"code"}, {"device_type"}, {"comment"}, {"build_status"}})
               .c_str());
}

// Binds a record that refers to a device and also keeps a copy of its ID tag, name and kind.
void bind_pointer_device_parent() {
  auto cls = declared<PointerDeviceParent>();
  cls.def_readwrite("device_idtag", &PointerDeviceParent::device_idtag, "ID tag of the device.")
      .def_readwrite("device_name", &PointerDeviceParent::device_name, "Name of the device when it was attached.")
      .def_readwrite("tpe", &PointerDeviceParent::tpe, "Kind of the device.")
      .def_property("device", &PointerDeviceParent::device, &PointerDeviceParent::set_device,
                    "The device that the record is about, or None. Setting it copies its ID tag, name and kind.")
      .def_property("api_object", &PointerDeviceParent::device, &PointerDeviceParent::set_device, "Alias for device.")
      .def("set_device", &PointerDeviceParent::set_device, py::arg("device"),
           "Point at another device, or at none.\n\n:param device: The device or *None*.")
      .def("rebind_device_references", &PointerDeviceParent::rebind_device_references, py::arg("device"),
           "Point at the given device if it has the stored ID tag.\n\n:param device: The device, a copy for one.")
      .def(py::init<const std::string&, const std::shared_ptr<EditableDevice>&, std::string, std::string, std::string,
                    DeviceType>(),
           py::arg("idtag") = "", py::arg("device") = py::none(), py::arg("name") = "", py::arg("code") = "",
           py::arg("comment") = "", py::arg("device_type") = DeviceType::NoDevice,
           constructor_doc(cls, "Constructor for PointerDeviceParent.",
                           {{"idtag"}, {"device"}, {"name"}, {"code"}, {"comment"}, {"device_type"}})
               .c_str());
}

// Binds what branches share. Derived classes may bind some of these names again, as HVDC lines and
// converters do for limits that are only stored for them.
void bind_branch_parent() {
  using Args = BranchArgs;
  auto cls = declared<BranchParent>();
  // The rating is a property with a getter and a setter, so that assignments go through set_rate.
  // Since rate is overloaded, py::overload_cast<>() picks the version without parameters; a bare
  // &BranchParent::rate would be ambiguous. A contingency_factor of 1.2 on a rating of 100 MVA
  // allows 120 MVA after an outage.
  cls.def_readwrite("bus_from", &BranchParent::bus_from, "Bus at the from end. None: the branch is out of service.")
      .def_readwrite("bus_to", &BranchParent::bus_to, "Bus at the to end. None: the branch is out of service.")
      .def_readwrite("active", &BranchParent::active, "Whether the branch is in service.")
      .def_readwrite("contingency_factor", &BranchParent::contingency_factor,
                     "Rating after an outage, as a multiple of `rate`.")
      .def_readwrite("protection_rating_factor", &BranchParent::protection_rating_factor,
                     "Loading after an outage up to which remedial actions may relieve the branch, as a multiple of "
                     "`rate`.")
      .def_readwrite("cost", &BranchParent::cost,
                     "What a MWh beyond the rating costs. An optimal power flow overloads the branch where other ways "
                     "are dearer. 0: its rating doesn't limit it.")
      .def_property("rate", py::overload_cast<>(&BranchParent::rate), &BranchParent::set_rate,
                    "Rating (MVA, of direct current MW). 9999: no limit.")
      .def_readwrite("group", &BranchParent::group, "Group that the branch belongs to (only stored), or None.")
      .def_readwrite("mttf", &BranchParent::mttf, "Mean time to failure (h, only stored).")
      .def_readwrite("mttr", &BranchParent::mttr, "Mean time to repair (h, only stored).")
      .def_readwrite("capex", &BranchParent::capex,
                     "What building the branch costs (only stored): investment studies read that of an `Investment`.")
      .def_readwrite("opex", &BranchParent::opex, "What a year of operation costs (only stored).")
      .def_readwrite("build_status", &BranchParent::build_status,
                     "Stage of construction (only stored). It takes nothing out of service: `active` does.")
      .def_readwrite("monitor_loading", &BranchParent::monitor_loading,
                     "Whether studies keep the branch within its rating and report where it is overloaded.")
      .def_readwrite("contingency_enabled", &BranchParent::contingency_enabled,
                     "Whether the branch may fail (only stored): the grid's contingency groups say what fails.")
      .def_readwrite("design_rate", &BranchParent::design_rate,
                     "Rating by design (MVA, only stored). A constructor takes 0 for `rate`.")
      .def_readwrite("reducible", &BranchParent::reducible,
                     "Whether studies take the branch for a closed switch, which makes one bus of two.")
      .def("get_virtual_taps", &BranchParent::get_virtual_taps,
           "Fixed tap ratios at the from end and at the to end (pu), which follow from nominal and rated voltages.")
      .def("has_bus_from", &BranchParent::has_bus_from, "Whether there is a bus at the from end.")
      .def("has_bus_to", &BranchParent::has_bus_to, "Whether there is a bus at the to end.");
  // No text is passed here, unlike in the calls for HVDC lines: the last argument of def_fill may
  // be left out.
  def_fill(cls, "set_contingency_enabled_val", &BranchParent::contingency_enabled);
  def_fill(cls, "set_design_rate_val", &BranchParent::design_rate);
  // Every argument is required, so a class or script that calls this constructor has to pass them
  // all. Where the Python name differs from the member of Args, the function required is called
  // directly with the member, the Python name and the property that goes with it: bus_from_default
  // fills Args::bus_from and goes with bus_from.
  def_init(cls, "Constructor for BranchParent.", REQUIRED(nt), REQUIRED(name), REQUIRED(idtag), REQUIRED(code),
           required(&Args::bus_from, "bus_from_default", "bus_from"),
           required(&Args::bus_to, "bus_to_default", "bus_to"), required(&Args::active, "active_default", "active"),
           required(&Args::reducible, "reducible_default", "reducible"), required(&Args::rate, "rate_default", "rate"),
           REQUIRED(contingency_factor), REQUIRED(protection_rating_factor), REQUIRED(monitor_loading), REQUIRED(mttf),
           REQUIRED(mttr), REQUIRED(build_status), REQUIRED(capex), REQUIRED(opex),
           required(&Args::cost, "cost_default", "cost"), REQUIRED(device_type));
}

// Binds branches whose tap ratio and phase shift can be controlled, such as those that hold a
// voltage or a power.
void bind_controllable_branch_parent() {
  using Args = ControllableBranchArgs;
  using Branch = ControllableBranchParent;
  auto cls = declared<Branch>();
  // The electrical values come from helpers shared with the DC links: def_resistance also serves
  // the DC line, and def_impedances the UPFC.
  def_resistance(cls);
  def_impedances(cls);
  // The control modes decide which set point counts: vset or Qset for the tap ratio, Pset for the
  // phase shift. Ratio and phase each have their own mode and limits. A ratio of 1.05 with 1.0 pu
  // at the from end gives about 1 / 1.05 ≈ 0.952 pu at the to end without load. Angles are in
  // radians here, so a shift of 5 degrees is entered as about 0.0873, whereas the droop of an HVDC
  // line counts in degrees.
  cls.def_readwrite("tap_module", &Branch::tap_module,
                    "Tap ratio at the from end (pu): above 1 it lowers the voltage at the to end. 0 counts as 1.")
      .def_readwrite("tap_module_max", &Branch::tap_module_max, "Highest tap ratio that a control may set (pu).")
      .def_readwrite("tap_module_min", &Branch::tap_module_min, "Lowest tap ratio that a control may set (pu).")
      .def_readwrite("tap_module_control_mode", &Branch::tap_module_control_mode,
                     "What the tap ratio is moved for: a voltage, a reactive power, or nothing.")
      .def_readwrite("tap_phase", &Branch::tap_phase, "Phase shift (rad): a positive one makes the to end lag.")
      .def_readwrite("tap_phase_max", &Branch::tap_phase_max, "Highest phase shift that a control may set (rad).")
      .def_readwrite("tap_phase_min", &Branch::tap_phase_min, "Lowest phase shift that a control may set (rad).")
      .def_readwrite("tap_phase_control_mode", &Branch::tap_phase_control_mode,
                     "What the phase shift is moved for: an active power, or nothing.")
      .def_readwrite("Pset", &Branch::Pset,
                     "Power into the branch at the end that the phase control names (MW). With `Pt`, 30 MW towards the "
                     "to end are -30.")
      .def_readwrite("Qset", &Branch::Qset,
                     "Reactive power into the branch at the end that the module control names, `Qf` or `Qt` (MVAr).")
      .def_readwrite("vset", &Branch::vset, "Voltage that the taps hold at `regulation_bus` in the mode `Vm` (pu).")
      .def_readwrite("regulation_branch", &Branch::regulation_branch,
                     "Branch that regulates together with this one (only stored), or None.")
      .def_readwrite("regulation_bus", &Branch::regulation_bus,
                     "Bus whose voltage the taps hold at `vset` in the mode `Vm`. None: the from bus.")
      .def_readwrite("tap_changer", &Branch::tap_changer,
                     "Positions of the tap changer (only stored): studies read `tap_module` and `tap_phase`.");
  // Only the tc_ arguments at the end are optional. They describe the tap changer and take their
  // texts from tap_changer_text, not from properties of this class. The price is spelled Cost with
  // a capital in Python, although the member and the property are cost, so a keyword call has to
  // use that spelling. In contrast to BranchParent, the other names carry no _default suffix.
  def_init(cls, "Constructor for ControllableBranchParent.", REQUIRED(nt), REQUIRED(name), REQUIRED(idtag),
           REQUIRED(code), REQUIRED(bus_from), REQUIRED(bus_to), REQUIRED(active), REQUIRED(reducible), REQUIRED(rate),
           REQUIRED(r, "R"), REQUIRED(x, "X"), REQUIRED(g, "G"), REQUIRED(b, "B"), REQUIRED(tap_module),
           REQUIRED(tap_module_max), REQUIRED(tap_module_min), REQUIRED(tap_phase), REQUIRED(tap_phase_max),
           REQUIRED(tap_phase_min), REQUIRED(tolerance), REQUIRED(vset), REQUIRED(Pset), REQUIRED(Qset),
           REQUIRED(regulation_branch), REQUIRED(regulation_bus), REQUIRED(temp_base), REQUIRED(temp_oper),
           REQUIRED(alpha), REQUIRED(tap_module_control_mode), REQUIRED(tap_phase_control_mode),
           REQUIRED(contingency_factor), REQUIRED(protection_rating_factor), REQUIRED(monitor_loading),
           REQUIRED(r0, "R0"), REQUIRED(x0, "X0"), REQUIRED(g0, "G0"), REQUIRED(b0, "B0"), REQUIRED(r2, "R2"),
           REQUIRED(x2, "X2"), REQUIRED(g2, "G2"), REQUIRED(b2, "B2"), required(&Args::cost, "Cost", "cost"),
           REQUIRED(mttf), REQUIRED(mttr), REQUIRED(capex), REQUIRED(opex), REQUIRED(build_status),
           REQUIRED(device_type), OPTIONAL(tc_total_positions, tap_changer_text::total_positions),
           OPTIONAL(tc_neutral_position, tap_changer_text::neutral_position),
           OPTIONAL(tc_normal_position, tap_changer_text::normal_position), OPTIONAL(tc_dV, tap_changer_text::dV),
           OPTIONAL(tc_asymmetry_angle, tap_changer_text::asymmetry_angle),
           OPTIONAL(tc_type, tap_changer_text::tc_type));
}

}  // namespace

// Goes from the root class to the more specific ones. As with the DC links, the module itself
// isn't needed, because declared supplies the class objects.
void bind_device_bases(py::module_&) {
  bind_editable_device();
  bind_physical_device();
  bind_pointer_device_parent();
  bind_branch_parent();
  bind_controllable_branch_parent();
}

}  // namespace zelk

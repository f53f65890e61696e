#include "engine/devices/controllable_branch.hpp"
#include "engine/devices/editable_device.hpp"
#include "engine/devices/groups.hpp"
#include "python/bind.hpp"
#include "python/bindings.hpp"

namespace zelk {

namespace {

/// Binds get_<x> and set_<x>: the root class offers methods where the others have properties.
template <typename Class, typename T>
void def_accessors(Class& cls, const std::string& member_name, T EditableDevice::* member, const char* words) {
  cls.def(("get_" + member_name).c_str(), [member](const EditableDevice& device) { return device.*member; },
          (std::string("Get the ") + words + ".\n\n:return: The " + words +
           (std::is_same_v<T, std::string> ? " as a string." : "."))
              .c_str());
  cls.def(("set_" + member_name).c_str(), [member](EditableDevice& device, T value) { device.*member = value; },
          py::arg(member_name.c_str()),
          (std::string("Set the ") + words + ".\n\n:param " + member_name + ": The new " + words + ".").c_str());
}

void bind_editable_device() {
  auto cls = declared<EditableDevice>();
  cls.def(py::init<std::string, const std::string&, std::string, DeviceType, std::string>(), py::arg("name"),
          py::arg("idtag"), py::arg("code"), py::arg("device_type"), py::arg("comment") = "",
          "Constructor for EditableDevice.\n\n:param name: Asset's name\n:param idtag: Unique ID (generated if not "
          "provided)\n:param code: Alternative code for identifying in other databases\n:param device_type: "
          "DeviceType instance\n:param comment: Optional comment");
  def_accessors(cls, "idtag", &EditableDevice::idtag, "ID tag");
  def_accessors(cls, "action", &EditableDevice::action, "action type");
  def_accessors(cls, "comment", &EditableDevice::comment, "comment");
  def_accessors(cls, "device_type", &EditableDevice::device_type, "device type");
  def_accessors(cls, "code", &EditableDevice::code, "code");
  def_accessors(cls, "name", &EditableDevice::name, "name");
  cls.def("__str__", [](const EditableDevice& device) { return device.name; });
  cls.def("__repr__", [](const EditableDevice& device) { return device.name; });
}

void bind_physical_device() {
  declared<PhysicalDevice>()
      .def(py::init<std::string, const std::string&, std::string, DeviceType, std::string, BuildStatus>(),
           py::arg("name"), py::arg("idtag"), py::arg("code"), py::arg("device_type"), py::arg("comment") = "",
           py::arg("build_status") = BuildStatus::Commissioned,
           "Constructor for PhysicalDevice.\n\n:param name: Name of the physical device\n:param idtag: Unique ID for "
           "the physical device\n:param code: Alternative code to identify the device\n:param device_type: The device "
           "type instance\n:param comment: Additional comment")
      .def_readwrite("modelling_authority", &PhysicalDevice::modelling_authority,
                     "Modelling authority associated with the physical device.\n\n:getter: Get the modelling "
                     "authority.\n:setter: Set the modelling authority.")
      .def_readwrite("build_status", &PhysicalDevice::build_status, "Physical device build status.");
}

void bind_pointer_device_parent() {
  declared<PointerDeviceParent>()
      .def(
          py::init<const std::string&, const std::shared_ptr<EditableDevice>&, std::string, std::string, std::string,
                   DeviceType>(),
          py::arg("idtag") = "", py::arg("device") = py::none(), py::arg("name") = "", py::arg("code") = "",
          py::arg("comment") = "", py::arg("device_type") = DeviceType::NoDevice,
          "Constructor for PointerDeviceParent.\n\n:param idtag: Unique ID (generated if not provided)\n:param device: "
          "Device to point at\n:param name: Name of the record\n:param code: Alternative code\n:param comment: "
          "Optional "
          "comment\n:param device_type: Kind of the record")
      .def_readwrite("device_idtag", &PointerDeviceParent::device_idtag, "ID tag of the device.")
      .def_readwrite("device_name", &PointerDeviceParent::device_name, "Name of the device when it was attached.")
      .def_readwrite("tpe", &PointerDeviceParent::tpe, "Kind of the device.")
      .def_property("device", &PointerDeviceParent::device, &PointerDeviceParent::set_device,
                    "The device. Setting it copies its ID tag, name and kind.")
      .def_property("api_object", &PointerDeviceParent::device, &PointerDeviceParent::set_device, "Alias for device.")
      .def("set_device", &PointerDeviceParent::set_device, py::arg("device"),
           "Point at another device, or at none.\n\n:param device: The device or *None*.")
      .def("rebind_device_references", &PointerDeviceParent::rebind_device_references, py::arg("device"),
           "Point at the given device if it has the stored ID tag.\n\n:param device: The device, a copy for one.");
}

void bind_branch_parent() {
  auto cls = declared<BranchParent>();
  def_init(cls, "Constructor for BranchParent.", required(&BranchArgs::nt, "nt", "Number of timesteps"),
           required(&BranchArgs::name, "name", "Name of the branch"),
           required(&BranchArgs::idtag, "idtag", "ID tag for the branch"),
           required(&BranchArgs::code, "code", "Code for the branch"),
           required(&BranchArgs::bus_from, "bus_from_default", "Default 'from' bus"),
           required(&BranchArgs::bus_to, "bus_to_default", "Default 'to' bus"),
           required(&BranchArgs::active, "active_default", "Default active state"),
           required(&BranchArgs::reducible, "reducible_default", "Default reducibility"),
           required(&BranchArgs::rate, "rate_default", "Default rate"),
           required(&BranchArgs::contingency_factor, "contingency_factor", "Contingency factor"),
           required(&BranchArgs::protection_rating_factor, "protection_rating_factor", "Protection rating factor"),
           required(&BranchArgs::monitor_loading, "monitor_loading", "Whether to monitor loading"),
           required(&BranchArgs::mttf, "mttf", "Mean time to failure"),
           required(&BranchArgs::mttr, "mttr", "Mean time to repair"),
           required(&BranchArgs::build_status, "build_status", "Build status"),
           required(&BranchArgs::capex, "capex", "Capital expenditure"),
           required(&BranchArgs::opex, "opex", "Operational expenditure"),
           required(&BranchArgs::cost, "cost_default", "Default cost"),
           required(&BranchArgs::device_type, "device_type", "Device type"));
  cls.def_readwrite("bus_from", &BranchParent::bus_from, "The 'from' bus connection.")
      .def_readwrite("bus_to", &BranchParent::bus_to, "The 'to' bus connection.")
      .def_readwrite("active", &BranchParent::active, "The active profile of the branch.")
      .def_readwrite("contingency_factor", &BranchParent::contingency_factor, "Contingency factor profile.")
      .def_readwrite("protection_rating_factor", &BranchParent::protection_rating_factor,
                     "Protection rating factor profile.")
      .def_readwrite("cost", &BranchParent::cost, "The cost profile of the branch.")
      .def_property("rate", py::overload_cast<>(&BranchParent::rate), &BranchParent::set_rate,
                    "The rate profile of the branch.")
      .def_readwrite("group", &BranchParent::group, "The branch group.")
      .def_readwrite("mttf", &BranchParent::mttf, "Mean time to failure.")
      .def_readwrite("mttr", &BranchParent::mttr, "Mean time to repair.")
      .def_readwrite("capex", &BranchParent::capex, "Capital expenditure.")
      .def_readwrite("opex", &BranchParent::opex, "Operational expenditure.")
      .def_readwrite("build_status", &BranchParent::build_status, "Build status of the branch.")
      .def_readwrite("monitor_loading", &BranchParent::monitor_loading, "Loading monitoring status.")
      .def_readwrite("contingency_enabled", &BranchParent::contingency_enabled, "Contingency enabled profile.")
      .def_readwrite("design_rate", &BranchParent::design_rate, "Design rate profile.")
      .def_readwrite("reducible", &BranchParent::reducible, "Reducibility status of the branch.")
      .def("get_virtual_taps", &BranchParent::get_virtual_taps, "Get the virtual taps for the branch.")
      .def("has_bus_from", &BranchParent::has_bus_from, "Check if the 'from' bus is set.")
      .def("has_bus_to", &BranchParent::has_bus_to, "Check if the 'to' bus is set.");
  def_fill(cls, "set_contingency_enabled_val", &BranchParent::contingency_enabled);
  def_fill(cls, "set_design_rate_val", &BranchParent::design_rate);
}

void bind_controllable_branch_parent() {
  auto cls = declared<ControllableBranchParent>();
  def_init(
      cls, "Constructor for ControllableBranchParent.",
      required(&ControllableBranchArgs::nt, "nt", "Number of simulation timesteps."),
      required(&ControllableBranchArgs::name, "name", "Human-readable branch name."),
      required(&ControllableBranchArgs::idtag, "idtag", "Stable unique identifier."),
      required(&ControllableBranchArgs::code, "code", "Short engineering code or label."),
      required(&ControllableBranchArgs::bus_from, "bus_from", "Pointer to the *from* bus."),
      required(&ControllableBranchArgs::bus_to, "bus_to", "Pointer to the *to* bus."),
      required(&ControllableBranchArgs::active, "active", "Initial active state profile."),
      required(&ControllableBranchArgs::reducible, "reducible", "Whether the branch may be reduced in equivalents."),
      required(&ControllableBranchArgs::rate, "rate", "Thermal rating (MVA)."),
      required(&ControllableBranchArgs::r, "r", "Positive-sequence series resistance **R**."),
      required(&ControllableBranchArgs::x, "x", "Positive-sequence series reactance **X**."),
      required(&ControllableBranchArgs::g, "g", "Positive-sequence shunt conductance **G** (pu)."),
      required(&ControllableBranchArgs::b, "b", "Positive-sequence shunt susceptance **B** (pu)."),
      required(&ControllableBranchArgs::tap_module, "tap_module", "Initial tap magnitude (per-unit)."),
      required(&ControllableBranchArgs::tap_module_max, "tap_module_max", "Maximum allowable tap magnitude."),
      required(&ControllableBranchArgs::tap_module_min, "tap_module_min", "Minimum allowable tap magnitude."),
      required(&ControllableBranchArgs::tap_phase, "tap_phase", "Initial tap phase shift (rad)."),
      required(&ControllableBranchArgs::tap_phase_max, "tap_phase_max", "Maximum phase shift (rad)."),
      required(&ControllableBranchArgs::tap_phase_min, "tap_phase_min", "Minimum phase shift (rad)."),
      required(&ControllableBranchArgs::tolerance, "tolerance", "Tolerance of the resistance (%)."),
      required(&ControllableBranchArgs::vset, "vset", "Voltage set-point for regulation (pu)."),
      required(&ControllableBranchArgs::Pset, "Pset", "Active-power set-point (MW)."),
      required(&ControllableBranchArgs::Qset, "Qset", "Reactive-power set-point (MVAr)."),
      required(&ControllableBranchArgs::regulation_branch, "regulation_branch",
               "Pointer to branch used as regulating device."),
      required(&ControllableBranchArgs::regulation_bus, "regulation_bus", "Pointer to remote regulated bus."),
      required(&ControllableBranchArgs::temp_base, "temp_base", "Reference temperature (°C) for *R* values."),
      required(&ControllableBranchArgs::temp_oper, "temp_oper", "Current operating temperature profile (°C)."),
      required(&ControllableBranchArgs::alpha, "alpha", "Temperature coefficient of resistance (1/°C)."),
      required(&ControllableBranchArgs::tap_module_control_mode, "tap_module_control_mode",
               "Control mode for tap magnitude."),
      required(&ControllableBranchArgs::tap_phase_control_mode, "tap_phase_control_mode",
               "Control mode for tap phase."),
      required(&ControllableBranchArgs::contingency_factor, "contingency_factor",
               "Multiplicative contingency rating factor."),
      required(&ControllableBranchArgs::protection_rating_factor, "protection_rating_factor",
               "Protection-based rating factor."),
      required(&ControllableBranchArgs::monitor_loading, "monitor_loading", "Enable automatic loading alarms."),
      required(&ControllableBranchArgs::r0, "r0", "Zero-sequence resistance **R₀**."),
      required(&ControllableBranchArgs::x0, "x0", "Zero-sequence reactance **X₀**."),
      required(&ControllableBranchArgs::g0, "g0", "Zero-sequence conductance **G₀** (pu)."),
      required(&ControllableBranchArgs::b0, "b0", "Zero-sequence susceptance **B₀** (pu)."),
      required(&ControllableBranchArgs::r2, "r2", "Negative-sequence resistance **R₂**."),
      required(&ControllableBranchArgs::x2, "x2", "Negative-sequence reactance **X₂**."),
      required(&ControllableBranchArgs::g2, "g2", "Negative-sequence conductance **G₂** (pu)."),
      required(&ControllableBranchArgs::b2, "b2", "Negative-sequence susceptance **B₂** (pu)."),
      required(&ControllableBranchArgs::Cost, "Cost", "Operational cost per unit energy or time."),
      required(&ControllableBranchArgs::mttf, "mttf", "Mean time to failure (h)."),
      required(&ControllableBranchArgs::mttr, "mttr", "Mean time to repair (h)."),
      required(&ControllableBranchArgs::capex, "capex", "Capital expenditure (currency units)."),
      required(&ControllableBranchArgs::opex, "opex", "Annual operating expenditure (currency units)."),
      required(&ControllableBranchArgs::build_status, "build_status", "Planned, under-construction, or in-service."),
      required(&ControllableBranchArgs::device_type, "device_type", "Technology / device taxonomy code."),
      optional(&ControllableBranchArgs::tc_total_positions, "tc_total_positions",
               "Total tap-changer positions (default 5)."),
      optional(&ControllableBranchArgs::tc_neutral_position, "tc_neutral_position",
               "Neutral (0 pu) position index (default 2)."),
      optional(&ControllableBranchArgs::tc_normal_position, "tc_normal_position",
               "Normal operating position index (default 2)."),
      optional(&ControllableBranchArgs::tc_dV, "tc_dV", "Voltage step per tap position (pu)."),
      optional(&ControllableBranchArgs::tc_asymmetry_angle, "tc_asymmetry_angle",
               "Phase-asymmetry angle between tap limbs (deg)."),
      optional(&ControllableBranchArgs::tc_type, "tc_type", "Tap-changer type (e.g. on-load, off-load)."));
  cls.def_readwrite("tolerance", &ControllableBranchParent::tolerance, "Tolerance value.")
      .def_readwrite("R", &ControllableBranchParent::R, "Positive-sequence resistance **p.u.**.")
      .def_readwrite("X", &ControllableBranchParent::X, "Positive-sequence reactance **p.u.**.")
      .def_readwrite("G", &ControllableBranchParent::G, "Positive-sequence conductance **p.u.**.")
      .def_readwrite("B", &ControllableBranchParent::B, "Positive-sequence susceptance **p.u.**.")
      .def_readwrite("R0", &ControllableBranchParent::R0, "Zero-sequence resistance **p.u.**.")
      .def_readwrite("X0", &ControllableBranchParent::X0, "Zero-sequence reactance **p.u.**.")
      .def_readwrite("G0", &ControllableBranchParent::G0, "Zero-sequence conductance **p.u.**.")
      .def_readwrite("B0", &ControllableBranchParent::B0, "Zero-sequence susceptance **p.u.**.")
      .def_readwrite("R2", &ControllableBranchParent::R2, "Negative-sequence resistance **p.u.**.")
      .def_readwrite("X2", &ControllableBranchParent::X2, "Negative-sequence reactance **p.u.**.")
      .def_readwrite("G2", &ControllableBranchParent::G2, "Negative-sequence conductance **p.u.**.")
      .def_readwrite("B2", &ControllableBranchParent::B2, "Negative-sequence susceptance **p.u.**.")
      .def_readwrite("temp_base", &ControllableBranchParent::temp_base, "Base temperature (°C).")
      .def_readwrite("alpha", &ControllableBranchParent::alpha, "Thermal coefficient of resistance.")
      .def_readwrite("tap_module_max", &ControllableBranchParent::tap_module_max, "Maximum tap magnitude (pu).")
      .def_readwrite("tap_module_min", &ControllableBranchParent::tap_module_min, "Minimum tap magnitude (pu).")
      .def_readwrite("tap_module", &ControllableBranchParent::tap_module, "Tap magnitude profile (pu).")
      .def_readwrite("tap_module_control_mode", &ControllableBranchParent::tap_module_control_mode,
                     "Tap-magnitude control mode.")
      .def_readwrite("tap_phase_max", &ControllableBranchParent::tap_phase_max, "Maximum phase shift (rad).")
      .def_readwrite("tap_phase_min", &ControllableBranchParent::tap_phase_min, "Minimum phase shift (rad).")
      .def_readwrite("tap_phase", &ControllableBranchParent::tap_phase, "Tap phase profile (rad).")
      .def_readwrite("tap_phase_control_mode", &ControllableBranchParent::tap_phase_control_mode,
                     "Tap-phase control mode.")
      .def_readwrite("temp_oper", &ControllableBranchParent::temp_oper, "Operating temperature profile (°C).")
      .def_readwrite("Pset", &ControllableBranchParent::Pset, "Active-power set-point profile (MW).")
      .def_readwrite("Qset", &ControllableBranchParent::Qset, "Reactive-power set-point profile (MVAr).")
      .def_readwrite("vset", &ControllableBranchParent::vset, "Voltage set-point profile (pu).")
      .def_readwrite("regulation_branch", &ControllableBranchParent::regulation_branch, "Pointer to regulating branch.")
      .def_readwrite("regulation_bus", &ControllableBranchParent::regulation_bus, "Pointer to regulated bus.")
      .def_readwrite("tap_changer", &ControllableBranchParent::tap_changer, "Embedded tap-changer object.");
}

}  // namespace

void bind_device_bases() {
  bind_editable_device();
  bind_physical_device();
  bind_pointer_device_parent();
  bind_branch_parent();
  bind_controllable_branch_parent();
}

}  // namespace zelk

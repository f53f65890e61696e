#include "engine/devices/fluid.hpp"
#include "engine/devices/generator.hpp"
#include "engine/devices/groups.hpp"
#include "engine/devices/line.hpp"
#include "engine/devices/shunt.hpp"
#include "python/bind.hpp"
#include "python/bindings.hpp"

namespace zelk {

namespace {

void bind_shunt(py::module_& m) {
  auto cls = device_class<Shunt, ShuntParent>(m, "Shunt");
  def_init(cls, "Constructor for Shunt.", required(&ShuntArgs::nt, "nt", "Number of simulation timesteps."),
           optional(&ShuntArgs::bus, "bus", "Pointer to the connected bus (may be *None*)."),
           optional(&ShuntArgs::name, "name", "Readable name and identifiers.", "name/idtag/code"),
           optional(&ShuntArgs::idtag, "idtag"), optional(&ShuntArgs::code, "code"),
           optional(&ShuntArgs::G, "G",
                    "Positive-sequence shunt conductance and susceptance (MW / MVAr at rated voltage).", "G/B"),
           optional(&ShuntArgs::B, "B"),
           optional(&ShuntArgs::active, "active", "Whether the shunt is energised in the base case."),
           optional(&ShuntArgs::mttf, "mttf", "Mean time to failure / repair (h).", "mttf/mttr"),
           optional(&ShuntArgs::mttr, "mttr"),
           optional(&ShuntArgs::G0, "G0", "Zero-sequence conductance and susceptance (pu).", "G0/B0"),
           optional(&ShuntArgs::B0, "B0"),
           optional(&ShuntArgs::capex, "capex", "Capital and annual operating expenditure.", "capex/opex"),
           optional(&ShuntArgs::opex, "opex"),
           optional(&ShuntArgs::build_status, "build_status", "Construction / service status enumeration."));
}

void bind_controllable_shunt(py::module_& m) {
  auto cls = device_class<ControllableShunt, ShuntParent>(m, "ControllableShunt");
  def_init(
      cls, "Constructor for ControllableShunt.",
      required(&ControllableShuntArgs::nt, "nt", "Number of simulation timesteps."),
      optional(&ControllableShuntArgs::bus, "bus", "Pointer to the connected AC bus (may be *None*)."),
      optional(&ControllableShuntArgs::name, "name", "Readable name and identifiers.", "name/idtag/code"),
      optional(&ControllableShuntArgs::idtag, "idtag"), optional(&ControllableShuntArgs::code, "code"),
      optional(&ControllableShuntArgs::number_of_steps, "number_of_steps", "Total discrete tap/step positions."),
      optional(&ControllableShuntArgs::step, "step", "Initial step index (1-based)."),
      optional(&ControllableShuntArgs::g_per_step, "g_per_step",
               "Conductance / susceptance added **per step** (pu at rated voltage).", "g_per_step / b_per_step"),
      optional(&ControllableShuntArgs::b_per_step, "b_per_step"),
      optional(&ControllableShuntArgs::Cost, "Cost", "Linear cost coefficient for reactive-power support."),
      optional(&ControllableShuntArgs::active, "active", "Whether the device is energised in the base case."),
      optional(&ControllableShuntArgs::G, "G", "Initial positive-sequence shunt conductance / susceptance (pu).",
               "G/B"),
      optional(&ControllableShuntArgs::B, "B"),
      optional(&ControllableShuntArgs::G0, "G0", "Zero-sequence conductance / susceptance (pu).", "G0/B0"),
      optional(&ControllableShuntArgs::B0, "B0"),
      optional(&ControllableShuntArgs::vset, "vset", "Voltage set-point for control (pu)."),
      optional(&ControllableShuntArgs::vmin, "vmin"), optional(&ControllableShuntArgs::vmax, "vmax"),
      optional(&ControllableShuntArgs::mttf, "mttf", "Mean time to failure / repair (h).", "mttf/mttr"),
      optional(&ControllableShuntArgs::mttr, "mttr"),
      optional(&ControllableShuntArgs::capex, "capex", "Capital and annual operating expenditure.", "capex/opex"),
      optional(&ControllableShuntArgs::opex, "opex"),
      optional(&ControllableShuntArgs::control_bus, "control_bus", "Bus whose voltage is regulated (may equal *bus*)."),
      optional(&ControllableShuntArgs::control_mode, "control_mode"),
      optional(&ControllableShuntArgs::build_status, "build_status", "Construction / service status enumeration."),
      optional(&ControllableShuntArgs::g1, "g1"), optional(&ControllableShuntArgs::g2, "g2"),
      optional(&ControllableShuntArgs::g3, "g3"), optional(&ControllableShuntArgs::b1, "b1"),
      optional(&ControllableShuntArgs::b2, "b2"), optional(&ControllableShuntArgs::b3, "b3"),
      optional(&ControllableShuntArgs::gmin, "gmin"), optional(&ControllableShuntArgs::gmax, "gmax"),
      optional(&ControllableShuntArgs::bmin, "bmin"), optional(&ControllableShuntArgs::bmax, "bmax"));
  def_series(cls, "step", &ControllableShunt::step, "Current step.", "Set step value.");
  def_series(cls, "control_bus", &ControllableShunt::control_bus, "Control bus.", "Set control bus value.");
  def_fill(cls, "set_vset_val", &ControllableShunt::Vset, "Set voltage setpoint value.");
  cls.def_readwrite("control_mode", &ControllableShunt::control_mode, "Shunt control mode.")
      .def_readwrite("g_steps", &ControllableShunt::g_steps, "Conductance steps.")
      .def_readwrite("b_steps", &ControllableShunt::b_steps, "Susceptance steps.")
      .def_readwrite("Vset", &ControllableShunt::Vset, "Voltage setpoint.")
      .def_readwrite("Vmin", &ControllableShunt::Vmin, "minimum voltage to control when in discrete mode.")
      .def_readwrite("Vmax", &ControllableShunt::Vmax, "Maximum voltage to control when in discrete mode.")
      .def_readwrite("Vax", &ControllableShunt::Vmax, "Backward-compatible alias for Vmax.")
      .def_readwrite("gmin", &ControllableShunt::gmin)
      .def_readwrite("gmax", &ControllableShunt::gmax)
      .def_readwrite("G1", &ControllableShunt::G1)
      .def_readwrite("G2", &ControllableShunt::G2)
      .def_readwrite("G3", &ControllableShunt::G3)
      .def_readwrite("B1", &ControllableShunt::B1)
      .def_readwrite("B2", &ControllableShunt::B2)
      .def_readwrite("B3", &ControllableShunt::B3)
      .def_property("bmin", &ControllableShunt::get_bmin, &ControllableShunt::set_bmin)
      .def_property("bmax", &ControllableShunt::get_bmax, &ControllableShunt::set_bmax)
      .def("get_bmin", &ControllableShunt::get_bmin, "Get minimum susceptance.")
      .def("get_bmax", &ControllableShunt::get_bmax, "Get maximum susceptance.");
}

void bind_fluid_node(py::module_& m) {
  auto cls = device_class<FluidNode, PhysicalDevice>(m, "FluidNode");
  def_init(cls, "", optional(&FluidNodeArgs::nt, "nt"), optional(&FluidNodeArgs::name, "name"),
           optional(&FluidNodeArgs::idtag, "idtag"), optional(&FluidNodeArgs::code, "code"),
           optional(&FluidNodeArgs::min_level, "min_level"), optional(&FluidNodeArgs::max_level, "max_level"),
           optional(&FluidNodeArgs::min_soc, "min_soc"), optional(&FluidNodeArgs::max_soc, "max_soc"),
           optional(&FluidNodeArgs::current_level, "current_level"),
           optional(&FluidNodeArgs::spillage_cost, "spillage_cost"), optional(&FluidNodeArgs::inflow, "inflow"),
           optional(&FluidNodeArgs::bus, "bus"), optional(&FluidNodeArgs::build_status, "build_status"),
           optional(&FluidNodeArgs::color, "color"));
  cls.def_readwrite("min_level", &FluidNode::min_level)
      .def_readwrite("max_level", &FluidNode::max_level)
      .def_readwrite("min_soc", &FluidNode::min_soc)
      .def_readwrite("max_soc", &FluidNode::max_soc)
      .def_readwrite("initial_level", &FluidNode::initial_level)
      .def_readwrite("spillage_cost", &FluidNode::spillage_cost)
      .def_readwrite("inflow", &FluidNode::inflow)
      .def_readwrite("bus", &FluidNode::bus)
      .def_readwrite("color", &FluidNode::color);
  def_fill(cls, "set_min_soc", &FluidNode::min_soc);
  def_fill(cls, "set_max_soc", &FluidNode::max_soc);
  def_fill(cls, "set_spillage_cost", &FluidNode::spillage_cost);
  def_fill(cls, "set_inflow", &FluidNode::inflow);
}

void bind_fluid_injection_template(py::module_& m) {
  auto cls = device_class<FluidInjectionTemplate, PhysicalDevice>(m, "FluidInjectionTemplate");
  cls.def_readwrite("active", &FluidInjectionTemplate::active)
      .def_readwrite("efficiency", &FluidInjectionTemplate::efficiency)
      .def_readwrite("max_flow_rate", &FluidInjectionTemplate::max_flow_rate)
      .def_readwrite("plant", &FluidInjectionTemplate::plant)
      .def_readwrite("generator", &FluidInjectionTemplate::generator)
      .def_readwrite("facility", &FluidInjectionTemplate::facility);
  def_fill(cls, "set_active", &FluidInjectionTemplate::active);
}

/// Its constructor calls the fluid node by another name in each kind of unit.
template <typename Unit>
void bind_fluid_unit(py::module_& m, const char* name, const char* plant_name) {
  auto cls = device_class<Unit, FluidInjectionTemplate>(m, name);
  def_init(cls, "", optional(&FluidInjectionArgs::nt, "nt"), optional(&FluidInjectionArgs::name, "name"),
           optional(&FluidInjectionArgs::idtag, "idtag"), optional(&FluidInjectionArgs::code, "code"),
           optional(&FluidInjectionArgs::efficiency, "efficiency"),
           optional(&FluidInjectionArgs::max_flow_rate, "max_flow_rate"),
           optional(&FluidInjectionArgs::plant, plant_name), optional(&FluidInjectionArgs::generator, "generator"));
}

void bind_fluid_path(py::module_& m) {
  auto cls = device_class<FluidPath, PhysicalDevice>(m, "FluidPath");
  def_init(cls, "", optional(&FluidPathArgs::name, "name"), optional(&FluidPathArgs::idtag, "idtag"),
           optional(&FluidPathArgs::code, "code"), optional(&FluidPathArgs::source, "source"),
           optional(&FluidPathArgs::target, "target"), optional(&FluidPathArgs::min_flow, "min_flow"),
           optional(&FluidPathArgs::max_flow, "max_flow"), optional(&FluidPathArgs::color, "color"),
           optional(&FluidPathArgs::build_status, "build_status"));
  cls.def_readwrite("source", &FluidPath::source)
      .def_readwrite("target", &FluidPath::target)
      .def_readwrite("min_flow", &FluidPath::min_flow)
      .def_readwrite("max_flow", &FluidPath::max_flow)
      .def_readwrite("color", &FluidPath::color)
      .def_readwrite("locations", &FluidPath::locations);
}

}  // namespace

void bind_shunts(py::module_& m) {
  bind_shunt(m);
  bind_controllable_shunt(m);
}

void bind_fluid_devices(py::module_& m) {
  bind_fluid_node(m);
  bind_fluid_injection_template(m);
  bind_fluid_unit<FluidTurbine>(m, "FluidTurbine", "plant");
  bind_fluid_unit<FluidPump>(m, "FluidPump", "reservoir");
  bind_fluid_unit<FluidP2x>(m, "FluidP2x", "plant");
  bind_fluid_path(m);
}

}  // namespace zelk

#include "engine/devices/fluid.hpp"
#include "engine/devices/generator.hpp"
#include "engine/devices/groups.hpp"
#include "engine/devices/line.hpp"
#include "engine/devices/shunt.hpp"
#include "python/bind.hpp"
#include "python/bindings.hpp"

namespace zelk {

namespace {

void bind_shunt() {
  auto cls = declared<Shunt>();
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
           optional(&ShuntArgs::G0, "G0", "Zero-sequence conductance and susceptance (MW / MVAr at rated voltage).",
                    "G0/B0"),
           optional(&ShuntArgs::B0, "B0"),
           optional(&ShuntArgs::capex, "capex", "Capital and annual operating expenditure.", "capex/opex"),
           optional(&ShuntArgs::opex, "opex"),
           optional(&ShuntArgs::build_status, "build_status", "Construction / service status enumeration."));
}

void bind_controllable_shunt() {
  auto cls = declared<ControllableShunt>();
  def_init(
      cls, "Constructor for ControllableShunt.",
      required(&ControllableShuntArgs::nt, "nt", "Number of simulation timesteps."),
      optional(&ControllableShuntArgs::bus, "bus", "Pointer to the connected AC bus (may be *None*)."),
      optional(&ControllableShuntArgs::name, "name", "Readable name and identifiers.", "name/idtag/code"),
      optional(&ControllableShuntArgs::idtag, "idtag"), optional(&ControllableShuntArgs::code, "code"),
      optional(&ControllableShuntArgs::number_of_steps, "number_of_steps", "Total discrete tap/step positions."),
      optional(&ControllableShuntArgs::step, "step", "Steps that are switched in."),
      optional(&ControllableShuntArgs::g_per_step, "g_per_step",
               "Conductance / susceptance added **per step** (MW / MVAr at rated voltage).", "g_per_step / b_per_step"),
      optional(&ControllableShuntArgs::b_per_step, "b_per_step"),
      optional(&ControllableShuntArgs::Cost, "Cost", "Linear cost coefficient for reactive-power support."),
      optional(&ControllableShuntArgs::active, "active", "Whether the device is energised in the base case."),
      optional(
          &ControllableShuntArgs::G, "G",
          "Positive-sequence shunt conductance / susceptance (MW / MVAr at rated voltage) in place of that of `step`.",
          "G/B"),
      optional(&ControllableShuntArgs::B, "B"),
      optional(&ControllableShuntArgs::G0, "G0",
               "Zero-sequence conductance / susceptance (MW / MVAr at rated voltage).", "G0/B0"),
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
      .def_readwrite("gmin", &ControllableShunt::gmin, "Smallest conductance (MW @ v=1 p.u., only stored).")
      .def_readwrite("gmax", &ControllableShunt::gmax, "Largest conductance (MW @ v=1 p.u., only stored).")
      .def_readwrite("G1", &ControllableShunt::G1, "Conductance profile of phase A (MW @ v=1 p.u., only stored).")
      .def_readwrite("G2", &ControllableShunt::G2, "Conductance profile of phase B (MW @ v=1 p.u., only stored).")
      .def_readwrite("G3", &ControllableShunt::G3, "Conductance profile of phase C (MW @ v=1 p.u., only stored).")
      .def_readwrite("B1", &ControllableShunt::B1, "Susceptance profile of phase A (MVAr @ v=1 p.u., only stored).")
      .def_readwrite("B2", &ControllableShunt::B2, "Susceptance profile of phase B (MVAr @ v=1 p.u., only stored).")
      .def_readwrite("B3", &ControllableShunt::B3, "Susceptance profile of phase C (MVAr @ v=1 p.u., only stored).")
      .def_property("bmin", &ControllableShunt::get_bmin, &ControllableShunt::set_bmin,
                    "Smallest susceptance (MVAr @ v=1 p.u.). 0 means that of the steps.")
      .def_property("bmax", &ControllableShunt::get_bmax, &ControllableShunt::set_bmax,
                    "Largest susceptance (MVAr @ v=1 p.u.). 0 means that of the steps.")
      .def("get_bmin", &ControllableShunt::get_bmin, "Get minimum susceptance.")
      .def("get_bmax", &ControllableShunt::get_bmax, "Get maximum susceptance.");
}

void bind_fluid_node() {
  auto cls = declared<FluidNode>();
  def_init(cls, "Constructor for FluidNode.", optional(&FluidNodeArgs::nt, "nt", "Number of simulation timesteps."),
           optional(&FluidNodeArgs::name, "name", "Readable name and identifiers.", "name/idtag/code"),
           optional(&FluidNodeArgs::idtag, "idtag"), optional(&FluidNodeArgs::code, "code"),
           optional(&FluidNodeArgs::min_level, "min_level", "Limits of the level (hm³).", "min_level/max_level"),
           optional(&FluidNodeArgs::max_level, "max_level"),
           optional(&FluidNodeArgs::min_soc, "min_soc", "Limits of the state of charge (0-1).", "min_soc/max_soc"),
           optional(&FluidNodeArgs::max_soc, "max_soc"),
           optional(&FluidNodeArgs::current_level, "current_level", "Level at the start (hm³)."),
           optional(&FluidNodeArgs::spillage_cost, "spillage_cost", "Cost of spilled fluid (per m³/s)."),
           optional(&FluidNodeArgs::inflow, "inflow", "Natural inflow (m³/s)."),
           optional(&FluidNodeArgs::bus, "bus", "Bus that belongs to the node."),
           optional(&FluidNodeArgs::build_status, "build_status", "Construction / service status enumeration."),
           optional(&FluidNodeArgs::color, "color", "Color in diagrams."));
  cls.def_readwrite("min_level", &FluidNode::min_level, "Lowest level (hm³).")
      .def_readwrite("max_level", &FluidNode::max_level, "Highest level (hm³).")
      .def_readwrite("min_soc", &FluidNode::min_soc, "Profile of the lowest state of charge (0-1).")
      .def_readwrite("max_soc", &FluidNode::max_soc, "Profile of the highest state of charge (0-1).")
      .def_readwrite("initial_level", &FluidNode::initial_level, "Level at the start (hm³).")
      .def_readwrite("spillage_cost", &FluidNode::spillage_cost, "Profile of the cost of spilled fluid (per m³/s).")
      .def_readwrite("inflow", &FluidNode::inflow, "Profile of the natural inflow (m³/s).")
      .def_readwrite("bus", &FluidNode::bus, "Bus that belongs to the node.")
      .def_readwrite("color", &FluidNode::color, "Color in diagrams.");
  def_fill(cls, "set_min_soc", &FluidNode::min_soc);
  def_fill(cls, "set_max_soc", &FluidNode::max_soc);
  def_fill(cls, "set_spillage_cost", &FluidNode::spillage_cost);
  def_fill(cls, "set_inflow", &FluidNode::inflow);
}

void bind_fluid_injection_template() {
  auto cls = declared<FluidInjectionTemplate>();
  cls.def_readwrite("active", &FluidInjectionTemplate::active, "Active profile of the unit.")
      .def_readwrite("efficiency", &FluidInjectionTemplate::efficiency,
                     "Efficiency between fluid and electric power (0-1).")
      .def_readwrite("max_flow_rate", &FluidInjectionTemplate::max_flow_rate, "Largest flow (m³/s).")
      .def_readwrite("plant", &FluidInjectionTemplate::plant, "Fluid node of the unit.")
      .def_readwrite("generator", &FluidInjectionTemplate::generator, "Generator on the electrical side.")
      .def_readwrite("facility", &FluidInjectionTemplate::facility, "Associated facility.");
  def_fill(cls, "set_active", &FluidInjectionTemplate::active);
}

/// Its constructor calls the fluid node by another name in each kind of unit.
template <typename Unit>
void bind_fluid_unit(const char* plant_name) {
  auto cls = declared<Unit>();
  def_init(
      cls, "Constructor for the unit.", optional(&FluidInjectionArgs::nt, "nt", "Number of simulation timesteps."),
      optional(&FluidInjectionArgs::name, "name", "Readable name and identifiers.", "name/idtag/code"),
      optional(&FluidInjectionArgs::idtag, "idtag"), optional(&FluidInjectionArgs::code, "code"),
      optional(&FluidInjectionArgs::efficiency, "efficiency", "Efficiency between fluid and electric power (0-1)."),
      optional(&FluidInjectionArgs::max_flow_rate, "max_flow_rate", "Largest flow (m³/s)."),
      optional(&FluidInjectionArgs::plant, plant_name, "Fluid node of the unit."),
      optional(&FluidInjectionArgs::generator, "generator", "Generator on the electrical side."));
}

void bind_fluid_path() {
  auto cls = declared<FluidPath>();
  def_init(cls, "Constructor for FluidPath.",
           optional(&FluidPathArgs::name, "name", "Readable name and identifiers.", "name/idtag/code"),
           optional(&FluidPathArgs::idtag, "idtag"), optional(&FluidPathArgs::code, "code"),
           optional(&FluidPathArgs::source, "source", "Fluid nodes at its ends.", "source/target"),
           optional(&FluidPathArgs::target, "target"),
           optional(&FluidPathArgs::min_flow, "min_flow", "Limits of the flow (m³/s).", "min_flow/max_flow"),
           optional(&FluidPathArgs::max_flow, "max_flow"),
           optional(&FluidPathArgs::color, "color", "Color in diagrams."),
           optional(&FluidPathArgs::build_status, "build_status", "Construction / service status enumeration."));
  cls.def_readwrite("source", &FluidPath::source, "Fluid node that it comes from.")
      .def_readwrite("target", &FluidPath::target, "Fluid node that it goes to.")
      .def_readwrite("min_flow", &FluidPath::min_flow, "Smallest flow (m³/s).")
      .def_readwrite("max_flow", &FluidPath::max_flow, "Largest flow (m³/s).")
      .def_readwrite("color", &FluidPath::color, "Color in diagrams.")
      .def_readwrite("locations", &FluidPath::locations, "Route of the path.");
}

}  // namespace

void bind_shunts() {
  bind_shunt();
  bind_controllable_shunt();
}

void bind_fluid_devices() {
  bind_fluid_node();
  bind_fluid_injection_template();
  bind_fluid_unit<FluidTurbine>("plant");
  bind_fluid_unit<FluidPump>("reservoir");
  bind_fluid_unit<FluidP2x>("plant");
  bind_fluid_path();
}

}  // namespace zelk

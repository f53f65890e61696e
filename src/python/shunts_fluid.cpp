/*
 * Adds properties, methods and constructors to the Python classes of shunts and of fluid devices:
 * nodes, paths, and the turbines, pumps and power-to-X units between fluid and grid. The classes
 * exist before this code runs; each function fetches its own with declared and fills it in.
 * Properties are bound before the constructor, whose arguments mostly come as bare names that
 * match a property. The two functions at the end are the entry points, and the fluid one binds the
 * shared template ahead of the units built on it.
 */
#include "engine/devices/fluid.hpp"
#include "engine/devices/generator.hpp"
#include "engine/devices/groups.hpp"
#include "engine/devices/line.hpp"
#include "engine/devices/shunt.hpp"
#include "python/bind.hpp"

namespace zelk {

namespace {

// The macros REQUIRED and OPTIONAL reach the argument fields through the local alias Args, so each
// function that uses them must define it first.
void bind_shunt() {
  using Args = ShuntArgs;
  // declared gets neither a name nor the module, so it can only return a class that was created
  // earlier.
  auto cls = declared<Shunt>();
  // The order of the arguments is part of the interface, since scripts may pass them by position.
  // Only nt must be given.
  def_init(cls, "Constructor for Shunt.", REQUIRED(nt), OPTIONAL(bus), OPTIONAL(name), OPTIONAL(idtag), OPTIONAL(code),
           OPTIONAL(G), OPTIONAL(B), OPTIONAL(active), OPTIONAL(mttf), OPTIONAL(mttr), OPTIONAL(G0), OPTIONAL(B0),
           OPTIONAL(capex), OPTIONAL(opex), OPTIONAL(build_status));
}

void bind_controllable_shunt() {
  using Args = ControllableShuntArgs;
  auto cls = declared<ControllableShunt>();
  def_series(cls, "step", &ControllableShunt::step,
             "Steps that are switched in; 0: the bank is off. In the mode *Discrete* a power flow begins there.");
  def_series(cls, "control_bus", &ControllableShunt::control_bus,
             "Bus whose voltage the shunt holds in the mode *Continuous*. None: its own.");
  def_fill(cls, "set_vset_val", &ControllableShunt::Vset);
  // G and B override the steps as a pair, and 1e-20 is the mark for not given. Zero is a value
  // like others: writing 0 to G alone takes step out of use, and B then counts with whatever it
  // holds. Vax and Vmax lead to one member, so a change through either shows in both. For bmin and
  // bmax, 0 means derived: with b_steps of 10, 20 and 30 the range is 10 to 30, and with -10, -20
  // and -30 it is -30 to -10. A limit of exactly 0 therefore can't be set.
  cls.def_readwrite("control_mode", &ControllableShunt::control_mode,
                    "How the shunt holds a voltage: continuously, in steps, or not at all.")
      .def_readwrite("G", &ControllableShunt::G,
                     "Conductance (MW at 1 per unit). Where `G` or `B` isn't 1e-20, both count in place of `step`.")
      .def_readwrite("B", &ControllableShunt::B,
                     "Susceptance (MVAr at 1 per unit): positive for a capacitor. Where `G` or `B` isn't 1e-20, both "
                     "count in place of `step`.")
      .def_readwrite("g_steps", &ControllableShunt::g_steps,
                     "Whole conductance with 1, 2 and more steps switched in (MW at 1 per unit).")
      .def_readwrite("b_steps", &ControllableShunt::b_steps,
                     "Whole susceptance with 1, 2 and more steps switched in (MVAr at 1 per unit): positive for a "
                     "capacitor.")
      .def_readwrite("Vset", &ControllableShunt::Vset, "Voltage that the shunt holds in the mode *Continuous* (pu).")
      .def_readwrite("Vmin", &ControllableShunt::Vmin,
                     "Lowest voltage that the shunt leaves at its bus in the mode *Discrete* (pu).")
      .def_readwrite("Vmax", &ControllableShunt::Vmax,
                     "Highest voltage that the shunt leaves at its bus in the mode *Discrete* (pu).")
      .def_readwrite("Vax", &ControllableShunt::Vmax, "Another name of `Vmax`.")
      .def_readwrite("gmin", &ControllableShunt::gmin, "Smallest conductance (MW at 1 per unit, only stored).")
      .def_readwrite("gmax", &ControllableShunt::gmax, "Largest conductance (MW at 1 per unit, only stored).")
      .def_readwrite("G1", &ControllableShunt::G1,
                     "Conductance of phase A (MW at 1 per unit, only stored): `Ga` counts.")
      .def_readwrite("G2", &ControllableShunt::G2,
                     "Conductance of phase B (MW at 1 per unit, only stored): `Gb` counts.")
      .def_readwrite("G3", &ControllableShunt::G3,
                     "Conductance of phase C (MW at 1 per unit, only stored): `Gc` counts.")
      .def_readwrite("B1", &ControllableShunt::B1,
                     "Susceptance of phase A (MVAr at 1 per unit, only stored): `Ba` counts.")
      .def_readwrite("B2", &ControllableShunt::B2,
                     "Susceptance of phase B (MVAr at 1 per unit, only stored): `Bb` counts.")
      .def_readwrite("B3", &ControllableShunt::B3,
                     "Susceptance of phase C (MVAr at 1 per unit, only stored): `Bc` counts.")
      .def_property("bmin", &ControllableShunt::get_bmin, &ControllableShunt::set_bmin,
                    "Smallest susceptance in the mode *Continuous* (MVAr at 1 per unit). 0: the smallest of `b_steps`, "
                    "so that a capacitor bank is never off.")
      .def_property("bmax", &ControllableShunt::get_bmax, &ControllableShunt::set_bmax,
                    "Largest susceptance in the mode *Continuous* (MVAr at 1 per unit). 0: the largest of `b_steps`.")
      .def("get_bmin", &ControllableShunt::get_bmin, "Get `bmin`.")
      .def("get_bmax", &ControllableShunt::get_bmax, "Get `bmax`.");
  // number_of_steps, g_per_step and b_per_step have no property of their own, so they bring their
  // text along. They describe single steps, while g_steps and b_steps hold running totals: 3 steps
  // of 10 MVAr make 10, 20 and 30, and step 2 means 20. Arguments such as vset or g1 are spelled
  // differently from their property, so its name is given as well.
  def_init(cls, "Constructor for ControllableShunt.", REQUIRED(nt), OPTIONAL(bus), OPTIONAL(name), OPTIONAL(idtag),
           OPTIONAL(code), OPTIONAL(number_of_steps, "Number of steps, which are all alike."), OPTIONAL(step),
           OPTIONAL(g_per_step, "Conductance of each step (MW at 1 per unit)."),
           OPTIONAL(b_per_step, "Susceptance of each step (MVAr at 1 per unit): positive for a capacitor."),
           OPTIONAL(Cost, "cost"), OPTIONAL(active), OPTIONAL(G), OPTIONAL(B), OPTIONAL(G0), OPTIONAL(B0),
           OPTIONAL(vset, "Vset"), OPTIONAL(vmin, "Vmin"), OPTIONAL(vmax, "Vmax"), OPTIONAL(mttf), OPTIONAL(mttr),
           OPTIONAL(capex), OPTIONAL(opex), OPTIONAL(control_bus), OPTIONAL(control_mode), OPTIONAL(build_status),
           OPTIONAL(g1, "G1"), OPTIONAL(g2, "G2"), OPTIONAL(g3, "G3"), OPTIONAL(b1, "B1"), OPTIONAL(b2, "B2"),
           OPTIONAL(b3, "B3"), OPTIONAL(gmin), OPTIONAL(gmax), OPTIONAL(bmin), OPTIONAL(bmax));
}

void bind_fluid_node() {
  using Args = FluidNodeArgs;
  auto cls = declared<FluidNode>();
  // The limits that count are fractions of max_level: with 50 hm³ and a min_soc of 0.2 the level
  // may fall to 10 hm³, even if min_level is 15. Spillage is priced by flow and time: 2 m³/s over
  // 3 hours at a cost of 5 come to 30.
  cls.def_readwrite("min_level", &FluidNode::min_level,
                    "Lowest level (hm³). Studies keep to `min_soc`, and the log tells where that allows less.")
      .def_readwrite("max_level", &FluidNode::max_level,
                     "Level of the full node, to which `min_soc` and `max_soc` refer (hm³).")
      .def_readwrite("min_soc", &FluidNode::min_soc, "Lowest level, as a fraction of `max_level` (0-1).")
      .def_readwrite("max_soc", &FluidNode::max_soc, "Highest level, as a fraction of `max_level` (0-1).")
      .def_readwrite("initial_level", &FluidNode::initial_level, "Level before the first step (hm³).")
      .def_readwrite("spillage_cost", &FluidNode::spillage_cost, "What it costs to spill 1 m³/s for an hour.")
      .def_readwrite("inflow", &FluidNode::inflow, "Natural inflow (m³/s).")
      .def_readwrite("bus", &FluidNode::bus, "Bus that belongs to the node (only stored), or None.")
      .def_readwrite("color", &FluidNode::color, "Color in diagrams (only stored).");
  def_fill(cls, "set_min_soc", &FluidNode::min_soc);
  def_fill(cls, "set_max_soc", &FluidNode::max_soc);
  def_fill(cls, "set_spillage_cost", &FluidNode::spillage_cost);
  def_fill(cls, "set_inflow", &FluidNode::inflow);
  // The argument current_level sets the property initial_level, so the second name is needed to
  // find its text.
  def_init(cls, "Constructor for FluidNode.", OPTIONAL(nt), OPTIONAL(name), OPTIONAL(idtag), OPTIONAL(code),
           OPTIONAL(min_level), OPTIONAL(max_level), OPTIONAL(min_soc), OPTIONAL(max_soc),
           OPTIONAL(current_level, "initial_level"), OPTIONAL(spillage_cost), OPTIONAL(inflow), OPTIONAL(bus),
           OPTIONAL(build_status), OPTIONAL(color));
}

void bind_fluid_injection_template() {
  auto cls = declared<FluidInjectionTemplate>();
  // Efficiency works against the unit on either side. With a max_flow_rate of 10 and an efficiency
  // of 0.8, a turbine at full power takes 12.5 m³/s from its node, and a pump gives 8 m³/s to its
  // node.
  cls.def_readwrite("active", &FluidInjectionTemplate::active,
                    "Whether the unit is in service (only stored): `active` of its generator counts.")
      .def_readwrite("efficiency", &FluidInjectionTemplate::efficiency,
                     "Efficiency between fluid and electric power (0-1).")
      .def_readwrite(
          "max_flow_rate", &FluidInjectionTemplate::max_flow_rate,
          "Flow at the full power of the generator, were the efficiency 1 (m³/s): at its `Pmax` or `Pmin` of the time "
          "step. A turbine takes `max_flow_rate / efficiency` there, a pump or power-to-X unit gives "
          "`max_flow_rate * efficiency`.")
      .def_readwrite("plant", &FluidInjectionTemplate::plant,
                     "Node that a turbine takes fluid from, and a pump or power-to-X unit gives it to. None: studies "
                     "leave the unit out.")
      .def_readwrite("generator", &FluidInjectionTemplate::generator,
                     "Generator on the electrical side. That of a pump or power-to-X unit draws power: `Pmin` is "
                     "negative and `Pmax` 0. None: studies leave the unit out.")
      .def_readwrite("facility", &FluidInjectionTemplate::facility,
                     "Site that the unit belongs to (only stored), or None.");
  def_fill(cls, "set_active", &FluidInjectionTemplate::active);
}

/// Its constructor calls the fluid node by another name in each kind of unit.
template <typename Unit>
void bind_fluid_unit(const char* plant_name) {
  using Args = FluidInjectionArgs;
  auto cls = declared<Unit>();
  // The plant argument is written out because OPTIONAL would name it after the field. Whatever
  // plant_name is, the value goes to Args::plant and the help comes from the property plant, so a
  // pump made with reservoir=node is read back through pump.plant.
  def_init(cls, "Constructor for the unit.", OPTIONAL(nt), OPTIONAL(name), OPTIONAL(idtag), OPTIONAL(code),
           OPTIONAL(efficiency), OPTIONAL(max_flow_rate), optional(&Args::plant, plant_name, "plant"),
           OPTIONAL(generator));
}

void bind_fluid_path() {
  using Args = FluidPathArgs;
  auto cls = declared<FluidPath>();
  // The sign gives the direction, so a min_flow of -5 and a max_flow of 10 let up to 5 m³/s run
  // back from target to source. A one-way path needs a min_flow of 0 or more.
  cls.def_readwrite("source", &FluidPath::source, "Node that the path begins at. None: studies leave the path out.")
      .def_readwrite("target", &FluidPath::target, "Node that the path ends at. None: studies leave the path out.")
      .def_readwrite("min_flow", &FluidPath::min_flow, "Smallest flow (m³/s): positive is from `source` to `target`.")
      .def_readwrite("max_flow", &FluidPath::max_flow, "Largest flow (m³/s): positive is from `source` to `target`.")
      .def_readwrite("color", &FluidPath::color, "Color in diagrams (only stored).")
      .def_readwrite("locations", &FluidPath::locations, "Route on a map (only stored).");
  def_init(cls, "Constructor for FluidPath.", OPTIONAL(name), OPTIONAL(idtag), OPTIONAL(code), OPTIONAL(source),
           OPTIONAL(target), OPTIONAL(min_flow), OPTIONAL(max_flow), OPTIONAL(color), OPTIONAL(build_status));
}

}  // namespace

void bind_shunts(py::module_&) {
  bind_shunt();
  bind_controllable_shunt();
}

void bind_fluid_devices(py::module_&) {
  bind_fluid_node();
  // This has to stay ahead of the three units: their constructors name efficiency, max_flow_rate,
  // plant and generator without a text, and those properties are bound only on the template.
  bind_fluid_injection_template();
  bind_fluid_unit<FluidTurbine>("plant");
  bind_fluid_unit<FluidPump>("reservoir");
  bind_fluid_unit<FluidP2x>("plant");
  bind_fluid_path();
}

}  // namespace zelk

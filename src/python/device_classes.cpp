// The classes of the device model with their docstrings. All of them stand before the first function is bound:
// signatures then name Python classes.

#include "engine/grid/device_classes.hpp"

#include "engine/devices/measurements.hpp"
#include "python/bind.hpp"

namespace zelk {

namespace {

// Registers one class with its docstring and leaves methods and attributes to later binding code.
// The first template argument is the class itself, the next its direct base, or nothing where it
// has none. pybind11 looks the base up while it registers the class and throws if it isn't there
// yet, so the call for a base has to run before the calls for its subclasses. That rule limits how
// the lines and functions below can be reordered.
template <typename Device, typename... Base>
void declare(py::module_& m, const char* name, const char* doc) {
  // The binding object is a temporary that goes at the end of the statement; the Python class
  // lives on as an attribute of the module. `py::module_local()` keeps the registration within
  // this extension, so that another extension in the same process can bind the same C++ type
  // without a clash.
  DeviceClass<Device, Base...>(m, name, py::module_local(), doc);
}

/// A class that devices hold by value.
template <typename Value>
void declare_value(py::module_& m, const char* name, const char* doc) {
  // No holder is named, so pybind11 takes its default, `std::unique_ptr`. Python then owns the
  // objects that it constructs itself, while a member inside a device can be handed out as a plain
  // reference that stays the device's.
  py::class_<Value>(m, name, py::module_local(), doc);
}

// These come first because the other functions take bases from here. EditableDevice has no base
// itself and opens the list; the rest hang below it, ControllableBranchParent for example through
// BranchParent and PhysicalDevice.
void declare_bases(py::module_& m) {
  declare<EditableDevice>(m, "EditableDevice", "Base of everything with an identity: an idtag, a name and a code.");
  declare<PhysicalDevice, EditableDevice>(m, "PhysicalDevice",
                                          "Base of the equipment, and of the buses and places that it stands at.");
  declare<PointerDeviceParent, EditableDevice>(m, "PointerDeviceParent", "Base of the records that point at a device.");
  // A raw string takes its line breaks and spaces into `__doc__` as they stand, which is why the
  // continued lines start at the margin. On `cost`: at 1000 per MWh, an overload of 5 MW for an
  // hour adds 5000 to the objective, so a linear optimal power flow accepts it once the redispatch
  // that avoids it would cost more.
  declare<BranchParent, PhysicalDevice>(m, "BranchParent", R"(Base of the equipment between two buses.

Ratings are in MVA; 9999 stands for no limit. Where `monitor_loading` is false no study keeps to them: so it is with the
branches of a MATPOWER file that have none there, also once they get a `rate`. `cost` is what a MWh beyond the rating
costs: a linear optimal power flow overloads a branch where that is cheaper. Which branches fail in a study is up to the
grid's contingency groups: `contingency_enabled` is only stored, as are `design_rate` and the data on reliability and
investment.)");
  // Of the branches below, Transformer2W derives from this class and Winding gets it through
  // Transformer2W. Vsc, Upfc and the lines hang on BranchParent directly, so an `isinstance` test
  // for this class leaves them out.
  declare<ControllableBranchParent, BranchParent>(m, "ControllableBranchParent", R"(Base of the branches behind a tap.

Impedances and admittances are those of the whole branch, per unit on the grid's `Sbase` and the buses' nominal
voltages. Tap magnitudes are per unit, phase shifts in rad.)");
  declare<InjectionParent, PhysicalDevice>(m, "InjectionParent", "Base of the devices on one bus.");
  declare<LoadParent, InjectionParent>(m, "LoadParent", "Base of the devices with a given power, in MW and MVAr.");
  // The power of an admittance goes with the square of the voltage: a B of 10 MVAr gives 10 *
  // 0.95**2 = 9.025 MVAr at 0.95 per unit.
  declare<ShuntParent, InjectionParent>(m, "ShuntParent", R"(Base of the devices that are an admittance to ground.

Admittances are in MW and MVAr at a voltage of 1 per unit. A capacitor has a positive B.)");
}

// Has to run before `declare_buses`, because Substation derives from GenericAreaGroup. The groups
// that aren't places, such as BranchGroup and ContingencyGroup, derive from EditableDevice
// directly and therefore don't pass as a GenericAreaGroup.
void declare_groups(py::module_& m) {
  declare<GenericAreaGroup, EditableDevice>(m, "GenericAreaGroup",
                                            "Base of the places and areas that equipment is in.");
  declare<Area, GenericAreaGroup>(m, "Area", "Control area, with the spinning reserve that it asks for.");
  declare<Zone, GenericAreaGroup>(m, "Zone", "Part of an area.");
  declare<Country, GenericAreaGroup>(m, "Country", "Country that equipment stands in.");
  declare<Community, GenericAreaGroup>(m, "Community", "Part of a country that equipment stands in.");
  declare<Region, GenericAreaGroup>(m, "Region", "Part of a community that equipment stands in.");
  declare<Municipality, GenericAreaGroup>(m, "Municipality", "Municipality that equipment stands in.");
  declare<Facility, GenericAreaGroup>(m, "Facility", "Site that several injections belong to, a power plant for one.");
  declare<BranchGroup, EditableDevice>(m, "BranchGroup",
                                       "Branches that belong together, as the segments of a line do.");
  declare<ModellingAuthority, EditableDevice>(m, "ModellingAuthority", "The body that maintains a part of the model.");
  declare<MarketUnit, EditableDevice>(m, "MarketUnit", "Trading unit that generators belong to with a share.");
  declare<Owner, EditableDevice>(m, "Owner", "Owner of equipment.");
  declare<InterAggregationInfo, EditableDevice>(
      m, "InterAggregationInfo", "Where generation may go up and where down when power is redispatched between areas.");

  declare<ContingencyGroup, EditableDevice>(m, "ContingencyGroup", "An outage: events that happen together.");
  declare<Contingency, EditableDevice>(m, "Contingency", R"(One event on one device; `prop` says what `value` means.

The device is named by its `get_idtag()`. Add the event to the grid, and its group too.

The outage of a converter link's DC cable needs its converters in the same group: the cable alone leaves converters that
can't hold their grid.)");
  declare<RemedialActionGroup, EditableDevice>(m, "RemedialActionGroup",
                                               "Corrective changes that are made together. No study makes them.");
  declare<RemedialAction, EditableDevice>(m, "RemedialAction",
                                          R"(One corrective change on one device; `prop` says what `value` means.

No study makes it: `NumericalCircuit.set_remedial_actions_status` does.)");
  declare<InvestmentGroup, EditableDevice>(m, "InvestmentGroup", "Investments that are made together or not at all.");
  declare<Investment, EditableDevice>(m, "Investment", "One device that may be put into service, and what that costs.");

  declare<Fuel, EditableDevice>(m, "Fuel", "Fuel that generators burn.");
  declare<EmissionGas, EditableDevice>(m, "EmissionGas", "Gas that generators emit.");
  declare<Technology, EditableDevice>(m, "Technology", "Technology of generators, wind power for one.");
  // Association and Associations have no base and so no idtag, name or code of their own. They
  // still go through `declare` and DeviceClass, unlike the value classes WireInTower, TapChanger
  // and GeneratorQCurve.
  declare<Association>(m, "Association", "A fuel, technology or emission gas, and its share or rate at a device.");
  declare<Associations>(m, "Associations", "The associations of a device with one kind of record, by idtag.");
}

void declare_buses(py::module_& m) {
  // A substation is a place and a container at once: its base is GenericAreaGroup, while
  // VoltageLevel, Bus and BusBar are PhysicalDevice.
  declare<Substation, GenericAreaGroup>(m, "Substation", "Site of buses and bars, with its place and its weather.");
  declare<VoltageLevel, PhysicalDevice>(m, "VoltageLevel",
                                        "The part of a substation that has one nominal voltage, `Vnom` in kV.");
  declare<VoltageLevelTemplate, EditableDevice>(m, "VoltageLevelTemplate",
                                                "Catalogue entry for new voltage levels. It is only stored.");
  // With `Vnom` = 110 kV, a voltage of 1.02 per unit is 112.2 kV. Changing `Vnom` therefore
  // changes what the per-unit values on the bus mean in kV.
  declare<Bus, PhysicalDevice>(m, "Bus", R"(Node of the grid: branches join two of them, injections sit on one.

`Vnom` is in kV. The other voltages are per unit of it, and all angles are in rad. The fault impedance is only stored.)");
  declare<BusBar, PhysicalDevice>(m, "BusBar", "Physical bar of a substation. It has no electrical data.");
}

// No class here is a base of another, so the lines can change places. They need EditableDevice
// from `declare_bases`, except the two value classes, which have no base.
void declare_catalogue(py::module_& m) {
  declare<Wire, EditableDevice>(m, "Wire", "Data sheet of a conductor. It is only stored: no study reads it.");
  declare_value<WireInTower>(m, "WireInTower", "A conductor and its place in a tower.");
  declare<OverheadLineType, EditableDevice>(
      m, "OverheadLineType", "Conductors of a tower. It is only stored: the impedances of a line have to be given.");
  declare<SequenceLineType, EditableDevice>(m, "SequenceLineType", R"(Catalogue type of a line, by its sequence values.

R and X are in Ω/km and B in µS/km. Naming the type on a line changes nothing there: `get_values` gives what belongs on
a line of some length, per unit and in MVA.)");
  declare<UndergroundLineType, EditableDevice>(m, "UndergroundLineType", R"(Catalogue type of a cable.

R and X are in Ω/km and B in µS/km. Naming the type on a line changes nothing there: `get_values` gives what belongs on
a line of some length, per unit and in MVA.)");
  declare_value<TapChanger>(m, "TapChanger",
                            R"(Positions of a tap changer, with the tap magnitude and phase shift of each.

Magnitudes are per unit, phase shifts in rad. It is only stored: studies take `tap_module` and `tap_phase` of the
transformer.)");
  declare<TransformerType, EditableDevice>(m, "TransformerType", R"(Catalogue type of a transformer: its nameplate.

Naming the type on a transformer changes nothing there. `Transformer2W` tells how impedances follow from a nameplate.)");
}

void declare_branches(py::module_& m) {
  declare<LineLocation, EditableDevice>(m, "LineLocation", "One point of a route.");
  declare<LineLocations, EditableDevice>(m, "LineLocations", "A route: its points in their order.");
  // An example for the formulas: at 110 kV and 100 MVA, `Zbase` is 110**2 / 100 = 121 Ω. A line of
  // 10 km with 0.12 Ω/km has R = 1.2 / 121 ≈ 0.0099, and with 3 µS/km it has B = 1e-6 * 3 * 10 *
  // 121 = 0.00363. An impedance is divided by `Zbase`, an admittance multiplied with it.
  declare<Line, BranchParent>(m, "Line", R"(AC line or cable.

R, X and B are those of the whole line, both ends together, per unit on the grid's `Sbase` and the buses' nominal
voltage. With `Zbase = Vnom**2 / Sbase` (kV, MVA), `R = ohm_per_km * km / Zbase` and `B = 1e-6 * uS_per_km * km * Zbase`.
The rating is in MVA. Without `R0` and `X0` the phases of a three-phase power flow don't influence each other. Lines count
as transposed there: on a feeder that isn't, the voltages of the phases may differ by some per cent.

`length`, the fault data and the line types are only stored. `UndergroundLineType.get_values` and
`SequenceLineType.get_values` compute R, X, B and the rating from them.)");
  // The same base serves here: 0.5 Ω between DC buses of 200 kV on 100 MVA is 0.5 / (200**2 / 100)
  // = 0.00125 per unit. A small but real R keeps the line a branch with a flow of its own, where 0
  // would merge its buses.
  declare<DcLine, BranchParent>(m, "DcLine", R"(Line between two DC buses.

R is that of the whole line, per unit on the grid's `Sbase` and the buses' nominal voltage. Without it studies take the line
for a closed switch: they tell no flow, and the rating doesn't count. The rating is in MW. `length` and the fault data are
only stored.)");
  // In the mode `type_0_free`, a `Pset` of 100 MW and an `angle_droop` of 5 make 120 MW at an
  // angle of 4 degrees. The droop counts in degrees, although the angles of buses are in rad.
  declare<HvdcLine, BranchParent>(m, "HvdcLine", R"(Transfer of a controlled power between two AC buses.

The line sends `Pset` MW from `bus_from` to `bus_to`, and in the mode `type_0_free` `angle_droop` MW more for each degree
between the buses. Optimal power flows choose the power themselves, unless `dispatchable` is false. `Vset_f` and `Vset_t` are
the voltages that its ends hold at the two buses, per unit. `length`, `loss_factor`, `dc_link_voltage` and the firing angles
are only stored.)");
  declare<SeriesReactance, BranchParent>(m, "SeriesReactance", R"(Series impedance between two buses.

R and X are per unit on the grid's `Sbase` and the buses' nominal voltage, the rating is in MVA. The fault data are only
stored.)");
  // The substitute hardly disturbs a result: 100 MW through an X of 1e-4 on a base of 100 MVA
  // turns the angle by about 1 * 1e-4 rad. Yet it keeps two buses apart, so that a flow between
  // them exists.
  declare<Switch, BranchParent>(m, "Switch", R"(Switch between two buses: closed (`active`), it makes one bus of them.

Then studies tell no flow through it, and its rating doesn't count. Where these matter, put a `SeriesReactance` with an X of
1e-4 in its place. The switch's own impedance is only stored.)");
  // Nameplate example: Sn = 40 MVA, Sbase = 100 MVA, Pcu = 200 kW and Vsc = 10 % give R = 0.2 / 40
  // * 100 / 40 = 0.0125 and X = sqrt(0.25**2 - 0.0125**2) ≈ 0.2497. A vector group counts the lag
  // in steps of 30°: 7 is 210°, the 30° of star and delta plus a `tap_phase` of π, and 11 is 330°,
  // a lead of 30°, which swapped ends give. The block after `::` is literal text in
  // reStructuredText and needs its indentation.
  declare<Transformer2W, ControllableBranchParent>(m, "Transformer2W", R"(Transformer with two windings.

R, X, G and B are per unit on the grid's `Sbase`, tap angles in rad, the rating in MVA. The rated voltages `HV` and `LV`
(kV) give the taps that follow from the buses' nominal voltages. Where these are equal, `HV` belongs to the to end.

Three-phase power flows alone know the connections of the windings. Between a star and a delta the to end lags by 30°: from
the high-voltage bus to the low-voltage one that is the vector group 1. For 7 give a `tap_phase` of π, for 11 let the
transformer begin at the low-voltage bus, for 5 do both.

The rest of the nameplate and the type are only stored. With Sn in MVA, losses in kW, I0 and Vsc in percent, these are the
values that belong to it::

    R = Pcu / 1000 / Sn * Sbase / Sn          X = sqrt((Vsc / 100 * Sbase / Sn)**2 - R**2)
    G = Pfe / 1000 / Sbase                    B = -sqrt((I0 / 100 * Sn / Sbase)**2 - G**2))");
  // Needs Transformer2W registered just before. Through that base a winding also passes as a
  // two-winding transformer and as a branch.
  declare<Winding, Transformer2W>(m, "Winding",
                                  R"(One leg of a transformer with several windings, from its bus to the star bus.

Its values are those of a `Transformer2W`, where `HV` always belongs to its bus. `TransformerNW.recalculate_windings_from_definition` computes R, X, G and B from
its nameplate, `Transformer3W.recompute` R and X from that of the whole transformer.)");
  // Not a BranchParent, as it has more than two ends: ratings and flows belong to its windings.
  // The order of assignments matters: setting `x12` after the `G` of a winding puts that G back to
  // 0. So give rated voltages and impedances first, or the nameplate followed by `recompute`, and
  // the iron losses at the end.
  declare<Transformer3W, PhysicalDevice>(m, "Transformer3W",
                                         R"(Transformer with three windings that meet at a star bus, `bus0`.

The windings are what studies see. Their impedances follow from those between two of them (`r12`, `x12` and so on, per
unit on the grid's `Sbase`), as long as one of these isn't 0. Their taps follow from the rated voltages `V1`, `V2` and `V3`
(kV) and the buses' nominal voltages: give them, as 10 kV fits few buses. The star bus always gets 1 kV. The nameplate
(`Pcu12`, `Vsc12` and so on) is only stored until `recompute` turns it into impedances.

Iron losses are the `G` of a winding. Set it last: each impedance and rating between two windings sets it to 0. Whoever
deletes the transformer deletes its windings and its star bus, too: they stay in the grid.)");
  declare<TransformerNW, PhysicalDevice>(m, "TransformerNW",
                                         R"(Transformer with any number of windings that meet at a star bus, `bus0`.

The windings are what studies see. `recalculate_windings_from_definition` computes their impedances from their nameplates;
where there is none, a winding keeps what it has.)");
  declare<Upfc, BranchParent>(m, "Upfc", R"(Unified power-flow controller.

Impedances are per unit on the grid's `Sbase`. Studies take it for its series impedance: the shunt side and the set points
are only stored.)");
  // Loss example: `alpha1` = 0.001, `alpha2` = 0.002 and `alpha3` = 0.004 at I = 0.5 give 0.001 +
  // 0.001 + 0.001 = 0.003 per unit, or 0.3 MW on 100 MVA. At I = 1 the loss is just the sum of the
  // three, which is 0.215 for the defaults.
  declare<Vsc, BranchParent>(m, "Vsc", R"(Voltage-source converter, from its DC bus to its AC bus.

Two controls say what it does in a power flow; `ConverterControlType` names what each of them holds, and the unit. Optimal
power flows choose the power themselves, within the rating. A power flow keeps to it only with the option `limit_i_vsc`.

With the AC current I the losses are `alpha1 + alpha2 * I + alpha3 * I**2`, all per unit on the grid's `Sbase`. Give them: the
defaults are those of a poor converter, which loses 21.5 % at I = 1.)");
}

// Generator has to stand before Battery, and LoadParent, ShuntParent and InjectionParent come from
// `declare_bases`. The other lines don't depend on each other.
void declare_injections(py::module_& m) {
  // With P = 10, Ir = 5 and G = 2 the load draws 10 + 4.75 + 1.805 = 16.555 MW at 0.95 per unit.
  // With Q = 4, Ii = 1 and B = 2 it draws 4 - 0.95 - 1.805 = 1.245 MVAr: positive `Ii` and `B`
  // lower the reactive demand, so an inductive part is negative.
  declare<Load, LoadParent>(m, "Load",
                            R"(Consumer: a constant power, a constant current and a constant admittance side by side.

All are in MW and MVAr, currents and admittances at a voltage of 1 per unit: at the voltage V the load draws
`P + Ir V + G V**2` MW and `Q - Ii V - B V**2` MVAr. P1, P2, P3 and their fellows are the shares of the phases A, B and C,
which three-phase power flows alone read; where all are 0, each phase has a third of the whole. All other studies need the
whole: without `P` the load is none to them.)");
  // Shares LoadParent with Load, but its sign is the opposite: a `P` of 5 feeds in 5 MW here and
  // draws 5 MW there. Code that adds up the power of LoadParent objects has to tell the classes
  // apart.
  declare<StaticGenerator, LoadParent>(m, "StaticGenerator",
                                       "Generation of a given power: it feeds in `P` MW and `Q` MVAr.");
  // `Va` is in degrees, while the angles of a Bus are in rad: 30 here corresponds to about 0.5236
  // there.
  declare<ExternalGrid, LoadParent>(m, "ExternalGrid", R"(Equivalent of a neighbouring grid.

It feeds in `P` and `Q` in the mode `PQ`, holds the voltage `Vm` (per unit) in `PV`, and also the angle `Va` (degrees) in
`VD`. Optimal power flows take `P` as given in every mode: add a `Generator` where power can be bought.)");
  declare<CurrentInjection, InjectionParent>(
      m, "CurrentInjection", "Constant current: at a voltage of 1 per unit it feeds in `Ir` MW and draws `Ii` MVAr.");
  declare<Shunt, ShuntParent>(m, "Shunt", "Capacitor, reactor or another fixed admittance.");
  // The step lists are cumulative. With `b_steps` of 5, 10 and 15, `step` = 2 means 10 MVAr, not 5
  // + 10. The default 1e-20 marks `G` and `B` as not given; by that rule an explicit 0 counts as
  // given and takes the place of `step`.
  declare<ControllableShunt, ShuntParent>(m, "ControllableShunt",
                                          R"(Shunt that is switched in steps to hold the voltage of a bus.

Admittances are in MW and MVAr at a voltage of 1 per unit. `g_steps` and `b_steps` hold the whole admittance with 1, 2
and more steps switched in; `step` says how many are, 0 that the bank is off. Where `G` or `B` is given, that is, not at its
default of 1e-20, these two say the admittance in place of `step`.

In the mode `Discrete` the bank begins there, and a power flow switches it step by step until the voltage of its bus lies
between `Vmin` and `Vmax`, or as near to their middle as steps lead. The first step stays in.)");
  // Example: between the points (0, -40, 40) and (100, -20, 30), a machine at 50 MW has the limits
  // -30 and 35 MVAr. At 150 MW the last point holds, with -20 and 30.
  declare_value<GeneratorQCurve>(m, "GeneratorQCurve", R"(Limits of a machine's reactive power by its active power.

Each point is P (MW), Qmin and Qmax (MVAr). Limits are linear between the points and constant beyond them.)");
  // Cost example: `Cost0` = 100, `cost` = 50 and `Cost2` = 0.01 make an hour at 200 MW cost 100 +
  // 10000 + 400 = 10500, or 10100 where the quadratic part is left out.
  declare<Generator, InjectionParent>(m, "Generator",
                                      R"(Machine that can be dispatched and can hold the voltage of a bus.

What it feeds in is positive. An hour at P MW costs `Cost0 + cost * P + Cost2 * P**2`; linear optimal power flows leave
`Cost2` out without the option `quadratic_costs`. In the mode `QVDroop` the machine gives `k_droop * Qmax` MVAr for each per
unit that its bus is more than `dead_band` (per unit) below `Vset`.)");
  // Deriving from Generator makes a battery pass wherever Python code tests for a Generator. The
  // default start is 0.8 * 9999 = 7999.2 MWh of free energy, so a study of storage needs a real
  // `Enom` and initial state of charge.
  declare<Battery, Generator>(m, "Battery", R"(Generator that stores energy: it charges where P is negative.

Linear optimal power flows decide when it does; in all other studies it has its `P`. The energy that it begins with is free
and needn't be there at the end: by default that is 80 % of 9999 MWh. Expansion planning takes a battery as built, and
its `Cost2` and `shutdown_cost` count nowhere.)");
}

void declare_fluid_devices(py::module_& m) {
  declare<FluidNode, PhysicalDevice>(m, "FluidNode", R"(Reservoir or junction.

Levels are in hm³, flows in m³/s, states of charge are fractions of `max_level`. Archives alone bring nodes, paths and their
units into a grid.)");
  // The flow in a path thus follows from the machines at its ends. A pump at the end of a natural
  // river would claim the river's flow as lifted fluid, hence the separate node.
  declare<FluidPath, PhysicalDevice>(m, "FluidPath", R"(River or channel from one node to another. Flows are in m³/s.

It carries what the pumps of its target lift, if that has any, and what the turbines of its source let through, if that has
any. A natural river therefore ends at a node without pumps: give these a node of their own.)");
  // Stands before the turbine, the pump and the power-to-X unit, which take it as their base.
  declare<FluidInjectionTemplate, PhysicalDevice>(
      m, "FluidInjectionTemplate",
      "Base of the units between a fluid node and the generator on their electrical side.");
  declare<FluidTurbine, FluidInjectionTemplate>(m, "FluidTurbine", R"(Turbine: fluid drives its generator.

What leaves its node through paths runs through the node's turbines: where no path begins, they stand still.)");
  declare<FluidPump, FluidInjectionTemplate>(m, "FluidPump", R"(Pump: its generator draws power and lifts fluid.

What reaches its node through paths is lifted by the node's pumps: where no path ends, they stand still.)");
  declare<FluidP2x, FluidInjectionTemplate>(m, "FluidP2x", "Power to X: its generator draws power and makes fluid.");
}

void declare_measurements(py::module_& m) {
  // Its base PointerDeviceParent comes from `declare_bases`. The subclasses below differ by their
  // class alone in what they say was measured, so the class of an object decides how its value has
  // to be read.
  declare<MeasurementTemplate, PointerDeviceParent>(
      m, "MeasurementTemplate",
      "Base of the measurements: what was measured at a device, and its standard deviation. No study reads them.");
  using Base = MeasurementTemplate;
  declare<PiMeasurement, Base>(m, "PiMeasurement", "Active power that is injected at a bus, in MW.");
  declare<QiMeasurement, Base>(m, "QiMeasurement", "Reactive power that is injected at a bus, in MVAr.");
  declare<PgMeasurement, Base>(m, "PgMeasurement", "Active power of a generator, in MW.");
  declare<QgMeasurement, Base>(m, "QgMeasurement", "Reactive power of a generator, in MVAr.");
  // Power counts as positive into the branch at both ends. A branch that takes in 50 MW at its
  // from end and delivers 49 MW at its to end reads 50 and -49; the sum of 1 MW is its loss.
  declare<PfMeasurement, Base>(m, "PfMeasurement", "Active power into a branch at its from end, in MW.");
  declare<QfMeasurement, Base>(m, "QfMeasurement", "Reactive power into a branch at its from end, in MVAr.");
  declare<PtMeasurement, Base>(m, "PtMeasurement", "Active power into a branch at its to end, in MW.");
  declare<QtMeasurement, Base>(m, "QtMeasurement", "Reactive power into a branch at its to end, in MVAr.");
  declare<VmMeasurement, Base>(m, "VmMeasurement", "Voltage magnitude of a bus.");
  declare<VaMeasurement, Base>(m, "VaMeasurement", "Voltage angle of a bus.");
  declare<IfMeasurement, Base>(m, "IfMeasurement", "Current into a branch at its from end.");
  declare<ItMeasurement, Base>(m, "ItMeasurement", "Current into a branch at its to end.");
}

}  // namespace

// Runs before functions are bound, since pybind11 writes a signature when a function is defined
// and falls back to the C++ name for a type that it doesn't know yet. `declare_bases` has to lead
// and `declare_groups` has to precede `declare_buses`; the remaining functions need nothing but
// the bases.
void declare_device_classes(py::module_& m) {
  declare_bases(m);
  declare_groups(m);
  declare_buses(m);
  declare_catalogue(m);
  declare_branches(m);
  declare_injections(m);
  declare_fluid_devices(m);
  declare_measurements(m);
}

}  // namespace zelk

/*
 * Gives Python the dispatchable machines of the device model: the curve of reactive limits, the
 * generator and the battery. The classes have to be declared before this runs; each function
 * fetches its class through `declared` or `declared_value` and adds attributes and a constructor.
 * The attributes of the generator are spread over three helpers that fill the same class object:
 * dispatch and costs, reactive power, machine data. The battery binds its storage data and its own
 * constructor and gets the rest by inheritance from Generator.
 */
#include "engine/devices/generator.hpp"

#include "engine/devices/groups.hpp"
#include "python/bind.hpp"

namespace zelk {

namespace {

// Curves compare by their points, not by identity. `py::is_operator()` makes a comparison with
// another type return NotImplemented, so that Python answers False and raises no TypeError. As
// pybind11 sets `__hash__` to None where a class defines `__eq__` alone, a curve can't be a
// dictionary key or a member of a set.
void bind_generator_q_curve() {
  // Held by its owner alone: generators hand out references to their own curve.
  declared_value<GeneratorQCurve>()
      .def(py::init<>(), "Make a curve without points.")
      .def("get_data", &GeneratorQCurve::get_data, "Get the points: P (MW), Qmin and Qmax (MVAr) of each.")
      .def("get_data_by_type", &GeneratorQCurve::get_data_by_type,
           "Get the points as three lists: P (MW), Qmin and Qmax (MVAr).")
      .def(
          "make_default_q_curve", &GeneratorQCurve::make_default_q_curve, py::arg("Snom"), py::arg("Qmin"),
          py::arg("Qmax"), py::arg("n") = 3,
          "Replace the points by those of a machine with a rating.\n\n:param Snom: Rating (MVA): the limits keep "
          "within it.\n:param Qmin: Lowest reactive power (MVAr).\n:param Qmax: Highest reactive power (MVAr).\n:param "
          "n: Number of points. One alone gives the same limits at every active power.")
      .def("get_q_limits", &GeneratorQCurve::get_q_limits, py::arg("P"),
           "Get Qmin and Qmax (MVAr) at an active power (MW).")
      .def("get_qmax", &GeneratorQCurve::get_qmax, py::arg("P"), "Get Qmax (MVAr) at an active power (MW).")
      .def("get_qmin", &GeneratorQCurve::get_qmin, py::arg("P"), "Get Qmin (MVAr) at an active power (MW).")
      .def("__eq__", &GeneratorQCurve::operator==, py::is_operator(), "Whether two curves have the same points.");
}

/// What an optimal power flow decides on, and what it costs.
void def_dispatch(DeviceClass<Generator>& cls) {
  // For a battery the lower limit is negative: a `Pmin` of -20 lets it charge with up to 20 MW.
  def_copied(cls, "Pmin", &Generator::Pmin,
             "Lowest active power while the unit runs (MW). A battery charges with up to `-Pmin`.");
  def_copied(cls, "Pmax", &Generator::Pmax,
             "Highest active power (MW). Optimal power flows go by it alone: a wind park with `P` and no `Pmax` has "
             "9,999 MW.");
  def_copied(cls, "enabled_dispatch", &Generator::enabled_dispatch,
             "Whether optimal power flows choose the power of the unit. If not, it feeds in `P`, of which a linear one "
             "may shed some.");
  // The method names don't follow the spelling of the attributes: `set_cost2_val` and
  // `set_cost0_val` belong to `Cost2` and `Cost0`. Python code relies on these names, so keep them
  // as they are.
  def_fill(cls, "set_Pmin_val", &Generator::Pmin);
  def_fill(cls, "set_Pmax_val", &Generator::Pmax);
  def_fill(cls, "set_cost2_val", &Generator::Cost2);
  def_fill(cls, "set_cost0_val", &Generator::Cost0);
  def_get_at(cls, "get_Pmin_at", &Generator::Pmin);
  def_get_at(cls, "get_Pmax_at", &Generator::Pmax);
  // `def_readwrite` assigns the converted value to the member and checks nothing else: a negative
  // ramp or a `min_time_up` below 0 is accepted here. On `capex`: an annuity of 87,600 per MW and
  // year is 87,600 / 8760 = 10 per MW and hour, the unit in which it can stand beside hourly
  // costs.
  cls.def_readwrite(
         "cost", &Generator::cost,
         "What a MWh costs that the unit feeds in, and one of `P` that is shed where `enabled_dispatch` is off.")
      .def_readwrite("Cost2", &Generator::Cost2,
                     "An hour at P MW costs `Cost2 * P**2` on top of `cost` and `Cost0`. Linear optimal power flows "
                     "leave that out without `quadratic_costs`.")
      .def_readwrite("Cost0", &Generator::Cost0, "What an hour costs in which the unit runs, whatever its power.")
      .def_readwrite("startup_cost", &Generator::startup_cost, "What a start costs. Unit commitment alone counts it.")
      .def_readwrite("shutdown_cost", &Generator::shutdown_cost, "What a stop costs. Unit commitment alone counts it.")
      .def_readwrite("must_run", &Generator::must_run,
                     "Whether unit commitment keeps the unit running, with `Pmin` at least.")
      .def_readwrite("min_time_up", &Generator::min_time_up,
                     "Least time from a start to the next stop (h, only stored).")
      .def_readwrite("min_time_down", &Generator::min_time_down,
                     "Least time from a stop to the next start (h, only stored).")
      .def_readwrite("ramp_up", &Generator::ramp_up,
                     "Most that the power rises in an hour (MW), where an optimal power flow has `ramp_constraints`.")
      .def_readwrite("ramp_down", &Generator::ramp_down,
                     "Most that the power falls in an hour (MW), where an optimal power flow has `ramp_constraints`.")
      .def_readwrite(
          "capex", &Generator::capex,
          "What a candidate costs per MW and hour that it stands: its yearly annuity per MW / 8760. The highest `Pmax` "
          "of its series counts. Expansion planning alone reads it, and not of batteries.");
}

// Reactive limits have two sources, the pair `qmin_set` and `qmax_set` or the points of `q_curve`;
// `use_reactive_power_curve` picks one. A change to the other source has no effect on the limits
// until the flag is switched.
void def_reactive_power(DeviceClass<Generator>& cls) {
  def_series(cls, "control_bus", &Generator::control_bus,
             "Bus whose voltage the unit holds at `Vset`. None: the one that it stands at.");
  def_series(cls, "Q", &Generator::Q, "Reactive power that the unit feeds in where it holds no voltage (MVAr).");
  def_series(cls, "power_factor", &Generator::power_factor, "Power factor (only stored): `Q` counts.");
  def_copied(cls, "qmin_set", &Generator::qmin_set,
             "Lowest reactive power that the unit can feed in (MVAr). Power flows keep to it with `control_q`.");
  def_copied(cls, "qmax_set", &Generator::qmax_set,
             "Highest reactive power that the unit can feed in (MVAr). Power flows keep to it with `control_q`.");
  def_fill(cls, "set_qmin_set_val", &Generator::qmin_set);
  def_fill(cls, "set_qmax_set_val", &Generator::qmax_set);
  def_fill(cls, "set_vset_val", &Generator::Vset);
  // `Pf` and `power_factor` name the same member. Reading `q_curve` gives a reference into the
  // generator, so changing the points there changes the unit, while assigning a curve copies it.
  // Droop example: `k_droop` = 20, an upper limit of 50 MVAr, `dead_band` = 0.01 and a voltage
  // 0.03 below `Vset` give 20 * 50 * 0.02 = 20 MVAr. `is_controlled` reads False for a unit with a
  // droop, so writing the value back turns its mode into `Q` and loses the droop.
  cls.def_readwrite("Pf", &Generator::power_factor, "Alias for power_factor.")
      .def_readwrite("Vset", &Generator::Vset, "Voltage that the unit holds (pu).")
      .def_readwrite("control_mode", &Generator::control_mode,
                     "Whether the unit feeds in `Q`, holds a voltage, or follows it by a droop.")
      .def_readwrite("k_droop", &Generator::k_droop,
                     "With a droop, the reactive power that the unit feeds in for each per unit of voltage below the "
                     "dead band, as a multiple of its upper limit.")
      .def_readwrite("dead_band", &Generator::dead_band,
                     "Difference from `Vset` up to which a droop gives no reactive power (pu).")
      .def_readwrite("use_reactive_power_curve", &Generator::use_reactive_power_curve,
                     "Whether `q_curve` has the reactive limits, in place of `qmin_set` and `qmax_set`.")
      .def_readwrite("custom_q_points", &Generator::custom_q_points,
                     "Whether the points of `q_curve` were given (only stored).")
      .def_readwrite("q_curve", &Generator::q_curve, "Reactive limits by active power.")
      .def_property("is_controlled", &Generator::is_controlled, &Generator::set_is_controlled,
                    "Whether the unit holds a voltage, that is, has the control mode `V`. False sets the mode `Q`.");
}

/// The machine itself. No study reads its impedances.
void def_machine(DeviceClass<Generator>& cls) {
  // These impedances are on the unit's own `Sbase`, not the grid's: 0.2 on 50 MVA would be 0.4 on
  // 100 MVA. `Snom` is the exception among the stored data, as the distributed slack weighs units
  // by it: ratings of 100 and 300 MVA share an imbalance of 40 MW as 10 and 30.
  cls.def_readwrite("R1", &Generator::R1, "Positive-sequence resistance (pu, only stored).")
      .def_readwrite("X1", &Generator::X1, "Positive-sequence reactance (pu, only stored).")
      .def_readwrite("R0", &Generator::R0, "Zero-sequence resistance (pu, only stored).")
      .def_readwrite("X0", &Generator::X0, "Zero-sequence reactance (pu, only stored).")
      .def_readwrite("R2", &Generator::R2, "Negative-sequence resistance (pu, only stored).")
      .def_readwrite("X2", &Generator::X2, "Negative-sequence reactance (pu, only stored).")
      .def_readwrite("rs", &Generator::rs, "Stator resistance of an induction machine (only stored).")
      .def_readwrite("xs", &Generator::xs, "Stator reactance of an induction machine (only stored).")
      .def_readwrite("xm", &Generator::xm, "Magnetising reactance of an induction machine (only stored).")
      .def_readwrite("rr", &Generator::rr, "Rotor resistance of an induction machine (only stored).")
      .def_readwrite("xr", &Generator::xr, "Rotor reactance of an induction machine (only stored).")
      .def_readwrite("freq", &Generator::freq, "Rated frequency (Hz, only stored).")
      .def_readwrite("is_static_generator", &Generator::is_static_generator,
                     "Whether the unit has no rotating machine (only stored).")
      .def_readwrite("Snom", &Generator::Snom,
                     "Rating (MVA). With `distributed_slack` units balance the grid in proportion to it.")
      .def_readwrite("Sbase", &Generator::Sbase, "Base of the unit's impedances (MVA, only stored).");
}

// The helpers take `cls` by reference and add to one Python class. Their order is free as long as
// no two of them bind the same name, because a later property would replace the earlier one.
void bind_generator() {
  using Args = GeneratorArgs;
  auto cls = declared<Generator>();
  def_series(cls, "P", &Generator::P,
             "Active power that the unit feeds in (MW). Optimal power flows choose another one where "
             "`enabled_dispatch` is set.");
  def_get_at(cls, "get_P_at", &Generator::P);
  def_dispatch(cls);
  def_reactive_power(cls);
  def_machine(cls);
  def_series(cls, "srap_enabled", &Generator::srap_enabled,
             "Whether the special remedial action scheme (SRAP) may lower the power of the unit where an outage "
             "overloads a branch.");
  def_series(cls, "market_unit_share", &Generator::market_unit_share,
             "Share that the market unit has in the generator (0-1, only stored).");
  cls.def_readwrite("market_unit", &Generator::market_unit,
                    "Market unit that the generator belongs to (only stored), or None.")
      .def_readwrite("tpe", &Generator::tpe,
                     "Kind of the unit, such as \"Wind\". Curtailment goes by it where the unit has no `technologies`.")
      .def_readwrite("emissions", &Generator::emissions, "Gases that the unit emits, and how much of each per MWh.")
      .def_readwrite("fuels", &Generator::fuels, "Fuels that the unit burns, and how much of each per MWh.");
  // Parameter names are part of the Python interface and differ in places from the attributes:
  // `vset` goes with `Vset`, `Qmin` with `qmin_set`, `Cost` with `cost` and `r1` with `R1`. The
  // second argument of `OPTIONAL` names the attribute there; for `q_points`, which isn't an
  // attribute, it is a sentence of its own. Some attributes, such as `control_bus`, `emissions`
  // and `fuels`, aren't parameters and are set on the finished object.
  def_init(
      cls, "Constructor for Generator.", REQUIRED(nt), OPTIONAL(bus), OPTIONAL(name), OPTIONAL(idtag), OPTIONAL(code),
      OPTIONAL(P), OPTIONAL(Q), OPTIONAL(vset, "Vset"), OPTIONAL(is_controlled), OPTIONAL(Qmin, "qmin_set"),
      OPTIONAL(Qmax, "qmax_set"), OPTIONAL(Snom), OPTIONAL(active), OPTIONAL(Pmin), OPTIONAL(Pmax),
      OPTIONAL(Cost, "cost"), OPTIONAL(Cost2), OPTIONAL(Cost0), OPTIONAL(Sbase), OPTIONAL(enabled_dispatch),
      OPTIONAL(mttf), OPTIONAL(mttr),
      OPTIONAL(q_points,
               "Points of `q_curve`: P (MW), Qmin and Qmax (MVAr) of each. Empty: `Qmin` and `Qmax` within `Snom`."),
      OPTIONAL(use_reactive_power_curve), OPTIONAL(r1, "R1"), OPTIONAL(x1, "X1"), OPTIONAL(r0, "R0"),
      OPTIONAL(x0, "X0"), OPTIONAL(r2, "R2"), OPTIONAL(x2, "X2"), OPTIONAL(capex), OPTIONAL(opex),
      OPTIONAL(srap_enabled), OPTIONAL(build_status), OPTIONAL(must_run), OPTIONAL(startup_cost),
      OPTIONAL(shutdown_cost), OPTIONAL(min_time_up), OPTIONAL(min_time_down), OPTIONAL(ramp_up), OPTIONAL(ramp_down),
      OPTIONAL(control_mode), OPTIONAL(k_droop), OPTIONAL(dead_band), OPTIONAL(power_factor), OPTIONAL(rs),
      OPTIONAL(xs), OPTIONAL(xm), OPTIONAL(rr), OPTIONAL(xr), OPTIONAL(freq), OPTIONAL(market_unit),
      OPTIONAL(market_unit_share), OPTIONAL(tpe), OPTIONAL(is_static_generator));
}

// Binds just what a battery has beyond a generator, plus `device_type`. Limits, costs and voltage
// control work on it through the base class that its declaration names, so a new attribute of
// Generator shows up here without a further line.
void bind_battery() {
  using Args = BatteryArgs;
  auto cls = declared<Battery>();
  // States of charge are shares of `Enom`: `soc_0` = 0.8 with 50 MWh is a start at 40 MWh. With
  // efficiencies of 0.9 and 0.95, 10 MWh taken from the grid store 9 MWh and give back 8.55 MWh.
  // `avg_efficiency` is then the mean 0.925 and not the 0.855 of the whole cycle. Setting `soc` on
  // an existing battery doesn't move the start of an optimal power flow; `soc_0` does.
  cls.def_readwrite("device_type", &Battery::device_type, "Kind of the device.")
      .def_readwrite("charge_efficiency", &Battery::charge_efficiency,
                     "Share of the energy that is left after charging (0-1).")
      .def_readwrite("discharge_efficiency", &Battery::discharge_efficiency,
                     "Share of the energy that is left after discharging (0-1).")
      .def_readwrite("max_soc", &Battery::max_soc, "Highest state of charge, as a share of `Enom`.")
      .def_readwrite("min_soc", &Battery::min_soc, "Lowest state of charge, as a share of `Enom`.")
      .def_readwrite("min_soc_charge", &Battery::min_soc_charge,
                     "Lowest state of charge for charging, as a share of `Enom` (only stored).")
      .def_readwrite("charge_per_cycle", &Battery::charge_per_cycle,
                     "Energy that a cycle charges, as a share of `Enom` (only stored).")
      .def_readwrite("discharge_per_cycle", &Battery::discharge_per_cycle,
                     "Energy that a cycle discharges, as a share of `Enom` (only stored).")
      .def_readwrite("Enom", &Battery::Enom, "Energy that the full battery holds (MWh).")
      .def_readwrite("soc_0", &Battery::soc_0,
                     "State of charge that optimal power flows begin with, as a share of `Enom`.")
      .def_readwrite(
          "soc", &Battery::soc,
          "State of charge, as a share of `Enom` (only stored). A constructor takes it for `soc_0` too, with "
          "which optimal power flows begin.")
      .def_readwrite("min_energy", &Battery::min_energy, "Lowest energy (MWh, only stored): studies read `min_soc`.")
      .def_readwrite("energy", &Battery::energy, "Stored energy (MWh, only stored): studies read `soc_0`.")
      .def_property_readonly("avg_efficiency", &Battery::avg_efficiency, "Mean of the two efficiencies (0-1).");
  // The order differs from the generator's: after `P` comes `power_factor` in place of `Q`, which
  // stands near the end with `control_mode`. Arguments beyond `P` are therefore best given by
  // name. `Cost2`, `Cost0`, `must_run` and the costs of starts and stops aren't parameters here,
  // but can be set as attributes afterwards.
  def_init(cls, "Constructor for Battery.", REQUIRED(nt), OPTIONAL(bus), OPTIONAL(name), OPTIONAL(idtag),
           OPTIONAL(code), OPTIONAL(P), OPTIONAL(power_factor), OPTIONAL(vset, "Vset"), OPTIONAL(is_controlled),
           OPTIONAL(Qmin, "qmin_set"), OPTIONAL(Qmax, "qmax_set"), OPTIONAL(Snom), OPTIONAL(Enom), OPTIONAL(Pmin),
           OPTIONAL(Pmax), OPTIONAL(Cost, "cost"), OPTIONAL(active), OPTIONAL(Sbase), OPTIONAL(enabled_dispatch),
           OPTIONAL(mttf), OPTIONAL(mttr), OPTIONAL(charge_efficiency), OPTIONAL(discharge_efficiency),
           OPTIONAL(max_soc), OPTIONAL(min_soc), OPTIONAL(soc), OPTIONAL(charge_per_cycle),
           OPTIONAL(discharge_per_cycle), OPTIONAL(r1, "R1"), OPTIONAL(x1, "X1"), OPTIONAL(r0, "R0"),
           OPTIONAL(x0, "X0"), OPTIONAL(r2, "R2"), OPTIONAL(x2, "X2"), OPTIONAL(capex), OPTIONAL(opex),
           OPTIONAL(srap_enabled), OPTIONAL(build_status), OPTIONAL(Q), OPTIONAL(control_mode));
}

}  // namespace

// Needs the classes from `declare_device_classes`, because it adds to them and creates none. The
// module parameter has no name as nothing here uses it.
void bind_generators(py::module_&) {
  bind_generator_q_curve();
  bind_generator();
  bind_battery();
}

}  // namespace zelk

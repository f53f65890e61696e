#include "engine/devices/generator.hpp"

#include "engine/devices/groups.hpp"
#include "python/bind.hpp"
#include "python/bindings.hpp"

namespace zelk {

namespace {

void bind_generator_q_curve() {
  // Held by its owner alone: generators hand out references to their own curve.
  declared_value<GeneratorQCurve>()
      .def(py::init<>(), "Make a curve without points.")
      .def("get_data", &GeneratorQCurve::get_data, "Retrieve the Q-curve data as a vector of arrays.")
      .def("get_data_by_type", &GeneratorQCurve::get_data_by_type,
           "Retrieve Q-curve data as separate vectors for P, Qmin, and Qmax.")
      .def("make_default_q_curve", &GeneratorQCurve::make_default_q_curve, py::arg("Snom"), py::arg("Qmin"),
           py::arg("Qmax"), py::arg("n") = 3, "Generate a default Q-curve based on the given parameters.")
      .def("get_q_limits", &GeneratorQCurve::get_q_limits, py::arg("P"),
           "Get the Qmin and Qmax limits for a given P value.")
      .def("get_qmax", &GeneratorQCurve::get_qmax, py::arg("P"), "Get the Qmax value for a given P.")
      .def("get_qmin", &GeneratorQCurve::get_qmin, py::arg("P"), "Get the Qmin value for a given P.")
      .def("__eq__", &GeneratorQCurve::operator==, py::is_operator(), "Compare two Q-curves for equality.");
}

void bind_generator() {
  auto cls = declared<Generator>();
  def_init(
      cls, "Constructor for Generator.", required(&GeneratorArgs::nt, "nt", "Number of simulation timesteps."),
      optional(&GeneratorArgs::bus, "bus", "Pointer to the connected AC bus (may be *None*)."),
      optional(&GeneratorArgs::name, "name", "Human-readable generator name."),
      optional(&GeneratorArgs::idtag, "idtag", "Stable unique identifier tag."),
      optional(&GeneratorArgs::code, "code", "Engineering code or label."),
      optional(&GeneratorArgs::P, "P", "Initial active-power set-point **P** (MW)."),
      optional(&GeneratorArgs::Q, "Q", "Initial reactive-power set-point **Q** (MVAr)."),
      optional(&GeneratorArgs::vset, "vset", "Voltage set-point at the terminal bus (pu)."),
      optional(&GeneratorArgs::is_controlled, "is_controlled", "If *true*, generator controls voltage/reactive power."),
      optional(&GeneratorArgs::Qmin, "Qmin", "Reactive-power capability limits (MVAr).", "Qmin/Qmax"),
      optional(&GeneratorArgs::Qmax, "Qmax"),
      optional(&GeneratorArgs::Snom, "Snom", "Apparent-power rating **S<sub>n</sub>** (MVA)."),
      optional(&GeneratorArgs::active, "active", "Whether the unit is in-service in the base case."),
      optional(&GeneratorArgs::Pmin, "Pmin", "Dispatchable active-power limits (MW).", "Pmin/Pmax"),
      optional(&GeneratorArgs::Pmax, "Pmax"),
      optional(&GeneratorArgs::Cost, "Cost", "Linear, quadratic and constant production-cost terms.",
               "Cost/Cost2/Cost0"),
      optional(&GeneratorArgs::Cost2, "Cost2"), optional(&GeneratorArgs::Cost0, "Cost0"),
      optional(&GeneratorArgs::Sbase, "Sbase", "System base power for per-unit calculations (MVA)."),
      optional(&GeneratorArgs::enabled_dispatch, "enabled_dispatch", "Allow optimisation to dispatch this generator."),
      optional(&GeneratorArgs::mttf, "mttf", "Mean time to failure / repair (h).", "mttf/mttr"),
      optional(&GeneratorArgs::mttr, "mttr"), optional(&GeneratorArgs::q_points, "q_points"),
      optional(&GeneratorArgs::use_reactive_power_curve, "use_reactive_power_curve",
               "Use *q_points* instead of quadratic limits."),
      optional(&GeneratorArgs::r1, "r1", "Positive-sequence impedance components (pu).", "r1/x1"),
      optional(&GeneratorArgs::x1, "x1"),
      optional(&GeneratorArgs::r0, "r0", "Zero-sequence impedance components (pu).", "r0/x0"),
      optional(&GeneratorArgs::x0, "x0"),
      optional(&GeneratorArgs::r2, "r2", "Negative-sequence impedance components (pu).", "r2/x2"),
      optional(&GeneratorArgs::x2, "x2"),
      optional(&GeneratorArgs::capex, "capex", "Capital and annual operating expenditure (currency units).",
               "capex/opex"),
      optional(&GeneratorArgs::opex, "opex"),
      optional(&GeneratorArgs::srap_enabled, "srap_enabled", "Include unit in system-restoration or SRAP studies."),
      optional(&GeneratorArgs::build_status, "build_status", "Construction / service status enumeration."),
      optional(&GeneratorArgs::must_run, "must_run", "P >= Pmin constraint. Used in OPF with unit commitment active."),
      optional(&GeneratorArgs::startup_cost, "startup_cost"), optional(&GeneratorArgs::shutdown_cost, "shutdown_cost"),
      optional(&GeneratorArgs::min_time_up, "min_time_up"), optional(&GeneratorArgs::min_time_down, "min_time_down"),
      optional(&GeneratorArgs::ramp_up, "ramp_up"), optional(&GeneratorArgs::ramp_down, "ramp_down"),
      optional(&GeneratorArgs::control_mode, "control_mode", "Reactive control mode enumeration."),
      optional(&GeneratorArgs::k_droop, "k_droop", "QV droop gain."),
      optional(&GeneratorArgs::dead_band, "dead_band", "QV droop dead band."),
      optional(&GeneratorArgs::power_factor, "power_factor", "Initial power factor (*leading* < 1 < *lagging*)."),
      optional(&GeneratorArgs::rs, "rs"), optional(&GeneratorArgs::xs, "xs"), optional(&GeneratorArgs::xm, "xm"),
      optional(&GeneratorArgs::rr, "rr"), optional(&GeneratorArgs::xr, "xr"), optional(&GeneratorArgs::freq, "freq"),
      optional(&GeneratorArgs::market_unit, "market_unit"),
      optional(&GeneratorArgs::market_unit_share, "market_unit_share"), optional(&GeneratorArgs::tpe, "tpe"),
      optional(&GeneratorArgs::is_static_generator, "is_static_generator"));
  def_series(cls, "control_bus", &Generator::control_bus, "Control bus profile.",
             "Set a scalar control bus pointer for the full profile.");
  def_series(cls, "P", &Generator::P, "Active power profile (MW).",
             "Set a scalar active power value for the full profile.");
  def_copied(cls, "Pmin", &Generator::Pmin, "Minimum active power profile (MW).");
  def_copied(cls, "Pmax", &Generator::Pmax, "Maximum active power profile (MW).");
  def_series(cls, "srap_enabled", &Generator::srap_enabled, "SRAP participation profile.",
             "Set a scalar SRAP participation value for the full profile.");
  def_series(cls, "Q", &Generator::Q, "Profile for reactive power.", "Set scalar value for reactive power profile.");
  def_series(cls, "power_factor", &Generator::power_factor, "Power factor profile.");
  def_copied(cls, "qmin_set", &Generator::qmin_set, "Profile for reactive power minimum limit.");
  def_copied(cls, "qmax_set", &Generator::qmax_set, "Profile for reactive power maximum limit.");
  def_copied(cls, "enabled_dispatch", &Generator::enabled_dispatch, "Enable or disable dispatch.");
  def_series(cls, "market_unit_share", &Generator::market_unit_share, "Share of the market unit (0-1).");
  def_fill(cls, "set_Pmin_val", &Generator::Pmin, "Set a scalar minimum active power value for the full profile.");
  def_fill(cls, "set_Pmax_val", &Generator::Pmax, "Set a scalar maximum active power value for the full profile.");
  def_fill(cls, "set_qmin_set_val", &Generator::qmin_set, "Set scalar value for reactive power minimum limit.");
  def_fill(cls, "set_qmax_set_val", &Generator::qmax_set, "Set scalar value for reactive power maximum limit.");
  def_fill(cls, "set_vset_val", &Generator::Vset, "Set scalar value for voltage setpoint profile.");
  def_fill(cls, "set_cost2_val", &Generator::Cost2, "Set scalar value for quadratic cost profile.");
  def_fill(cls, "set_cost0_val", &Generator::Cost0, "Set scalar value for constant cost profile.");
  def_get_at(cls, "get_P_at", &Generator::P, "Get active power at a specific timestep.");
  def_get_at(cls, "get_Pmin_at", &Generator::Pmin, "Get minimum active power at a specific timestep.");
  def_get_at(cls, "get_Pmax_at", &Generator::Pmax, "Get maximum active power at a specific timestep.");
  cls.def_readwrite("Pf", &Generator::power_factor, "Tarnwick-compatible alias for power_factor.")
      .def_readwrite("Vset", &Generator::Vset, "Profile for voltage setpoint.")
      .def_readwrite("Cost2", &Generator::Cost2, "Profile for quadratic cost.")
      .def_readwrite("Cost0", &Generator::Cost0, "Profile for constant cost.")
      .def_readwrite("control_mode", &Generator::control_mode, "Reactive control mode of the generator.")
      .def_readwrite("k_droop", &Generator::k_droop, "QV droop gain.")
      .def_readwrite("dead_band", &Generator::dead_band, "QV droop dead band.")
      .def_readwrite("use_reactive_power_curve", &Generator::use_reactive_power_curve, "Use reactive power curve.")
      .def_readwrite("custom_q_points", &Generator::custom_q_points, "Enable custom reactive power points.")
      .def_readwrite("startup_cost", &Generator::startup_cost, "Generator startup cost.")
      .def_readwrite("shutdown_cost", &Generator::shutdown_cost, "Generator shutdown cost.")
      .def_readwrite("must_run", &Generator::must_run,
                     "P >= Pmin constraint. Used in OPF with unit commitment active..")
      .def_readwrite("min_time_up", &Generator::min_time_up, "Minimum up time.")
      .def_readwrite("min_time_down", &Generator::min_time_down, "Minimum down time.")
      .def_readwrite("ramp_up", &Generator::ramp_up, "Ramp-up rate.")
      .def_readwrite("ramp_down", &Generator::ramp_down, "Ramp-down rate.")
      .def_readwrite("R1", &Generator::R1, "Positive sequence resistance.")
      .def_readwrite("X1", &Generator::X1, "Positive sequence reactance.")
      .def_readwrite("R0", &Generator::R0, "Zero sequence resistance.")
      .def_readwrite("X0", &Generator::X0, "Zero sequence reactance.")
      .def_readwrite("R2", &Generator::R2, "Negative sequence resistance.")
      .def_readwrite("X2", &Generator::X2, "Negative sequence reactance.")
      .def_readwrite("rs", &Generator::rs, "Stator resistance of an induction machine (only stored).")
      .def_readwrite("xs", &Generator::xs, "Stator reactance of an induction machine (only stored).")
      .def_readwrite("xm", &Generator::xm, "Magnetising reactance of an induction machine (only stored).")
      .def_readwrite("rr", &Generator::rr, "Rotor resistance of an induction machine (only stored).")
      .def_readwrite("xr", &Generator::xr, "Rotor reactance of an induction machine (only stored).")
      .def_readwrite("freq", &Generator::freq, "Rated frequency (Hz, only stored).")
      .def_readwrite("market_unit", &Generator::market_unit, "Market unit that the generator belongs to.")
      .def_readwrite("tpe", &Generator::tpe, "Kind of the unit, such as \"Wind\": curtailment goes by it.")
      .def_readwrite("is_static_generator", &Generator::is_static_generator,
                     "Whether the unit has no rotating machine (only stored).")
      .def_readwrite("Snom", &Generator::Snom, "Nominal power in MVA.")
      .def_readwrite("Sbase", &Generator::Sbase, "Base power for per-unit values.")
      .def_readwrite("emissions", &Generator::emissions, "Emissions associated with the generator.")
      .def_readwrite("fuels", &Generator::fuels, "Fuels associated with the generator.")
      .def_readwrite("q_curve", &Generator::q_curve, "Reactive power curve.")
      .def_property("is_controlled", &Generator::is_controlled, &Generator::set_is_controlled,
                    "Legacy compatibility property mapped onto control_mode.");
}

void bind_battery() {
  auto cls = declared<Battery>();
  def_init(
      cls, "Constructor for Battery.", required(&BatteryArgs::nt, "nt", "Number of simulation timesteps."),
      optional(&BatteryArgs::bus, "bus", "Pointer to the connected AC bus (may be *None*)."),
      optional(&BatteryArgs::name, "name", "Human-readable name and identifiers.", "name/idtag/code"),
      optional(&BatteryArgs::idtag, "idtag"), optional(&BatteryArgs::code, "code"),
      optional(&BatteryArgs::P, "P", "Initial active-power set-point (MW), power factor, and voltage set-point (pu).",
               "P/power_factor/vset"),
      optional(&BatteryArgs::power_factor, "power_factor"), optional(&BatteryArgs::vset, "vset"),
      optional(&BatteryArgs::is_controlled, "is_controlled", "If *true*, battery controls voltage/reactive power."),
      optional(&BatteryArgs::Qmin, "Qmin", "Reactive-power capability limits (MVAr).", "Qmin/Qmax"),
      optional(&BatteryArgs::Qmax, "Qmax"),
      optional(&BatteryArgs::Snom, "Snom", "Apparent-power rating (MVA) and nominal energy (MWh).", "Snom/Enom"),
      optional(&BatteryArgs::Enom, "Enom"),
      optional(&BatteryArgs::Pmin, "Pmin", "Dispatchable active-power limits (MW; negative = charge).", "Pmin/Pmax"),
      optional(&BatteryArgs::Pmax, "Pmax"),
      optional(&BatteryArgs::Cost, "Cost", "Linear production/consumption cost coefficient."),
      optional(&BatteryArgs::active, "active", "Whether the battery is in-service in the base case."),
      optional(&BatteryArgs::Sbase, "Sbase", "System base power for per-unit calculations (MVA)."),
      optional(&BatteryArgs::enabled_dispatch, "enabled_dispatch", "Allow optimisation to dispatch the unit."),
      optional(&BatteryArgs::mttf, "mttf", "Mean time to failure / repair (h).", "mttf/mttr"),
      optional(&BatteryArgs::mttr, "mttr"),
      optional(&BatteryArgs::charge_efficiency, "charge_efficiency", "Share of energy left each way (0-1).",
               "charge_efficiency/discharge_efficiency"),
      optional(&BatteryArgs::discharge_efficiency, "discharge_efficiency"),
      optional(&BatteryArgs::max_soc, "max_soc", "Maximum and minimum state-of-charge (0-1).", "max_soc/min_soc"),
      optional(&BatteryArgs::min_soc, "min_soc"), optional(&BatteryArgs::soc, "soc", "Initial state-of-charge (0-1)."),
      optional(&BatteryArgs::charge_per_cycle, "charge_per_cycle",
               "Allowed energy per charge/discharge cycle (pu of Enom).", "charge_per_cycle/discharge_per_cycle"),
      optional(&BatteryArgs::discharge_per_cycle, "discharge_per_cycle"),
      optional(&BatteryArgs::r1, "r1", "Sequence impedances for fault studies (pu).", "r1/x1/r0/x0/r2/x2"),
      optional(&BatteryArgs::x1, "x1"), optional(&BatteryArgs::r0, "r0"), optional(&BatteryArgs::x0, "x0"),
      optional(&BatteryArgs::r2, "r2"), optional(&BatteryArgs::x2, "x2"),
      optional(&BatteryArgs::capex, "capex", "Capital and annual operating expenditure (currency units).",
               "capex/opex"),
      optional(&BatteryArgs::opex, "opex"),
      optional(&BatteryArgs::srap_enabled, "srap_enabled", "Include unit in restoration/SRAP studies."),
      optional(&BatteryArgs::build_status, "build_status", "Construction / service status enumeration."),
      optional(&BatteryArgs::Q, "Q"), optional(&BatteryArgs::control_mode, "control_mode"));
  cls.def_readwrite("device_type", &Battery::device_type, "Device type of the battery.")
      .def_readwrite("charge_efficiency", &Battery::charge_efficiency, "Charging efficiency.")
      .def_readwrite("discharge_efficiency", &Battery::discharge_efficiency, "Discharging efficiency.")
      .def_readwrite("max_soc", &Battery::max_soc, "Maximum state of charge.")
      .def_readwrite("min_soc", &Battery::min_soc, "Minimum state of charge.")
      .def_readwrite("min_soc_charge", &Battery::min_soc_charge, "Minimum state of charge for charging.")
      .def_readwrite("charge_per_cycle", &Battery::charge_per_cycle, "Charge per cycle.")
      .def_readwrite("discharge_per_cycle", &Battery::discharge_per_cycle, "Discharge per cycle.")
      .def_readwrite("Enom", &Battery::Enom, "Nominal energy in MWh.")
      .def_readwrite("soc_0", &Battery::soc_0, "Initial state of charge.")
      .def_readwrite("soc", &Battery::soc, "Current state of charge.")
      .def_readwrite("min_energy", &Battery::min_energy, "Minimum energy in MWh.")
      .def_readwrite("energy", &Battery::energy, "Current energy in MWh.")
      .def_property_readonly("avg_efficiency", &Battery::avg_efficiency, "Average efficiency of the battery.");
}

}  // namespace

void bind_generators() {
  bind_generator_q_curve();
  bind_generator();
  bind_battery();
}

}  // namespace zelk

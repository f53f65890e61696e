#include "engine/devices/dc_line.hpp"

#include "engine/devices/upfc.hpp"
#include "engine/devices/vsc.hpp"
#include "python/bind.hpp"
#include "python/bindings.hpp"

namespace zelk {

namespace {

void bind_dc_line() {
  auto cls = declared<DcLine>();
  def_init(
      cls, "Constructor for DcLine.", required(&DcLineArgs::nt, "nt", "Number of simulation timesteps."),
      optional(&DcLineArgs::name, "name", "Human-readable line name."),
      optional(&DcLineArgs::idtag, "idtag", "Stable unique identifier tag."),
      optional(&DcLineArgs::code, "code", "Engineering code or label."),
      optional(&DcLineArgs::bus_from, "bus_from", "Pointer to the *from* bus."),
      optional(&DcLineArgs::bus_to, "bus_to", "Pointer to the *to* bus."),
      optional(&DcLineArgs::r, "r", "DC resistance **R** (pu)."),
      optional(&DcLineArgs::rate, "rate", "Continuous power rating **P<sub>max</sub>** (MW)."),
      optional(&DcLineArgs::active, "active", "Initial active state profile."),
      optional(&DcLineArgs::tolerance, "tolerance", "Tolerance of the resistance (%)."),
      optional(&DcLineArgs::cost, "cost", "Operating cost per unit energy or time."),
      optional(&DcLineArgs::mttf, "mttf", "Mean time to failure (h)."),
      optional(&DcLineArgs::mttr, "mttr", "Mean time to repair (h)."),
      optional(&DcLineArgs::r_fault, "r_fault", "Fault resistance used in contingency studies (Ω, only stored)."),
      optional(&DcLineArgs::fault_pos, "fault_pos", "Fault position as fraction (0 – 1) of line length."),
      optional(&DcLineArgs::length, "length", "Physical line length (km, only stored)."),
      optional(&DcLineArgs::temp_base, "temp_base", "Reference temperature for resistance (°C)."),
      optional(&DcLineArgs::temp_oper, "temp_oper", "Operating temperature profile (°C)."),
      optional(&DcLineArgs::alpha, "alpha", "Temperature coefficient of resistance (1/°C)."),
      optional(&DcLineArgs::contingency_factor, "contingency_factor", "Multiplicative contingency rating factor."),
      optional(&DcLineArgs::protection_rating_factor, "protection_rating_factor", "Protection-based rating factor."),
      optional(&DcLineArgs::monitor_loading, "monitor_loading", "Enable automatic loading alarms."),
      optional(&DcLineArgs::capex, "capex", "Capital expenditure (currency units)."),
      optional(&DcLineArgs::opex, "opex", "Annual operating expenditure (currency units)."),
      optional(&DcLineArgs::build_status, "build_status", "Construction / service status enumeration."));
  cls.def_readwrite("length", &DcLine::length, "Line length (km, only stored).")
      .def_readwrite("tolerance", &DcLine::tolerance, "Tolerance of the resistance (%).")
      .def_readwrite("r_fault", &DcLine::r_fault, "Fault resistance (Ω, only stored).")
      .def_readwrite("fault_pos", &DcLine::fault_pos, "Fault position as fraction (0 – 1) of line length.")
      .def_readwrite("R", &DcLine::R, "DC resistance **R** (pu).")
      .def("get_r_corrected", &DcLine::get_r_corrected, py::arg("t_idx"),
           "Return temperature-corrected resistance at timestep *t_idx*.")
      .def_readwrite("temp_base", &DcLine::temp_base, "Reference temperature for resistance (°C).");
  def_copied(cls, "temp_oper", &DcLine::temp_oper, "Operating temperature profile (°C).");
  cls.def_readwrite("alpha", &DcLine::alpha, "Temperature coefficient of resistance (1/°C).");
}

void bind_hvdc_line() {
  auto cls = declared<HvdcLine>();
  def_init(
      cls, "Constructor for HvdcLine.", optional(&HvdcLineArgs::nt, "nt", "Number of simulation timesteps."),
      optional(&HvdcLineArgs::bus_from, "bus_from", "Pointer to the *from* AC bus."),
      optional(&HvdcLineArgs::bus_to, "bus_to", "Pointer to the *to* AC bus."),
      optional(&HvdcLineArgs::name, "name", "Human-readable line name."),
      optional(&HvdcLineArgs::idtag, "idtag", "Stable unique identifier tag."),
      optional(&HvdcLineArgs::active, "active", "Initial active state profile."),
      optional(&HvdcLineArgs::code, "code", "Engineering code or label."),
      optional(&HvdcLineArgs::rate, "rate", "Continuous power rating **P<sub>max</sub>** (MW)."),
      optional(&HvdcLineArgs::pset, "pset", "Active-power set-point **P<sub>set</sub>** (MW)."),
      optional(&HvdcLineArgs::r, "r", "DC resistance of the link (Ω)."),
      optional(&HvdcLineArgs::loss_factor, "loss_factor", "Fractional loss factor (0 – 1, only stored)."),
      optional(&HvdcLineArgs::Vset_f, "Vset_f", "DC voltage set-point at the front converter (pu)."),
      optional(&HvdcLineArgs::Vset_t, "Vset_t", "DC voltage set-point at the terminal converter (pu)."),
      optional(&HvdcLineArgs::length, "length", "Physical line length (km, only stored)."),
      optional(&HvdcLineArgs::mttf, "mttf", "Mean time to failure (h)."),
      optional(&HvdcLineArgs::mttr, "mttr", "Mean time to repair (h)."),
      optional(&HvdcLineArgs::overload_cost, "overload_cost", "Penalty cost for overloads (cost units/MW)."),
      optional(&HvdcLineArgs::min_firing_angle_f, "min_firing_angle_f",
               "Minimum firing angle at front converter (deg, only stored)."),
      optional(&HvdcLineArgs::max_firing_angle_f, "max_firing_angle_f",
               "Maximum firing angle at front converter (deg, only stored)."),
      optional(&HvdcLineArgs::min_firing_angle_t, "min_firing_angle_t",
               "Minimum firing angle at terminal converter (deg, only stored)."),
      optional(&HvdcLineArgs::max_firing_angle_t, "max_firing_angle_t",
               "Maximum firing angle at terminal converter (deg, only stored)."),
      optional(&HvdcLineArgs::contingency_factor, "contingency_factor", "Multiplicative contingency rating factor."),
      optional(&HvdcLineArgs::protection_rating_factor, "protection_rating_factor", "Protection-based rating factor."),
      optional(&HvdcLineArgs::control_mode, "control_mode", "HVDC control strategy enumeration."),
      optional(&HvdcLineArgs::dispatchable, "dispatchable", "Whether the link can be redispatched by optimisation."),
      optional(&HvdcLineArgs::angle_droop, "angle_droop", "Angle-droop control coefficient (MW/deg)."),
      optional(&HvdcLineArgs::capex, "capex", "Capital expenditure (currency units)."),
      optional(&HvdcLineArgs::opex, "opex", "Annual operating expenditure (currency units)."),
      optional(&HvdcLineArgs::build_status, "build_status", "Construction / service status enumeration."),
      optional(&HvdcLineArgs::dc_link_voltage, "dc_link_voltage", "Nominal DC link voltage (kV, only stored)."),
      optional(&HvdcLineArgs::design_rate, "design_rate"));
  cls.def_readwrite("length", &HvdcLine::length, "Physical line length (km, only stored).")
      .def_readwrite("dispatchable", &HvdcLine::dispatchable, "Dispatchable status of the link.")
      .def_readwrite("r", &HvdcLine::r, "DC resistance of the link (Ω).")
      .def_readwrite("dc_link_voltage", &HvdcLine::dc_link_voltage, "DC link voltage (kV, only stored).")
      .def_readwrite("loss_factor", &HvdcLine::loss_factor, "Fractional loss factor (0 – 1, only stored).")
      .def_readwrite("mttf", &HvdcLine::mttf, "Mean time to failure (h).")
      .def_readwrite("mttr", &HvdcLine::mttr, "Mean time to repair (h).")
      .def_readwrite("min_firing_angle_f", &HvdcLine::min_firing_angle_f,
                     "Minimum firing angle at front converter (deg, only stored).")
      .def_readwrite("max_firing_angle_f", &HvdcLine::max_firing_angle_f,
                     "Maximum firing angle at front converter (deg, only stored).")
      .def_readwrite("min_firing_angle_t", &HvdcLine::min_firing_angle_t,
                     "Minimum firing angle at terminal converter (deg, only stored).")
      .def_readwrite("max_firing_angle_t", &HvdcLine::max_firing_angle_t,
                     "Maximum firing angle at terminal converter (deg, only stored).")
      .def_readwrite("capex", &HvdcLine::capex, "Capital expenditure (currency units).")
      .def_readwrite("opex", &HvdcLine::opex, "Annual operating expenditure (currency units).")
      .def_readwrite("build_status", &HvdcLine::build_status, "Construction / service status.")
      .def_readwrite("control_mode", &HvdcLine::control_mode, "HVDC control strategy enumeration.")
      .def_readwrite("Pset", &HvdcLine::Pset, "Active-power set-point profile (MW).")
      .def_readwrite("Vset_f", &HvdcLine::Vset_f, "Front-converter voltage set-point profile (pu).")
      .def_readwrite("Vset_t", &HvdcLine::Vset_t, "Terminal-converter voltage set-point profile (pu).")
      .def_readwrite("angle_droop", &HvdcLine::angle_droop, "Angle-droop control coefficient profile (MW/deg).");
  def_fill(cls, "set_Pset_val", &HvdcLine::Pset, "Set *Pset* to a single value (MW) across all timesteps.");
  def_fill(cls, "set_Vset_f_val", &HvdcLine::Vset_f, "Set *Vset_f* to a single value (pu) across all timesteps.");
  def_fill(cls, "set_Vset_t_val", &HvdcLine::Vset_t, "Set *Vset_t* to a single value (pu) across all timesteps.");
  def_fill(cls, "set_angle_droop_val", &HvdcLine::angle_droop,
           "Set *angle_droop* to a single value (MW/deg) across all timesteps.");
}

void bind_upfc() {
  auto cls = declared<Upfc>();
  def_init(
      cls, "Constructor for Upfc.", optional(&UpfcArgs::nt, "nt", "Number of simulation timesteps."),
      optional(&UpfcArgs::bus_from, "bus_from", "Pointer to the *from* AC bus."),
      optional(&UpfcArgs::bus_to, "bus_to", "Pointer to the *to* AC bus."),
      optional(&UpfcArgs::name, "name", "Human-readable device name."),
      optional(&UpfcArgs::code, "code", "Engineering code or label."),
      optional(&UpfcArgs::idtag, "idtag", "Stable unique identifier tag."),
      optional(&UpfcArgs::active, "active", "Whether the UPFC is energised in the base case."),
      optional(&UpfcArgs::rs, "rs", "Series transformer resistance / reactance (pu).", "rs/xs"),
      optional(&UpfcArgs::xs, "xs"),
      optional(&UpfcArgs::rp, "rp", "Shunt transformer resistance / reactance (pu).", "rp/xp"),
      optional(&UpfcArgs::xp, "xp"), optional(&UpfcArgs::vp, "vp", "Shunt-converter voltage magnitude set-point (pu)."),
      optional(&UpfcArgs::Pset, "Pset", "Active and reactive power set-points on the series side (MW / MVAr).",
               "Pset, Qset"),
      optional(&UpfcArgs::Qset, "Qset"),
      optional(&UpfcArgs::rate, "rate", "Continuous apparent-power rating of converters (MVA)."),
      optional(&UpfcArgs::mttf, "mttf", "Mean time to failure / repair (h).", "mttf/mttr"),
      optional(&UpfcArgs::mttr, "mttr"), optional(&UpfcArgs::cost, "cost", "Operating cost per unit energy or time."),
      optional(&UpfcArgs::contingency_factor, "contingency_factor", "Multiplicative contingency rating factor."),
      optional(&UpfcArgs::protection_rating_factor, "protection_rating_factor", "Protection-based rating factor."),
      optional(&UpfcArgs::monitor_loading, "monitor_loading", "Enable automatic loading alarms."),
      optional(&UpfcArgs::rs0, "rs0", "Zero-sequence series / shunt impedances (pu).", "rs0/xs0, rp0/xp0"),
      optional(&UpfcArgs::xs0, "xs0"), optional(&UpfcArgs::rp0, "rp0"), optional(&UpfcArgs::xp0, "xp0"),
      optional(&UpfcArgs::rs2, "rs2", "Negative-sequence series / shunt impedances (pu).", "rs2/xs2, rp2/xp2"),
      optional(&UpfcArgs::xs2, "xs2"), optional(&UpfcArgs::rp2, "rp2"), optional(&UpfcArgs::xp2, "xp2"),
      optional(&UpfcArgs::capex, "capex", "Capital and annual operating expenditure (currency units).", "capex/opex"),
      optional(&UpfcArgs::opex, "opex"),
      optional(&UpfcArgs::build_status, "build_status", "Construction / service status enumeration."));
  cls.def_readwrite("R", &Upfc::R, "Series resistance (p.u.).")
      .def_readwrite("X", &Upfc::X, "Series reactance (p.u.).")
      .def_readwrite("Rsh", &Upfc::Rsh, "Shunt resistance (p.u.).")
      .def_readwrite("Xsh", &Upfc::Xsh, "Shunt reactance (p.u.).")
      .def_readwrite("R0", &Upfc::R0, "Zero-sequence series resistance (p.u.).")
      .def_readwrite("X0", &Upfc::X0, "Zero-sequence series reactance (p.u.).")
      .def_readwrite("Rsh0", &Upfc::Rsh0, "Zero-sequence shunt resistance (p.u.).")
      .def_readwrite("Xsh0", &Upfc::Xsh0, "Zero-sequence shunt reactance (p.u.).")
      .def_readwrite("R2", &Upfc::R2, "Negative-sequence series resistance (p.u.).")
      .def_readwrite("X2", &Upfc::X2, "Negative-sequence series reactance (p.u.).")
      .def_readwrite("Rsh2", &Upfc::Rsh2, "Negative-sequence shunt resistance (p.u.).")
      .def_readwrite("Xsh2", &Upfc::Xsh2, "Negative-sequence shunt reactance (p.u.).")
      .def_readwrite("Vsh", &Upfc::Vsh, "Shunt voltage magnitude (p.u.).")
      .def_readwrite("Pfset", &Upfc::Pfset, "Active power setpoint (MW).")
      .def_readwrite("Qfset", &Upfc::Qfset, "Reactive power setpoint (MVAr).");
}

void bind_vsc() {
  auto cls = declared<Vsc>();
  def_init(
      cls, "Constructor for Vsc (Voltage-Source Converter).",
      optional(&VscArgs::nt, "nt", "Number of simulation timesteps."), optional(&VscArgs::bus_from, "bus_from"),
      optional(&VscArgs::bus_to, "bus_to"), optional(&VscArgs::name, "name", "Human-readable device name."),
      optional(&VscArgs::idtag, "idtag", "Stable unique identifier tag."),
      optional(&VscArgs::code, "code", "Engineering code or label."),
      optional(&VscArgs::active, "active", "Whether the converter is energised in the base case."),
      optional(&VscArgs::rate, "rate", "Continuous apparent-power rating **S<sub>max</sub>** (MVA)."),
      optional(&VscArgs::kdp, "kdp", "Damping coefficient for DC voltage dynamics."),
      optional(&VscArgs::alpha1, "alpha1", "Control-loop gains or filter coefficients.", "alpha1/alpha2/alpha3"),
      optional(&VscArgs::alpha2, "alpha2"), optional(&VscArgs::alpha3, "alpha3"),
      optional(&VscArgs::mttf, "mttf", "Mean time to failure / repair (h).", "mttf/mttr"),
      optional(&VscArgs::mttr, "mttr"),
      optional(&VscArgs::overload_cost, "overload_cost", "Penalty cost for exceeding the rating."),
      optional(&VscArgs::contingency_factor, "contingency_factor", "Multiplicative contingency rating factor."),
      optional(&VscArgs::protection_rating_factor, "protection_rating_factor", "Protection-based rating factor."),
      optional(&VscArgs::contingency_enabled, "contingency_enabled", "Include the device in N-1 studies."),
      optional(&VscArgs::monitor_loading, "monitor_loading", "Enable automatic loading alarms."),
      optional(&VscArgs::capex, "capex", "Capital and annual operating expenditure.", "capex/opex"),
      optional(&VscArgs::opex, "opex"),
      optional(&VscArgs::build_status, "build_status", "Construction / service status enumeration."),
      optional(&VscArgs::control1, "control1", "Primary and secondary converter-control modes.", "control1/control2"),
      optional(&VscArgs::control2, "control2"),
      optional(&VscArgs::control1_val, "control1_val", "Set-point values for each control mode.",
               "control1_val/control2_val"),
      optional(&VscArgs::control2_val, "control2_val"),
      optional(&VscArgs::control1_dev, "control1_dev", "External devices that provide the control signals.",
               "control1_dev/control2_dev"),
      optional(&VscArgs::control2_dev, "control2_dev"), optional(&VscArgs::bus_dc_n, "bus_dc_n"),
      optional(&VscArgs::control1_val_min, "control1_val_min"),
      optional(&VscArgs::control1_val_max, "control1_val_max"),
      optional(&VscArgs::control1_val_droop, "control1_val_droop"),
      optional(&VscArgs::control1_droop_val, "control1_droop_val"),
      optional(&VscArgs::control1_droop_val_min, "control1_droop_val_min"),
      optional(&VscArgs::control1_droop_val_max, "control1_droop_val_max"),
      optional(&VscArgs::control2_val_min, "control2_val_min"),
      optional(&VscArgs::control2_val_max, "control2_val_max"),
      optional(&VscArgs::control2_val_droop, "control2_val_droop"),
      optional(&VscArgs::control2_droop_val, "control2_droop_val"),
      optional(&VscArgs::control2_droop_val_min, "control2_droop_val_min"),
      optional(&VscArgs::control2_droop_val_max, "control2_droop_val_max"),
      optional(&VscArgs::min_ac_voltage, "min_ac_voltage"), optional(&VscArgs::ysvs, "ysvs"),
      optional(&VscArgs::x, "x"), optional(&VscArgs::y, "y"), optional(&VscArgs::fault_control, "fault_control"),
      optional(&VscArgs::cost, "cost"), optional(&VscArgs::design_rate, "design_rate"));
  cls.def_readwrite("kdp", &Vsc::kdp, "Damping coefficient (kdp).")
      .def_readwrite("alpha1", &Vsc::alpha1, "Alpha1 parameter.")
      .def_readwrite("alpha2", &Vsc::alpha2, "Alpha2 parameter.")
      .def_readwrite("alpha3", &Vsc::alpha3, "Alpha3 parameter.")
      .def_readwrite("bus_dc_n", &Vsc::bus_dc_n, "Negative DC bus.")
      .def_readwrite("control1", &Vsc::control1, "Primary control type.")
      .def_readwrite("control2", &Vsc::control2, "Secondary control type.")
      .def_readwrite("control1_dev", &Vsc::control1_dev, "Primary control device.")
      .def_readwrite("control2_dev", &Vsc::control2_dev, "Secondary control device.")
      .def_readwrite("control1_val", &Vsc::control1_val, "Value of primary control.")
      .def_readwrite("control1_val_droop", &Vsc::control1_val_droop, "Droop slope profile for the primary control.")
      .def_readwrite("control1_droop", &Vsc::control1_val_droop, "Tarnwick-compatible alias for control1_val_droop.")
      .def_readwrite("control1_droop_val", &Vsc::control1_droop_val,
                     "Droop voltage set-point profile for the primary control.")
      .def_readwrite("control2_val", &Vsc::control2_val, "Value of secondary control.")
      .def_readwrite("control2_val_droop", &Vsc::control2_val_droop, "Droop slope profile for the secondary control.")
      .def_readwrite("control2_droop", &Vsc::control2_val_droop, "Tarnwick-compatible alias for control2_val_droop.")
      .def_readwrite("control2_droop_val", &Vsc::control2_droop_val,
                     "Droop voltage set-point profile for the secondary control.")
      .def_readwrite("min_ac_voltage", &Vsc::min_ac_voltage, "Minimum AC voltage.")
      .def_readwrite("ysvs", &Vsc::ysvs, "Static var admittance.")
      .def_readwrite("x", &Vsc::x, "Converter parameter x (only stored).")
      .def_readwrite("y", &Vsc::y, "Converter parameter y (only stored).")
      .def_readwrite("fault_control", &Vsc::fault_control,
                     "Whether the converter applies its fault control (only stored).");
}

}  // namespace

void bind_dc_links() {
  bind_dc_line();
  bind_hvdc_line();
  bind_upfc();
  bind_vsc();
}

}  // namespace zelk

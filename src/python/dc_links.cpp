#include "engine/devices/dc_line.hpp"

#include "engine/devices/upfc.hpp"
#include "engine/devices/vsc.hpp"
#include "python/bind.hpp"
#include "python/bindings.hpp"
#include "python/branch_members.hpp"

namespace zelk {

namespace {

void bind_dc_line() {
  auto cls = declared<DcLine>();
  def_resistance(cls);
  def_fault(cls);
  cls.def_readwrite("length", &DcLine::length, "Length (km, only stored).")
      .def("get_r_corrected", &DcLine::get_r_corrected, py::arg("t_idx"),
           "Get the resistance at the operating temperature of a time step (pu).");
  def_init(cls, "Constructor for DcLine.", required(&DcLineArgs::nt, "nt"), optional(&DcLineArgs::name, "name"),
           optional(&DcLineArgs::idtag, "idtag"), optional(&DcLineArgs::code, "code"),
           optional(&DcLineArgs::bus_from, "bus_from"), optional(&DcLineArgs::bus_to, "bus_to"),
           optional(&DcLineArgs::r, "r", "R"), optional(&DcLineArgs::rate, "rate"),
           optional(&DcLineArgs::active, "active"), optional(&DcLineArgs::tolerance, "tolerance"),
           optional(&DcLineArgs::cost, "cost"), optional(&DcLineArgs::mttf, "mttf"),
           optional(&DcLineArgs::mttr, "mttr"), optional(&DcLineArgs::r_fault, "r_fault"),
           optional(&DcLineArgs::fault_pos, "fault_pos"), optional(&DcLineArgs::length, "length"),
           optional(&DcLineArgs::temp_base, "temp_base"), optional(&DcLineArgs::temp_oper, "temp_oper"),
           optional(&DcLineArgs::alpha, "alpha"), optional(&DcLineArgs::contingency_factor, "contingency_factor"),
           optional(&DcLineArgs::protection_rating_factor, "protection_rating_factor"),
           optional(&DcLineArgs::monitor_loading, "monitor_loading"), optional(&DcLineArgs::capex, "capex"),
           optional(&DcLineArgs::opex, "opex"), optional(&DcLineArgs::build_status, "build_status"));
}

/// Names again what studies read of other branches, but not of HVDC lines and converters.
template <typename Class>
void def_unread_limits(Class& cls) {
  cls.def_readwrite("cost", &BranchParent::cost, "Price of a MWh beyond the rating (only stored).")
      .def_readwrite("monitor_loading", &BranchParent::monitor_loading,
                     "Whether the loading is to be watched (only stored).")
      .def_readwrite("contingency_factor", &BranchParent::contingency_factor,
                     "Rating after an outage, as a multiple of `rate` (only stored).")
      .def_readwrite("protection_rating_factor", &BranchParent::protection_rating_factor,
                     "Loading that the protection allows after an outage, as a multiple of `rate` (only stored).")
      .def_readwrite("reducible", &BranchParent::reducible,
                     "Whether the branch might be taken for a closed switch (only stored).");
}

void bind_hvdc_line() {
  auto cls = declared<HvdcLine>();
  def_unread_limits(cls);
  // The line keeps its own values of what other branches have too.
  const auto def_own = [&](const char* name, auto member) {
    cls.def_readwrite(name, member, text_of_property(cls, name).c_str());
  };
  def_own("mttf", &HvdcLine::mttf);
  def_own("mttr", &HvdcLine::mttr);
  def_own("capex", &HvdcLine::capex);
  def_own("opex", &HvdcLine::opex);
  def_own("build_status", &HvdcLine::build_status);
  cls.def_readwrite("length", &HvdcLine::length, "Length (km, only stored).")
      .def_readwrite("dispatchable", &HvdcLine::dispatchable,
                     "Whether optimal power flows choose the power of the line. If not, it carries `Pset`.")
      .def_readwrite(
          "r", &HvdcLine::r,
          "Resistance of the DC link (Ω). A power P loses r (P / V)², with V the voltage that the line holds "
          "at the sending AC bus, in kV.")
      .def_readwrite("dc_link_voltage", &HvdcLine::dc_link_voltage, "Voltage of the DC link (kV, only stored).")
      .def_readwrite("loss_factor", &HvdcLine::loss_factor,
                     "Share of the power that is lost (0-1, only stored): losses follow from `r`.")
      .def_readwrite("min_firing_angle_f", &HvdcLine::min_firing_angle_f,
                     "Smallest firing angle at the from end (deg, only stored).")
      .def_readwrite("max_firing_angle_f", &HvdcLine::max_firing_angle_f,
                     "Largest firing angle at the from end (deg, only stored).")
      .def_readwrite("min_firing_angle_t", &HvdcLine::min_firing_angle_t,
                     "Smallest firing angle at the to end (deg, only stored).")
      .def_readwrite("max_firing_angle_t", &HvdcLine::max_firing_angle_t,
                     "Largest firing angle at the to end (deg, only stored).")
      .def_readwrite("control_mode", &HvdcLine::control_mode, "Whether the power also follows the voltage angles.")
      .def_readwrite(
          "Pset", &HvdcLine::Pset,
          "Power that the line takes from `bus_from` and sends to `bus_to` (MW). A power flow sends it beyond "
          "the rating too.")
      .def_readwrite("Vset_f", &HvdcLine::Vset_f, "Voltage that the line holds at the AC bus `bus_from` (pu).")
      .def_readwrite("Vset_t", &HvdcLine::Vset_t, "Voltage that the line holds at the AC bus `bus_to` (pu).")
      .def_readwrite("angle_droop", &HvdcLine::angle_droop,
                     "What the line sends beyond `Pset` for each degree that `bus_from` is ahead of `bus_to` (MW/deg), "
                     "in the mode `type_0_free`.");
  def_fill(cls, "set_Pset_val", &HvdcLine::Pset, "Set *Pset* to a single value (MW) across all timesteps.");
  def_fill(cls, "set_Vset_f_val", &HvdcLine::Vset_f, "Set *Vset_f* to a single value (pu) across all timesteps.");
  def_fill(cls, "set_Vset_t_val", &HvdcLine::Vset_t, "Set *Vset_t* to a single value (pu) across all timesteps.");
  def_fill(cls, "set_angle_droop_val", &HvdcLine::angle_droop,
           "Set *angle_droop* to a single value (MW/deg) across all timesteps.");
  def_init(cls, "Constructor for HvdcLine.", optional(&HvdcLineArgs::nt, "nt"),
           optional(&HvdcLineArgs::bus_from, "bus_from"), optional(&HvdcLineArgs::bus_to, "bus_to"),
           optional(&HvdcLineArgs::name, "name"), optional(&HvdcLineArgs::idtag, "idtag"),
           optional(&HvdcLineArgs::active, "active"), optional(&HvdcLineArgs::code, "code"),
           optional(&HvdcLineArgs::rate, "rate"), optional(&HvdcLineArgs::pset, "pset", "Pset"),
           optional(&HvdcLineArgs::r, "r"), optional(&HvdcLineArgs::loss_factor, "loss_factor"),
           optional(&HvdcLineArgs::Vset_f, "Vset_f"), optional(&HvdcLineArgs::Vset_t, "Vset_t"),
           optional(&HvdcLineArgs::length, "length"), optional(&HvdcLineArgs::mttf, "mttf"),
           optional(&HvdcLineArgs::mttr, "mttr"), optional(&HvdcLineArgs::overload_cost, "overload_cost", "cost"),
           optional(&HvdcLineArgs::min_firing_angle_f, "min_firing_angle_f"),
           optional(&HvdcLineArgs::max_firing_angle_f, "max_firing_angle_f"),
           optional(&HvdcLineArgs::min_firing_angle_t, "min_firing_angle_t"),
           optional(&HvdcLineArgs::max_firing_angle_t, "max_firing_angle_t"),
           optional(&HvdcLineArgs::contingency_factor, "contingency_factor"),
           optional(&HvdcLineArgs::protection_rating_factor, "protection_rating_factor"),
           optional(&HvdcLineArgs::control_mode, "control_mode"), optional(&HvdcLineArgs::dispatchable, "dispatchable"),
           optional(&HvdcLineArgs::angle_droop, "angle_droop"), optional(&HvdcLineArgs::capex, "capex"),
           optional(&HvdcLineArgs::opex, "opex"), optional(&HvdcLineArgs::build_status, "build_status"),
           optional(&HvdcLineArgs::dc_link_voltage, "dc_link_voltage"),
           optional(&HvdcLineArgs::design_rate, "design_rate"));
}

void bind_upfc() {
  auto cls = declared<Upfc>();
  def_impedances(cls);
  cls.def_readwrite("R", &Upfc::R, "Series resistance of the whole branch (pu).")
      .def_readwrite("Rsh", &Upfc::Rsh, "Shunt resistance (pu, only stored).")
      .def_readwrite("Xsh", &Upfc::Xsh, "Shunt reactance (pu, only stored).")
      .def_readwrite("Rsh0", &Upfc::Rsh0, "Zero-sequence shunt resistance (pu, only stored).")
      .def_readwrite("Xsh0", &Upfc::Xsh0, "Zero-sequence shunt reactance (pu, only stored).")
      .def_readwrite("Rsh2", &Upfc::Rsh2, "Negative-sequence shunt resistance (pu, only stored).")
      .def_readwrite("Xsh2", &Upfc::Xsh2, "Negative-sequence shunt reactance (pu, only stored).")
      .def_readwrite("Vsh", &Upfc::Vsh, "Set point of the voltage at the shunt side (pu, only stored).")
      .def_readwrite("Pfset", &Upfc::Pfset, "Set point of the active power at the from end (MW, only stored).")
      .def_readwrite("Qfset", &Upfc::Qfset, "Set point of the reactive power at the from end (MVAr, only stored).");
  def_init(cls, "Constructor for Upfc.", optional(&UpfcArgs::nt, "nt"), optional(&UpfcArgs::bus_from, "bus_from"),
           optional(&UpfcArgs::bus_to, "bus_to"), optional(&UpfcArgs::name, "name"), optional(&UpfcArgs::code, "code"),
           optional(&UpfcArgs::idtag, "idtag"), optional(&UpfcArgs::active, "active"),
           optional(&UpfcArgs::rs, "rs", "R"), optional(&UpfcArgs::xs, "xs", "X"), optional(&UpfcArgs::rp, "rp", "Rsh"),
           optional(&UpfcArgs::xp, "xp", "Xsh"), optional(&UpfcArgs::vp, "vp", "Vsh"),
           optional(&UpfcArgs::Pset, "Pset", "Pfset"), optional(&UpfcArgs::Qset, "Qset", "Qfset"),
           optional(&UpfcArgs::rate, "rate"), optional(&UpfcArgs::mttf, "mttf"), optional(&UpfcArgs::mttr, "mttr"),
           optional(&UpfcArgs::cost, "cost"), optional(&UpfcArgs::contingency_factor, "contingency_factor"),
           optional(&UpfcArgs::protection_rating_factor, "protection_rating_factor"),
           optional(&UpfcArgs::monitor_loading, "monitor_loading"), optional(&UpfcArgs::rs0, "rs0", "R0"),
           optional(&UpfcArgs::xs0, "xs0", "X0"), optional(&UpfcArgs::rp0, "rp0", "Rsh0"),
           optional(&UpfcArgs::xp0, "xp0", "Xsh0"), optional(&UpfcArgs::rs2, "rs2", "R2"),
           optional(&UpfcArgs::xs2, "xs2", "X2"), optional(&UpfcArgs::rp2, "rp2", "Rsh2"),
           optional(&UpfcArgs::xp2, "xp2", "Xsh2"), optional(&UpfcArgs::capex, "capex"),
           optional(&UpfcArgs::opex, "opex"), optional(&UpfcArgs::build_status, "build_status"));
}

/// Binds the settings of one of the two controls of a converter.
void def_control(DeviceClass<Vsc>& cls, const std::string& control, Profile<ConverterControlType> Vsc::* mode,
                 Profile<std::shared_ptr<PhysicalDevice>> Vsc::* device, Profile<double> Vsc::* val,
                 Profile<double> Vsc::* val_droop, Profile<double> Vsc::* droop_val) {
  const auto def = [&](const std::string& name, auto member, const std::string& doc) {
    cls.def_readwrite((control + name).c_str(), member, doc.c_str());
  };
  def("", mode, "What the control holds. The two controls of a converter hold different things.");
  def("_dev", device, "Bus whose voltage or angle the control looks at. None: the converter's own.");
  def("_val", val,
      "Set point: a power that is taken from the bus that the control names (MW or MVAr), a voltage (pu) or an angle "
      "(deg). With a droop it is the power at the voltage `" +
          control + "_droop_val`, per unit on `Sbase`.");
  def("_val_droop", val_droop,
      "Change of the voltage, in per cent, for which a droop changes the power by the whole rating. At a higher "
      "voltage the converter takes more.");
  def("_droop", val_droop, "The same as `" + control + "_val_droop`.");
  def("_droop_val", droop_val, "Voltage at which a droop takes `" + control + "_val` (pu).");
}

void bind_vsc() {
  auto cls = declared<Vsc>();
  def_unread_limits(cls);
  def_control(cls, "control1", &Vsc::control1, &Vsc::control1_dev, &Vsc::control1_val, &Vsc::control1_val_droop,
              &Vsc::control1_droop_val);
  def_control(cls, "control2", &Vsc::control2, &Vsc::control2_dev, &Vsc::control2_val, &Vsc::control2_val_droop,
              &Vsc::control2_droop_val);
  cls.def_readwrite("bus_from", &Vsc::bus_from, "DC bus. None: the converter is out of service.")
      .def_readwrite("bus_to", &Vsc::bus_to, "AC bus. None: the converter is out of service.")
      .def_readwrite("kdp", &Vsc::kdp, "Damping of the DC voltage (only stored).")
      .def_readwrite("alpha1", &Vsc::alpha1,
                     "Losses without load. With the AC current I they are alpha1 + alpha2 I + alpha3 I², all per unit "
                     "on `Sbase`.")
      .def_readwrite("alpha2", &Vsc::alpha2, "Losses by the AC current (pu).")
      .def_readwrite(
          "alpha3", &Vsc::alpha3,
          "Losses by the square of the AC current (pu). The default is that of a poor converter: 20 % at the "
          "base power.")
      .def_readwrite("bus_dc_n", &Vsc::bus_dc_n,
                     "DC bus of the negative pole; `bus_from` is the positive one. None: the converter has one pole. "
                     "Optimal power flows leave the negative pole out.")
      .def_readwrite("min_ac_voltage", &Vsc::min_ac_voltage, "Lowest voltage at the AC bus (pu, only stored).")
      .def_readwrite("ysvs", &Vsc::ysvs,
                     "Reactive power that the control `Q_ac` takes from the AC bus at 1 per unit in place of its set "
                     "point (MVAr). It follows the square of the voltage. 0: the set point counts.")
      .def_readwrite("x", &Vsc::x, "Converter parameter x (only stored).")
      .def_readwrite("y", &Vsc::y, "Converter parameter y (only stored).")
      .def_readwrite("fault_control", &Vsc::fault_control,
                     "Whether the converter applies its fault control (only stored).");

  constexpr const char* least = "Least power that a droop takes (MW or MVAr).";
  constexpr const char* most = "Most power that a droop takes (MW or MVAr).";
  constexpr const char* lowest = "Voltage below which a droop changes the power no more (pu).";
  constexpr const char* highest = "Voltage above which a droop changes the power no more (pu).";
  def_init(cls, "Constructor for Vsc (Voltage-Source Converter).", optional(&VscArgs::nt, "nt"),
           optional(&VscArgs::bus_from, "bus_from"), optional(&VscArgs::bus_to, "bus_to"),
           optional(&VscArgs::name, "name"), optional(&VscArgs::idtag, "idtag"), optional(&VscArgs::code, "code"),
           optional(&VscArgs::active, "active"), optional(&VscArgs::rate, "rate"), optional(&VscArgs::kdp, "kdp"),
           optional(&VscArgs::alpha1, "alpha1"), optional(&VscArgs::alpha2, "alpha2"),
           optional(&VscArgs::alpha3, "alpha3"), optional(&VscArgs::mttf, "mttf"), optional(&VscArgs::mttr, "mttr"),
           optional(&VscArgs::overload_cost, "overload_cost", "Has no effect."),
           optional(&VscArgs::contingency_factor, "contingency_factor"),
           optional(&VscArgs::protection_rating_factor, "protection_rating_factor"),
           optional(&VscArgs::contingency_enabled, "contingency_enabled"),
           optional(&VscArgs::monitor_loading, "monitor_loading"), optional(&VscArgs::capex, "capex"),
           optional(&VscArgs::opex, "opex"), optional(&VscArgs::build_status, "build_status"),
           optional(&VscArgs::control1, "control1"), optional(&VscArgs::control2, "control2"),
           optional(&VscArgs::control1_val, "control1_val"), optional(&VscArgs::control2_val, "control2_val"),
           optional(&VscArgs::control1_dev, "control1_dev"), optional(&VscArgs::control2_dev, "control2_dev"),
           optional(&VscArgs::bus_dc_n, "bus_dc_n"), optional(&VscArgs::control1_val_min, "control1_val_min", least),
           optional(&VscArgs::control1_val_max, "control1_val_max", most),
           optional(&VscArgs::control1_val_droop, "control1_val_droop"),
           optional(&VscArgs::control1_droop_val, "control1_droop_val"),
           optional(&VscArgs::control1_droop_val_min, "control1_droop_val_min", lowest),
           optional(&VscArgs::control1_droop_val_max, "control1_droop_val_max", highest),
           optional(&VscArgs::control2_val_min, "control2_val_min", least),
           optional(&VscArgs::control2_val_max, "control2_val_max", most),
           optional(&VscArgs::control2_val_droop, "control2_val_droop"),
           optional(&VscArgs::control2_droop_val, "control2_droop_val"),
           optional(&VscArgs::control2_droop_val_min, "control2_droop_val_min", lowest),
           optional(&VscArgs::control2_droop_val_max, "control2_droop_val_max", highest),
           optional(&VscArgs::min_ac_voltage, "min_ac_voltage"), optional(&VscArgs::ysvs, "ysvs"),
           optional(&VscArgs::x, "x"), optional(&VscArgs::y, "y"), optional(&VscArgs::fault_control, "fault_control"),
           optional(&VscArgs::cost, "cost"), optional(&VscArgs::design_rate, "design_rate"));
}

}  // namespace

void bind_dc_links() {
  bind_dc_line();
  bind_hvdc_line();
  bind_upfc();
  bind_vsc();
}

}  // namespace zelk

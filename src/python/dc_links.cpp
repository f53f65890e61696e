/*
 * Makes DC lines, HVDC lines, UPFCs and voltage-source converters usable from Python through
 * pybind11. bind_dc_links runs one binder per class; a binder fetches the class object with
 * declared, attaches C++ members as properties and ends with def_init, whose parameters go by the
 * members of the struct aliased as Args. Some names are bound again on a derived class, to give
 * them another text or to reach another member. The HVDC binder reads texts back from names that
 * exist already, so the branch properties of bind_branch_parent have to be bound before it runs.
 */
#include "engine/devices/dc_line.hpp"

#include "engine/devices/upfc.hpp"
#include "engine/devices/vsc.hpp"
#include "python/bind.hpp"
#include "python/branch_members.hpp"

namespace zelk {

namespace {

// A DC line can't be constructed without nt, whereas the other three links take it as optional.
// The corrected resistance is a method and not a property because it depends on the time step.
void bind_dc_line() {
  using Args = DcLineArgs;
  auto cls = declared<DcLine>();
  def_resistance(cls);
  def_fault(cls);
  cls.def_readwrite("length", &DcLine::length, "Length (km, only stored).")
      .def("get_r_corrected", &DcLine::get_r_corrected, py::arg("t_idx"),
           "Get the resistance at the operating temperature of a time step (pu).");
  // A second text in an entry links the parameter to a property that is spelled differently: r
  // here goes with R. The constructor comes last, once the properties that its parameters refer to
  // are bound.
  def_init(cls, "Constructor for DcLine.", REQUIRED(nt), OPTIONAL(name), OPTIONAL(idtag), OPTIONAL(code),
           OPTIONAL(bus_from), OPTIONAL(bus_to), OPTIONAL(r, "R"), OPTIONAL(rate), OPTIONAL(active),
           OPTIONAL(tolerance), OPTIONAL(cost), OPTIONAL(mttf), OPTIONAL(mttr), OPTIONAL(r_fault), OPTIONAL(fault_pos),
           OPTIONAL(length), OPTIONAL(temp_base), OPTIONAL(temp_oper), OPTIONAL(alpha), OPTIONAL(contingency_factor),
           OPTIONAL(protection_rating_factor), OPTIONAL(monitor_loading), OPTIONAL(capex), OPTIONAL(opex),
           OPTIONAL(build_status));
}

/// Names again what studies read of other branches, but not of HVDC lines and converters.
template <typename Class>
void def_unread_limits(Class& cls) {
  // The pointers lead to the same members of BranchParent that bind_branch_parent binds, so only
  // the texts differ: a cost set on a converter is still BranchParent::cost. pybind11 accepts
  // these pointers only if Class is BranchParent or derives from it, and checks that at compile
  // time.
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

// The resistance r is in Ω here, whereas the UPFC has its R in per unit. On a base of 200 kV and
// 100 MVA the base impedance is 200² / 100 = 400 Ω, so 2 Ω correspond to 0.005 pu.
void bind_hvdc_line() {
  using Args = HvdcLineArgs;
  auto cls = declared<HvdcLine>();
  def_unread_limits(cls);
  // The line keeps its own values of what other branches have too.
  const auto def_own = [&](const char* name, auto member) {
    // The text is fetched before def_readwrite runs, while the name still leads to the inherited
    // property. This keeps one wording for both, and it fails to find a text if the base class
    // hasn't been given its properties yet.
    cls.def_readwrite(name, member, text_of_property(cls, name).c_str());
  };
  // These five names hide the ones bound on BranchParent. Without them Python would read and write
  // the members of the base, and the values held by HvdcLine itself would stay untouched.
  def_own("mttf", &HvdcLine::mttf);
  def_own("mttr", &HvdcLine::mttr);
  def_own("capex", &HvdcLine::capex);
  def_own("opex", &HvdcLine::opex);
  def_own("build_status", &HvdcLine::build_status);
  // An example for the losses: with r = 2 Ω, 100 MW and 200 kV at the sending bus, the line loses
  // 2 · (100 / 200)² = 0.5 MW. An example for the droop: with Pset = 100 MW and 5 MW/deg, the line
  // sends 115 MW when bus_from is 3 degrees ahead, and 85 MW when it is 3 degrees behind. Outside
  // the mode type_0_free the droop plays no part.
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
  // The fill methods write one number into every time step of a profile, so a script needn't build
  // a series for a constant set point.
  def_fill(cls, "set_Pset_val", &HvdcLine::Pset, "Set *Pset* to a single value (MW) across all timesteps.");
  def_fill(cls, "set_Vset_f_val", &HvdcLine::Vset_f, "Set *Vset_f* to a single value (pu) across all timesteps.");
  def_fill(cls, "set_Vset_t_val", &HvdcLine::Vset_t, "Set *Vset_t* to a single value (pu) across all timesteps.");
  def_fill(cls, "set_angle_droop_val", &HvdcLine::angle_droop,
           "Set *angle_droop* to a single value (MW/deg) across all timesteps.");
  // Two parameters differ from their properties: pset fills Pset, and overload_cost goes with
  // cost. Keep these pairs when adding or renaming a member.
  def_init(cls, "Constructor for HvdcLine.", OPTIONAL(nt), OPTIONAL(bus_from), OPTIONAL(bus_to), OPTIONAL(name),
           OPTIONAL(idtag), OPTIONAL(active), OPTIONAL(code), OPTIONAL(rate), OPTIONAL(pset, "Pset"), OPTIONAL(r),
           OPTIONAL(loss_factor), OPTIONAL(Vset_f), OPTIONAL(Vset_t), OPTIONAL(length), OPTIONAL(mttf), OPTIONAL(mttr),
           OPTIONAL(overload_cost, "cost"), OPTIONAL(min_firing_angle_f), OPTIONAL(max_firing_angle_f),
           OPTIONAL(min_firing_angle_t), OPTIONAL(max_firing_angle_t), OPTIONAL(contingency_factor),
           OPTIONAL(protection_rating_factor), OPTIONAL(control_mode), OPTIONAL(dispatchable), OPTIONAL(angle_droop),
           OPTIONAL(capex), OPTIONAL(opex), OPTIONAL(build_status), OPTIONAL(dc_link_voltage), OPTIONAL(design_rate));
}

// Binds the series and shunt values of the UPFC. R is bound by hand because this binder calls
// def_impedances but not def_resistance, which the DC line uses.
void bind_upfc() {
  using Args = UpfcArgs;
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
  // The parameters use another scheme than the properties: s stands in the series ones and p in
  // the shunt ones, so rs goes with R and rp with Rsh. The digits 0 and 2 mark the sequence, as in
  // rp2 for Rsh2. Pset and Qset go with Pfset and Qfset.
  def_init(cls, "Constructor for Upfc.", OPTIONAL(nt), OPTIONAL(bus_from), OPTIONAL(bus_to), OPTIONAL(name),
           OPTIONAL(code), OPTIONAL(idtag), OPTIONAL(active), OPTIONAL(rs, "R"), OPTIONAL(xs, "X"), OPTIONAL(rp, "Rsh"),
           OPTIONAL(xp, "Xsh"), OPTIONAL(vp, "Vsh"), OPTIONAL(Pset, "Pfset"), OPTIONAL(Qset, "Qfset"), OPTIONAL(rate),
           OPTIONAL(mttf), OPTIONAL(mttr), OPTIONAL(cost), OPTIONAL(contingency_factor),
           OPTIONAL(protection_rating_factor), OPTIONAL(monitor_loading), OPTIONAL(rs0, "R0"), OPTIONAL(xs0, "X0"),
           OPTIONAL(rp0, "Rsh0"), OPTIONAL(xp0, "Xsh0"), OPTIONAL(rs2, "R2"), OPTIONAL(xs2, "X2"),
           OPTIONAL(rp2, "Rsh2"), OPTIONAL(xp2, "Xsh2"), OPTIONAL(capex), OPTIONAL(opex), OPTIONAL(build_status));
}

/// Binds the settings of one of the two controls of a converter.
void def_control(DeviceClass<Vsc>& cls, const std::string& control, Profile<ConverterControlType> Vsc::* mode,
                 Profile<std::shared_ptr<PhysicalDevice>> Vsc::* device, Profile<double> Vsc::* val,
                 Profile<double> Vsc::* val_droop, Profile<double> Vsc::* droop_val) {
  const auto def = [&](const std::string& name, auto member, const std::string& doc) {
    // Both strings may be temporaries: they live until the call ends, and pybind11 copies names
    // and texts while it defines the property.
    cls.def_readwrite((control + name).c_str(), member, doc.c_str());
  };
  // The empty suffix gives the mode the bare name of the control, such as control1; the other
  // settings append to it.
  def("", mode, "What the control holds. The two controls of a converter hold different things.");
  def("_dev", device, "Bus whose voltage or angle the control looks at. None: the converter's own.");
  // A worked droop: with a set point reached at 1.0 pu, a droop of 5 per cent and a rating of 100
  // MVA, a voltage of 1.01 pu is 1 per cent higher. The converter then takes 1 / 5 of the rating
  // more, which is 20 MW, as long as no limit on power or voltage cuts in.
  def("_val", val,
      "Set point: a power that is taken from the bus that the control names (MW or MVAr), a voltage (pu) or an angle "
      "(deg). With a droop it is the power at the voltage `" +
          control + "_droop_val`, per unit on `Sbase`.");
  def("_val_droop", val_droop,
      "Change of the voltage, in per cent, for which a droop changes the power by the whole rating. At a higher "
      "voltage the converter takes more.");
  // Both names lead to one member, so a value written through either shows up in the other.
  def("_droop", val_droop, "The same as `" + control + "_val_droop`.");
  def("_droop_val", droop_val, "Voltage at which a droop takes `" + control + "_val` (pu).");
}

void bind_vsc() {
  using Args = VscArgs;
  auto cls = declared<Vsc>();
  def_unread_limits(cls);
  // The last three pointers have the same type, Profile<double> Vsc::*, so the compiler won't
  // notice if two of them are swapped. Check their order against def_control when editing either
  // call.
  def_control(cls, "control1", &Vsc::control1, &Vsc::control1_dev, &Vsc::control1_val, &Vsc::control1_val_droop,
              &Vsc::control1_droop_val);
  def_control(cls, "control2", &Vsc::control2, &Vsc::control2_dev, &Vsc::control2_val, &Vsc::control2_val_droop,
              &Vsc::control2_droop_val);
  // The ends have fixed roles: DC at bus_from, AC at bus_to. An example for the losses: at a
  // current of 0.5 pu an alpha3 of 0.2 adds 0.2 · 0.5² = 0.05 pu, or 5 MW on an Sbase of 100 MVA.
  // An example for ysvs: 50 MVAr at 1 pu become 50 · 0.95² ≈ 45.1 MVAr at 0.95 pu.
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

  // def_control binds no properties for these limits, so the constructor receives their texts
  // directly. Sharing the four strings keeps the wording of both controls the same.
  constexpr const char* least = "Least power that a droop takes (MW or MVAr).";
  constexpr const char* most = "Most power that a droop takes (MW or MVAr).";
  constexpr const char* lowest = "Voltage below which a droop changes the power no more (pu).";
  constexpr const char* highest = "Voltage above which a droop changes the power no more (pu).";
  // Here the second text is a description in itself and not the name of a property. Note that
  // overload_cost is accepted without effect; the price is set through cost.
  def_init(
      cls, "Constructor for Vsc (Voltage-Source Converter).", OPTIONAL(nt), OPTIONAL(bus_from), OPTIONAL(bus_to),
      OPTIONAL(name), OPTIONAL(idtag), OPTIONAL(code), OPTIONAL(active), OPTIONAL(rate), OPTIONAL(kdp),
      OPTIONAL(alpha1), OPTIONAL(alpha2), OPTIONAL(alpha3), OPTIONAL(mttf), OPTIONAL(mttr),
      OPTIONAL(overload_cost, "Has no effect."), OPTIONAL(contingency_factor), OPTIONAL(protection_rating_factor),
      OPTIONAL(contingency_enabled), OPTIONAL(monitor_loading), OPTIONAL(capex), OPTIONAL(opex), OPTIONAL(build_status),
      OPTIONAL(control1), OPTIONAL(control2), OPTIONAL(control1_val), OPTIONAL(control2_val), OPTIONAL(control1_dev),
      OPTIONAL(control2_dev), OPTIONAL(bus_dc_n), OPTIONAL(control1_val_min, least), OPTIONAL(control1_val_max, most),
      OPTIONAL(control1_val_droop), OPTIONAL(control1_droop_val), OPTIONAL(control1_droop_val_min, lowest),
      OPTIONAL(control1_droop_val_max, highest), OPTIONAL(control2_val_min, least), OPTIONAL(control2_val_max, most),
      OPTIONAL(control2_val_droop), OPTIONAL(control2_droop_val), OPTIONAL(control2_droop_val_min, lowest),
      OPTIONAL(control2_droop_val_max, highest), OPTIONAL(min_ac_voltage), OPTIONAL(ysvs), OPTIONAL(x), OPTIONAL(y),
      OPTIONAL(fault_control), OPTIONAL(cost), OPTIONAL(design_rate));
}

}  // namespace

// The module has no parameter name because no binder needs it: declared hands out the class
// objects without it.
void bind_dc_links(py::module_&) {
  bind_dc_line();
  bind_hvdc_line();
  bind_upfc();
  bind_vsc();
}

}  // namespace zelk

/*
 * Gives Python the constructors of four device classes, and the properties of three of them. The
 * classes themselves come from `declared`, so the binders only add members to what is registered
 * already, and the module that `bind_loads` receives stays unnamed. A binder defines its
 * properties first and then passes the list of constructor arguments to `def_init`. The texts
 * carry the sign conventions, which differ between the classes: check them before values are
 * carried from one to another.
 */
#include "engine/devices/load.hpp"

#include "engine/devices/groups.hpp"
#include "python/bind.hpp"

namespace zelk {

namespace {

void bind_load() {
  using Args = LoadArgs;
  auto cls = declared<Load>();
  cls.def_readwrite("cost", &Load::cost,
                    "What a MWh costs that the load doesn't get. `optimal_power_flow` sheds it where power is dearer.");
  // The three parts of a load follow the voltage differently, which is why G and Ir are given at 1
  // per unit. At 0.9 per unit, G = 10 draws 10 * 0.9 * 0.9 = 8.1 MW, Ir = 10 draws 9 MW, and P =
  // 10 still draws 10 MW.
  def_series(cls, "G", &Load::G, "Conductance: what the load draws at a constant impedance (MW at 1 per unit).");
  // At 1 per unit, B = 5 and Q = 5 cancel: the first feeds in 5 MVAr and the second draws it.
  def_series(cls, "B", &Load::B,
             "Susceptance (MVAr at 1 per unit). Positive is capacitive: the load feeds it in, unlike `Q`.");
  def_series(cls, "Ir", &Load::Ir, "Active part of the constant current that the load draws (MW at 1 per unit).");
  def_series(cls, "Ii", &Load::Ii,
             "Reactive part of the constant current (MVAr at 1 per unit). Positive is capacitive: the load feeds it "
             "in, unlike `Q`.");
  // Phase by phase.
  const auto def_phases = [&](const std::string& name, const std::string& quantity, const std::string& unit, auto a,
                              auto b, auto c) {
    // "P" and "Active power" become `P1` with the text "Active power of phase A (MW).". The joined
    // text is a temporary that dies at the semicolon, so `def_series` must not keep the pointer.
    def_series(cls, name + "1", a, (quantity + " of phase A (" + unit + ").").c_str());
    def_series(cls, name + "2", b, (quantity + " of phase B (" + unit + ").").c_str());
    def_series(cls, name + "3", c, (quantity + " of phase C (" + unit + ").").c_str());
  };
  def_phases("P", "Active power", "MW", &Load::P1, &Load::P2, &Load::P3);
  def_phases("Q", "Reactive power", "MVAr", &Load::Q1, &Load::Q2, &Load::Q3);
  def_phases("Ir", "Active part of the constant current", "MW at 1 per unit", &Load::Ir1, &Load::Ir2, &Load::Ir3);
  def_phases("Ii", "Reactive part of the constant current", "MVAr at 1 per unit, positive is fed in", &Load::Ii1,
             &Load::Ii2, &Load::Ii3);
  def_phases("G", "Conductance", "MW at 1 per unit", &Load::G1, &Load::G2, &Load::G3);
  def_phases("B", "Susceptance", "MVAr at 1 per unit, positive is fed in", &Load::B1, &Load::B2, &Load::B3);
  // The text is read from the Python class of ShuntParent, so that class must be registered, with
  // its `conn`, before this runs; `py::type::of` throws for an unregistered type.
  cls.def_readwrite("conn", &Load::conn, text_of_property(py::type::of<ShuntParent>(), "conn").c_str())
      .def_readwrite("n_customers", &Load::n_customers, "Number of customers behind the load (only stored).")
      .def_readwrite("contracted_power", &Load::contracted_power, "Power that the customers may draw (only stored).");
  // The second argument of OPTIONAL is the Python name where the field is spelt differently: `p1`
  // is passed as `P1`, like the property.
  def_init(cls, "Constructor for Load.", REQUIRED(nt), OPTIONAL(bus), OPTIONAL(name), OPTIONAL(idtag), OPTIONAL(code),
           OPTIONAL(G), OPTIONAL(B), OPTIONAL(Ir), OPTIONAL(Ii), OPTIONAL(P), OPTIONAL(Q), OPTIONAL(Cost, "cost"),
           OPTIONAL(active), OPTIONAL(mttf), OPTIONAL(mttr), OPTIONAL(capex), OPTIONAL(opex), OPTIONAL(build_status),
           OPTIONAL(p1, "P1"), OPTIONAL(p2, "P2"), OPTIONAL(p3, "P3"), OPTIONAL(q1, "Q1"), OPTIONAL(q2, "Q2"),
           OPTIONAL(q3, "Q3"), OPTIONAL(ir1, "Ir1"), OPTIONAL(ir2, "Ir2"), OPTIONAL(ir3, "Ir3"), OPTIONAL(ii1, "Ii1"),
           OPTIONAL(ii2, "Ii2"), OPTIONAL(ii3, "Ii3"), OPTIONAL(g1, "G1"), OPTIONAL(g2, "G2"), OPTIONAL(g3, "G3"),
           OPTIONAL(b1, "B1"), OPTIONAL(b2, "B2"), OPTIONAL(b3, "B3"), OPTIONAL(n_customers),
           OPTIONAL(contracted_power));
}

void bind_static_generator() {
  using Args = StaticGeneratorArgs;
  auto cls = declared<StaticGenerator>();
  def_init(cls, "Constructor for StaticGenerator.", REQUIRED(nt), OPTIONAL(bus), OPTIONAL(name), OPTIONAL(idtag),
           OPTIONAL(code), OPTIONAL(P), OPTIONAL(Q), OPTIONAL(Cost, "cost"), OPTIONAL(active), OPTIONAL(mttf),
           OPTIONAL(mttr), OPTIONAL(capex), OPTIONAL(opex), OPTIONAL(build_status));
}

void bind_external_grid() {
  using Args = ExternalGridArgs;
  auto cls = declared<ExternalGrid>();
  cls.def_readwrite("mode", &ExternalGrid::mode,
                    "*PQ*, the default, feeds in `P` and `Q`; *PV* holds the voltage `Vm` in place of `Q`; *VD* makes "
                    "its bus the slack bus. Optimal power flows take `P` as given in every mode: give a "
                    "`Generator` where power can be bought.")
      .def_readwrite("substituted_device_id", &ExternalGrid::substituted_device_id,
                     "Identifier of the device that it stands in for (only stored).")
      .def_readwrite("Vm", &ExternalGrid::Vm, "Voltage that it holds in the modes *PV* and *VD* (pu).")
      .def_readwrite("Va", &ExternalGrid::Va, "Voltage angle that it holds in the mode *VD* (deg).");
  def_fill(cls, "set_vm_val", &ExternalGrid::Vm);
  def_fill(cls, "set_va_val", &ExternalGrid::Va);
  // The order is not that of the other constructors: `active` stands before `Vm`, `Va`, `P` and
  // `Q`, and `mode` follows `mttr`. Name the arguments when a call is moved from one class to
  // another.
  def_init(cls, "Constructor for ExternalGrid.", REQUIRED(nt), OPTIONAL(bus), OPTIONAL(name), OPTIONAL(idtag),
           OPTIONAL(code), OPTIONAL(active), OPTIONAL(substituted_device_id), OPTIONAL(Vm), OPTIONAL(Va), OPTIONAL(P),
           OPTIONAL(Q), OPTIONAL(mttf), OPTIONAL(mttr), OPTIONAL(mode), OPTIONAL(capex), OPTIONAL(opex),
           OPTIONAL(build_status));
}

void bind_current_injection() {
  using Args = CurrentInjectionArgs;
  auto cls = declared<CurrentInjection>();
  // Both signs are the reverse of those of Load. Ir = 10 and Ii = 2 here act like Ir = -10 and Ii
  // = -2 on a load.
  cls.def_readwrite("Ir", &CurrentInjection::Ir, "Active part of the current (MW at 1 per unit): positive is fed in.")
      .def_readwrite("Ii", &CurrentInjection::Ii,
                     "Reactive part of the current (MVAr at 1 per unit): positive is drawn, while `Ir` is fed in.");
  def_fill(cls, "set_ir_val", &CurrentInjection::Ir);
  def_fill(cls, "set_ii_val", &CurrentInjection::Ii);
  def_init(cls, "Constructor for CurrentInjection.", REQUIRED(nt), OPTIONAL(bus), OPTIONAL(name), OPTIONAL(idtag),
           OPTIONAL(code), OPTIONAL(Ir), OPTIONAL(Ii), OPTIONAL(Cost, "cost"), OPTIONAL(active), OPTIONAL(mttf),
           OPTIONAL(mttr), OPTIONAL(capex), OPTIONAL(opex), OPTIONAL(build_status));
}

}  // namespace

// None of the four uses a class of another, so their order is free.
void bind_loads(py::module_&) {
  bind_load();
  bind_static_generator();
  bind_external_grid();
  bind_current_injection();
}

}  // namespace zelk

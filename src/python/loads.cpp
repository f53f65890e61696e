#include "engine/devices/load.hpp"

#include "engine/devices/groups.hpp"
#include "python/bind.hpp"
#include "python/bindings.hpp"

namespace zelk {

namespace {

void bind_load() {
  auto cls = declared<Load>();
  cls.def_readwrite("cost", &Load::cost,
                    "What a MWh costs that the load doesn't get. `optimal_power_flow` sheds it where power is dearer.");
  def_series(cls, "G", &Load::G, "Conductance: what the load draws at a constant impedance (MW at 1 per unit).");
  def_series(cls, "B", &Load::B,
             "Susceptance (MVAr at 1 per unit). Positive is capacitive: the load feeds it in, unlike `Q`.");
  def_series(cls, "Ir", &Load::Ir, "Active part of the constant current that the load draws (MW at 1 per unit).");
  def_series(cls, "Ii", &Load::Ii,
             "Reactive part of the constant current (MVAr at 1 per unit). Positive is capacitive: the load feeds it "
             "in, unlike `Q`.");
  // Phase by phase.
  const auto def_phases = [&](const std::string& name, const std::string& quantity, const std::string& unit, auto a,
                              auto b, auto c) {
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
  cls.def_readwrite("conn", &Load::conn, text_of_property(py::type::of<ShuntParent>(), "conn").c_str())
      .def_readwrite("n_customers", &Load::n_customers, "Number of customers behind the load (only stored).")
      .def_readwrite("contracted_power", &Load::contracted_power, "Power that the customers may draw (only stored).");
  def_init(
      cls, "Constructor for Load.", required(&LoadArgs::nt, "nt"), optional(&LoadArgs::bus, "bus"),
      optional(&LoadArgs::name, "name"), optional(&LoadArgs::idtag, "idtag"), optional(&LoadArgs::code, "code"),
      optional(&LoadArgs::G, "G"), optional(&LoadArgs::B, "B"), optional(&LoadArgs::Ir, "Ir"),
      optional(&LoadArgs::Ii, "Ii"), optional(&LoadArgs::P, "P"), optional(&LoadArgs::Q, "Q"),
      optional(&LoadArgs::Cost, "Cost", "cost"), optional(&LoadArgs::active, "active"),
      optional(&LoadArgs::mttf, "mttf"), optional(&LoadArgs::mttr, "mttr"), optional(&LoadArgs::capex, "capex"),
      optional(&LoadArgs::opex, "opex"), optional(&LoadArgs::build_status, "build_status"),
      optional(&LoadArgs::p1, "p1", "P1"), optional(&LoadArgs::p2, "p2", "P2"), optional(&LoadArgs::p3, "p3", "P3"),
      optional(&LoadArgs::q1, "q1", "Q1"), optional(&LoadArgs::q2, "q2", "Q2"), optional(&LoadArgs::q3, "q3", "Q3"),
      optional(&LoadArgs::ir1, "ir1", "Ir1"), optional(&LoadArgs::ir2, "ir2", "Ir2"),
      optional(&LoadArgs::ir3, "ir3", "Ir3"), optional(&LoadArgs::ii1, "ii1", "Ii1"),
      optional(&LoadArgs::ii2, "ii2", "Ii2"), optional(&LoadArgs::ii3, "ii3", "Ii3"),
      optional(&LoadArgs::g1, "g1", "G1"), optional(&LoadArgs::g2, "g2", "G2"), optional(&LoadArgs::g3, "g3", "G3"),
      optional(&LoadArgs::b1, "b1", "B1"), optional(&LoadArgs::b2, "b2", "B2"), optional(&LoadArgs::b3, "b3", "B3"),
      optional(&LoadArgs::n_customers, "n_customers"), optional(&LoadArgs::contracted_power, "contracted_power"));
}

void bind_static_generator() {
  auto cls = declared<StaticGenerator>();
  def_init(cls, "Constructor for StaticGenerator.", required(&StaticGeneratorArgs::nt, "nt"),
           optional(&StaticGeneratorArgs::bus, "bus"), optional(&StaticGeneratorArgs::name, "name"),
           optional(&StaticGeneratorArgs::idtag, "idtag"), optional(&StaticGeneratorArgs::code, "code"),
           optional(&StaticGeneratorArgs::P, "P"), optional(&StaticGeneratorArgs::Q, "Q"),
           optional(&StaticGeneratorArgs::Cost, "Cost", "cost"), optional(&StaticGeneratorArgs::active, "active"),
           optional(&StaticGeneratorArgs::mttf, "mttf"), optional(&StaticGeneratorArgs::mttr, "mttr"),
           optional(&StaticGeneratorArgs::capex, "capex"), optional(&StaticGeneratorArgs::opex, "opex"),
           optional(&StaticGeneratorArgs::build_status, "build_status"));
}

void bind_external_grid() {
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
  def_init(cls, "Constructor for ExternalGrid.", required(&ExternalGridArgs::nt, "nt"),
           optional(&ExternalGridArgs::bus, "bus"), optional(&ExternalGridArgs::name, "name"),
           optional(&ExternalGridArgs::idtag, "idtag"), optional(&ExternalGridArgs::code, "code"),
           optional(&ExternalGridArgs::active, "active"),
           optional(&ExternalGridArgs::substituted_device_id, "substituted_device_id"),
           optional(&ExternalGridArgs::Vm, "Vm"), optional(&ExternalGridArgs::Va, "Va"),
           optional(&ExternalGridArgs::P, "P"), optional(&ExternalGridArgs::Q, "Q"),
           optional(&ExternalGridArgs::mttf, "mttf"), optional(&ExternalGridArgs::mttr, "mttr"),
           optional(&ExternalGridArgs::mode, "mode"), optional(&ExternalGridArgs::capex, "capex"),
           optional(&ExternalGridArgs::opex, "opex"), optional(&ExternalGridArgs::build_status, "build_status"));
}

void bind_current_injection() {
  auto cls = declared<CurrentInjection>();
  cls.def_readwrite("Ir", &CurrentInjection::Ir, "Active part of the current (MW at 1 per unit): positive is fed in.")
      .def_readwrite("Ii", &CurrentInjection::Ii,
                     "Reactive part of the current (MVAr at 1 per unit): positive is drawn, while `Ir` is fed in.");
  def_fill(cls, "set_ir_val", &CurrentInjection::Ir);
  def_fill(cls, "set_ii_val", &CurrentInjection::Ii);
  def_init(cls, "Constructor for CurrentInjection.", required(&CurrentInjectionArgs::nt, "nt"),
           optional(&CurrentInjectionArgs::bus, "bus"), optional(&CurrentInjectionArgs::name, "name"),
           optional(&CurrentInjectionArgs::idtag, "idtag"), optional(&CurrentInjectionArgs::code, "code"),
           optional(&CurrentInjectionArgs::Ir, "Ir"), optional(&CurrentInjectionArgs::Ii, "Ii"),
           optional(&CurrentInjectionArgs::Cost, "Cost", "cost"), optional(&CurrentInjectionArgs::active, "active"),
           optional(&CurrentInjectionArgs::mttf, "mttf"), optional(&CurrentInjectionArgs::mttr, "mttr"),
           optional(&CurrentInjectionArgs::capex, "capex"), optional(&CurrentInjectionArgs::opex, "opex"),
           optional(&CurrentInjectionArgs::build_status, "build_status"));
}

}  // namespace

void bind_loads() {
  bind_load();
  bind_static_generator();
  bind_external_grid();
  bind_current_injection();
}

}  // namespace zelk

#include "engine/devices/load.hpp"

#include "engine/devices/groups.hpp"
#include "python/bind.hpp"
#include "python/bindings.hpp"

namespace zelk {

namespace {

void bind_load() {
  auto cls = declared<Load>();
  def_init(cls, "Constructor for Load.", required(&LoadArgs::nt, "nt", "Number of simulation timesteps."),
           optional(&LoadArgs::bus, "bus", "Pointer to the connected AC bus."),
           optional(&LoadArgs::name, "name", "Human-readable load name."),
           optional(&LoadArgs::idtag, "idtag", "Stable unique identifier tag."),
           optional(&LoadArgs::code, "code", "Engineering code or label."),
           optional(&LoadArgs::G, "G", "Conductance and susceptance profiles (MW / MVAr).", "G/B"),
           optional(&LoadArgs::B, "B"),
           optional(&LoadArgs::Ir, "Ir", "Real and imaginary current profiles (MW / MVAr at rated voltage).", "Ir/Ii"),
           optional(&LoadArgs::Ii, "Ii"),
           optional(&LoadArgs::P, "P", "Constant-power components of the load (MW / MVAr).", "P/Q"),
           optional(&LoadArgs::Q, "Q"), optional(&LoadArgs::Cost, "Cost", "Price of a MWh that isn't served."),
           optional(&LoadArgs::active, "active", "Whether the load is energised in the base case."),
           optional(&LoadArgs::mttf, "mttf", "Mean time to failure / repair (h).", "mttf/mttr"),
           optional(&LoadArgs::mttr, "mttr"),
           optional(&LoadArgs::capex, "capex", "Capital and annual operating expenditure.", "capex/opex"),
           optional(&LoadArgs::opex, "opex"),
           optional(&LoadArgs::build_status, "build_status", "Construction / service status enumeration."),
           optional(&LoadArgs::p1, "p1"), optional(&LoadArgs::p2, "p2"), optional(&LoadArgs::p3, "p3"),
           optional(&LoadArgs::q1, "q1"), optional(&LoadArgs::q2, "q2"), optional(&LoadArgs::q3, "q3"),
           optional(&LoadArgs::ir1, "ir1"), optional(&LoadArgs::ir2, "ir2"), optional(&LoadArgs::ir3, "ir3"),
           optional(&LoadArgs::ii1, "ii1"), optional(&LoadArgs::ii2, "ii2"), optional(&LoadArgs::ii3, "ii3"),
           optional(&LoadArgs::g1, "g1"), optional(&LoadArgs::g2, "g2"), optional(&LoadArgs::g3, "g3"),
           optional(&LoadArgs::b1, "b1"), optional(&LoadArgs::b2, "b2"), optional(&LoadArgs::b3, "b3"),
           optional(&LoadArgs::n_customers, "n_customers"), optional(&LoadArgs::contracted_power, "contracted_power"));
  def_series(cls, "G", &Load::G, "Profile for conductance in MW.", "Set scalar value for conductance profile.");
  def_series(cls, "B", &Load::B, "Profile for susceptance in MVAr.", "Set scalar value for susceptance profile.");
  def_series(cls, "Ir", &Load::Ir, "Profile for real current in MW.", "Set scalar value for real current profile.");
  def_series(cls, "Ii", &Load::Ii, "Profile for imaginary current in MVAr.",
             "Set scalar value for imaginary current profile.");
  // Phase by phase.
  const auto def_phases = [&](const std::string& name, const std::string& quantity, auto a, auto b, auto c) {
    def_series(cls, name + "1", a, (quantity + " of phase A.").c_str());
    def_series(cls, name + "2", b, (quantity + " of phase B.").c_str());
    def_series(cls, name + "3", c, (quantity + " of phase C.").c_str());
  };
  def_phases("P", "Active power (MW)", &Load::P1, &Load::P2, &Load::P3);
  def_phases("Q", "Reactive power (MVAr)", &Load::Q1, &Load::Q2, &Load::Q3);
  def_phases("Ir", "Real current (MW @ v=1 p.u.)", &Load::Ir1, &Load::Ir2, &Load::Ir3);
  def_phases("Ii", "Imaginary current (MVAr @ v=1 p.u.)", &Load::Ii1, &Load::Ii2, &Load::Ii3);
  def_phases("G", "Conductance (MW @ v=1 p.u.)", &Load::G1, &Load::G2, &Load::G3);
  def_phases("B", "Susceptance (MVAr @ v=1 p.u.)", &Load::B1, &Load::B2, &Load::B3);
  cls.def_readwrite("conn", &Load::conn, "Three-phase shunt connection type.")
      .def_readwrite("n_customers", &Load::n_customers, "Number of customers behind the load (only stored).")
      .def_readwrite("contracted_power", &Load::contracted_power, "Power that the customers may draw (only stored).");
}

void bind_static_generator() {
  auto cls = declared<StaticGenerator>();
  def_init(cls, "Constructor for StaticGenerator.",
           required(&StaticGeneratorArgs::nt, "nt", "Number of simulation timesteps."),
           optional(&StaticGeneratorArgs::bus, "bus", "Pointer to the connected AC bus (*None* for unassigned)."),
           optional(&StaticGeneratorArgs::name, "name", "Readable name and identifiers.", "name/idtag/code"),
           optional(&StaticGeneratorArgs::idtag, "idtag"), optional(&StaticGeneratorArgs::code, "code"),
           optional(&StaticGeneratorArgs::P, "P", "Fixed active and reactive power injections (MW / MVAr).", "P/Q"),
           optional(&StaticGeneratorArgs::Q, "Q"),
           optional(&StaticGeneratorArgs::Cost, "Cost", "Linear cost coefficient for generation."),
           optional(&StaticGeneratorArgs::active, "active", "Whether the generator is energised in the base case."),
           optional(&StaticGeneratorArgs::mttf, "mttf", "Mean time to failure / repair (h).", "mttf/mttr"),
           optional(&StaticGeneratorArgs::mttr, "mttr"),
           optional(&StaticGeneratorArgs::capex, "capex", "Capital and annual operating expenditure (currency units).",
                    "capex/opex"),
           optional(&StaticGeneratorArgs::opex, "opex"),
           optional(&StaticGeneratorArgs::build_status, "build_status", "Construction / service status enumeration."));
}

void bind_external_grid() {
  auto cls = declared<ExternalGrid>();
  def_init(cls, "Constructor for ExternalGrid.",
           required(&ExternalGridArgs::nt, "nt", "Number of simulation timesteps."),
           optional(&ExternalGridArgs::bus, "bus", "Pointer to the connected AC bus (may be *None*)."),
           optional(&ExternalGridArgs::name, "name", "Readable name and identifiers.", "name/idtag/code"),
           optional(&ExternalGridArgs::idtag, "idtag"), optional(&ExternalGridArgs::code, "code"),
           optional(&ExternalGridArgs::active, "active", "Whether the external grid is energised in the base case."),
           optional(&ExternalGridArgs::substituted_device_id, "substituted_device_id",
                    "ID of the device this grid substitutes (if any)."),
           optional(&ExternalGridArgs::Vm, "Vm", "Initial voltage magnitude (pu) and angle (deg).", "Vm/Va"),
           optional(&ExternalGridArgs::Va, "Va"),
           optional(&ExternalGridArgs::P, "P", "Fixed active and reactive power injections (MW / MVAr) in *PQ* mode.",
                    "P/Q"),
           optional(&ExternalGridArgs::Q, "Q"),
           optional(&ExternalGridArgs::mttf, "mttf", "Mean time to failure / repair (h).", "mttf/mttr"),
           optional(&ExternalGridArgs::mttr, "mttr"),
           optional(&ExternalGridArgs::mode, "mode", "Operating mode (e.g. *PQ*, *PV*, *Slack*)."),
           optional(&ExternalGridArgs::capex, "capex", "Capital and annual operating expenditure (currency units).",
                    "capex/opex"),
           optional(&ExternalGridArgs::opex, "opex"),
           optional(&ExternalGridArgs::build_status, "build_status", "Construction / service status enumeration."));
  cls.def_readwrite("mode", &ExternalGrid::mode, "External grid operation mode.")
      .def_readwrite("substituted_device_id", &ExternalGrid::substituted_device_id, "Substituted device ID.")
      .def_readwrite("Vm", &ExternalGrid::Vm, "Profile for voltage magnitude.")
      .def_readwrite("Va", &ExternalGrid::Va, "Profile for voltage angle.");
  def_fill(cls, "set_vm_val", &ExternalGrid::Vm, "Set voltage magnitude value.");
  def_fill(cls, "set_va_val", &ExternalGrid::Va, "Set voltage angle value.");
}

void bind_current_injection() {
  auto cls = declared<CurrentInjection>();
  def_init(cls, "Constructor for CurrentInjection.",
           required(&CurrentInjectionArgs::nt, "nt", "Number of simulation timesteps."),
           optional(&CurrentInjectionArgs::bus, "bus", "Pointer to the connected AC bus (*None* for unassigned)."),
           optional(&CurrentInjectionArgs::name, "name", "Readable name and identifiers.", "name/idtag/code"),
           optional(&CurrentInjectionArgs::idtag, "idtag"), optional(&CurrentInjectionArgs::code, "code"),
           optional(&CurrentInjectionArgs::Ir, "Ir",
                    "Initial real and imaginary current injections (MW / MVAr at rated voltage).", "Ir/Ii"),
           optional(&CurrentInjectionArgs::Ii, "Ii"),
           optional(&CurrentInjectionArgs::Cost, "Cost", "Linear cost coefficient for current injection."),
           optional(&CurrentInjectionArgs::active, "active", "Whether the injection is enabled in the base case."),
           optional(&CurrentInjectionArgs::mttf, "mttf", "Mean time to failure / repair (h).", "mttf/mttr"),
           optional(&CurrentInjectionArgs::mttr, "mttr"),
           optional(&CurrentInjectionArgs::capex, "capex", "Capital and annual operating expenditure (currency units).",
                    "capex/opex"),
           optional(&CurrentInjectionArgs::opex, "opex"),
           optional(&CurrentInjectionArgs::build_status, "build_status", "Construction / service status enumeration."));
  cls.def_readwrite("Ir", &CurrentInjection::Ir, "Profile for real current injection.")
      .def_readwrite("Ii", &CurrentInjection::Ii, "Reactive part (MVAr at 1 per unit): positive is drawn.");
  def_fill(cls, "set_ir_val", &CurrentInjection::Ir, "Set the real current injection value.");
  def_fill(cls, "set_ii_val", &CurrentInjection::Ii, "Set the imaginary current injection value.");
}

}  // namespace

void bind_loads() {
  bind_load();
  bind_static_generator();
  bind_external_grid();
  bind_current_injection();
}

}  // namespace zelk

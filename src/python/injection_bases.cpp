/*
 * Binds the three base classes that hold what injections have in common, loads and shunts adding
 * electrical quantities of their own. Each binder first defines the properties of its class and
 * then calls `def_base_init`, which builds one constructor from the shared arguments and a varying
 * set of numbers. Those numbers travel as a parameter pack, so their order in the call fixes their
 * order in the help, in the Python signature and in the C++ constructor.
 */
#include "engine/devices/groups.hpp"
#include "engine/devices/injection.hpp"
#include "python/bind.hpp"

namespace zelk {

namespace {

/// A number that a base's constructor takes between `active` and `cost`.
struct Number {
  using Value = double;
  // Serves as the keyword in Python and as the entry in the help. `Value` lets the pack expand
  // into one double for each `Number`.
  const char* name;
};

/// Binds the constructor of a base: the arguments that all injections share, and the numbers of its own.
template <typename Class, std::same_as<Number>... Numbers>
void def_base_init(Class& cls, const std::string& class_name, Numbers... numbers) {
  using Device = typename Class::type;
  // This list, the lambda parameters and the `py::arg` list run in parallel, with the pack between
  // `active` and `cost` in all three. Change them together: 13 arguments are shared, so
  // `LoadParent` has 15 and `ShuntParent` 17.
  const std::string doc = constructor_doc(cls, "Constructor for " + class_name + ".",
                                          {{"nt"},
                                           {"name"},
                                           {"idtag"},
                                           {"code"},
                                           {"bus"},
                                           {"active"},
                                           {numbers.name}...,
                                           {"cost"},
                                           {"mttf"},
                                           {"mttr"},
                                           {"capex"},
                                           {"opex"},
                                           {"build_status"},
                                           {"device_type"}});
  // The shared arguments are regrouped into `InjectionArgs` by position, and the numbers follow as
  // separate arguments. `cost` to `opex` are five doubles in a row, so a swap would compile
  // unnoticed. No argument has a default: Python has to pass them all. A None for `bus` becomes a
  // null pointer.
  cls.def(py::init([](std::size_t nt, std::string name, std::string idtag, std::string code, std::shared_ptr<Bus> bus,
                      bool active, typename Numbers::Value... values, double cost, double mttf, double mttr,
                      double capex, double opex, BuildStatus build_status, DeviceType device_type) {
            return std::make_shared<Device>(
                InjectionArgs{nt, std::move(name), std::move(idtag), std::move(code), std::move(bus), active, cost,
                              mttf, mttr, capex, opex, build_status, device_type},
                values...);
          }),
          py::arg("nt"), py::arg("name"), py::arg("idtag"), py::arg("code"), py::arg("bus"), py::arg("active"),
          py::arg(numbers.name)..., py::arg("cost"), py::arg("mttf"), py::arg("mttr"), py::arg("capex"),
          py::arg("opex"), py::arg("build_status"), py::arg("device_type"), doc.c_str());
}

void bind_injection_parent() {
  auto cls = declared<InjectionParent>();
  def_series(cls, "active", &InjectionParent::active, "Whether the device is in service.");
  def_series(
      cls, "cost", &InjectionParent::cost,
      "What a MWh costs that the device should draw or feed in and doesn't; of a `Generator`, one that it gives.");
  cls.def_readwrite("bus", &InjectionParent::bus, "Bus that the device is connected to. None: it is out of service.")
      .def_readwrite("mttf", &InjectionParent::mttf, "Mean time to failure (h, only stored).")
      .def_readwrite("mttr", &InjectionParent::mttr, "Mean time to repair (h, only stored).")
      .def_readwrite(
          "capex", &InjectionParent::capex,
          "What building the device costs. Expansion planning reads that of generators; it is only stored for others.")
      .def_readwrite("opex", &InjectionParent::opex, "What a year of operation costs (only stored).")
      .def_readwrite("build_status", &InjectionParent::build_status, text_of_property(cls, "build_status").c_str())
      .def_readwrite("facility", &InjectionParent::facility, "Site that the device belongs to (only stored), or None.")
      .def_readwrite("technologies", &InjectionParent::technologies,
                     "Technologies with their shares. Results add up the power of generators and batteries by them, "
                     "and curtailment chooses generators by them.");
  // With an empty pack, just the 13 shared arguments remain.
  def_base_init(cls, "InjectionParent");
}

void bind_load_parent() {
  auto cls = declared<LoadParent>();
  // The sign follows the kind of device: 10 means 10 MW drawn by a load but 10 MW fed in by a
  // static generator.
  def_series(cls, "P", &LoadParent::P,
             "Active power (MW). A load draws it, a static generator or an external grid feeds it in.");
  def_series(cls, "Q", &LoadParent::Q,
             "Reactive power (MVAr). A load draws it, a static generator or an external grid feeds it in.");
  def_base_init(cls, "LoadParent", Number{"P"}, Number{"Q"});
}

void bind_shunt_parent() {
  auto cls = declared<ShuntParent>();
  // The values hold at 1 per unit, and the power of a shunt goes with the square of the voltage: a
  // `B` of 10 feeds in 10 MVAr at 1.0 but 8.1 MVAr at 0.9.
  def_series(cls, "G", &ShuntParent::G, "Conductance: what the shunt draws (MW at 1 per unit).");
  def_series(cls, "B", &ShuntParent::B, "Susceptance (MVAr at 1 per unit): positive for a capacitor, which feeds in.");
  def_series(cls, "G0", &ShuntParent::G0, "Zero-sequence conductance (MW at 1 per unit, only stored).");
  def_series(cls, "B0", &ShuntParent::B0, "Zero-sequence susceptance (MVAr at 1 per unit, only stored).");
  // Binds a phase series as a read-only property with a `set_..._val` method beside it, so Python
  // can't assign a new series to the property. `series` is a member pointer. As the text says, a
  // `G` of 30 with the phases left at 0 counts as 10 in each. The local strings may end with the
  // call, since pybind11 keeps copies.
  const auto def_phase = [&](const std::string& name, auto series, const std::string& text) {
    const std::string doc = text + " Where `G` and `B` of all phases are 0, each has a third of the whole.";
    cls.def_readonly(name.c_str(), series, doc.c_str());
    def_fill(cls, ("set_" + name + "_val").c_str(), series);
  };
  def_phase("Ga", &ShuntParent::Ga, "Conductance of phase A (MW at 1 per unit).");
  def_phase("Gb", &ShuntParent::Gb, "Conductance of phase B (MW at 1 per unit).");
  def_phase("Gc", &ShuntParent::Gc, "Conductance of phase C (MW at 1 per unit).");
  def_phase("Ba", &ShuntParent::Ba, "Susceptance of phase A (MVAr at 1 per unit).");
  def_phase("Bb", &ShuntParent::Bb, "Susceptance of phase B (MVAr at 1 per unit).");
  def_phase("Bc", &ShuntParent::Bc, "Susceptance of phase C (MVAr at 1 per unit).");
  cls.def_readwrite("conn", &ShuntParent::conn,
                    "How the phases are connected. Three-phase power flows alone look at it.")
      .def_readwrite("cost", &ShuntParent::cost, "Price (only stored): no study counts a cost of shunts.");
  // The phase values, `conn` and the shunt's own `cost` field aren't among the extra numbers. The
  // four must stand in the order of the C++ constructor, which receives them as plain doubles.
  def_base_init(cls, "ShuntParent", Number{"G"}, Number{"B"}, Number{"G0"}, Number{"B0"});
}

}  // namespace

void bind_injection_bases(py::module_&) {
  bind_injection_parent();
  bind_load_parent();
  bind_shunt_parent();
}

}  // namespace zelk

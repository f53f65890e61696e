#include "engine/devices/groups.hpp"
#include "engine/devices/injection.hpp"
#include "python/bind.hpp"
#include "python/bindings.hpp"

namespace zelk {

namespace {

/// A number that a base's constructor takes between `active` and `cost`.
struct Number {
  using Value = double;
  const char* name;
  const char* doc;
};

/// Binds the constructor of a base: the arguments that all injections share, and the numbers of its own.
template <typename Class, std::same_as<Number>... Numbers>
void def_base_init(Class& cls, const std::string& class_name, const std::string& device, Numbers... numbers) {
  using Device = typename Class::type;
  std::string doc = "Constructor for " + class_name + ".\n\n:param nt: Number of timesteps\n:param name: Name of the " +
                    device + "\n:param idtag: ID tag for the " + device + "\n:param code: Code for the " + device +
                    "\n:param bus: Associated bus\n:param active: Active state";
  ((doc += std::string("\n:param ") + numbers.name + ": " + numbers.doc), ...);
  doc +=
      "\n:param cost: Cost profile\n:param mttf: Mean time to failure\n:param mttr: Mean time to repair"
      "\n:param capex: Capital expenditure\n:param opex: Operational expenditure\n:param build_status: Build status"
      "\n:param device_type: Device type";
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
  def_base_init(cls, "InjectionParent", "injection device");
  def_series(cls, "active", &InjectionParent::active, "The active state profile.", "Set the active state value.");
  def_series(cls, "cost", &InjectionParent::cost, "The cost profile.", "Set the cost value.");
  cls.def_readwrite("bus", &InjectionParent::bus, "The associated bus.")
      .def_readwrite("mttf", &InjectionParent::mttf, "Mean time to failure.")
      .def_readwrite("mttr", &InjectionParent::mttr, "Mean time to repair.")
      .def_readwrite("capex", &InjectionParent::capex, "Capital expenditure.")
      .def_readwrite("opex", &InjectionParent::opex, "Operational expenditure.")
      .def_readwrite("build_status", &InjectionParent::build_status, "Build status of the injection device.")
      .def_readwrite("facility", &InjectionParent::facility, "Associated facility.")
      .def_readwrite("technologies", &InjectionParent::technologies, "Associated technologies.");
}

/// Binds a series whose texts follow from what it holds ("active power") and its unit.
template <typename Class, typename Owner>
void def_quantity(Class& cls, const char* name, Profile<double> Owner::* series, std::string quantity,
                  const std::string& unit) {
  std::string sentence = quantity;
  sentence[0] = static_cast<char>(std::toupper(sentence[0]));
  const std::string doc = sentence + " profile (" + unit + ").\n\n:getter: Get the " + quantity +
                          " profile.\n:setter: Set the " + quantity + " profile.";
  const std::string fill_doc = "Set the " + quantity + " value.\n\n:param val: " + sentence + " value (" + unit + ").";
  def_series(cls, name, series, doc.c_str(), fill_doc.c_str());
}

void bind_load_parent() {
  auto cls = declared<LoadParent>();
  def_base_init(cls, "LoadParent", "load", Number{"P", "Active power (MW)"}, Number{"Q", "Reactive power (MVAr)"});
  def_quantity(cls, "P", &LoadParent::P, "active power", "MW");
  def_quantity(cls, "Q", &LoadParent::Q, "reactive power", "MVAr");
}

void bind_shunt_parent() {
  auto cls = declared<ShuntParent>();
  def_base_init(cls, "ShuntParent", "shunt", Number{"G", "Positive conductance (MW @ v=1 p.u.)"},
                Number{"B", "Positive susceptance (MVAr @ v=1 p.u.)"},
                Number{"G0", "Zero-sequence conductance (MW @ v=1 p.u.)"},
                Number{"B0", "Zero-sequence susceptance (MVAr @ v=1 p.u.)"});
  def_quantity(cls, "G", &ShuntParent::G, "positive conductance", "MW @ v=1 p.u.");
  def_quantity(cls, "B", &ShuntParent::B, "positive susceptance", "MVAr @ v=1 p.u.");
  def_quantity(cls, "G0", &ShuntParent::G0, "zero-sequence conductance", "MW @ v=1 p.u.");
  def_quantity(cls, "B0", &ShuntParent::B0, "zero-sequence susceptance", "MVAr @ v=1 p.u.");
  cls.def_readwrite("conn", &ShuntParent::conn, "Three-phase connection.")
      .def_readonly("Ga", &ShuntParent::Ga, "Conductance profile of phase A (MW @ v=1 p.u.).")
      .def_readonly("Gb", &ShuntParent::Gb, "Conductance profile of phase B (MW @ v=1 p.u.).")
      .def_readonly("Gc", &ShuntParent::Gc, "Conductance profile of phase C (MW @ v=1 p.u.).")
      .def_readonly("Ba", &ShuntParent::Ba, "Susceptance profile of phase A (MVAr @ v=1 p.u.).")
      .def_readonly("Bb", &ShuntParent::Bb, "Susceptance profile of phase B (MVAr @ v=1 p.u.).")
      .def_readonly("Bc", &ShuntParent::Bc, "Susceptance profile of phase C (MVAr @ v=1 p.u.).");
  def_fill(cls, "set_Ga_val", &ShuntParent::Ga);
  def_fill(cls, "set_Gb_val", &ShuntParent::Gb);
  def_fill(cls, "set_Gc_val", &ShuntParent::Gc);
  def_fill(cls, "set_Ba_val", &ShuntParent::Ba);
  def_fill(cls, "set_Bb_val", &ShuntParent::Bb);
  def_fill(cls, "set_Bc_val", &ShuntParent::Bc);
}

}  // namespace

void bind_injection_bases() {
  bind_injection_parent();
  bind_load_parent();
  bind_shunt_parent();
}

}  // namespace zelk

#include "engine/devices/groups.hpp"

#include "engine/devices/associations.hpp"
#include "python/bind.hpp"
#include "python/bindings.hpp"

namespace zelk {

namespace {

/// A class built from name, idtag and code alone.
template <typename Device>
DeviceClass<Device> record_class(const std::string& name, const std::string& name_doc, const std::string& idtag_doc,
                                 const std::string& code_doc, const char* default_name = "") {
  auto cls = declared<Device>();
  cls.def(py::init<std::string, const std::string&, std::string>(), py::arg("name") = default_name,
          py::arg("idtag") = "", py::arg("code") = "",
          ("Constructor for " + name + ".\n\n:param name: " + name_doc + "\n:param idtag: " + idtag_doc +
           "\n:param code: " + code_doc)
              .c_str());
  return cls;
}

void bind_area_groups() {
  auto group = declared<GenericAreaGroup>();
  group.def(py::init<DeviceType, std::string, const std::string&, std::string>(), py::arg("dtype"),
            py::arg("name") = "", py::arg("idtag") = "", py::arg("code") = "",
            "Constructor for GenericAreaGroup.\n\n:param dtype: Device type\n:param name: Name of the group\n:param "
            "idtag: ID tag\n:param code: Code");
  def_member(group, "latitude", &GenericAreaGroup::latitude, "Latitude of the area group.", "latitude");
  def_member(group, "longitude", &GenericAreaGroup::longitude, "Longitude of the area group.", "longitude");

  declared<Area>()
      .def(py::init<std::string, const std::string&, std::string, double>(), py::arg("name") = "",
           py::arg("idtag") = "", py::arg("code") = "", py::arg("spinning_reserve_requirement") = 0.0,
           "Constructor for Area.\n\n:param name: Name of the area\n:param idtag: ID tag\n:param code: Code for the "
           "area.")
      .def_readwrite("spinning_reserve_requirement", &Area::spinning_reserve_requirement,
                     "Area spinning reserve requirement in MW.")
      .def_readwrite("spinning_reserve_requirement_prof", &Area::spinning_reserve_requirement_prof,
                     "Area spinning reserve requirement profile in MW.")
      .def("set_spinning_reserve_requirement_val", &Area::set_spinning_reserve_requirement_val, py::arg("val"),
           "Set a scalar spinning reserve requirement for the full profile.")
      .def("get_spinning_reserve_requirement_at", &Area::get_spinning_reserve_requirement_at, py::arg("t"),
           "Get spinning reserve requirement at a timestep.");
  record_class<Zone>("Zone", "Name of the zone", "ID tag for the zone", "Code for the zone");
  record_class<Community>("Community", "Name of the community", "ID tag", "Code for the community.");
  record_class<Country>("Country", "Name of the country", "ID tag for the country", "Code for the country");
  record_class<Facility>("Facility", "Name of the facility", "ID tag for the facility", "Code for the facility");
  record_class<Municipality>("Municipality", "Name of the municipality", "ID tag for the municipality",
                             "Code for the municipality");
  record_class<Region>("Region", "Name of the region", "ID tag for the region", "Code for the region");
}

void bind_contingencies() {
  auto group = declared<ContingencyGroup>();
  group.def(py::init<std::string, const std::string&, std::string, std::string, bool>(), py::arg("name") = "",
            py::arg("idtag") = "", py::arg("code") = "", py::arg("category") = "", py::arg("active") = true,
            "Constructor for ContingencyGroup.\n\n:param name: Name of the contingency group\n:param idtag: ID tag for "
            "the group\n:param code: Code for the group\n:param category: Category of the contingency group\n:param "
            "active: Whether the contingency group participates in simulations");
  def_member(group, "category", &ContingencyGroup::category, "Category of the contingency group.", "category");
  group.def_readwrite("active", &ContingencyGroup::active,
                      "Whether the contingency group participates in simulations.");

  auto cls = declared<Contingency>();
  def_init(cls, "", optional(&ContingencyArgs::idtag, "idtag"),
           optional(&ContingencyArgs::device_idtag, "device_idtag"), optional(&ContingencyArgs::name, "name"),
           optional(&ContingencyArgs::code, "code"), optional(&ContingencyArgs::prop, "prop"),
           optional(&ContingencyArgs::value, "value"), optional(&ContingencyArgs::group, "group"),
           optional(&ContingencyArgs::tpe, "tpe", "DeviceType"));
  def_member(cls, "prop", &Contingency::prop, "Property indicating the contingency operation type.", "operation type");
  def_member(cls, "value", &Contingency::value, "Value associated with the contingency.", "value");
  def_member(cls, "group", &Contingency::group, "Contingency group pointer.", "group pointer");
  def_member(cls, "device_idtag", &Contingency::device_idtag, "Device ID tag associated with the contingency.",
             "device ID tag");
  def_member(cls, "tpe", &Contingency::tpe, "DeviceType.", "device DeviceType");
}

void bind_remedial_actions() {
  auto group = declared<RemedialActionGroup>();
  group.def(py::init<std::string, const std::string&, std::string, std::string>(), py::arg("name") = "",
            py::arg("idtag") = "", py::arg("code") = "", py::arg("category") = "",
            "Constructor for RemedialActionGroup.\n\n:param name: Name of the remedial action group\n:param idtag: ID "
            "tag for the group\n:param code: Code for the group\n:param category: Category of the remedial action "
            "group");
  def_member(group, "category", &RemedialActionGroup::category, "Category of the remedial action group.", "category");

  auto cls = declared<RemedialAction>();
  def_init(cls, "Constructor for RemedialAction.",
           optional(&RemedialActionArgs::idtag, "idtag", "Remedial action ID tag"),
           optional(&RemedialActionArgs::device_idtag, "device_idtag", "Device ID tag"),
           optional(&RemedialActionArgs::name, "name", "Name of the remedial action"),
           optional(&RemedialActionArgs::code, "code", "Code for the remedial action"),
           optional(&RemedialActionArgs::prop, "prop", "Contingency operation type"),
           optional(&RemedialActionArgs::value, "value", "Value associated with the remedial action"),
           optional(&RemedialActionArgs::group, "group", "Pointer to the associated remedial action group"));
  def_member(cls, "prop", &RemedialAction::prop, "Property indicating the contingency operation type.",
             "operation type");
  def_member(cls, "value", &RemedialAction::value, "Value associated with the remedial action.", "value");
  def_member(cls, "group", &RemedialAction::group, "Pointer to the associated remedial action group.", "group pointer");
  def_member(cls, "device_idtag", &RemedialAction::device_idtag, "Device ID tag associated with the remedial action.",
             "device ID tag");
}

void bind_investments() {
  auto group = declared<InvestmentGroup>();
  group.def(py::init<std::string, const std::string&, std::string, std::string>(), py::arg("name") = "",
            py::arg("idtag") = "", py::arg("code") = "", py::arg("category") = "",
            "Constructor for InvestmentGroup.\n\n:param name: Name of the investment group\n:param idtag: ID tag for "
            "the group\n:param code: Code for the group\n:param category: Category of the investment group");
  def_member(group, "category", &InvestmentGroup::category, "Category of the investment group.", "category");

  auto cls = declared<Investment>();
  def_init(cls, "Constructor for Investment.", optional(&InvestmentArgs::idtag, "idtag", "Investment ID tag"),
           optional(&InvestmentArgs::device_idtag, "device_idtag", "Device ID tag"),
           optional(&InvestmentArgs::name, "name", "Name of the investment"),
           optional(&InvestmentArgs::code, "code", "Code for the investment"),
           optional(&InvestmentArgs::CAPEX, "CAPEX", "Capital expenditure"),
           optional(&InvestmentArgs::OPEX, "OPEX",
                    "Operational expenditure\n:param status_: Investment status (active or not)"),
           optional(&InvestmentArgs::status, "status"),
           optional(&InvestmentArgs::group, "group", "Pointer to the associated InvestmentGroup"));
  def_member(cls, "device_idtag", &Investment::device_idtag, "Device ID tag associated with the investment.",
             "device ID tag");
  def_member(cls, "CAPEX", &Investment::CAPEX, "Capital expenditure of the investment.", "CAPEX");
  def_member(cls, "OPEX", &Investment::OPEX,
             "Operational expenditure of the investment. It enters no objective of an evaluation.", "OPEX");
  cls.def_readwrite("status", &Investment::status,
                    "Status of the investment (active or inactive).\n\n:getter: Check if the investment is active.\n"
                    ":setter: Set the investment status.");
  def_member(cls, "group", &Investment::group, "Pointer to the associated InvestmentGroup.",
             "investment group pointer");
}

void bind_organisations() {
  auto group = declared<BranchGroup>();
  group.def(py::init<std::string, const std::string&, std::string, BranchGroupTypes>(), py::arg("name") = "",
            py::arg("idtag") = "", py::arg("code") = "", py::arg("group_type") = BranchGroupTypes::GenericGroup,
            "Constructor for BranchGroup.\n\n:param name: Name of the branch group\n:param idtag: ID tag\n:param code: "
            "Code\n:param group_type: Branch group type");
  def_member(group, "group_type", &BranchGroup::group_type, "Branch group type.", "branch group type");

  record_class<ModellingAuthority>("ModellingAuthority", "Name of the modelling authority", "ID tag for the authority",
                                   "Code for the authority");
  declared<MarketUnit>()
      .def(py::init<std::string, std::string, const std::string&, std::string>(), py::arg("name") = "",
           py::arg("code") = "", py::arg("idtag") = "", py::arg("color") = "#00aad4",
           "Constructor for MarketUnit.\n\n:param name: Name of the market unit\n:param code: Code for the market "
           "unit\n:param idtag: ID tag for the market unit\n:param color: Color in diagrams")
      .def_readwrite("color", &MarketUnit::color, "Color in diagrams.");
  declared<Owner>()
      .def(
          py::init<std::string, std::string, const std::string&, std::string>(), py::arg("name") = "",
          py::arg("code") = "", py::arg("idtag") = "", py::arg("color") = "#00aad4",
          "Constructor for Owner.\n\n:param name: Name of the owner\n:param code: Code for the owner\n:param idtag: ID "
          "tag for the owner\n:param color: Color in diagrams")
      .def_readwrite("address", &Owner::address, "Postal address.")
      .def_readwrite("color", &Owner::color, "Color in diagrams.");
}

void bind_redispatch() {
  using Buses = std::unordered_set<std::size_t>;
  declared<InterAggregationInfo>()
      .def(py::init<Buses, Buses, std::string, const std::string&, std::string>(), py::arg("up_buses") = Buses(),
           py::arg("down_buses") = Buses(), py::arg("name") = "", py::arg("idtag") = "", py::arg("code") = "",
           "Constructor for InterAggregationInfo.\n\n:param up_buses: Positions of the buses whose units may only go "
           "up\n:param down_buses: Positions of those whose units may only go down\n:param name: Name\n:param idtag: "
           "ID tag\n:param code: Code")
      .def_readwrite("up_buses", &InterAggregationInfo::up_buses, "Positions of the buses whose units may only go up.")
      .def_readwrite("down_buses", &InterAggregationInfo::down_buses,
                     "Positions of the buses whose units may only go down.");
}

void bind_technologies_and_fuels() {
  auto gas = record_class<EmissionGas>("EmissionGas", "Name of the emission gas", "ID tag for the emission gas",
                                       "Code for the emission gas", "Fuel");
  def_member(gas, "cost", &EmissionGas::cost, "Cost associated with the emission gas.", "cost");
  def_member(gas, "color", &EmissionGas::color, "Color representation of the emission gas.", "color");

  auto fuel = record_class<Fuel>("Fuel", "Name of the fuel", "ID tag for the fuel", "Code for the fuel", "Fuel");
  def_member(fuel, "cost", &Fuel::cost, "Cost associated with the fuel.", "cost");
  def_member(fuel, "color", &Fuel::color, "Color representation of the fuel.", "color");

  auto technology = record_class<Technology>("Technology", "Name of the technology", "ID tag for the technology",
                                             "Code for the technology", "Fuel");
  def_member(technology, "name2", &Technology::name2, "The secondary name of the technology.", "secondary name");
  def_member(technology, "name3", &Technology::name3, "The tertiary name of the technology.", "tertiary name");
  def_member(technology, "name4", &Technology::name4, "The quaternary name of the technology.", "quaternary name");
  def_member(technology, "color", &Technology::color, "Color representation of the technology.", "color");
}

void bind_associations() {
  auto association = declared<Association>();
  association
      .def(py::init<Association::Object, double>(), py::arg("api_obj").none(false), py::arg("value"),
           "Constructor for Association.\n\n:param api_obj: API object pointer (Fuel, Technology, or EmissionGas)\n"
           ":param value: Association value")
      .def_property(
          "api_object", &Association::api_object,
          py::cpp_function(&Association::set_api_object, py::is_method(association), py::arg("api_object").none(false)),
          "The API object (FuelPtr, TechnologyPtr, or EmissionGasPtr).\n\n:getter: Get the API "
          "object.\n:setter: Set the API object.")
      .def("get_api_object_idtag", &Association::get_api_object_idtag,
           "Get the ID tag of the API object.\n\n:return: The ID tag as a string.")
      .def("__eq__", &Association::operator==, py::is_operator(),
           "Equality operator for Association.\n\n:param other: The other Association object.\n:return: True if equal, "
           "False otherwise.");
  def_member(association, "value", &Association::value, "The association value.", "association value");

  declared<Associations>()
      .def(py::init<DeviceType>(), py::arg("dtype"),
           "Constructor for Associations.\n\n:param dtype: The device type associated with these associations.")
      .def("add", &Associations::add, py::arg("val"),
           "Add an Association to the collection.\n\n:param val: The Association to add.")
      .def("add_object", &Associations::add_object, py::arg("api_obj").none(false), py::arg("val"),
           "Add an API object and its associated value.\n\n:param api_obj: The API object (Fuel, Technology, or "
           "EmissionGas).\n:param val: The value associated with the object.")
      .def("remove", &Associations::remove, py::arg("val"),
           "Remove an Association from the collection.\n\n:param val: The Association to remove.")
      .def("remove_by_key", &Associations::remove_by_key, py::arg("val"),
           "Remove an Association by its key.\n\n:param val: The key of the Association to remove.");
}

}  // namespace

void bind_groups() {
  bind_area_groups();
  bind_contingencies();
  bind_remedial_actions();
  bind_investments();
  bind_organisations();
  bind_redispatch();
  bind_technologies_and_fuels();
  bind_associations();
}

}  // namespace zelk

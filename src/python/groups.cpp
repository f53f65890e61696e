/*
 * Gives Python the records that classify or refer to devices: areas, contingencies, remedial
 * actions, investments, owners, fuels and their associations. The binders take their class from
 * `declared` and add properties and a constructor to it, which is why `bind_groups` leaves its
 * module parameter unnamed. Small templates cover classes that share a constructor signature, and
 * classes with more to them are written out. Events and investments refer to their device by ID
 * tag and to their group by a handle that may be None. Many properties are only stored, and their
 * docstrings say so.
 */
#include "engine/devices/groups.hpp"

#include "engine/devices/associations.hpp"
#include "python/bind.hpp"

namespace zelk {

namespace {

/// Binds the constructor of a class that is built from name, idtag and code alone.
template <typename Device>
void def_record_init(DeviceClass<Device>& cls, const std::string& name, const char* default_name = "") {
  // The `py::arg` names are matched to the constructor by position. All three arguments are
  // strings, so a swapped pair would compile and put the name into the ID tag. The default name
  // becomes a Python string at once, so the pointer needn't live on.
  cls.def(py::init<std::string, const std::string&, std::string>(), py::arg("name") = default_name,
          py::arg("idtag") = "", py::arg("code") = "",
          constructor_doc(cls, "Constructor for " + name + ".", {{"name"}, {"idtag"}, {"code"}}).c_str());
}

template <typename Device>
void bind_plain_record(const std::string& name) {
  // For classes that get no properties of their own here, just the constructor.
  auto cls = declared<Device>();
  def_record_init(cls, name);
}

void bind_area_groups() {
  auto group = declared<GenericAreaGroup>();
  // `dtype` comes first and has no default, as one class serves several kinds of group. In C++17
  // and later, the calls earlier in a chain run before the arguments of the next one, so
  // `constructor_doc` is given a class that has its properties already.
  group.def_readwrite("latitude", &GenericAreaGroup::latitude, "Latitude (deg, only stored).")
      .def_readwrite("longitude", &GenericAreaGroup::longitude, "Longitude (deg, only stored).")
      .def(py::init<DeviceType, std::string, const std::string&, std::string>(), py::arg("dtype"), py::arg("name") = "",
           py::arg("idtag") = "", py::arg("code") = "",
           constructor_doc(group, "Constructor for GenericAreaGroup.",
                           {{"dtype", "Kind of the group."}, {"name"}, {"idtag"}, {"code"}})
               .c_str());

  auto area = declared<Area>();
  // Assigning the property runs the same method as `set_spinning_reserve_requirement_val`, so both
  // ways reset the steps. Bound as a plain field, it would change the single value and leave the
  // series with the old numbers. The reverse doesn't hold: assigning the `_prof` series leaves the
  // single value alone, and that value then serves the steps beyond its end.
  area.def_property(
          "spinning_reserve_requirement", [](const Area& area) { return area.spinning_reserve_requirement; },
          &Area::set_spinning_reserve_requirement_val,
          "Power that the running generators of the area hold in reserve (MW), where an optimal power flow "
          "has `area_spinning_reserve`. Setting it changes all steps.")
      .def_readwrite("spinning_reserve_requirement_prof", &Area::spinning_reserve_requirement_prof,
                     "The reserve by time step (MW). Beyond its end `spinning_reserve_requirement` holds.")
      .def("set_spinning_reserve_requirement_val", &Area::set_spinning_reserve_requirement_val, py::arg("val"),
           "Ask for the same reserve (MW) at every step.")
      .def("get_spinning_reserve_requirement_at", &Area::get_spinning_reserve_requirement_at, py::arg("t"),
           "Get the reserve of a step (MW).")
      .def(py::init<std::string, const std::string&, std::string, double>(), py::arg("name") = "",
           py::arg("idtag") = "", py::arg("code") = "", py::arg("spinning_reserve_requirement") = 0.0,
           constructor_doc(area, "Constructor for Area.",
                           {{"name"}, {"idtag"}, {"code"}, {"spinning_reserve_requirement"}})
               .c_str());

  bind_plain_record<Zone>("Zone");
  bind_plain_record<Community>("Community");
  bind_plain_record<Country>("Country");
  bind_plain_record<Facility>("Facility");
  bind_plain_record<Municipality>("Municipality");
  bind_plain_record<Region>("Region");
}

// Shared by the contingency, remedial action and investment groups, so that their help reads the
// same.
constexpr const char* category_text = "Any word to sort groups by (only stored).";

/// Binds a group of remedial actions or investments.
template <typename Group>
void bind_categorised_group(const std::string& name) {
  // Serves the two groups whose constructor ends with `category`. `ContingencyGroup` takes
  // `active` after it and is therefore bound by itself.
  auto group = declared<Group>();
  group.def_readwrite("category", &Group::category, category_text)
      .def(py::init<std::string, const std::string&, std::string, std::string>(), py::arg("name") = "",
           py::arg("idtag") = "", py::arg("code") = "", py::arg("category") = "",
           constructor_doc(group, "Constructor for " + name + ".", {{"name"}, {"idtag"}, {"code"}, {"category"}})
               .c_str());
}

void bind_contingencies() {
  using Args = ContingencyArgs;
  auto group = declared<ContingencyGroup>();
  group.def_readwrite("category", &ContingencyGroup::category, category_text)
      .def_readwrite("active", &ContingencyGroup::active, "Whether studies look at this outage.")
      .def(py::init<std::string, const std::string&, std::string, std::string, bool>(), py::arg("name") = "",
           py::arg("idtag") = "", py::arg("code") = "", py::arg("category") = "", py::arg("active") = true,
           constructor_doc(group, "Constructor for ContingencyGroup.",
                           {{"name"}, {"idtag"}, {"code"}, {"category"}, {"active"}})
               .c_str());

  auto cls = declared<Contingency>();
  // `prop` decides how `value` is read. With `PowerPercentage`, 40 leaves 40 MW of a device that
  // gives 100 MW; it doesn't take 40 MW away. With `Active`, the number plays no part, unlike in a
  // remedial action, where 0 and 1 mean opposite things.
  cls.def_readwrite("prop", &Contingency::prop, "What `value` means.")
      .def_readwrite("value", &Contingency::value,
                     "With `Active`, studies switch the device off, whatever it is. With `PowerPercentage`, the per "
                     "cent of its power that remain.")
      .def_readwrite("group", &Contingency::group,
                     "Events that happen together with this one. None: no study looks at it.")
      .def_readwrite("device_idtag", &Contingency::device_idtag, "`get_idtag()` of the device that it happens to.")
      .def_readwrite("tpe", &Contingency::tpe, "Kind of the device (only stored).");
  // `idtag` and `device_idtag` come before `name` here, while the groups start with `name`.
  // Positional calls from Python depend on this order, so add new arguments at the end. The
  // functions that use `OPTIONAL` each name their argument struct `Args` first.
  def_init(cls, "Constructor for Contingency.", OPTIONAL(idtag), OPTIONAL(device_idtag), OPTIONAL(name), OPTIONAL(code),
           OPTIONAL(prop), OPTIONAL(value), OPTIONAL(group), OPTIONAL(tpe));
}

void bind_remedial_actions() {
  using Args = RemedialActionArgs;
  bind_categorised_group<RemedialActionGroup>("RemedialActionGroup");

  auto cls = declared<RemedialAction>();
  // These fields are stored as given. Binding `device_idtag` as a plain field means that assigning
  // it looks up no device, so a mistyped tag raises no error here.
  cls.def_readwrite("prop", &RemedialAction::prop, "What `value` means.")
      .def_readwrite("value", &RemedialAction::value,
                     "With `Active`, 0 switches the device off and 1 switches it on. With `PowerPercentage`, the per "
                     "cent of its power that remain.")
      .def_readwrite("group", &RemedialAction::group, "Changes that are made together with this one, or None.")
      .def_readwrite("device_idtag", &RemedialAction::device_idtag, "`get_idtag()` of the device that it changes.");
  def_init(cls, "Constructor for RemedialAction.", OPTIONAL(idtag), OPTIONAL(device_idtag), OPTIONAL(name),
           OPTIONAL(code), OPTIONAL(prop), OPTIONAL(value), OPTIONAL(group));
}

void bind_investments() {
  using Args = InvestmentArgs;
  bind_categorised_group<InvestmentGroup>("InvestmentGroup");

  auto cls = declared<Investment>();
  // The device is in the grid before the investment is made, so `status` tells which way to switch
  // it: true puts it into service, false takes it out.
  cls.def_readwrite("device_idtag", &Investment::device_idtag,
                    "`get_idtag()` of the device that it is about. The grid has the device already, out of service.")
      .def_readwrite("CAPEX", &Investment::CAPEX, "What the investment costs, in any currency.")
      .def_readwrite("OPEX", &Investment::OPEX, "What a year of operation costs (only stored).")
      .def_readwrite("status", &Investment::status,
                     "Whether the investment puts the device into service, or takes it out.")
      .def_readwrite("group", &Investment::group,
                     "Investments that are made together with this one. None: no study looks at it.");
  // The order starts like that of contingencies and remedial actions: both tags, then `name` and
  // `code`. The two costs come next, as doubles that a positional call can easily swap.
  def_init(cls, "Constructor for Investment.", OPTIONAL(idtag), OPTIONAL(device_idtag), OPTIONAL(name), OPTIONAL(code),
           OPTIONAL(CAPEX), OPTIONAL(OPEX), OPTIONAL(status), OPTIONAL(group));
}

/// Binds a company, which diagrams show in a colour of its own.
template <typename Company>
void bind_company(const std::string& name) {
  // `code` comes before `idtag` in this constructor, the other way round from the plain records.
  // Both are strings, so copying the argument list of another class would compile and mix them up.
  auto cls = declared<Company>();
  cls.def_readwrite("color", &Company::color, "Colour in diagrams, as \"#00aad4\" (only stored).")
      .def(py::init<std::string, std::string, const std::string&, std::string>(), py::arg("name") = "",
           py::arg("code") = "", py::arg("idtag") = "", py::arg("color") = "#00aad4",
           constructor_doc(cls, "Constructor for " + name + ".", {{"name"}, {"code"}, {"idtag"}, {"color"}}).c_str());
}

void bind_organisations() {
  auto group = declared<BranchGroup>();
  // The default `GenericGroup` is turned into a Python object while this line runs. pybind11 must
  // know the enum by then, or importing the module fails.
  group.def_readwrite("group_type", &BranchGroup::group_type, "What the branches have in common (only stored).")
      .def(py::init<std::string, const std::string&, std::string, BranchGroupTypes>(), py::arg("name") = "",
           py::arg("idtag") = "", py::arg("code") = "", py::arg("group_type") = BranchGroupTypes::GenericGroup,
           constructor_doc(group, "Constructor for BranchGroup.", {{"name"}, {"idtag"}, {"code"}, {"group_type"}})
               .c_str());

  bind_plain_record<ModellingAuthority>("ModellingAuthority");
  bind_company<MarketUnit>("MarketUnit");
  bind_company<Owner>("Owner");
  // `bind_company` has declared and filled `Owner` already. Asking for it again gives a handle to
  // the same class, which is how this field, which `MarketUnit` lacks, is added on top.
  declared<Owner>().def_readwrite("address", &Owner::address, "Postal address (only stored).");
}

void bind_redispatch() {
  using Buses = std::unordered_set<std::size_t>;
  auto cls = declared<InterAggregationInfo>();
  // The sets hold positions, not bus objects or ID tags, so they refer to other buses once the
  // order of the buses changes. Repeated positions collapse, {3, 3, 5} holding just 3 and 5, and
  // the order in which they were given is lost.
  cls.def_readwrite("up_buses", &InterAggregationInfo::up_buses, "Positions of the buses whose units may only go up.")
      .def_readwrite("down_buses", &InterAggregationInfo::down_buses,
                     "Positions of the buses whose units may only go down.")
      .def(py::init<Buses, Buses, std::string, const std::string&, std::string>(), py::arg("up_buses") = Buses(),
           py::arg("down_buses") = Buses(), py::arg("name") = "", py::arg("idtag") = "", py::arg("code") = "",
           constructor_doc(cls, "Constructor for InterAggregationInfo.",
                           {{"up_buses"}, {"down_buses"}, {"name"}, {"idtag"}, {"code"}})
               .c_str());
}

/// Binds what fuels, gases and technologies are made with. The default name of all three is that of the fuel.
template <typename Record>
DeviceClass<Record> bind_coloured_record(const std::string& name) {
  // The colour isn't a constructor argument, so Python sets it afterwards. The handle is returned
  // for the caller to add the fields of its own class.
  auto cls = declared<Record>();
  cls.def_readwrite("color", &Record::color, "Colour in diagrams, as \"#00aad4\" (only stored).");
  def_record_init(cls, name, "Fuel");
  return cls;
}

void bind_technologies_and_fuels() {
  // The returned handle is a temporary, but it refers to the Python class itself, so what is
  // chained onto it stays after the handle is gone.
  bind_coloured_record<EmissionGas>("EmissionGas")
      .def_readwrite("cost", &EmissionGas::cost, "Price of the emission (only stored): `cost` of a generator counts.");
  bind_coloured_record<Fuel>("Fuel").def_readwrite("cost", &Fuel::cost,
                                                   "Price of the fuel (only stored): `cost` of a generator counts.");
  bind_coloured_record<Technology>("Technology")
      .def_readwrite("name2", &Technology::name2, "Second name (only stored).")
      .def_readwrite("name3", &Technology::name3, "Third name (only stored).")
      .def_readwrite("name4", &Technology::name4, "Fourth name (only stored).");
}

void bind_associations() {
  auto association = declared<Association>();
  // The setter is built by hand as a `cpp_function` so that `none(false)` applies to its argument
  // alone; `is_method` marks the first parameter as self. Like the constructor, it turns None away
  // with a TypeError. The constructor calls its argument `api_obj`, though the property is
  // `api_object`; keyword callers depend on both names. With `is_operator`, comparing with an
  // unrelated type yields NotImplemented instead of an error, so Python can settle on False.
  association
      .def_property(
          "api_object", &Association::api_object,
          py::cpp_function(&Association::set_api_object, py::is_method(association), py::arg("api_object").none(false)),
          "Fuel, technology or emission gas that a device is given.")
      .def_readwrite("value", &Association::value, "Share of a technology (0-1); fuel used or gas emitted per MWh.")
      .def("get_api_object_idtag", &Association::get_api_object_idtag,
           "Get the ID tag of the fuel, technology or emission gas.")
      .def("__eq__", &Association::operator==, py::is_operator(), "Whether record and value are the same.")
      .def(
          py::init<Association::Object, double>(), py::arg("api_obj").none(false), py::arg("value"),
          constructor_doc(association, "Constructor for Association.", {{"api_obj", "api_object"}, {"value"}}).c_str());

  auto associations = declared<Associations>();
  // The record alone decides whether an association is there already. After adding a fuel with
  // 0.3, adding it again with 0.5 keeps 0.3; to change the share, remove it and then add it.
  // `remove` likewise ignores the value, so an association with 0.5 takes out the one with 0.3,
  // although `==` calls the two different.
  associations
      .def(py::init<DeviceType>(), py::arg("dtype"),
           constructor_doc(associations, "Constructor for Associations.", {{"dtype", "Kind of the records."}}).c_str())
      .def("add", &Associations::add, py::arg("val"),
           "Add an association. One with the same record stays as it is: remove that first.")
      .def(
          "add_object", &Associations::add_object, py::arg("api_obj").none(false), py::arg("val"),
          "Add a fuel, technology or emission gas with the `value` of its association. One that is there already stays "
          "as it is: remove it first.")
      .def("remove", &Associations::remove, py::arg("val"), "Remove the association with the same record.")
      .def("remove_by_key", &Associations::remove_by_key, py::arg("val"),
           "Remove the association with a record.\n\n:param val: ID tag of the record.");
}

}  // namespace

void bind_groups(py::module_&) {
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

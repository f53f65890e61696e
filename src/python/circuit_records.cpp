// The records of a compiled circuit. A property is made from each column that a record lists: reading gives a copy,
// assigning replaces the column. Whatever reads a whole record checks that its columns belong together.

#include <algorithm>

#include "engine/compiler/branch_data.hpp"
#include "engine/compiler/bus_data.hpp"
#include "engine/compiler/injection_data.hpp"
#include "engine/core/format.hpp"
#include "python/arrays.hpp"
#include "python/bind.hpp"

namespace zelk {

namespace {

// One function for each type of column, not for each column: that would take minutes to compile.

template <typename Class, typename Record, typename Column>
void def_column(Class& cls, const char* name, Column Record::* column) {
  // Catches the columns that the two more specialised overloads below don't take, plain vectors of
  // numbers among them. The conversion is left to pybind11 and the converters of the headers.
  cls.def_readwrite(name, column);
}

template <typename Class, typename Record>
void def_column(Class& cls, const char* name, TextColumn Record::* column) {
  // Python sees a list of strings, which is built on reading and turned into a `TextColumn` on
  // writing. Changing an entry of that list leaves the record as it is; assign the whole list.
  cls.def_property(
      name, [column](const Record& record) { return (record.*column).to_list(); },
      [column](Record& record, std::vector<std::string> texts) { record.*column = std::move(texts); });
}

/// A record may hold a value that is no member of its enumeration, as the bus types do before they are set.
template <typename Class, typename Record, typename E>
  requires std::is_enum_v<E>
void def_column(Class& cls, const char* name, std::vector<E> Record::* column) {
  // The check runs over the whole column before anything is converted. The first entry without a
  // member raises a ValueError that names its number, and the column can be read again once valid
  // types are assigned.
  const auto read = [column](const Record& record) {
    for (const E entry : record.*column) {
      const int value = static_cast<int>(entry);
      // The comparison is between whole numbers, since an enumeration variable can hold a number
      // that none of its members has.
      if (!std::ranges::contains(enum_members<E>(), value, &EnumMember::value)) {
        throw py::value_error(zelk::format("{} is no member of the enumeration", value));
      }
    }
    return record.*column;
  };
  cls.def_property(name, read, [column](Record& record, std::vector<E> values) {
    if constexpr (std::is_same_v<E, BusMode>) {
      // Bus types go through the record's own `set_types` instead of replacing the column
      // directly. A record that lists a column of `BusMode` must therefore have that method, or it
      // doesn't compile; for other enumerations this branch is left out.
      record.set_types(std::move(values));
    } else {
      record.*column = std::move(values);
    }
  });
}

template <typename Record, typename... Base>
auto bind_record(py::module_& m, const char* name, const char* doc) {
  // pybind11 refuses a class whose base it doesn't know yet, so a record given in `Base` has to be
  // bound before this one.
  py::class_<Record, Base...> cls(m, name, py::module_local(), doc);
  // A record with `nelm` is made from two sizes, one without it from the buses alone: `LoadData(3,
  // 5)` has 3 loads in a grid of 5 buses, `BusData(5)` has 5 buses. Records with a base inherit
  // `nelm` and `nbus`. Both are plain fields: writing one changes the number and not the length of
  // the columns.
  if constexpr (requires { &Record::nelm; }) {
    cls.def(py::init<std::uint64_t, std::uint64_t>(), "Make a record of so many elements in a grid of so many buses.");
    if constexpr (sizeof...(Base) == 0) cls.def_readwrite("nelm", &Record::nelm);
  } else {
    cls.def(py::init<std::uint64_t>(), "Make a record of so many buses.");
  }
  if constexpr (sizeof...(Base) == 0) cls.def_readwrite("nbus", &Record::nbus);
  // `holds` is part of the field's type, so columns of phase values are left out during
  // compilation and need no `def_column` that fits them. `in_python` is looked at when the module
  // loads.
  const auto def_field = [&]<typename F>(const F& field) {
    if constexpr (F::holds != Holds::PhaseValues) {
      if (field.in_python) def_column(cls, field.name, field.column);
    }
  };
  std::apply([&](const auto&... field) { (def_field(field), ...); }, Record::fields());
  // Handing back the class lets the caller add what is not a column, such as `any_pf_control`.
  return cls;
}

}  // namespace

void bind_circuit_records(py::module_& m) {
  bind_record<BusData>(m, "BusData", R"(The buses of a circuit: an array for each attribute, an entry for each bus.

`Vnom` is in kV, the other voltages are per unit, angles in rad, powers in MW and MVAr.)");

  // The two matrices are methods behind read-only properties, so they run at each reading. With 3
  // buses, an element from bus 0 to bus 2 has the row 1, 0, 0 in the first and 0, 0, 1 in the
  // second.
  bind_record<BranchParentData>(m, "BranchParentData",
                                R"(What the elements between two buses have in common: an entry for each element.

`F` and `T` are the positions of their buses, -1 for none. Ratings are in MVA, `mttf` and `mttr` in hours;
`overload_cost` is what a MWh beyond the rating costs.)")
      .def_property_readonly("C_branch_bus_f", &BranchParentData::C_branch_bus_f,
                             "Elements by buses: 1 where an element begins.")
      .def_property_readonly("C_branch_bus_t", &BranchParentData::C_branch_bus_t,
                             "Elements by buses: 1 where an element ends.");
  // Comes after `BranchParentData`, its base, as the HVDC lines and converters below must too.
  bind_record<PassiveBranchData, BranchParentData>(
      m, "PassiveBranchData", "Impedances and admittances of the branches, per unit: an entry for each branch.");
  bind_record<ActiveBranchData>(m, "ActiveBranchData", R"(Taps and set points of the branches: an entry for each branch.

Tap magnitudes and set points are per unit, tap angles in rad. `Pset` and `Qset` count power into the branch at the end
that the control names.)")
      .def_readwrite("any_pf_control", &ActiveBranchData::any_pf_control,
                     "Whether some branch or converter controls a power flow.");
  bind_record<HvdcData, BranchParentData>(m, "HvdcData", R"(The HVDC lines: an entry for each line.

`Pset` flows from `F` to `T`. Powers are in MW and MVAr, `r` in Ω, `Vset_f` and `Vset_t` per unit, `Vnf` and `Vnt` in kV,
`angle_droop` in MW/deg.)");
  bind_record<VscData, BranchParentData>(m, "VscData", R"(The converters: an entry for each one. `F` is the DC side.

The value of a control is in MW or MVAr, per unit or in degrees, by what it controls; with a voltage droop, power
is per unit. `alpha1` to `alpha3` are losses per unit. `ysvs` is what is drawn at a voltage of 1 per unit, in MVAr.)");

  // An example of the cost: with `cost_0` 10, `cost_1` 2 and `cost_2` 0.01, an hour at 100 MW
  // costs 10 + 200 + 100 = 310. `BatteryData` below inherits from this class and so has to follow
  // it.
  bind_record<GeneratorData>(m, "GeneratorData", R"(The generators: an entry for each one.

Powers are in MW and MVAr, fed in where positive; times in hours, voltages and impedances per unit. An hour at P MW costs
`cost_0` + `cost_1` P + `cost_2` P².)")
      .def_readwrite("name_to_idx", &GeneratorData::name_to_idx, "Position of each generator by its name.");
  bind_record<BatteryData, GeneratorData>(m, "BatteryData", R"(The batteries: an entry for each one.

Energies are in MWh, states of charge and efficiencies fractions (0-1).)");
  // Mind the signs: S = 2 + 3j draws 2 MW and 3 MVAr, but Y = 2 + 3j draws 2 MW and feeds in 3
  // MVAr. At a voltage of 0.9 the part of `I` shrinks to 0.9 of its value and that of `Y` to 0.81,
  // while `S` stays.
  bind_record<LoadData>(m, "LoadData", R"(Loads and other devices of given power: an entry for each one.

The power `S`, the current `I` and the admittance `Y` are in MW + j MVAr, the latter two at a voltage of 1 per unit.
What is drawn is positive, but for the imaginary parts of `I` and `Y`: there, what is fed in is. `cost` is that of a MWh
not delivered.)");
  bind_record<ShuntData>(m, "ShuntData", R"(The shunts: an entry for each one.

`Y` is in MW + j MVAr at a voltage of 1 per unit, `qmin` and `qmax` likewise: MW are drawn, MVAr fed in where positive.
`vset` is per unit.)");
}

}  // namespace zelk

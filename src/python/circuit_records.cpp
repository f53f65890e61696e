// The records of a compiled circuit. A property is made from each column that a record lists: reading gives a copy,
// assigning replaces the column. Whatever reads a whole record checks that its columns belong together.

#include <algorithm>
#include <format>

#include "engine/compiler/branch_data.hpp"
#include "engine/compiler/bus_data.hpp"
#include "engine/compiler/injection_data.hpp"
#include "python/arrays.hpp"
#include "python/bind.hpp"
#include "python/bindings.hpp"

namespace zelk {

namespace {

// One function for each type of column, not for each column: that would take minutes to compile.

template <typename Class, typename Record, typename Column>
void def_column(Class& cls, const char* name, Column Record::* column) {
  cls.def_readwrite(name, column);
}

template <typename Class, typename Record>
void def_column(Class& cls, const char* name, TextColumn Record::* column) {
  cls.def_property(
      name, [column](const Record& record) { return (record.*column).to_list(); },
      [column](Record& record, std::vector<std::string> texts) { record.*column = std::move(texts); });
}

/// A record may hold a value that is no member of its enumeration, as the bus types do before they are set.
template <typename Class, typename Record, typename E>
  requires std::is_enum_v<E>
void def_column(Class& cls, const char* name, std::vector<E> Record::* column) {
  const auto read = [column](const Record& record) {
    for (const E entry : record.*column) {
      const int value = static_cast<int>(entry);
      if (!std::ranges::contains(enum_members<E>(), value, &EnumMember::value)) {
        throw py::value_error(std::format("{} is no member of the enumeration", value));
      }
    }
    return record.*column;
  };
  cls.def_property(name, read, [column](Record& record, std::vector<E> values) { record.*column = std::move(values); });
}

template <typename Record, typename... Base>
auto bind_record(py::module_& m, const char* name) {
  py::class_<Record, Base...> cls(m, name, py::module_local());
  if constexpr (requires { &Record::nelm; }) {
    cls.def(py::init<std::uint64_t, std::uint64_t>());
    if constexpr (sizeof...(Base) == 0) cls.def_readwrite("nelm", &Record::nelm);
  } else {
    cls.def(py::init<std::uint64_t>());
  }
  if constexpr (sizeof...(Base) == 0) cls.def_readwrite("nbus", &Record::nbus);
  const auto def_field = [&]<typename F>(const F& field) {
    if constexpr (F::holds != Holds::PhaseValues) {
      if (field.in_python) def_column(cls, field.name, field.column);
    }
  };
  std::apply([&](const auto&... field) { (def_field(field), ...); }, Record::fields());
  return cls;
}

}  // namespace

void bind_circuit_records(py::module_& m) {
  bind_record<BusData>(m, "BusData");

  bind_record<BranchParentData>(m, "BranchParentData")
      .def_property_readonly("C_branch_bus_f", &BranchParentData::C_branch_bus_f)
      .def_property_readonly("C_branch_bus_t", &BranchParentData::C_branch_bus_t);
  bind_record<PassiveBranchData, BranchParentData>(m, "PassiveBranchData");
  bind_record<ActiveBranchData>(m, "ActiveBranchData")
      .def_readwrite("any_pf_control", &ActiveBranchData::any_pf_control);
  bind_record<HvdcData, BranchParentData>(m, "HvdcData");
  bind_record<VscData, BranchParentData>(m, "VscData");

  bind_record<GeneratorData>(m, "GeneratorData").def_readwrite("name_to_idx", &GeneratorData::name_to_idx);
  bind_record<BatteryData, GeneratorData>(m, "BatteryData");
  bind_record<LoadData>(m, "LoadData");
  bind_record<ShuntData>(m, "ShuntData");
}

}  // namespace zelk

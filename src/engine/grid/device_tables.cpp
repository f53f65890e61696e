/*
 * Writes device records as CSV text, one table for each type of record. Each public function pairs
 * headers with the fields they show, and make_table walks these columns for the header row and
 * then for every device. An empty list still gives the header row.
 */
#include "engine/grid/device_tables.hpp"

#include <functional>

#include "engine/core/csv.hpp"

namespace zelk {

namespace {

template <typename Device>
struct Column {
  const char* header;
  // Holds a pointer to a string field as well as a lambda, since std::function can call both on a
  // device. Numbers need the lambda to become text first.
  std::function<std::string(const Device&)> text;
};

template <typename Device>
std::string make_table(const std::vector<Device>& devices, const std::vector<Column<Device>>& columns) {
  std::string csv;
  std::vector<std::string> fields;
  for (const auto& column : columns) fields.emplace_back(column.header);
  write_csv_row(csv, fields);
  for (const Device& device : devices) {
    // The header's vector is reused and overwritten in place, so each row has exactly as many
    // fields as the header.
    for (std::size_t i = 0; i < columns.size(); ++i) fields[i] = columns[i].text(device);
    write_csv_row(csv, fields);
  }
  return csv;
}

// A template, so that rated branches get the same leading columns, read from their own record
// type.
template <typename Branch>
std::vector<Column<Branch>> branch_columns() {
  return {{"idtag", &Branch::idtag},
          {"name", &Branch::name},
          {"device_type", &Branch::device_type},
          {"bus_from_idtag", &Branch::bus_from_idtag},
          {"bus_from_name", &Branch::bus_from_name},
          {"bus_to_idtag", &Branch::bus_to_idtag},
          {"bus_to_name", &Branch::bus_to_name}};
}

}  // namespace

std::string make_bus_info_csv(const std::vector<DeviceInfo>& buses) {
  using B = DeviceInfo;
  return make_table<B>(buses, {{"idtag", &B::idtag}, {"name", &B::name}, {"device_type", &B::device_type}});
}

std::string make_injection_info_csv(const std::vector<InjectionInfo>& injections) {
  using I = InjectionInfo;
  return make_table<I>(injections, {{"idtag", &I::idtag},
                                    {"name", &I::name},
                                    {"device_type", &I::device_type},
                                    {"bus_idtag", &I::bus_idtag},
                                    {"bus_name", &I::bus_name}});
}

std::string make_branch_info_csv(const std::vector<BranchInfo>& branches) {
  return make_table(branches, branch_columns<BranchInfo>());
}

std::string make_rated_branch_info_csv(const std::vector<RatedBranchInfo>& branches) {
  // The ratings go after the shared columns, which keep their positions in both branch tables.
  auto columns = branch_columns<RatedBranchInfo>();
  columns.push_back({"rate", [](const auto& branch) { return double_to_text(branch.rate); }});
  columns.push_back({"contingency_rate", [](const auto& branch) { return double_to_text(branch.contingency_rate); }});
  return make_table(branches, columns);
}

}  // namespace zelk

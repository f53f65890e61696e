#include "engine/compiler/missing_numbers.hpp"

#include <format>

#include "engine/compiler/field_operations.hpp"

namespace zelk {

namespace {

template <typename Data>
std::string find_in_record(const Data& devices) {
  std::string found;
  for_each_field<Data>([&](const auto& field) {
    if constexpr (requires { devices.names, devices.active, arma::find_nan(devices.*field.column); }) {
      for (const arma::uword i : arma::uvec(arma::find_nan(devices.*field.column))) {
        if (!found.empty() || !devices.active[i]) continue;
        found = std::format("'{}' has no number as its {}", devices.names[i], field.name);
      }
    }
  });
  return found;
}

}  // namespace

std::string find_missing_number(const NumericalCircuit& nc) {
  std::string found;
  for_each_record([&](const auto& record) {
    if (found.empty()) found = find_in_record(nc.*record.data);
  });
  return found;
}

void report_missing_number(const NumericalCircuit& nc, Logger& log) {
  const std::string missing = find_missing_number(nc);
  if (!missing.empty()) log.add_error("Not solved: " + missing);
}

}  // namespace zelk

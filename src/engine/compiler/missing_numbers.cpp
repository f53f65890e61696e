/*
 * Searches the columns of a circuit for a NaN that belongs to a device in service and words the
 * first one as a message. One search serves two uses: a look through the whole circuit, whose
 * result can be logged as an error, and a check of the limits of chosen kinds, which throws.
 * Unknown ratings are replaced apart from that search.
 */
#include "engine/compiler/missing_numbers.hpp"

#include <algorithm>
#include <cmath>
#include <stdexcept>

#include "engine/compiler/field_operations.hpp"
#include "engine/core/format.hpp"
#include "engine/core/logger.hpp"
#include "engine/devices/branch.hpp"

namespace zelk {

namespace {

/// The record that names the devices and knows which are in service: branches have another one for their taps.
const auto& main_record(const NumericalCircuit&, const auto& devices) { return devices; }
// Being no template, this overload wins for the record of the taps. Position i must mean the same
// branch in both records.
const PassiveBranchData& main_record(const NumericalCircuit& nc, const ActiveBranchData&) {
  return nc.passive_branch_data;
}

/// In the columns that `is_wanted`, by the kind of the devices and by what the column holds.
template <typename IsWanted>
std::string find_nan(const NumericalCircuit& nc, IsWanted&& is_wanted) {
  std::string found;
  for_each_record([&](const auto& record) {
    const auto& columns = nc.*record.data;
    const auto& devices = main_record(nc, columns);
    const auto is_in_service = [&](arma::uword i) {
      if constexpr (requires { devices.active; }) return devices.active[i] != 0;
      return true;
    };
    for_each_field<std::remove_cvref_t<decltype(columns)>>([&]<typename F>(const F& field) {
      // A record without names, or a column that `arma::find_nan` does not take, drops out at
      // compile time.
      if constexpr (requires { devices.names, arma::find_nan(columns.*field.column); }) {
        // The walk cannot be broken off, so after the first find the remaining columns return
        // here.
        if (!found.empty() || !is_wanted(record.kind, F::holds)) return;
        const arma::uvec missing = arma::find_nan(columns.*field.column);
        const auto first = std::ranges::find_if(missing, is_in_service);
        if (first == missing.end()) return;
        found = zelk::format("'{}' has no number as its {}", devices.names[*first], field.name);
      }
    });
  });
  return found;
}

}  // namespace

std::string find_missing_number(const NumericalCircuit& nc) {
  // The second pass runs only when the first finds nothing, so it can only find limits. With a NaN
  // limit in generator_data and another NaN in load_data, the load is named, although generators
  // come first in the walk.
  const std::string missing = find_nan(nc, [](DeviceKindCode, Holds what) { return what != Holds::Limits; });
  return missing.empty() ? find_nan(nc, [](DeviceKindCode, Holds) { return true; }) : missing;
}

void report_missing_number(const NumericalCircuit& nc, Logger& log) {
  const std::string missing = find_missing_number(nc);
  if (!missing.empty()) log.add_error("Not solved: " + missing);
}

double rating_in_power_flow(double rating) { return std::isnan(rating) ? unlimited_rate : rating; }

void require_limits(const NumericalCircuit& nc, std::initializer_list<DeviceKindCode> kinds) {
  const std::string missing = find_nan(
      nc, [&](DeviceKindCode kind, Holds what) { return what == Holds::Limits && std::ranges::contains(kinds, kind); });
  if (!missing.empty()) throw std::domain_error(zelk::format("{} at time step {}", missing, nc.t_idx));
}

}  // namespace zelk

#pragma once

#include "engine/compiler/check_grid.hpp"
#include "engine/compiler/compile.hpp"
#include "engine/compiler/device_series.hpp"

namespace zelk {

/// A grid on its way into the records of a circuit. From the second step on only those devices are filled in again that
/// have a series which changes, or something to report.
struct Compilation {
  const MultiCircuit& grid;
  const CompileOptions options;
  NumericalCircuit circuit;  // its buses not yet merged
  Logger* logger = nullptr;  // of the present step

  Compilation(const MultiCircuit& grid, const CompileOptions& options);

  /// The value of a series at the present step.
  template <typename T>
  auto at(const Profile<T>& series) const {
    return series.get(circuit.t_idx);
  }
  /// Two series as the real and the imaginary part of one value.
  std::complex<double> at(const Profile<double>& re, const Profile<double>& im) const { return {at(re), at(im)}; }

  /// -1: not in the grid, or no bus at all.
  std::int64_t position_of(const std::shared_ptr<Bus>& bus) const { return (*bus_position_)[bus]; }

  /// Calls `fill(device, k)` for each device of a list that the step may change; `k` counts on from `first`.
  template <typename Device, typename Fill>
  void for_each(const DeviceList<Device>& devices, std::size_t first, Fill&& fill) {
    const auto [entry, is_new] = changing_.try_emplace(&devices);
    if (!is_new) {
      for (const std::size_t i : entry->second) fill(*devices[i], first + i);
      return;
    }
    std::size_t i = 0;
    for (const auto& device : devices) {
      const std::size_t reports = logger->entries.size();
      fill(*device, first + i);
      if (logger->entries.size() > reports || has_changing_series(*device)) entry->second.push_back(i);
      ++i;
    }
  }
  /// The lists of one record.
  template <typename... Devices, typename Fill>
  void for_each(const std::tuple<const DeviceList<Devices>&...>& lists, Fill&& fill) {
    std::size_t first = 0;
    const auto visit = [&](const auto& devices) {
      for_each(devices, first, fill);
      first += devices.size();
    };
    std::apply([&](const auto&... devices) { (visit(devices), ...); }, lists);
  }

  /// The next step fills the device in again, whether it changes or not.
  template <typename Device>
  void forget(const DeviceList<Device>& devices, std::size_t i) {
    std::vector<std::size_t>& changing = changing_[&devices];
    if (!std::ranges::contains(changing, i)) changing.push_back(i);
  }

  void fill_records(Logger& logger, std::size_t t);

 private:
  std::shared_ptr<const Positions<Bus>> bus_position_;
  std::shared_ptr<const GridFindings> findings_;
  std::unordered_map<const void*, std::vector<std::size_t>> changing_;  // positions of such devices in each list
};

void compile_buses(Compilation& c);
void compile_loads(Compilation& c);
void compile_shunts(Compilation& c);
void compile_generators(Compilation& c);
void redispatch_generators(Compilation& c, const arma::vec& P, const Flags& active);
void compile_branches(Compilation& c);
void compile_converters(Compilation& c);
void compile_hvdc_lines(Compilation& c);
void compile_fluid_devices(Compilation& c);

/// The bus whose voltage a unit regulates at this step, -1: its own.
inline std::int64_t regulated_bus(const Compilation& c, const Profile<std::shared_ptr<Bus>>& control_bus) {
  return c.options.control_remote_voltage ? c.position_of(c.at(control_bus)) : -1;
}

/// The fields that every element between two buses has. One that lacks a bus is out of service.
void compile_branch_parent(Compilation& c, BranchParentData& data, std::size_t k, const BranchParent& branch);

}  // namespace zelk

#pragma once

#include <parallel_hashmap/phmap.h>

#include "engine/compiler/compile.hpp"
#include "engine/devices/injection.hpp"

namespace zelk {

/// Where each device of a list stands, by its address.
template <typename Device>
class Positions {
 public:
  /// A device that is listed twice keeps its first position.
  explicit Positions(const std::deque<std::shared_ptr<Device>>& devices) {
    positions_.reserve(devices.size());
    std::int64_t i = 0;
    for (const auto& device : devices) positions_.emplace(device.get(), i++);
  }

  /// -1: not in the list, or no device at all.
  std::int64_t operator[](const std::shared_ptr<Device>& device) const {
    const auto entry = positions_.find(device.get());
    return entry == positions_.end() ? -1 : entry->second;
  }

 private:
  phmap::flat_hash_map<const Device*, std::int64_t> positions_;
};

/// What the steps of one compilation share.
struct Compilation {
  const MultiCircuit& grid;
  Logger& logger;
  const std::size_t t;
  const CompileOptions& options;
  NumericalCircuit& circuit;
  const Positions<Bus> bus_position;
  std::vector<std::pair<std::size_t, const BranchParent*>> tap_regulators = {};  // branches whose taps hold a voltage
};

void compile_buses(Compilation& c);
void compile_loads(Compilation& c);
void compile_shunts(Compilation& c);
void compile_generators(Compilation& c);
void compile_branches(Compilation& c);
void compile_converters(Compilation& c);
void compile_hvdc_lines(Compilation& c);
void compile_fluid_devices(Compilation& c);

/// Two series as the real and the imaginary part of one value.
inline std::complex<double> value_at(std::size_t t, const Profile<double>& re, const Profile<double>& im) {
  return {re.get(t), im.get(t)};
}

/// What the powers of a device are divided by to bring them to MW and MVAr.
inline double unit_of(const InjectionParent& device) { return device.use_kw ? 1000.0 : 1.0; }

/// The bus whose voltage a unit regulates at this step, -1: its own.
inline std::int64_t regulated_bus(const Compilation& c, const Profile<std::shared_ptr<Bus>>& control_bus) {
  return c.options.control_remote_voltage ? c.bus_position[control_bus.get(c.t)] : -1;
}

/// The fields that every element between two buses has. One that lacks a bus is out of service.
void compile_branch_parent(const Compilation& c, BranchParentData& data, std::size_t k, const BranchParent& branch);

}  // namespace zelk

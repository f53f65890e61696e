#pragma once

#include <string>
#include <vector>

#include "engine/compiler/bus_data.hpp"
#include "engine/core/logger.hpp"
#include "engine/devices/branch.hpp"

namespace zelk {

/// Decides which buses hold their voltage, while a grid is compiled.
///
/// Devices that regulate a voltage change the type, the control flags and the starting voltage of buses. The first set
/// point that reaches a bus holds, and a device that asks for another one is reported. Starting voltages that were
/// taken from a stored solution stay as they are. Voltages are per unit, angles in radians.
class VoltageControl {
 public:
  VoltageControl(BusData& buses, bool use_stored_guess, Logger& logger);

  /// The bus becomes a voltage source.
  void set_slack(std::int64_t bus, double Vm, double Va);

  /// An injection at `bus` varies its reactive power to hold the voltage of `control_bus`: its own bus where that is
  /// -1. Remote regulation makes the control bus PQV and the injection's bus P.
  void regulate_with_injection(std::int64_t bus, std::int64_t control_bus, double vset);

  /// A converter holds the voltage magnitude of a bus, or its angle.
  void regulate_with_converter(std::int64_t bus, const std::string& converter, double vset);
  void hold_angle_with_converter(std::int64_t bus, double angle, bool is_remote);

  /// A tap changer regulates the bus. It gives way to the devices that hold the voltage themselves.
  void regulate_with_taps(std::int64_t bus, const BranchParent& branch, double vset);

  /// A better start than 1 for a bus whose voltage nothing holds.
  void start_from(std::int64_t bus, double Vm);

 private:
  bool is_slack(std::int64_t bus) const { return buses_.bus_types[bus] == BusMode::Slack; }
  bool can_regulate(std::int64_t bus, std::int64_t control_bus) const;
  void set_magnitude(std::int64_t bus, const std::string& device, double vset);
  void set_angle(std::int64_t bus, double angle);
  void report_conflict(std::int64_t bus, const std::string& device, double vset);

  BusData& buses_;
  bool use_stored_guess_;
  Logger& logger_;
  std::vector<bool> magnitude_is_set_;
  std::vector<bool> angle_is_set_;
};

}  // namespace zelk

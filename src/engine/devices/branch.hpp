#pragma once

#include <utility>

#include "engine/core/profile.hpp"
#include "engine/devices/bus.hpp"

namespace zelk {

class BranchGroup;

inline constexpr double unlimited_rate = 9999.0;  // MVA
inline constexpr double tiny_impedance = 1e-20;   // Promise: of new branches. It keeps the admittance of 0 finite

struct BranchArgs {
  std::size_t nt = 1;
  std::string name;
  std::string idtag;
  std::string code;
  std::shared_ptr<Bus> bus_from;
  std::shared_ptr<Bus> bus_to;
  bool active = true;
  bool reducible = false;
  double rate = unlimited_rate;
  double contingency_factor = 1.0;
  double protection_rating_factor = 1.4;
  bool monitor_loading = true;
  double mttf = 0.0;
  double mttr = 0.0;
  BuildStatus build_status = BuildStatus::Commissioned;
  double capex = 0.0;
  double opex = 0.0;
  double cost = 100.0;
  DeviceType device_type = DeviceType::BranchDevice;
  double design_rate = 0.0;  // 0: the rate
  bool contingency_enabled = true;
};

/// The base's share of a branch class's arguments: those that all classes have, added to what the class sets itself.
template <typename Args>
BranchArgs branch_args(const Args& a, BranchArgs own) {
  own.nt = a.nt;
  own.name = a.name;
  own.idtag = a.idtag;
  own.code = a.code;
  own.bus_from = a.bus_from;
  own.bus_to = a.bus_to;
  own.active = a.active;
  own.rate = a.rate;
  own.contingency_factor = a.contingency_factor;
  own.protection_rating_factor = a.protection_rating_factor;
  own.mttf = a.mttf;
  own.mttr = a.mttr;
  own.build_status = a.build_status;
  own.capex = a.capex;
  own.opex = a.opex;
  return own;
}

/// Base of the equipment between two buses.
class BranchParent : public PhysicalDevice {
 public:
  std::size_t nt;
  std::shared_ptr<Bus> bus_from;
  std::shared_ptr<Bus> bus_to;
  double mttf;
  double mttr;
  double capex;
  double opex;
  BuildStatus build_status;  // the branch's own; PhysicalDevice keeps another
  std::shared_ptr<BranchGroup> group;
  bool reducible;  // may vanish when the topology is processed
  Profile<bool> active;
  Profile<double> contingency_factor;
  Profile<double> protection_rating_factor;
  Profile<bool> monitor_loading;
  Profile<bool> contingency_enabled;
  Profile<double> cost;
  Profile<double> design_rate;  // MVA

  /// Refuses a rate or factor that is not positive.
  explicit BranchParent(BranchArgs args);

  /// Promise: one step that is not positive makes the whole series 9999, which is no limit. Thermal, in MVA.
  const Profile<double>& rate() const { return rate_; }
  Profile<double>& rate() { return rate_; }
  void set_rate(Profile<double> rate);
  void set_rate_val(double val);

  void set_contingency_factor_val(double val);

  /// Tap ratios (from side, to side) that follow from the nominal voltages of the two buses.
  virtual std::pair<double, double> get_virtual_taps() const;

  bool has_bus_from() const { return bus_from != nullptr; }
  bool has_bus_to() const { return bus_to != nullptr; }

 private:
  Profile<double> rate_;
};

/// Resistance of a line, transformer or reactance at the operating temperature of a step.
template <typename Branch>
double resistance_at_step(const Branch& branch, std::size_t t_idx) {
  return branch.R * (1.0 + branch.alpha * (branch.temp_oper.get(t_idx) - branch.temp_base));
}

}  // namespace zelk

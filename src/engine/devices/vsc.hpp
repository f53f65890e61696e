#pragma once

#include "engine/devices/branch.hpp"

namespace zelk {

struct VscArgs {
  std::size_t nt = 1;
  std::shared_ptr<Bus> bus_from;
  std::shared_ptr<Bus> bus_to;
  std::string name = "VSC";
  std::string idtag;
  std::string code;
  bool active = true;
  double rate = 9999.0;
  double kdp = -0.05;
  double alpha1 = 0.0001;
  double alpha2 = 0.015;
  double alpha3 = 0.2;
  double mttf = 0.0;
  double mttr = 0.0;
  double overload_cost = 100.0;
  double contingency_factor = 1.0;
  double protection_rating_factor = 1.4;
  bool contingency_enabled = true;
  bool monitor_loading = true;
  double capex = 0.0;
  double opex = 0.0;
  BuildStatus build_status = BuildStatus::Commissioned;
  ConverterControlType control1 = ConverterControlType::Q_droop;
  ConverterControlType control2 = ConverterControlType::Vm_dc;
  double control1_val = 1.0;
  double control2_val = 0.0;
  std::shared_ptr<PhysicalDevice> control1_dev;
  std::shared_ptr<PhysicalDevice> control2_dev;
  std::shared_ptr<Bus> bus_dc_n;
  double control1_val_min = -9999.0;
  double control1_val_max = 9999.0;
  double control1_val_droop = 0.1;
  double control1_droop_val = 1.0;
  double control1_droop_val_min = 0.9;
  double control1_droop_val_max = 1.1;
  double control2_val_min = -9999.0;
  double control2_val_max = 9999.0;
  double control2_val_droop = 0.1;
  double control2_droop_val = 1.0;
  double control2_droop_val_min = 0.9;
  double control2_droop_val_max = 1.1;
  double min_ac_voltage = 0.1;
  double ysvs = 0.0;
  double x = 0.0;
  double y = 0.0;
  bool fault_control = false;
  double cost = 100.0;
  double design_rate = 0.0;
};

/// Voltage-source converter from its DC bus to its AC bus, with two controls. It always monitors its loading.
class Vsc final : public BranchParent {
 public:
  double kdp;  // damping of the DC voltage
  double alpha1;
  double alpha2;
  double alpha3;
  std::shared_ptr<Bus> bus_dc_n;  // negative pole
  double control1_val_min;
  double control1_val_max;
  Profile<double> control1_val_droop;  // slope
  Profile<double> control1_droop_val;  // voltage
  double control1_droop_val_min;
  double control1_droop_val_max;
  double control2_val_min;
  double control2_val_max;
  Profile<double> control2_val_droop;
  Profile<double> control2_droop_val;
  double control2_droop_val_min;
  double control2_droop_val_max;
  double min_ac_voltage;
  double ysvs;
  double x;
  double y;
  bool fault_control;
  Profile<ConverterControlType> control1;
  Profile<ConverterControlType> control2;
  Profile<std::shared_ptr<PhysicalDevice>> control1_dev;
  Profile<std::shared_ptr<PhysicalDevice>> control2_dev;
  Profile<double> control1_val;
  Profile<double> control2_val;

  explicit Vsc(VscArgs args = {});

  /// Turns a converter given from its AC to its DC bus, tells whether it did, and refuses one between buses of the same
  /// kind. The constructor does so too.
  bool correct_direction();
};

}  // namespace zelk

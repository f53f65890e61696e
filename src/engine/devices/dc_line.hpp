#pragma once

#include "engine/devices/branch.hpp"

namespace zelk {

struct DcLineArgs {
  std::size_t nt = 1;
  std::string name = "Dc Line";
  std::string idtag;
  std::string code;
  std::shared_ptr<Bus> bus_from;
  std::shared_ptr<Bus> bus_to;
  double r = 1e-20;
  double rate = 1.0;
  bool active = true;
  double tolerance = 0.0;
  double cost = 0.0;
  double mttf = 0.0;
  double mttr = 0.0;
  double r_fault = 0.0;
  double fault_pos = 0.5;
  double length = 1.0;
  double temp_base = 20.0;
  double temp_oper = 20.0;
  double alpha = 0.0033;
  double contingency_factor = 1.0;
  double protection_rating_factor = 1.4;
  bool monitor_loading = true;
  double capex = 0.0;
  double opex = 0.0;
  BuildStatus build_status = BuildStatus::Commissioned;
};

/// Line between two DC buses.
class DcLine final : public BranchParent {
 public:
  double length;     // km
  double tolerance;  // percent of the resistance
  double r_fault;
  double fault_pos;           // fraction of the length
  double R;                   // per unit
  double temp_base;           // of the resistance, in °C
  Profile<double> temp_oper;  // °C
  double alpha;               // 1/°C

  explicit DcLine(DcLineArgs args = {});

  /// Resistance at the operating temperature of a step.
  double get_r_corrected(std::size_t t_idx) const;
};

struct HvdcLineArgs {
  std::size_t nt = 1;
  std::shared_ptr<Bus> bus_from;
  std::shared_ptr<Bus> bus_to;
  std::string name = "HVDC Line";
  std::string idtag;
  bool active = true;
  std::string code;
  double rate = 9999.0;
  double pset = 0.0;
  double r = 1e-20;
  double loss_factor = 0.0;
  double Vset_f = 1.0;
  double Vset_t = 1.0;
  double length = 1.0;
  double mttf = 0.0;
  double mttr = 0.0;
  double overload_cost = 1000.0;
  double min_firing_angle_f = -1.0;
  double max_firing_angle_f = 1.0;
  double min_firing_angle_t = -1.0;
  double max_firing_angle_t = 1.0;
  double contingency_factor = 1.0;
  double protection_rating_factor = 1.4;
  HvdcControlType control_mode = HvdcControlType::type_1_Pset;
  bool dispatchable = true;
  double angle_droop = 0.0;
  double capex = 0.0;
  double opex = 0.0;
  BuildStatus build_status = BuildStatus::Commissioned;
  double dc_link_voltage = 200.0;
  double design_rate = 0.0;
};

/// Controlled power transfer between two AC buses. Its `cost` is that of an overload.
class HvdcLine final : public BranchParent {
 public:
  double length;  // km
  bool dispatchable;
  double r;                // ohm
  double dc_link_voltage;  // kV
  double loss_factor;      // fraction of the power
  // The link's own reliability and investment data; the base keeps others.
  double mttf;
  double mttr;
  double min_firing_angle_f;
  double max_firing_angle_f;
  double min_firing_angle_t;
  double max_firing_angle_t;
  double capex;
  double opex;
  BuildStatus build_status;
  HvdcControlType control_mode;
  Profile<double> Pset;  // MW
  Profile<double> Vset_f;
  Profile<double> Vset_t;
  Profile<double> angle_droop;  // MW per degree

  explicit HvdcLine(HvdcLineArgs args = {});
};

}  // namespace zelk

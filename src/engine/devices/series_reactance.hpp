#pragma once

#include "engine/devices/branch.hpp"

namespace zelk {

struct SeriesReactanceArgs {
  std::size_t nt = 1;
  std::string name = "Reactance";
  std::string idtag;
  std::string code;
  std::shared_ptr<Bus> bus_from;
  std::shared_ptr<Bus> bus_to;
  double r = 1e-20;
  double x = 1e-05;
  double rate = 1.0;
  bool active = true;
  double tolerance = 0.0;
  double cost = 100.0;
  double mttf = 0.0;
  double mttr = 0.0;
  double r_fault = 0.0;
  double x_fault = 0.0;
  double fault_pos = 0.5;
  double temp_base = 20.0;
  double temp_oper = 20.0;
  double alpha = 0.0033;
  double contingency_factor = 1.0;
  double protection_rating_factor = 1.4;
  bool monitor_loading = true;
  double r0 = 1e-20;
  double x0 = 1e-20;
  double r2 = 1e-20;
  double x2 = 1e-20;
  double capex = 0.0;
  double opex = 0.0;
  BuildStatus build_status = BuildStatus::Commissioned;
};

/// Series impedance between two buses, per unit.
class SeriesReactance final : public BranchParent {
 public:
  double tolerance;  // percent of the resistance
  double r_fault;
  double x_fault;
  double fault_pos;  // fraction of the length
  double R;          // positive sequence
  double X;
  double R0;  // zero sequence
  double X0;
  double R2;  // negative sequence
  double X2;
  double temp_base;           // of the resistances, in °C
  Profile<double> temp_oper;  // °C
  double alpha;               // 1/°C

  explicit SeriesReactance(SeriesReactanceArgs args = {});

  /// Resistance at the operating temperature of a step.
  double get_r_corrected(std::size_t t_idx) const;
};

}  // namespace zelk

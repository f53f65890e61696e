#pragma once

#include <complex>
#include <vector>

#include "engine/devices/injection.hpp"

namespace zelk {

struct ShuntArgs {
  std::size_t nt = 1;
  std::shared_ptr<Bus> bus;
  std::string name = "Load";  // Promise: this name
  std::string idtag;
  std::string code;
  double G = 0.0;
  double B = 0.0;
  bool active = true;
  double mttf = 0.0;
  double mttr = 0.0;
  double G0 = 0.0;
  double B0 = 0.0;
  double capex = 0.0;
  double opex = 0.0;
  BuildStatus build_status = BuildStatus::Commissioned;
};

class Shunt final : public ShuntParent {
 public:
  explicit Shunt(ShuntArgs args = {});
};

struct ControllableShuntArgs {
  static constexpr double not_given = 1e-20;  // Promise: where G and B have it, `step` says the admittance

  std::size_t nt = 1;
  std::shared_ptr<Bus> bus;
  std::string name = "Controllable Shunt";
  std::string idtag;
  std::string code;
  int number_of_steps = 1;
  int step = 1;
  double g_per_step = 0.0;
  double b_per_step = 0.0;
  double Cost = 1200.0;
  bool active = true;
  double G = not_given;
  double B = not_given;
  double G0 = not_given;
  double B0 = not_given;
  double vset = 1.0;
  double vmin = 0.9;
  double vmax = 1.1;
  double mttf = 0.0;
  double mttr = 0.0;
  double capex = 0.0;
  double opex = 0.0;
  std::shared_ptr<Bus> control_bus;
  ShuntControlMode control_mode = ShuntControlMode::Continuous;
  BuildStatus build_status = BuildStatus::Commissioned;
  double g1 = 0.0;
  double g2 = 0.0;
  double g3 = 0.0;
  double b1 = 0.0;
  double b2 = 0.0;
  double b3 = 0.0;
  double gmin = 0.0;
  double gmax = 0.0;
  double bmin = 0.0;
  double bmax = 0.0;
};

/// Shunt that is switched in steps to hold the voltage of a bus.
class ControllableShunt final : public ShuntParent {
 public:
  std::vector<double> g_steps;  // whole admittance with 1, 2, ... steps switched in
  std::vector<double> b_steps;
  Profile<std::int64_t> step;  // counts from 1
  Profile<std::shared_ptr<Bus>> control_bus;
  ShuntControlMode control_mode;
  Profile<double> Vset;  // per unit
  Profile<double> G1, G2, G3;
  Profile<double> B1, B2, B3;
  double gmin;
  double gmax;
  double Vmin;  // voltage band of the discrete mode, per unit
  double Vmax;

  explicit ControllableShunt(ControllableShuntArgs args = {});

  /// MW and MVAr at 1 per unit of voltage, with so many steps switched in.
  std::complex<double> admittance_with(std::int64_t steps) const;

  /// Limits of the susceptance. One that is not set (0.0) is the smallest or largest entry of `b_steps`.
  double get_bmin() const;
  double get_bmax() const;
  void set_bmin(double bmin) { bmin_ = bmin; }
  void set_bmax(double bmax) { bmax_ = bmax; }

 private:
  double bmin_;
  double bmax_;
};

}  // namespace zelk

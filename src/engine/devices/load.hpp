#pragma once

#include "engine/devices/injection.hpp"

namespace zelk {

struct LoadArgs {
  std::size_t nt = 1;
  std::shared_ptr<Bus> bus;
  std::string name = "Load";
  std::string idtag;
  std::string code;
  double G = 0.0;
  double B = 0.0;
  double Ir = 0.0;
  double Ii = 0.0;
  double P = 0.0;
  double Q = 0.0;
  double Cost = 1200.0;
  bool active = true;
  double mttf = 0.0;
  double mttr = 0.0;
  double capex = 0.0;
  double opex = 0.0;
  BuildStatus build_status = BuildStatus::Commissioned;
  double p1 = 0.0;
  double p2 = 0.0;
  double p3 = 0.0;
  double q1 = 0.0;
  double q2 = 0.0;
  double q3 = 0.0;
  double ir1 = 0.0;
  double ir2 = 0.0;
  double ir3 = 0.0;
  double ii1 = 0.0;
  double ii2 = 0.0;
  double ii3 = 0.0;
  double g1 = 0.0;
  double g2 = 0.0;
  double g3 = 0.0;
  double b1 = 0.0;
  double b2 = 0.0;
  double b3 = 0.0;
  int n_customers = 0;
  double contracted_power = 0.0;
};

/// Consumer: a constant power P + jQ, a constant current and a constant admittance side by side, as a whole and for
/// each phase. Currents and admittances are in MW and MVAr at 1 per unit of voltage.
class Load final : public LoadParent {
 public:
  Profile<double> G, B;
  Profile<double> Ir, Ii;
  ShuntConnectionType conn = ShuntConnectionType::GroundedStar;
  Profile<double> P1, P2, P3;
  Profile<double> Q1, Q2, Q3;
  Profile<double> Ir1, Ir2, Ir3;
  Profile<double> Ii1, Ii2, Ii3;
  Profile<double> G1, G2, G3;
  Profile<double> B1, B2, B3;
  int n_customers;
  double contracted_power;

  explicit Load(LoadArgs args = {});
};

struct StaticGeneratorArgs {
  std::size_t nt = 1;
  std::shared_ptr<Bus> bus;
  std::string name = "Load";  // Promise: this name
  std::string idtag;
  std::string code;
  double P = 0.0;
  double Q = 0.0;
  double Cost = 1200.0;
  bool active = true;
  double mttf = 0.0;
  double mttr = 0.0;
  double capex = 0.0;
  double opex = 0.0;
  BuildStatus build_status = BuildStatus::Commissioned;
};

/// Generation of a given power.
class StaticGenerator final : public LoadParent {
 public:
  explicit StaticGenerator(StaticGeneratorArgs args = {});
};

struct ExternalGridArgs {
  std::size_t nt = 1;
  std::shared_ptr<Bus> bus;
  std::string name = "External grid";
  std::string idtag;
  std::string code;
  bool active = true;
  std::string substituted_device_id;
  double Vm = 1.0;
  double Va = 0.0;
  double P = 0.0;
  double Q = 0.0;
  double mttf = 0.0;
  double mttr = 0.0;
  ExternalGridMode mode = ExternalGridMode::PQ;
  double capex = 0.0;
  double opex = 0.0;
  BuildStatus build_status = BuildStatus::Commissioned;
};

/// Equivalent of a neighbouring grid: a given power or a voltage source.
class ExternalGrid final : public LoadParent {
 public:
  ExternalGridMode mode;
  std::string substituted_device_id;  // idtag of the device that it stands in for
  Profile<double> Vm;                 // per unit
  Profile<double> Va;

  explicit ExternalGrid(ExternalGridArgs args = {});
};

struct CurrentInjectionArgs {
  std::size_t nt = 1;
  std::shared_ptr<Bus> bus;
  std::string name = "CurrentInjection";
  std::string idtag;
  std::string code;
  double Ir = 0.0;
  double Ii = 0.0;
  double Cost = 1200.0;
  bool active = true;
  double mttf = 0.0;
  double mttr = 0.0;
  double capex = 0.0;
  double opex = 0.0;
  BuildStatus build_status = BuildStatus::Commissioned;
};

class CurrentInjection final : public InjectionParent {
 public:
  Profile<double> Ir;
  Profile<double> Ii;

  explicit CurrentInjection(CurrentInjectionArgs args = {});
};

}  // namespace zelk

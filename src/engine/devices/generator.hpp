#pragma once

#include <array>
#include <tuple>
#include <vector>

#include "engine/devices/injection.hpp"

namespace zelk {

class MarketUnit;

/// Reactive capability of a machine: the limits of its reactive power, by active power.
class GeneratorQCurve {
 public:
  using Point = std::array<double, 3>;  // P (MW), Qmin, Qmax (MVAr)

  GeneratorQCurve() = default;
  /// Takes the points as they stand, in any order.
  explicit GeneratorQCurve(std::vector<Point> points) : points_(std::move(points)) {}

  const std::vector<Point>& get_data() const { return points_; }
  /// The P, the Qmin and the Qmax column.
  std::tuple<std::vector<double>, std::vector<double>, std::vector<double>> get_data_by_type() const;

  /// Replaces the points by n on the limits and, where it is narrower, on the circle of the rating.
  void make_default_q_curve(double Snom, double Qmin, double Qmax, int n = 3);

  /// (Qmin, Qmax) at an active power, linear between the points and constant beyond them.
  std::pair<double, double> get_q_limits(double P) const;
  double get_qmin(double P) const { return get_q_limits(P).first; }
  double get_qmax(double P) const { return get_q_limits(P).second; }

  /// Same points, within 1e-6.
  bool operator==(const GeneratorQCurve& other) const;

 private:
  std::vector<Point> points_;
};

struct GeneratorArgs {
  std::size_t nt = 1;
  std::shared_ptr<Bus> bus;
  std::string name = "gen";
  std::string idtag;
  std::string code;
  double P = 0.0;
  double Q = 0.0;
  double vset = 1.0;
  bool is_controlled = true;
  double Qmin = -9999.0;
  double Qmax = 9999.0;
  double Snom = 9999.0;
  bool active = true;
  double Pmin = 0.0;
  double Pmax = 9999.0;
  double Cost = 1.0;
  double Cost2 = 0.0;
  double Cost0 = 0.0;
  double Sbase = 100.0;
  bool enabled_dispatch = true;
  double mttf = 0.0;
  double mttr = 0.0;
  std::vector<GeneratorQCurve::Point> q_points;
  bool use_reactive_power_curve = false;
  double r1 = 1e-20;
  double x1 = 1e-20;
  double r0 = 1e-20;
  double x0 = 1e-20;
  double r2 = 1e-20;
  double x2 = 1e-20;
  double capex = 0.0;
  double opex = 0.0;
  bool srap_enabled = true;
  BuildStatus build_status = BuildStatus::Commissioned;
  bool must_run = false;
  double startup_cost = 0.0;
  double shutdown_cost = 0.0;
  double min_time_up = 0.0;
  double min_time_down = 0.0;
  double ramp_up = 1e20;
  double ramp_down = 1e20;
  GeneratorControlMode control_mode = GeneratorControlMode::V;
  double k_droop = 1.0;
  double dead_band = 0.0;
  double power_factor = 0.8;
  double rs = 0.0;
  double xs = 0.0;
  double xm = 0.0;
  double rr = 0.0;
  double xr = 0.0;
  double freq = 60.0;
  std::shared_ptr<MarketUnit> market_unit;
  double market_unit_share = 1.0;
  std::string tpe;
  bool is_static_generator = false;
};

/// Generating unit that may be dispatched and may control the voltage of a bus.
class Generator : public InjectionParent {
 public:
  Profile<std::shared_ptr<Bus>> control_bus;  // whose voltage the unit controls
  Profile<double> P;                          // MW
  Profile<double> Pmin;
  Profile<double> Pmax;
  Profile<double> Q;  // MVAr
  Profile<double> power_factor;
  Profile<double> qmin_set;  // MVAr; `q_curve` rules when `use_reactive_power_curve` is set
  Profile<double> qmax_set;
  Profile<bool> srap_enabled;  // takes part in the special remedial action scheme
  Profile<double> Vset;        // per unit
  Profile<double> Cost2;       // cost(P) = Cost0 + cost P + Cost2 P²
  Profile<double> Cost0;
  Profile<bool> enabled_dispatch;
  Profile<bool> must_run;
  double R1;  // positive sequence, per unit
  double X1;
  double R0;  // zero sequence
  double X0;
  double R2;  // negative sequence
  double X2;
  double rs;
  double xs;
  double xm;
  double rr;
  double xr;
  double freq;
  std::string tpe;
  bool is_static_generator;
  std::shared_ptr<MarketUnit> market_unit;
  Profile<double> market_unit_share;
  GeneratorControlMode control_mode;
  double k_droop;
  double dead_band;
  double Snom;  // MVA
  bool use_reactive_power_curve;
  GeneratorQCurve q_curve;
  bool custom_q_points;  // the curve's points were given, not derived from the limits
  double startup_cost;
  double shutdown_cost;
  double min_time_up;
  double min_time_down;
  double ramp_up;
  double ramp_down;
  Associations emissions{DeviceType::EmissionGasDevice};
  Associations fuels{DeviceType::FuelDevice};
  double Sbase;  // MVA

  explicit Generator(GeneratorArgs args = {});

  bool is_controlled() const { return control_mode == GeneratorControlMode::V; }
  void set_is_controlled(bool val) { control_mode = val ? GeneratorControlMode::V : GeneratorControlMode::Q; }

  /// Sets the power factor of every step, and the reactive power that belongs to it and to the active power. A negative
  /// factor means that reactive power is drawn. A factor of 0 says nothing about its amount and leaves it as it is.
  void apply_power_factor(double power_factor);
  /// The same for a factor a step.
  void apply_power_factor(Profile<double> factors);

  /// Name of the technology with the largest share; "Other" without one.
  std::string technology_name() const;
};

struct BatteryArgs {
  std::size_t nt = 1;
  std::shared_ptr<Bus> bus;
  std::string name = "batt";
  std::string idtag;
  std::string code;
  double P = 0.0;
  double power_factor = 0.8;
  double vset = 1.0;
  bool is_controlled = true;
  double Qmin = -9999.0;
  double Qmax = 9999.0;
  double Snom = 9999.0;
  double Enom = 9999.0;
  double Pmin = -9999.0;
  double Pmax = 9999.0;
  double Cost = 1.0;
  bool active = true;
  double Sbase = 100.0;
  bool enabled_dispatch = true;
  double mttf = 0.0;
  double mttr = 0.0;
  double charge_efficiency = 0.9;
  double discharge_efficiency = 0.9;
  double max_soc = 0.99;
  double min_soc = 0.3;
  double soc = 0.8;
  double charge_per_cycle = 0.1;
  double discharge_per_cycle = 0.1;
  double r1 = 1e-20;
  double x1 = 1e-20;
  double r0 = 1e-20;
  double x0 = 1e-20;
  double r2 = 1e-20;
  double x2 = 1e-20;
  double capex = 0.0;
  double opex = 0.0;
  bool srap_enabled = true;
  BuildStatus build_status = BuildStatus::Commissioned;
  double Q = 0.0;
  GeneratorControlMode control_mode = GeneratorControlMode::V;
};

/// Generator that stores energy: it draws power where P is negative. States of charge are fractions of `Enom`.
class Battery final : public Generator {
 public:
  double charge_efficiency;
  double discharge_efficiency;
  double max_soc;
  double min_soc;
  double min_soc_charge;    // halfway between the limits at construction
  double charge_per_cycle;  // fraction of `Enom`
  double discharge_per_cycle;
  double Enom;  // MWh
  double soc_0;
  double soc;
  double min_energy;  // MWh
  double energy;      // MWh

  explicit Battery(BatteryArgs args = {});

  double avg_efficiency() const { return (charge_efficiency + discharge_efficiency) * 0.5; }
};

}  // namespace zelk

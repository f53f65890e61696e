/*
 * Holds the arguments and state shared by branches behind a tap. TapBranchArgs takes its name,
 * rate, x and device type from a Kind, so transformers and windings share one argument list and
 * differ in those defaults alone. The constructor of ControllableBranchParent sends the base's
 * share through branch_args and stores impedances, limits and controls itself. Set points, control
 * modes and the operating temperature become profiles of nt steps, while one tap changer serves
 * all steps.
 */
#pragma once

#include "engine/devices/branch.hpp"
#include "engine/devices/tap_changer.hpp"

namespace zelk {

// A forward declaration is enough, since the arguments hold just a shared_ptr to this type.
class TransformerType;

/// What all branches behind a tap are made with. Their kinds differ in some defaults.
template <typename Kind>
struct TapBranchArgs {
  // Sizes the profiles of BranchParent too, which receives it through branch_args.
  std::size_t nt = 1;
  std::string name = Kind::name;
  std::string idtag;
  std::string code;
  std::shared_ptr<Bus> bus_from;
  std::shared_ptr<Bus> bus_to;
  // The nameplate of a transformer
  double HV = 0.0;
  double LV = 0.0;
  double nominal_power = 0.001;
  double copper_losses = 0.0;
  double iron_losses = 0.0;
  double no_load_current = 0.0;
  double short_circuit_voltage = 0.0;
  bool active = true;
  // Must be above zero, or BranchParent throws; the defaults of both Kinds pass.
  double rate = Kind::rate;
  // Tiny instead of 0 so that inverting r + jx stays finite: with r and x both at 1e-20 the
  // magnitude is about 7e19.
  double r = 1e-20;
  double x = Kind::x;
  double g = 1e-20;
  double b = 1e-20;
  double tap_module = 1.0;
  double tap_module_max = 1.2;
  double tap_module_min = 0.5;
  double tap_phase = 0.0;
  double tap_phase_max = 6.28;
  double tap_phase_min = -6.28;
  double tolerance = 0.0;
  double cost = 100.0;
  double mttf = 0.0;
  double mttr = 0.0;
  double vset = 1.0;
  double Pset = 0.0;
  double Qset = 0.0;
  double temp_base = 20.0;
  double temp_oper = 20.0;
  double alpha = 0.0033;
  TapModuleControl tap_module_control_mode = TapModuleControl::fixed;
  TapPhaseControl tap_phase_control_mode = TapPhaseControl::fixed;
  std::shared_ptr<BranchParent> regulation_branch;
  std::shared_ptr<Bus> regulation_bus;
  // This factor and the next must be positive, or BranchParent throws.
  double contingency_factor = 1.0;
  double protection_rating_factor = 1.4;
  bool monitor_loading = true;
  double r0 = 1e-20;
  double x0 = 1e-20;
  double g0 = 1e-20;
  double b0 = 1e-20;
  double r2 = 1e-20;
  double x2 = 1e-20;
  double g2 = 1e-20;
  double b2 = 1e-20;
  WindingsConnection conn = WindingsConnection::GG;
  double capex = 0.0;
  double opex = 0.0;
  BuildStatus build_status = BuildStatus::Commissioned;
  bool reducible = false;
  DeviceType device_type = Kind::device_type;
  int tc_total_positions = 5;
  int tc_neutral_position = 2;
  // Equals the neutral position by default, unlike in TransformerTypeArgs, where it starts at 0.
  int tc_normal_position = 2;
  double tc_dV = 0.01;
  double tc_asymmetry_angle = 90.0;
  TapChangerTypes tc_type = TapChangerTypes::NoRegulation;
  // ControllableBranchParent stores neither this nor the nameplate values, so a derived class that
  // needs them has to read them from the arguments.
  std::shared_ptr<TransformerType> template_;
  // At 0, BranchParent takes the rate instead: a rate of 40 gives a design rate of 40.
  double design_rate = 0.0;
  bool contingency_enabled = true;
};

// A Kind must offer these four constants under these names, because TapBranchArgs reads them as
// its defaults.
struct TransformerKind {
  static constexpr DeviceType device_type = DeviceType::Transformer2WDevice;
  static constexpr const char* name = "Branch";  // Promise: this name
  static constexpr double rate = unlimited_rate;
  static constexpr double x = 1e-05;
};
using Transformer2WArgs = TapBranchArgs<TransformerKind>;
using ControllableBranchArgs = Transformer2WArgs;

struct WindingKind {
  static constexpr DeviceType device_type = DeviceType::WindingDevice;
  static constexpr const char* name = "Winding";
  // A winding left at its default is limited to 1 MVA, while a transformer starts at
  // unlimited_rate.
  static constexpr double rate = 1.0;
  static constexpr double x = 1e-20;
};
using WindingArgs = TapBranchArgs<WindingKind>;

/// Base of the branches behind a tap that can regulate: impedances and admittances per unit, angles in rad.
class ControllableBranchParent : public BranchParent {
 public:
  double tolerance;  // percent of the resistance
  double R;          // positive sequence
  double X;
  double G;
  double B;
  double R0;  // zero sequence
  double X0;
  double G0;
  double B0;
  double R2;  // negative sequence
  double X2;
  double G2;
  double B2;
  // resistance_at_step reads R, alpha, temp_base and temp_oper by name. With R 0.1, alpha 0.0033,
  // a base of 20 and 70 in operation, it gives 0.1 * (1 + 0.0033 * 50) = 0.1165.
  double temp_base;  // of the resistances, in °C
  double alpha;      // 1/°C
  double tap_module_max;
  double tap_module_min;
  double tap_phase_max;
  double tap_phase_min;
  Profile<double> temp_oper;  // °C
  Profile<double> tap_module;
  Profile<TapPhaseControl> tap_phase_control_mode;
  Profile<double> Pset;  // MW
  Profile<double> Qset;  // MVAr
  Profile<double> tap_phase;
  Profile<TapModuleControl> tap_module_control_mode;
  Profile<double> vset;
  // Null unless given. Shared ownership keeps the regulated branch alive while this one refers to
  // it.
  std::shared_ptr<BranchParent> regulation_branch;
  std::shared_ptr<Bus> regulation_bus;
  TapChanger tap_changer;

  // A template because the arguments of different Kinds are unrelated types. The designated
  // initialisers carry the fields that branch_args does not copy, and they must keep the order in
  // which BranchArgs declares them.
  template <typename Kind>
  explicit ControllableBranchParent(const TapBranchArgs<Kind>& a)
      : BranchParent(branch_args(a, {.reducible = a.reducible,
                                     .monitor_loading = a.monitor_loading,
                                     .cost = a.cost,
                                     .device_type = a.device_type,
                                     .design_rate = a.design_rate,
                                     .contingency_enabled = a.contingency_enabled})),
        tolerance(a.tolerance),
        R(a.r),
        X(a.x),
        G(a.g),
        B(a.b),
        R0(a.r0),
        X0(a.x0),
        G0(a.g0),
        B0(a.b0),
        R2(a.r2),
        X2(a.x2),
        G2(a.g2),
        B2(a.b2),
        temp_base(a.temp_base),
        alpha(a.alpha),
        tap_module_max(a.tap_module_max),
        tap_module_min(a.tap_module_min),
        tap_phase_max(a.tap_phase_max),
        tap_phase_min(a.tap_phase_min),
        temp_oper(a.nt, a.temp_oper),
        tap_module(a.nt, a.tap_module),
        tap_phase_control_mode(a.nt, a.tap_phase_control_mode),
        Pset(a.nt, a.Pset),
        Qset(a.nt, a.Qset),
        tap_phase(a.nt, a.tap_phase),
        tap_module_control_mode(a.nt, a.tap_module_control_mode),
        vset(a.nt, a.vset),
        regulation_branch(a.regulation_branch),
        regulation_bus(a.regulation_bus),
        tap_changer(a.tc_total_positions, a.tc_neutral_position, a.tc_normal_position, a.tc_dV, a.tc_asymmetry_angle,
                    a.tc_type) {}
};

}  // namespace zelk

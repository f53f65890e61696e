#pragma once

#include "engine/devices/associations.hpp"
#include "engine/devices/controllable_branch.hpp"

namespace zelk {

class TransformerType;

struct Transformer2WArgs {
  std::size_t nt = 1;
  std::string name = "Branch";
  std::string idtag;
  std::string code;
  std::shared_ptr<Bus> bus_from;
  std::shared_ptr<Bus> bus_to;
  double HV = 0.0;
  double LV = 0.0;
  double nominal_power = 0.001;
  double copper_losses = 0.0;
  double iron_losses = 0.0;
  double no_load_current = 0.0;
  double short_circuit_voltage = 0.0;
  bool active = true;
  double rate = 9999.0;
  double r = 1e-20;
  double x = 1e-05;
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
  int tc_total_positions = 5;
  int tc_neutral_position = 2;
  int tc_normal_position = 2;
  double tc_dV = 0.01;
  double tc_asymmetry_angle = 90.0;
  TapChangerTypes tc_type = TapChangerTypes::NoRegulation;
  std::shared_ptr<TransformerType> template_;
  double design_rate = 0.0;
  bool contingency_enabled = true;
};

/// Two-winding transformer: its impedances per unit, and the nameplate they may come from.
class Transformer2W : public ControllableBranchParent {
 public:
  double HV;                     // kV
  double LV;                     // kV
  double nominal_power;          // MVA
  double copper_losses;          // kW
  double iron_losses;            // kW
  double no_load_current;        // percent
  double short_circuit_voltage;  // percent
  WindingType conn_f;            // from side
  WindingType conn_t;            // to side
  std::shared_ptr<TransformerType> template_;
  Associations possible_transformer_types{DeviceType::TransformerTypeDevice};

  explicit Transformer2W(const Transformer2WArgs& args = {});

  WindingsConnection conn() const { return conn_; }
  /// Sets the winding types of both sides too.
  void set_conn(WindingsConnection conn);

  /// A voltage of 0 becomes that of the bus with the higher, or lower, nominal voltage.
  void set_hv_and_lv(double HV_val, double LV_val);

  /// Rated voltages of the from side and of the to side; HV belongs to the side whose bus is nearer to it. One of 0 is
  /// that of its bus.
  std::pair<double, double> get_from_to_nominal_voltages() const;

  /// Rated voltage over nominal bus voltage on each side.
  std::pair<double, double> get_virtual_taps() const override;

 protected:
  template <typename Args>
  Transformer2W(const Args& args, BranchArgs own);

 private:
  /// The rated voltages, or the nominal ones of the buses where they are 0.
  std::pair<double, double> or_nominal(double HV_val, double LV_val) const;

  WindingsConnection conn_;
};

struct WindingArgs {
  std::size_t nt = 1;
  std::shared_ptr<Bus> bus_from;
  std::shared_ptr<Bus> bus_to;
  std::string name = "Winding";
  std::string idtag;
  std::string code;
  double HV = 0.0;
  double LV = 0.0;
  double nominal_power = 0.001;
  double copper_losses = 0.0;
  double iron_losses = 0.0;
  double no_load_current = 0.0;
  double short_circuit_voltage = 0.0;
  double r = 1e-20;
  double x = 1e-20;
  double g = 1e-20;
  double b = 1e-20;
  double rate = 1.0;
  double tap_module = 1.0;
  double tap_module_max = 1.2;
  double tap_module_min = 0.5;
  double tap_phase = 0.0;
  double tap_phase_max = 6.28;
  double tap_phase_min = -6.28;
  bool active = true;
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
};

/// One leg of a transformer with more than two windings, from its bus to the star point.
class Winding : public Transformer2W {
 public:
  explicit Winding(const WindingArgs& args = {});
};

/// Series impedance and shunt admittance, per unit.
struct BranchImpedance {
  double R = 0.0;
  double X = 0.0;
  double G = 0.0;
  double B = 0.0;
};

/// From the short-circuit test (Pcu in kW, Vsc in percent) and the open-circuit test (Pfe in kW, I0 in percent) of a
/// transformer rated Sn MVA. Without a rating all is 0.
BranchImpedance nameplate_to_impedance(double Sn, double Pcu, double Pfe, double I0, double Vsc, double Sbase);

}  // namespace zelk

#pragma once

#include "engine/devices/associations.hpp"
#include "engine/devices/controllable_branch.hpp"

namespace zelk {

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

  template <typename Kind = TransformerKind>
  explicit Transformer2W(const TapBranchArgs<Kind>& args = {});

  WindingsConnection conn() const { return conn_; }
  /// Sets the winding types of both sides too.
  void set_conn(WindingsConnection conn);

  /// A voltage of 0 becomes that of the bus with the higher, or lower, nominal voltage.
  void set_hv_and_lv(double HV_val, double LV_val);

  /// Rated voltages of the from side and of the to side; HV belongs to the side whose bus is nearer to it. One of 0 is
  /// that of its bus.
  virtual std::pair<double, double> get_from_to_nominal_voltages() const;

  /// Rated voltage over nominal bus voltage on each side.
  std::pair<double, double> get_virtual_taps() const override;

 private:
  /// The rated voltages, or the nominal ones of the buses where they are 0.
  std::pair<double, double> or_nominal(double HV_val, double LV_val) const;

  WindingsConnection conn_;
};

/// One leg of a transformer with more than two windings, from its bus to the star point.
class Winding final : public Transformer2W {
 public:
  explicit Winding(const WindingArgs& args = {}) : Transformer2W(args) {}

  /// What isn't the 1 kV of the star belongs to the bus, also where that has about as much.
  std::pair<double, double> get_from_to_nominal_voltages() const override;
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

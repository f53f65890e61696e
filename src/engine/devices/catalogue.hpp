#pragma once

#include <complex>
#include <cstdint>
#include <vector>

#include "engine/devices/editable_device.hpp"
#include "engine/devices/tap_changer.hpp"

namespace zelk {

struct WireArgs {
  std::string name;
  std::string idtag;
  double gmr = 0.01;
  double r = 0.01;
  double x = 0.0;
  double max_current = 1.0;
  std::string stranding;
  std::string material;
  double diameter = 0.0;
  std::string code;
};

/// Data sheet of a conductor.
class Wire : public EditableDevice {
 public:
  std::string stranding;
  std::string material;
  double diameter;     // mm
  double R;            // ohm/km
  double X;            // ohm/km
  double GMR;          // geometric mean radius, m
  double max_current;  // kA

  explicit Wire(WireArgs args = {});
};

/// A conductor's place in a tower.
class WireInTower {
 public:
  Wire wire;
  std::string name;
  double xpos;  // m
  double ypos;  // m
  int phase;    // 0 neutral, 1 to 3 the phases a to c
  int device_type = static_cast<int>(DeviceType::WireDevice);

  explicit WireInTower(std::string name = "", double xpos = 0.0, double ypos = 0.0, int phase = 1);
};

class OverheadLineType : public EditableDevice {
 public:
  std::vector<WireInTower> wires_in_tower;

  explicit OverheadLineType(std::string name = "Tower", const std::string& idtag = "");

  /// Places a copy of the wire.
  void add_wire_relationship(const Wire& wire, double xpos = 0.0, double ypos = 0.0, int phase = 1);
};

/// Per-unit values that follow from a data sheet are rounded so.
double six_decimals(double value);

/// Per-unit values of a length of line.
struct PerUnitValues {
  double R;
  double X;
  double B;
  double R0;
  double X0;
  double B0;
  double rate;  // MVA
};

/// Base of the line types that give their impedances by length.
class LineTypeParent : public EditableDevice {
 public:
  double Imax;  // kA
  double Vnom;  // kV
  double R;     // ohm/km, positive sequence
  double X;
  double B;   // µS/km
  double R0;  // zero sequence
  double X0;
  double B0;

  PerUnitValues get_values(double Sbase, double length) const;

 protected:
  template <typename Args>
  LineTypeParent(const Args& a, DeviceType device_type)
      : EditableDevice(a.name, a.idtag, "", device_type),
        Imax(a.Imax),
        Vnom(a.Vnom),
        R(a.R),
        X(a.X),
        B(a.B),
        R0(a.R0),
        X0(a.X0),
        B0(a.B0) {}
};

struct SequenceLineTypeArgs {
  std::string name = "SequenceLine";
  std::string idtag;
  double Imax = 1.0;
  double Vnom = 1.0;
  double R = 0.0;
  double X = 0.0;
  double B = 0.0;
  double R0 = 0.0;
  double X0 = 0.0;
  double B0 = 0.0;
  double Cnf = 1e-20;
  double Cnf0 = 1e-20;
  std::uint64_t n_circuits = 0;
  double capex = 0.0;
  double opex = 0.0;
};

class SequenceLineType : public LineTypeParent {
 public:
  double Cnf;   // capacitance, nF
  double Cnf0;  // zero sequence
  std::uint64_t n_circuits;
  double capex;  // by length
  double opex;

  explicit SequenceLineType(SequenceLineTypeArgs args = {});
};

struct UndergroundLineTypeArgs {
  std::string name = "UndergroundLine";
  std::string idtag;
  double Imax = 1.0;
  double Vnom = 1.0;
  double R = 0.0;
  double X = 0.0;
  double B = 0.0;
  double R0 = 0.0;
  double X0 = 0.0;
  double B0 = 0.0;
};

class UndergroundLineType : public LineTypeParent {
 public:
  explicit UndergroundLineType(UndergroundLineTypeArgs args = {});

  std::complex<double> z_series() const { return {R, X}; }          // ohm/km
  std::complex<double> y_shunt() const { return {0.0, 1e-6 * B}; }  // S/km

  /// Converts values that are per unit, in place.
  void change_base(double Sbase_old, double Sbase_new);
};

struct TransformerTypeArgs {
  double hv_nominal_voltage = 0.0;
  double lv_nominal_voltage = 0.0;
  double nominal_power = 0.001;
  double copper_losses = 0.0;
  double iron_losses = 0.0;
  double no_load_current = 0.0;
  double short_circuit_voltage = 0.0;
  double gr_hv1 = 0.5;
  double gx_hv1 = 0.5;
  int total_positions = 5;
  int neutral_position = 2;
  int normal_position = 0;
  double dV = 0.01;
  double asymmetry_angle = 90.0;
  TapChangerTypes tc_type = TapChangerTypes::NoRegulation;
  std::string name = "TransformerType";
  std::string idtag;
};

/// Nameplate of a transformer.
class TransformerType : public EditableDevice {
 public:
  double hv;      // kV
  double lv;      // kV
  double sn;      // MVA
  double pcu;     // copper losses at full load, kW
  double pfe;     // iron losses without load, kW
  double i0;      // current without load, %
  double vsc;     // short-circuit voltage, %
  double gr_hv1;  // share of the series resistance on the high-voltage side
  double gx_hv1;  // share of the series reactance there
  TapChanger tap_changer;

  explicit TransformerType(TransformerTypeArgs args = {});
};

}  // namespace zelk

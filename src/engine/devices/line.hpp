#pragma once

#include <vector>

#include "engine/devices/associations.hpp"
#include "engine/devices/branch.hpp"
#include "engine/devices/phase_admittance.hpp"

namespace zelk {

class OverheadLineType;
class SequenceLineType;
class UndergroundLineType;

/// One point of a route.
class LineLocation : public EditableDevice {
 public:
  double latitude;
  double longitude;
  double altitude;
  int seq;

  explicit LineLocation(double lat = 0.0, double lon = 0.0, double z = 0.0, int seq = 0, std::string name = "",
                        const std::string& idtag = "", std::string code = "");
};

/// A route: its points in order.
class LineLocations : public EditableDevice {
 public:
  std::vector<std::shared_ptr<LineLocation>> data;

  explicit LineLocations(std::string name = "", const std::string& idtag = "", std::string code = "");

  void add(int sequence, double latitude, double longitude, double altitude = 0.0, const std::string& idtag = "");
  /// Adds a point at the end.
  void add_location(double latitude, double longitude, double altitude = 0.0);
  void remove(const std::shared_ptr<LineLocation>& location);
};

struct LineArgs {
  std::size_t nt = 1;
  std::string name = "Line";
  std::string idtag;
  std::string code;
  std::shared_ptr<Bus> bus_from;
  std::shared_ptr<Bus> bus_to;
  double r = 1e-20;
  double x = 1e-05;
  double b = 1e-20;
  double rate = 9999.0;
  bool active = true;
  double tolerance = 0.0;
  double cost = 100.0;
  double mttf = 0.0;
  double mttr = 0.0;
  double r_fault = 0.0;
  double x_fault = 0.0;
  double fault_pos = 0.5;
  double length = 1.0;
  double temp_base = 20.0;
  double temp_oper = 20.0;
  double alpha = 0.0033;
  std::shared_ptr<OverheadLineType> overhead_template;
  std::shared_ptr<UndergroundLineType> underground_template;
  std::shared_ptr<SequenceLineType> sequence_template;
  double contingency_factor = 1.0;
  double protection_rating_factor = 1.4;
  bool monitor_loading = true;
  double r0 = 1e-20;
  double x0 = 1e-20;
  double b0 = 1e-20;
  double r2 = 1e-20;
  double x2 = 1e-20;
  double b2 = 1e-20;
  double capex = 0.0;
  double opex = 0.0;
  BuildStatus build_status = BuildStatus::Commissioned;
  std::shared_ptr<EditableDevice> template_;
  int circuit_idx = 0;
  double design_rate = 0.0;
  bool contingency_enabled = true;
};

/// AC line or cable: a pi model, its impedances per unit over the whole length.
class Line final : public BranchParent {
 public:
  double length;     // km
  double tolerance;  // percent of the resistance
  double r_fault;
  double x_fault;
  double fault_pos;  // fraction of the length
  double R;          // positive sequence
  double X;
  double B;
  double R0;  // zero sequence
  double X0;
  double B0;
  double R2;  // negative sequence
  double X2;
  double B2;
  double temp_base;           // of the resistances, in °C
  double alpha;               // 1/°C
  Profile<double> temp_oper;  // °C
  std::shared_ptr<OverheadLineType> overhead_template;
  std::shared_ptr<UndergroundLineType> underground_template;
  std::shared_ptr<SequenceLineType> sequence_template;
  std::shared_ptr<EditableDevice> template_;
  std::shared_ptr<LineLocations> locations;
  int circuit_idx;
  Associations possible_tower_types{DeviceType::OverheadLineTypeDevice};
  Associations possible_underground_line_types{DeviceType::UnderGroundLineDevice};
  Associations possible_sequence_line_types{DeviceType::SequenceLineDevice};

  explicit Line(LineArgs args = {});

  /// Three-phase series and shunt admittance. Without a zero-sequence impedance the phases are not coupled.
  PhaseAdmittance ys_abc() const;
  PhaseAdmittance ys_abc(std::complex<double> y1) const;  // at another resistance
  PhaseAdmittance ysh_abc() const;
};

}  // namespace zelk

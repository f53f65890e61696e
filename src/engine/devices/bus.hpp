#pragma once

#include <complex>

#include "engine/core/profile.hpp"
#include "engine/devices/editable_device.hpp"

namespace zelk {

class Area;
class Country;
class Substation;
class VoltageLevel;
class Zone;

struct BusArgs {
  std::size_t nt = 1;
  std::string name = "Bus";
  std::string idtag;
  std::string code;
  double Vnom = 10.0;
  double vmin = 0.9;
  double vmax = 1.1;
  double angle_min = -6.28;
  double angle_max = 6.28;
  double r_fault = 0.0;
  double x_fault = 0.0;
  double xpos = 0.0;
  double ypos = 0.0;
  double height = 0.0;
  double width = 0.0;
  bool active_default = true;
  bool is_slack = false;
  bool is_dc = false;
  bool is_internal = false;
  std::shared_ptr<Area> area;
  std::shared_ptr<Zone> zone;
  std::shared_ptr<Substation> substation;
  std::shared_ptr<VoltageLevel> voltage_level;
  std::shared_ptr<Country> country;
  double longitude = 0.0;
  double latitude = 0.0;
  double Vm0 = 1.0;
  double Va0 = 0.0;
};

/// Node of the grid: branches join two of them, injections sit on one.
class Bus : public PhysicalDevice {
 public:
  std::size_t nt;
  Profile<bool> active;
  double Vnom;           // kV
  double vmin;           // per unit
  double Vm_cost = 1.0;  // of leaving the voltage limits
  double vmax;           // per unit
  Profile<double> Vm0;   // per unit
  Profile<double> Va0;   // rad
  double angle_min;      // rad
  double angle_max;      // rad
  double angle_cost = 0.0;
  double Qmin_sum = 0.0;
  double Qmax_sum = 0.0;
  double r_fault;
  double x_fault;
  std::shared_ptr<Country> country;
  std::shared_ptr<Area> area;
  std::shared_ptr<Zone> zone;
  std::shared_ptr<Substation> substation;
  std::shared_ptr<VoltageLevel> voltage_level;
  BusMode type = BusMode::PQ;
  Profile<bool> is_slack;
  bool is_dc;
  bool is_internal;
  double x;  // drawing position and size
  double y;
  double h;
  double w;
  double longitude;
  double latitude;

  explicit Bus(BusArgs args = {});

  /// Starting voltage of a power flow: flat, or the one stored for the step.
  std::complex<double> get_voltage_guess(bool use_stored_guess = false, std::size_t t_idx = 0) const;
};

/// Physical bar of a substation; it has no electrical data.
class BusBar : public PhysicalDevice {
 public:
  std::shared_ptr<VoltageLevel> voltage_level;
  std::shared_ptr<Bus> bus;

  explicit BusBar(std::string name = "", const std::string& idtag = "", std::string code = "");
};

}  // namespace zelk

#pragma once

#include "engine/core/profile.hpp"
#include "engine/devices/associations.hpp"
#include "engine/devices/bus.hpp"
#include "engine/devices/phase_admittance.hpp"

namespace zelk {

class Facility;

struct InjectionArgs {
  std::size_t nt = 1;
  std::string name;
  std::string idtag;
  std::string code;
  std::shared_ptr<Bus> bus;
  bool active = true;
  double cost = 0.0;
  double mttf = 0.0;
  double mttr = 0.0;
  double capex = 0.0;
  double opex = 0.0;
  BuildStatus build_status = BuildStatus::Commissioned;
  DeviceType device_type = DeviceType::NoDevice;
};

/// The base's share of an injection class's arguments: those that all classes have, added to what the class sets
/// itself.
template <typename Args>
InjectionArgs injection_args(const Args& a, InjectionArgs own) {
  own.nt = a.nt;
  own.name = a.name;
  own.idtag = a.idtag;
  own.code = a.code;
  own.bus = a.bus;
  own.active = a.active;
  own.mttf = a.mttf;
  own.mttr = a.mttr;
  own.capex = a.capex;
  own.opex = a.opex;
  own.build_status = a.build_status;
  return own;
}

/// Base of the devices on one bus.
class InjectionParent : public PhysicalDevice {
 public:
  std::size_t nt;
  std::shared_ptr<Bus> bus;
  Profile<bool> active;
  double mttf;
  double mttr;
  Profile<double> cost;
  double capex;
  double opex;
  bool use_kw = false;        // powers are in kW and kVAr
  Profile<double> shift_key;  // weight of the device when power is shifted between areas
  BuildStatus build_status;   // the device's own; PhysicalDevice keeps another
  std::shared_ptr<Facility> facility;
  Associations technologies{DeviceType::Technology};

  explicit InjectionParent(InjectionArgs args);
};

/// What the powers of a device are divided by to bring them to MW and MVAr.
inline double unit_of(const InjectionParent& device) { return device.use_kw ? 1000.0 : 1.0; }

/// Base of the devices that draw a given power.
class LoadParent : public InjectionParent {
 public:
  Profile<double> P;  // MW
  Profile<double> Q;  // MVAr

  LoadParent(InjectionArgs args, double P, double Q);
};

/// Base of the devices that are an admittance to ground.
class ShuntParent : public InjectionParent {
 public:
  Profile<double> G;   // MW at 1 per unit of voltage
  Profile<double> B;   // MVAr at 1 per unit of voltage
  Profile<double> G0;  // zero sequence
  Profile<double> B0;
  ShuntConnectionType conn = ShuntConnectionType::GroundedStar;
  Profile<double> Ga;
  Profile<double> Gb;
  Profile<double> Gc;
  Profile<double> Ba;
  Profile<double> Bb;
  Profile<double> Bc;

  ShuntParent(InjectionArgs args, double G, double B, double G0, double B0);

  /// Three-phase admittance that follows from the sequence values at step 0.
  PhaseAdmittance phase_admittance() const;
};

}  // namespace zelk

#pragma once

#include "engine/core/profile.hpp"
#include "engine/devices/editable_device.hpp"

namespace zelk {

/// Base of the measurements: a series of measured values and their standard deviation, taken on a device.
class MeasurementTemplate : public PointerDeviceParent {
 public:
  Profile<double> value_prof;
  Profile<double> sigma_prof;

  explicit MeasurementTemplate(std::size_t nt = 1, double value = 0.0, double uncertainty = 0.0,
                               const std::shared_ptr<EditableDevice>& api_obj = nullptr, std::string name = "",
                               const std::string& idtag = "", DeviceType device_type = DeviceType::PiMeasurementDevice);

  double get_value_pu_at(std::size_t t, double Sbase) const { return value_prof.get(t) / Sbase; }
  double get_standard_deviation_pu_at(std::size_t t, double Sbase) const { return sigma_prof.get(t) / Sbase; }
};

/// The measurements differ by the measured quantity alone.
template <DeviceType type>
class Measurement : public MeasurementTemplate {
 public:
  explicit Measurement(std::size_t nt = 1, double value = 0.0, double uncertainty = 0.0,
                       const std::shared_ptr<EditableDevice>& api_obj = nullptr, std::string name = "",
                       const std::string& idtag = "")
      : MeasurementTemplate(nt, value, uncertainty, api_obj, std::move(name), idtag, type) {}
};

// Quantity: P active power, Q reactive power, V voltage, I current. Place: i bus, f and t ends of a branch, g
// generator.
using PiMeasurement = Measurement<DeviceType::PiMeasurementDevice>;
using QiMeasurement = Measurement<DeviceType::QiMeasurementDevice>;
using PfMeasurement = Measurement<DeviceType::PfMeasurementDevice>;
using QfMeasurement = Measurement<DeviceType::QfMeasurementDevice>;
using PtMeasurement = Measurement<DeviceType::PtMeasurementDevice>;
using QtMeasurement = Measurement<DeviceType::QtMeasurementDevice>;
using PgMeasurement = Measurement<DeviceType::PgMeasurementDevice>;
using QgMeasurement = Measurement<DeviceType::QgMeasurementDevice>;
using IfMeasurement = Measurement<DeviceType::IfMeasurementDevice>;
using ItMeasurement = Measurement<DeviceType::ItMeasurementDevice>;
using VmMeasurement = Measurement<DeviceType::VmMeasurementDevice>;
using VaMeasurement = Measurement<DeviceType::VaMeasurementDevice>;

}  // namespace zelk

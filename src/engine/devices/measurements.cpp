/*
 * Builds the common part of the measurements: one value and one uncertainty become profiles of nt
 * steps, and the measured device goes to PointerDeviceParent.
 */
#include "engine/devices/measurements.hpp"

namespace zelk {

MeasurementTemplate::MeasurementTemplate(std::size_t nt, double value, double uncertainty,
                                         const std::shared_ptr<EditableDevice>& api_obj, std::string name,
                                         const std::string& idtag, DeviceType device_type)
    : PointerDeviceParent(idtag, api_obj, std::move(name), "", "", device_type),
      value_prof(nt, value),
      sigma_prof(nt, uncertainty) {}

}  // namespace zelk

/*
 * Builds substations, voltage levels and voltage level templates. A new substation has its weather
 * profiles at zero over nt steps and null links to area, zone and the like, while a voltage level
 * shares ownership of the substation it is given.
 */
#include "engine/devices/substation.hpp"

namespace zelk {

Substation::Substation(std::size_t nt, std::string name, const std::string& idtag, std::string code)
    : GenericAreaGroup(DeviceType::SubstationDevice, std::move(name), idtag, std::move(code)),
      irradiation(nt, 0.0),
      temperature(nt, 0.0),
      wind_speed(nt, 0.0) {}

VoltageLevel::VoltageLevel(std::string name, const std::string& idtag, std::string code, double Vnom,
                           std::shared_ptr<Substation> substation)
    : PhysicalDevice(std::move(name), idtag, std::move(code), DeviceType::VoltageLevelDevice),
      Vnom(Vnom),
      substation(std::move(substation)) {}

// Here code comes before idtag, unlike in the constructors above; both are strings, so a swapped
// pair still compiles.
VoltageLevelTemplate::VoltageLevelTemplate(std::string name, std::string code, const std::string& idtag,
                                           DeviceType device_type, double voltage, int n_bays)
    : EditableDevice(std::move(name), idtag, std::move(code), device_type), voltage(voltage), n_bays(n_bays) {}

}  // namespace zelk

#pragma once

#include "engine/devices/groups.hpp"

namespace zelk {

/// A site, where it lies and its weather.
class Substation : public GenericAreaGroup {
 public:
  std::shared_ptr<Area> area;
  std::shared_ptr<Zone> zone;
  std::shared_ptr<Country> country;
  std::shared_ptr<Community> community;
  std::shared_ptr<Region> region;
  std::shared_ptr<Municipality> municipality;
  Profile<double> irradiation;
  Profile<double> temperature;
  Profile<double> wind_speed;
  double terrain_roughness = 0.0;

  explicit Substation(std::size_t nt, std::string name = "", const std::string& idtag = "", std::string code = "");
};

/// The part of a substation that has one nominal voltage.
class VoltageLevel : public PhysicalDevice {
 public:
  double Vnom;  // kV
  std::shared_ptr<Substation> substation;

  explicit VoltageLevel(std::string name = "VoltageLevel", const std::string& idtag = "", std::string code = "",
                        double Vnom = 1.0, std::shared_ptr<Substation> substation = nullptr);
};

/// Catalogue entry from which voltage levels are laid out.
class VoltageLevelTemplate : public EditableDevice {
 public:
  double voltage;  // kV
  int n_bays;
  bool add_disconnectors = false;

  explicit VoltageLevelTemplate(std::string name = "", std::string code = "", const std::string& idtag = "",
                                DeviceType device_type = DeviceType::GenericArea, double voltage = 10.0,
                                int n_bays = 1);
};

}  // namespace zelk

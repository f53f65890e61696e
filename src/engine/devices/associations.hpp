#pragma once

#include <map>
#include <variant>

#include "engine/devices/editable_device.hpp"

namespace zelk {

/// What units burn or blow out has a price.
template <DeviceType type>
class Substance : public EditableDevice {
 public:
  double cost = 0.0;
  std::string color;

  explicit Substance(std::string name = "Fuel", const std::string& idtag = "", std::string code = "")
      : EditableDevice(std::move(name), idtag, std::move(code), type) {}
};

class Fuel : public Substance<DeviceType::FuelDevice> {
  using Substance::Substance;
};
class EmissionGas : public Substance<DeviceType::EmissionGasDevice> {
  using Substance::Substance;
};

class Technology : public EditableDevice {
 public:
  std::string name2;
  std::string name3;
  std::string name4;
  std::string color;

  explicit Technology(std::string name = "Fuel",  // Promise: this name
                      const std::string& idtag = "", std::string code = "");
};

/// A weighted reference to a catalogue record.
class Association {
 public:
  using Object = std::variant<std::shared_ptr<Fuel>, std::shared_ptr<Technology>, std::shared_ptr<EmissionGas>>;

  double value;

  /// Refuses an empty reference.
  Association(Object api_object, double value);

  const Object& api_object() const { return api_object_; }
  void set_api_object(Object api_object);

  std::string get_api_object_idtag() const;

  /// Same record, by idtag, and same value.
  bool operator==(const Association& other) const;

 private:
  Object api_object_;
};

/// The associations of a device with one kind of record, by the record's idtag. Adding never replaces.
class Associations {
 public:
  explicit Associations(DeviceType dtype) : dtype_(dtype) {}

  DeviceType dtype() const { return dtype_; }
  const std::map<std::string, Association>& data() const { return data_; }

  void add(const Association& association) { data_.emplace(association.get_api_object_idtag(), association); }
  void add_object(Association::Object api_object, double value) { add(Association(std::move(api_object), value)); }
  void remove(const Association& association) { data_.erase(association.get_api_object_idtag()); }
  void remove_by_key(const std::string& key) { data_.erase(key); }

 private:
  std::map<std::string, Association> data_;
  DeviceType dtype_;
};

}  // namespace zelk

#pragma once

#include <initializer_list>
#include <type_traits>

#include "engine/core/profile_json.hpp"
#include "engine/io/archive/assets_lookup.hpp"
#include "engine/io/archive/json_values.hpp"

namespace zelk {

/// The JSON object of one device, and what its fields are read with. Reading sets the target when the object says
/// something about it, and leaves it as it is otherwise.
struct Element {
  const JsonObject json;
  const AssetsLookup& lookup;
  Logger& logger;
  const std::size_t nt;
  const double Sbase;  // MVA
  const char*& key;    // what is being read: an exception tells it

  template <typename T>
  void read(const char* key, T& target) const {
    json.read(key, target);
  }

  void read(const char* key, std::vector<double>& target) const {
    if (const JsonValue* value = json.find(key)) target = json_get_double_array(*value);
  }

  template <typename T>
  void read(const char* key, Profile<T>& target) const {
    parseJsonProfile(key, json, target, nt);
  }

  /// A reference to a device that is missing empties the target.
  template <typename T>
  void read(const char* key, std::shared_ptr<T>& target) const {
    if (const auto idtag = json_get_string_member(json, key, logger)) target = lookup.find<T>(*idtag, logger);
  }

  template <typename T>
  void read(const char* key, Profile<std::shared_ptr<T>>& target) const {
    if (const JsonValue* series = json.find(std::string(key) + "_prof")) {
      // A device that stands there step after step is looked for, and missed, once.
      const JsonValue* last = nullptr;
      std::shared_ptr<T> device;
      target = read_profile<std::shared_ptr<T>>(*series, nt, [&](const JsonValue& idtag) {
        if (!last || *last != idtag) device = lookup.find<T>(json_to<std::string>(idtag, key), logger);
        last = &idtag;
        return device;
      });
    } else if (const auto idtag = json_get_string_member(json, key, logger)) {
      target.fill(lookup.find<T>(*idtag, logger));
    }
  }
};

/// A key, and how its value gets into the device.
template <typename Device>
struct DeviceField {
  const char* key;
  void (*read)(const Element& element, const char* key, Device& device);
};

template <typename Device, typename... Fields>
void read_fields(const Element& element, Device& device, const Fields&... fields) {
  for (const DeviceField<Device>& field : {fields...}) {
    element.key = field.key;
    field.read(element, field.key, device);
  }
  element.key = "";
}

/// Reads the device as its base first.
template <typename Base, typename Device, typename... Fields>
void read_fields_after(const Element& element, Device& device, const Fields&... fields) {
  read_device(element, static_cast<Base&>(device));
  read_fields(element, device, fields...);
}

template <auto member, typename Device>
void read_member(const Element& element, const char* key, Device& device) {
  element.read(key, device.*member);
}

template <auto member, typename Device>
void read_number_or_text(const Element& element, const char* key, Device& device) {
  if (const JsonValue* value = element.json.find(key)) device.*member = json_get_double(*value, key);
}

template <auto member, typename Device>
void read_if_text(const Element& element, const char* key, Device& device) {
  const JsonValue* value = element.json.find(key);
  if (value && value->IsString()) element.read(key, device.*member);
}

// Fields within a function that calls its device `device`: a key and what reads its value, a member under another key,
// and members under their own names.
#define FIELD_BY(key, ...) DeviceField<std::remove_reference_t<decltype(device)>>(key, __VA_ARGS__)
#define MEMBER_OF_DEVICE(member) &std::remove_reference_t<decltype(device)>::member
#define FIELD_AS(key, member) FIELD_BY(key, read_member<MEMBER_OF_DEVICE(member)>)
#define FIELD(member) FIELD_AS(#member, member)
#define NUMBER_OR_TEXT(member) FIELD_BY(#member, read_number_or_text<MEMBER_OF_DEVICE(member)>)
#define IF_TEXT(member) FIELD_BY(#member, read_if_text<MEMBER_OF_DEVICE(member)>)

}  // namespace zelk

#pragma once

#include <algorithm>
#include <functional>

#include "engine/core/json.hpp"
#include "engine/core/profile.hpp"

namespace zelk {

/// Writes the object to standard error and throws "This is not a profile :(".
[[noreturn]] void refuse_profile(const JsonValue& object);

/// Reads the JSON form of a series: "is_sparse" and "default", then either "sparse_data" with a "map" from step to
/// value or "dense_data" with a value a step. The series gets `nt` steps, whatever the file says; `value_of` makes a
/// value of its JSON form.
template <typename T, typename ValueOf>
Profile<T> read_profile(const JsonValue& object, std::size_t nt, const ValueOf& value_of) {
  const JsonValue* is_sparse = find_member(object, "is_sparse");
  if (!is_sparse) refuse_profile(object);
  const T default_value = value_of(get_member(object, "default"));
  Profile<T> profile(nt, default_value, json_to<bool>(*is_sparse, "is_sparse"));

  typename Profile<T>::Map steps;
  if (profile.is_sparse()) {
    for (const auto& [step, value] : get_member(get_member(object, "sparse_data"), "map").GetObject()) {
      steps.emplace(std::stoul(json_to<std::string>(step, "map")), value_of(value));
    }
    if (!steps.empty()) profile.set_sparse_data(std::move(steps));
  } else if (const JsonValue& data = get_member(object, "dense_data"); data.IsArray()) {
    // Steps that the file leaves out are zero; a converter's control has no zero.
    const T missing = std::is_same_v<T, ConverterControlType> ? default_value : T{};
    const auto count = std::min<std::size_t>(nt, data.Size());
    const auto value_at = [&](std::size_t i) { return value_of(data[static_cast<rapidjson::SizeType>(i)]); };
    if (count < nt / 8) {
      // A file with thousands of nearly empty lists would fill the memory with zeros.
      for (std::size_t i = 0; i < count; ++i) steps.emplace(i, value_at(i));
      profile.init_sparse(missing, std::move(steps));
    } else {
      std::vector<T> values(nt, missing);
      for (std::size_t i = 0; i < count; ++i) values[i] = value_at(i);
      profile.init_dense(std::move(values));
    }
  }
  return profile;
}

/// Whether the object that should hold an attribute's series does: files write a size of 0 where there is none. That of
/// an enumeration's may be negative.
template <typename T>
bool has_steps(const JsonValue& series) {
  const JsonValue* size = find_member(series, "size");
  const std::int64_t steps = size ? json_to<std::int64_t>(*size, "size") : 0;
  return std::is_enum_v<T> ? steps != 0 : steps > 0;
}

/// Reads a time-dependent attribute: the series below "<attribute>_prof" when there is one, else the single value below
/// "<attribute>". At most one of the setters is called, once, and nothing is set when the reading fails.
template <typename T>
void parseJsonProfile(const std::string& attribute, const JsonObject& device,
                      const std::function<void(Profile<T>)>& set_profile, const std::function<void(T)>& set_value,
                      std::size_t nt) {
  const JsonValue* series = device.find(attribute + "_prof");
  if (series && has_steps<T>(*series)) {
    set_profile(read_profile<T>(*series, nt, [&](const JsonValue& value) { return json_to<T>(value, attribute); }));
  } else if (const JsonValue* value = device.find(attribute)) {
    set_value(json_to<T>(*value, attribute));
  }
}

/// The same for an attribute that is a plain series; a single value fills it.
template <typename T>
void parseJsonProfile(const std::string& attribute, const JsonObject& device, Profile<T>& target, std::size_t nt) {
  parseJsonProfile<T>(
      attribute, device, [&](Profile<T> series) { target = std::move(series); }, [&](T value) { target.fill(value); },
      nt);
}

}  // namespace zelk

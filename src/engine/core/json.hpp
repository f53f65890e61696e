#pragma once

// RapidJSON, through this header alone: what it asserts of a document may not hold for a file from outside, and memory
// may run out. Then it has to throw instead of ending the process.

#include <cstdint>
#include <cstdlib>
#include <expected>
#include <new>
#include <stdexcept>
#include <string>
#include <string_view>
#include <type_traits>

#include "engine/core/enumerations.hpp"

namespace zelk {
[[noreturn]] void refuse_json(const char* condition);
}

#define RAPIDJSON_ASSERT(condition) (static_cast<bool>(condition) ? void(0) : ::zelk::refuse_json(#condition))
#include <parallel_hashmap/phmap.h>
#include <rapidjson/document.h>

namespace zelk {

/// Memory for RapidJSON, which uses what it gets without a look: where there is none, this has to throw.
struct JsonMemory {
  static constexpr bool kNeedFree = true;
  static void* Malloc(std::size_t size) { return Realloc(nullptr, 0, size); }
  static void* Realloc(void* memory, std::size_t /*old_size*/, std::size_t size) {
    if (size == 0) return Free(memory), nullptr;
    void* larger = std::realloc(memory, size);
    return larger ? larger : throw std::bad_alloc();
  }
  static void Free(void* memory) { std::free(memory); }
};

using JsonDocument =
    rapidjson::GenericDocument<rapidjson::UTF8<>, rapidjson::MemoryPoolAllocator<JsonMemory>, JsonMemory>;
using JsonValue = JsonDocument::ValueType;

/// Reads a text that holds exactly one JSON value; NaN, Inf and Infinity count as numbers. A text that nests deeper
/// than a thousand levels is refused.
std::expected<JsonDocument, rapidjson::ParseErrorCode> parse_json(const std::string& text);

/// The value as a bool, double, integer or text. `name` is what an exception calls it.
template <typename T>
T json_to(const JsonValue& value, std::string_view name) = delete;
template <>
bool json_to(const JsonValue& value, std::string_view name);
template <>
double json_to(const JsonValue& value, std::string_view name);
template <>
std::int64_t json_to(const JsonValue& value, std::string_view name);
template <>
std::string json_to(const JsonValue& value, std::string_view name);
/// The member of an enumeration that the text names.
template <typename E>
  requires std::is_enum_v<E>
E json_to(const JsonValue& value, std::string_view name) {
  return parse_enum<E>(json_to<std::string>(value, name));
}

/// A member of an object that has only a few; null when there is none of that name, or no object.
const JsonValue* find_member(const JsonValue& object, std::string_view name);

/// The same for a member that has to be there.
const JsonValue& get_member(const JsonValue& object, std::string_view name);

/// An object with many members, indexed by name. The document has to outlive it.
class JsonObject {
 public:
  explicit JsonObject(const JsonValue& object);

  /// Null when there is no such member.
  const JsonValue* find(std::string_view name) const {
    const auto found = members_.find(name);
    return found == members_.end() ? nullptr : found->second;
  }

  /// Sets the target to the member of that name, and leaves it as it is when there is none.
  template <typename T>
  void read(std::string_view name, T& target) const {
    if (const JsonValue* value = find(name)) target = json_to<T>(*value, name);
  }

 private:
  phmap::flat_hash_map<std::string_view, const JsonValue*> members_;
};

}  // namespace zelk

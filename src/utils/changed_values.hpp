/*
 * Gives variables other values for the length of a scope: `set` keeps the former value in a
 * closure, and the destructor writes it back. The variables must outlive the object.
 */
#pragma once

#include <functional>
#include <ranges>
#include <type_traits>
#include <utility>
#include <vector>

namespace zelk {

/// Values that are others until this ends.
class ChangedValues {
 public:
  ChangedValues() = default;
  ChangedValues(ChangedValues&&) = default;
  ~ChangedValues() {
    // Backwards, so that a place set twice ends at its first value: after 1, 2, 3 it returns to 2,
    // then to 1.
    for (const auto& bring_back : given_ | std::views::reverse) bring_back();
  }

  template <typename T>
  void set(T& place, std::type_identity_t<T> value) {
    given_.push_back([&place, given = std::exchange(place, value)] { place = given; });
  }

 private:
  std::vector<std::function<void()>> given_;
};

}  // namespace zelk

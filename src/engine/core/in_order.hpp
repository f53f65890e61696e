#pragma once

#include <cstddef>
#include <functional>
#include <map>
#include <mutex>

namespace zelk {

/// Hands on what threads finish in any order, in the order of its numbers 0, 1, 2 ...
template <typename T>
class InOrder {
 public:
  /// One thread at a time calls `take`.
  explicit InOrder(std::function<void(T)> take) : take_(std::move(take)) {}

  /// A number comes once, if at all.
  void add(std::size_t i, T value) {
    const std::lock_guard lock(mutex_);
    early_.emplace(i, std::move(value));
    for (; !early_.empty() && early_.begin()->first == next_; ++next_) {
      take_(std::move(early_.extract(early_.begin()).mapped()));
    }
  }

  /// Hands on what comes after numbers that never came.
  void finish() {
    for (auto& [_, value] : early_) take_(std::move(value));
    early_.clear();
  }

 private:
  std::function<void(T)> take_;
  std::mutex mutex_;
  std::size_t next_ = 0;            // the first that has not come
  std::map<std::size_t, T> early_;  // what has come after it
};

}  // namespace zelk

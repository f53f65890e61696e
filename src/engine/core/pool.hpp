#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <vector>

namespace zelk {

/// Objects that workers hand on from one piece of work to the next, each used by one thread at a time:
///
///     Pool<StepCompiler> compilers([&] { return StepCompiler(grid); });
///     ParallelFor(..., [&](std::size_t t) { compilers.lend([&](StepCompiler& compiler) { ... }); });
template <typename T>
class Pool {
 public:
  explicit Pool(std::function<T()> make) : make_(std::move(make)) {}

  /// Calls `use` with an object that is free, or with a new one. One that an exception leaves is given up.
  template <typename Use>
  void lend(Use&& use) {
    std::unique_ptr<T> object = take();
    use(*object);
    const std::lock_guard lock(mutex_);
    free_.push_back(std::move(object));
  }

 private:
  std::unique_ptr<T> take() {
    {
      const std::lock_guard lock(mutex_);
      if (!free_.empty()) {
        std::unique_ptr<T> object = std::move(free_.back());
        free_.pop_back();
        return object;
      }
    }
    return std::make_unique<T>(make_());
  }

  std::function<T()> make_;
  std::mutex mutex_;
  std::vector<std::unique_ptr<T>> free_;
};

}  // namespace zelk

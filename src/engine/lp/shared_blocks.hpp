#pragma once

#include <memory>
#include <utility>
#include <vector>

namespace zelk {

/// Makes many objects in few pieces of memory. Each piece lives as long as anyone holds an object in it.
template <typename T>
class SharedBlocks {
 public:
  template <typename... Args>
  std::shared_ptr<T> make(Args&&... args) {
    if (!block_ || block_->size() == block_->capacity()) {
      block_ = std::make_shared<std::vector<T>>();
      block_->reserve(256);
    }
    return {block_, &block_->emplace_back(std::forward<Args>(args)...)};
  }

 private:
  std::shared_ptr<std::vector<T>> block_;
};

}  // namespace zelk

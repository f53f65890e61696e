#pragma once

#include <cstddef>
#include <memory>
#include <stdexcept>
#include <type_traits>
#include <unordered_map>
#include <utility>
#include <vector>

namespace zelk {

/// What reading one step gives: numbers by value, shared references without touching their counter.
template <typename T>
using StepValue = std::conditional_t<std::is_scalar_v<T>, T, const T&>;

/// A series as one default value and the steps that differ from it.
template <typename T>
class SparseArray {
 public:
  using Map = std::unordered_map<std::size_t, T>;

  SparseArray() = default;
  SparseArray(std::size_t n, T default_value)
      : size_(n), default_value_(std::move(default_value)), initialized_(true) {}

  std::size_t size() const { return size_; }
  StepValue<T> default_value() const { return default_value_; }
  const Map& data() const { return data_; }

  /// Any step without an entry reads the default, also beyond the length.
  StepValue<T> get(std::size_t index) const {
    if (data_.empty()) return default_value_;
    const auto entry = data_.find(index);
    return entry == data_.end() ? default_value_ : entry->second;
  }

  void set(std::size_t index, T value) {
    check_initialized();
    if (index >= size_) throw std::length_error("Index out of bounds");
    if (value == default_value_) {
      data_.erase(index);
    } else {
      data_.insert_or_assign(index, std::move(value));
    }
  }

  void fill(T value) {
    check_initialized();
    default_value_ = std::move(value);
    data_.clear();
  }

  /// Takes the entries as they stand: they may equal the default or lie beyond the length.
  void init(std::size_t n, T default_value, Map data) {
    size_ = n;
    default_value_ = std::move(default_value);
    data_ = std::move(data);
    initialized_ = true;
  }

  void set_data(Map data) {
    check_initialized();
    data_ = std::move(data);
  }

  void clear() { data_.clear(); }

  void resize(std::size_t new_size) {
    check_initialized();
    if (new_size < size_) std::erase_if(data_, [&](const auto& entry) { return entry.first >= new_size; });
    size_ = new_size;
  }

  std::vector<T> to_list() const {
    std::vector<T> values(size_, default_value_);
    for (const auto& [index, value] : data_) {
      if (index < size_) values[index] = value;
    }
    return values;
  }

  double sparsity() const { return 1.0 - static_cast<double>(data_.size()) / static_cast<double>(size_); }

 private:
  void check_initialized() const {
    if (!initialized_) throw std::runtime_error("Uninitialized profile!");
  }

  std::size_t size_ = 0;
  T default_value_{};
  Map data_;
  bool initialized_ = false;
};

}  // namespace zelk

#pragma once

#include <concepts>
#include <cstdint>
#include <string>

#include "engine/core/enumerations.hpp"
#include "engine/core/sparse_array.hpp"

namespace zelk {

class Bus;
class PhysicalDevice;

/// Promise: throws what std::vector::at says about a step beyond the end.
[[noreturn]] void refuse_step(std::size_t step, std::size_t size);

/// The time series behind one device attribute: sparse (a default and the steps that differ) or dense (a value a step).
///
/// Thousands of devices hold dozens of series each, and most never change. So a series that reads the same at every
/// step is three words whatever its form and length; the stores exist from the first step that differs.
template <typename T>
class Profile {
 public:
  using Map = typename SparseArray<T>::Map;

  /// Refuses a length that no vector can have. There is no empty one: a device that forgets a series would read zeros.
  Profile(std::size_t n, T default_value, bool is_sparse = true)
      : default_value_(std::move(default_value)), size_(n), is_sparse_(is_sparse) {
    if (n > std::vector<T>().max_size()) {
      throw std::length_error("cannot create std::vector larger than max_size()");
    }
  }
  Profile(const Profile& other)
      : default_value_(other.default_value_), size_(other.size_), is_sparse_(other.is_sparse_) {
    if (other.stores_) stores_ = std::make_unique<Stores>(*other.stores_);
    if (stores_) stores_->viewed = false;
  }
  Profile(Profile&& other) noexcept = default;
  Profile& operator=(const Profile& other) {
    if (this != &other) take(Profile(other));
    return *this;
  }
  Profile& operator=(Profile&& other) {
    if (this != &other) take(std::move(other));
    return *this;
  }
  ~Profile() = default;

  std::size_t size() const {
    if (!stores_) return size_;
    return is_sparse_ ? stores_->sparse.size() : stores_->dense.size();
  }
  bool is_sparse() const { return is_sparse_; }
  /// Whether no step differs from the default. A series that was changed step by step may deny it.
  bool is_constant() const { return !stores_; }
  StepValue<T> default_value() const { return default_value_; }

  /// A sparse series reads its default at any step without a value of its own; a dense one refuses steps beyond its
  /// end.
  StepValue<T> get(std::size_t index) const {
    if (stores_) {
      if (is_sparse_) return stores_->sparse.get(index);
      if (index < stores_->dense.size()) return stores_->dense[index];
    } else if (is_sparse_ || index < size_) {
      return default_value_;
    }
    refuse_step(index, size());
  }

  void set(std::size_t index, T value) {
    if (!stores_) {
      if (index >= size_) throw std::length_error("Index out of bounds");
      if (value == default_value_) return;
    }
    Stores& stores = unfold();
    if (is_sparse_) {
      stores.sparse.set(index, std::move(value));
    } else {
      if (index >= stores.dense.size()) throw std::length_error("Index out of bounds");
      stores.dense[index] = std::move(value);
    }
  }

  /// Every step reads the value; the series becomes sparse and keeps its length.
  void fill(T value) {
    const std::size_t n = size();
    default_value_ = std::move(value);
    become_sparse(n, default_value_, {});
  }

  /// Replaces every value that the series holds, the default included, by what `f` makes of it; the form stays.
  template <typename F>
  void transform(F f) {
    default_value_ = f(default_value_);
    if (!stores_) return;
    if (is_sparse_) {
      Map entries = stores_->sparse.data();
      for (auto& [step, value] : entries) value = f(value);
      stores_->sparse.init(stores_->sparse.size(), f(stores_->sparse.default_value()), std::move(entries));
    } else {
      for (auto&& value : stores_->dense) value = f(value);
    }
  }

  /// Takes a full series, and keeps it sparse when more than `sparsity_threshold` of it equals the default.
  void init_dense(std::vector<T> values) {
    Map entries;
    const double n = static_cast<double>(values.size());
    std::size_t different = 0;
    for (std::size_t i = 0; i < values.size(); ++i) different += values[i] == default_value_ ? 0 : 1;
    if (1.0 - static_cast<double>(different) / n > sparsity_threshold()) {
      for (std::size_t i = 0; different > 0 && i < values.size(); ++i) {
        if (!(values[i] == default_value_)) entries.emplace(i, values[i]);
      }
      become_sparse(values.size(), default_value_, std::move(entries));
    } else {
      become_dense(std::move(values));
    }
  }

  /// Takes the entries as they stand. The default of the stored steps may differ from the profile's own.
  void init_sparse(T default_value, Map entries) {
    become_sparse(size(), std::move(default_value), std::move(entries));
  }

  /// Takes a full series whose most frequent value becomes the default.
  void init_from_values(const std::vector<T>& values)
    requires std::same_as<T, double>
  {
    std::unordered_map<T, std::size_t> counts;
    for (const T value : values) {
      if (value == value) ++counts[value];  // a NaN is no value that others could share
    }
    T most_frequent = 0.0;
    std::size_t highest = 0;
    for (const auto& [value, count] : counts) {
      if (count > highest) {
        most_frequent = value;
        highest = count;
      }
    }
    default_value_ = most_frequent;
    set_sparsity_threshold(default_threshold);
    init_dense(values);
  }

  /// Replaces the entries of a sparse series, as they stand.
  void set_sparse_data(Map entries) {
    // Promise: this text
    if (!is_sparse_) throw std::runtime_error("Trying to set data onto uninitialized sparse array :(");
    unfold().sparse.set_data(std::move(entries));
  }

  std::vector<T> to_list() const {
    if (!stores_) return std::vector<T>(size_, default_value_);
    return is_sparse_ ? stores_->sparse.to_list() : stores_->dense;
  }

  /// The full series while it is dense, else nothing.
  std::vector<T> dense_array() const { return is_sparse_ ? std::vector<T>{} : to_list(); }

  /// The sparse store itself; it stays in place as long as the profile lives.
  SparseArray<T>& sparse_array() {
    Stores& stores = unfold();
    stores.viewed = true;
    return stores.sparse;
  }

  double sparsity_threshold() const { return stores_ ? stores_->threshold : default_threshold; }
  void set_sparsity_threshold(double threshold) {
    if (threshold != sparsity_threshold()) unfold().threshold = threshold;
  }

 private:
  static constexpr double default_threshold = 0.85;

  struct Stores {
    SparseArray<T> sparse;
    std::vector<T> dense;
    double threshold = default_threshold;
    bool viewed = false;  // somebody refers to `sparse`
  };

  Stores& unfold() {
    if (!stores_) {
      stores_ = std::make_unique<Stores>();
      if (is_sparse_) {
        stores_->sparse = SparseArray<T>(size_, default_value_);
      } else {
        stores_->dense.assign(size_, default_value_);
      }
    }
    return *stores_;
  }

  void become_sparse(std::size_t n, T default_value, Map entries) {
    is_sparse_ = true;
    size_ = n;
    const bool uniform = entries.empty() && default_value == default_value_;
    if (uniform && (!stores_ || (!stores_->viewed && stores_->threshold == default_threshold))) {
      stores_.reset();
      return;
    }
    Stores& stores = unfold();
    stores.sparse.init(n, std::move(default_value), std::move(entries));
    stores.dense = {};
  }

  void become_dense(std::vector<T> values) {
    Stores& stores = unfold();
    stores.sparse.clear();
    stores.dense = std::move(values);
    is_sparse_ = false;
  }

  void take(Profile&& other) {
    if (stores_ && stores_->viewed) {
      *stores_ = std::move(other.unfold());
      stores_->viewed = true;
    } else {
      stores_ = std::move(other.stores_);
    }
    default_value_ = std::move(other.default_value_);
    size_ = other.size_;
    is_sparse_ = other.is_sparse_;
  }

  T default_value_;
  std::size_t size_ : 63;
  std::size_t is_sparse_ : 1;
  std::unique_ptr<Stores> stores_;
};

/// Refuses a device whose series do not have the grid's steps.
inline void check_nt_matches(std::size_t grid_nt, std::size_t device_nt) {
  if (grid_nt != device_nt) throw std::out_of_range("The number of time steps must match the circuit.");
}

extern template class Profile<double>;
extern template class Profile<bool>;
extern template class Profile<std::int64_t>;
extern template class Profile<std::uint64_t>;
extern template class Profile<TapModuleControl>;
extern template class Profile<TapPhaseControl>;
extern template class Profile<ConverterControlType>;
extern template class Profile<std::shared_ptr<Bus>>;
extern template class Profile<std::shared_ptr<PhysicalDevice>>;

}  // namespace zelk

#pragma once

#include <armadillo>
#include <deque>
#include <memory>

namespace zelk {

#define KIND(list, Class, singular) class Class;
#include "engine/grid/device_kinds.def"

/// Every device of a grid, in one list a kind: `areas`, `buses`, `lines`, `generators` and so on, as the table of
/// kinds names them. Lists share their devices with whoever else refers to them; a copied container has lists of its
/// own that hold the same devices.
class Assets {
 public:
  std::size_t nt;        // number of time steps
  arma::vec time_array;  // time stamps: one hour apart until somebody stores others

#define KIND(list, Class, singular) std::deque<std::shared_ptr<Class>> list;
#include "engine/grid/device_kinds.def"

  explicit Assets(std::size_t nt);
  Assets(const Assets&) = default;
  Assets(Assets&&) = default;
  Assets& operator=(const Assets&) = default;
  Assets& operator=(Assets&&) = default;
  virtual ~Assets() = default;

  // add_area, add_line, ...: appends a device. One with time series needs the grid's number of steps.
#define KIND(list, Class, singular) void add_##singular(const std::shared_ptr<Class>& val);
#define FLUID_KIND(list, Class, singular)
#include "engine/grid/device_kinds.def"
};

}  // namespace zelk

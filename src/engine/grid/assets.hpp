#pragma once

#include <armadillo>
#include <deque>
#include <map>
#include <memory>
#include <string>

namespace zelk {

#define KIND(list, Class, singular, words) class Class;
#include "engine/grid/device_kinds.def"

template <typename T>
using DeviceList = std::deque<std::shared_ptr<T>>;

/// Every device of a grid, in one list a kind: `areas`, `buses`, `lines`, `generators` and so on, as the table of
/// kinds names them. Lists share their devices with whoever else refers to them; a copied container has lists of its
/// own that hold the same devices.
class Assets {
 public:
  std::size_t nt;        // number of time steps
  arma::vec time_array;  // time stamps: one hour apart until somebody stores others

#define KIND(list, Class, singular, words) DeviceList<Class> list;
#include "engine/grid/device_kinds.def"

  explicit Assets(std::size_t nt);
  Assets(const Assets&);
  Assets(Assets&&);
  Assets& operator=(const Assets&);
  Assets& operator=(Assets&&);
  virtual ~Assets();

  /// Writes how many devices of each kind there are to the standard output.
  virtual void print_stats() const;

  void set_time_at(std::size_t index, double stamp);

  // add_area, add_line, ...: appends a device. One with time series needs the grid's number of steps.
  // delete_area, ...: removes a device, however often it is listed. References that other devices hold to it stay.
  // delete_area_at, ...: removes the entry at a position.
#define KIND(list, Class, singular, words)                   \
  void add_##singular(const std::shared_ptr<Class>& val);    \
  void delete_##singular(const std::shared_ptr<Class>& val); \
  void delete_##singular##_at(std::size_t index);
#define FLUID_KIND(list, Class, singular, words)
#include "engine/grid/device_kinds.def"

  /// Adds the transformer, its star bus if wanted, and its windings that start from a bus. Deleting it takes them out
  /// again, and strips it of its windings.
  void add_transformer_nw(const std::shared_ptr<TransformerNW>& val, bool add_middle_bus);

  std::shared_ptr<Area> get_area_at(std::size_t index) const;
  std::shared_ptr<Substation> get_substation_at(std::size_t index) const;

  // Positions by idtag; of several devices with one idtag, the first.
  std::map<std::string, std::size_t> bus_idtag_to_index() const;
  std::map<std::string, std::size_t> hvdc_idtag_to_index() const;

 protected:
  void print_counts() const;
};

}  // namespace zelk

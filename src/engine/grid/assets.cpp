/*
 * Fills, empties and counts the device lists of a grid. The table of kinds is expanded once for
 * the counts and once for the add and delete methods, which forward to the helpers add, remove and
 * remove_at. Overloads of these for TransformerNW keep its star bus and windings in step with it
 * in their own lists. When the grid ends, release_devices empties the lists.
 */
#include "engine/grid/assets.hpp"

#include <iostream>

#include "engine/core/units.hpp"
#include "engine/grid/circles.hpp"
#include "engine/grid/device_classes.hpp"

namespace zelk {

namespace {

template <typename T>
void check_position(const DeviceList<T>& list, std::size_t index, const char* words) {
  if (index >= list.size()) throw std::out_of_range("Index out of range for " + std::string(words) + ".");
}

template <typename T>
void add(Assets& assets, DeviceList<T>& list, const std::shared_ptr<T>& device) {
  // Classes without an nt have no series and skip the check. It runs before the append, so a
  // mismatch that throws leaves the list as it was.
  if constexpr (requires { device->nt; }) check_nt_matches(assets.nt, device->nt);
  list.push_back(device);
}

// The device comes by value, because the reference that a caller holds may be an entry of the list.
template <typename T>
void remove(Assets&, DeviceList<T>& list, std::shared_ptr<T> device) {
  std::erase(list, device);
}

template <typename T>
void remove_at(Assets&, DeviceList<T>& list, std::size_t index) {
  list.erase(list.begin() + static_cast<std::ptrdiff_t>(index));
}

// Chosen over the template for this class, so the generated add method lists the star bus and
// connected windings too.
void add(Assets& assets, DeviceList<TransformerNW>&, const std::shared_ptr<TransformerNW>& transformer) {
  assets.add_transformer_nw(transformer, true);
}

// The loop reads the windings from the transformer itself, so they must leave the grid before
// set_winding_count(0) strips them. A winding or star bus that was not listed is simply not found,
// and nothing happens for it.
void remove(Assets& assets, DeviceList<TransformerNW>& list, std::shared_ptr<TransformerNW> transformer) {
  for (const auto& winding : transformer->windings()) assets.delete_winding(winding);
  assets.delete_bus(transformer->bus0());
  transformer->set_winding_count(0);
  std::erase(list, transformer);
}

void remove_at(Assets& assets, DeviceList<TransformerNW>& list, std::size_t index) {
  remove(assets, list, list[index]);
}

template <typename T>
std::map<std::string, std::size_t> positions_by_idtag(const DeviceList<T>& list) {
  std::map<std::string, std::size_t> positions;
  // An idtag already present keeps its position, because emplace does not overwrite: idtags a, b,
  // a give a at 0 and b at 1.
  for (std::size_t i = 0; i < list.size(); ++i) positions.emplace(list[i]->idtag, i);
  return positions;
}

}  // namespace

Assets::Assets(std::size_t nt) : nt(nt), time_array(nt) {
  for (std::size_t t = 0; t < nt; ++t) time_array[t] = static_cast<double>(t) * seconds_per_hour;
}

Assets::Assets(const Assets&) = default;
Assets::Assets(Assets&&) = default;
// The copy is complete before anything here changes, so a failure while copying leaves this grid
// intact. Assigning a grid to itself works too.
Assets& Assets::operator=(const Assets& other) { return *this = Assets(other); }
Assets& Assets::operator=(Assets&&) = default;
// Devices that a copy of the grid or another owner still holds live on; only branches that nobody
// outside reaches lose their references.
Assets::~Assets() { release_devices(*this); }

void Assets::print_stats() const {
  std::cout << "Grid stats: \n";
  print_counts();
}

void Assets::print_counts() const {
  std::cout << "\ttime steps: " << nt << '\n';
  const auto print = [](std::string_view label, std::size_t count) {
    if (count == 0 || label == "wires") return;  // Promise: these labels
    std::cout << '\t' << (label == "transformers_nw" ? "transformer_nws" : label) << ": " << count << '\n';
  };
#define KIND(list, Class, singular, words) print(#list, list.size());
// Expands to nothing, so fluid devices do not appear in the counts.
#define FLUID_KIND(list, Class, singular, words)
#include "engine/grid/device_kinds.def"
}

void Assets::set_time_at(std::size_t index, double stamp) {
  if (index >= time_array.n_elem) throw std::out_of_range("Time index out of range.");
  time_array[index] = stamp;
}

// The calls pick the helper by the type of the list. Deleting by position checks the index first,
// since remove_at uses it unchecked; `words` names the kind in the error.
#define KIND(list, Class, singular, words)                                                        \
  void Assets::add_##singular(const std::shared_ptr<Class>& val) { add(*this, list, val); }       \
  void Assets::delete_##singular(const std::shared_ptr<Class>& val) { remove(*this, list, val); } \
  void Assets::delete_##singular##_at(std::size_t index) {                                        \
    check_position(list, index, words);                                                           \
    remove_at(*this, list, index);                                                                \
  }
#define FLUID_KIND(list, Class, singular, words)
#include "engine/grid/device_kinds.def"

void Assets::add_transformer_nw(const std::shared_ptr<TransformerNW>& val, bool add_middle_bus) {
  DeviceList<Winding> connected;
  for (const auto& winding : val->windings()) {
    if (winding->has_bus_from()) connected.push_back(winding);
  }
  // All step counts are compared before the first list grows, so a mismatch cannot leave a
  // transformer half added. With three windings, two of them connected, and the star bus wanted,
  // one transformer, one bus and two windings are appended.
  check_nt_matches(nt, val->nt);
  if (add_middle_bus) check_nt_matches(nt, val->bus0()->nt);
  for (const auto& winding : connected) check_nt_matches(nt, winding->nt);

  transformers_nw.push_back(val);
  if (add_middle_bus) buses.push_back(val->bus0());
  windings.insert(windings.end(), connected.begin(), connected.end());
}

std::shared_ptr<Area> Assets::get_area_at(std::size_t index) const {
  check_position(areas, index, "areas");
  return areas[index];
}

std::shared_ptr<Substation> Assets::get_substation_at(std::size_t index) const {
  check_position(substations, index, "substations");
  return substations[index];
}

std::map<std::string, std::size_t> Assets::bus_idtag_to_index() const { return positions_by_idtag(buses); }
std::map<std::string, std::size_t> Assets::hvdc_idtag_to_index() const { return positions_by_idtag(hvdc_lines); }

}  // namespace zelk

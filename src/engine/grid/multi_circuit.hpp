#pragma once

#include <string>
#include <tuple>

#include "engine/grid/assets.hpp"

namespace zelk {

/// A grid: its devices, its identity and its base quantities.
class MultiCircuit : public Assets {
 public:
  std::string idtag;
  std::string name;
  double Sbase;  // MVA
  double fBase;  // Hz

  /// The idtag is normalised; an empty one is replaced by a new one.
  MultiCircuit(std::size_t nt, std::string name, const std::string& idtag, double Sbase, double fBase);

  /// A grid with devices of its own, which refer to one another as the originals do. Any number of threads may copy one
  /// grid. Owners, facilities, catalogue entries, fuels and the groups of contingencies and remedial actions that
  /// devices refer to stay shared.
  MultiCircuit deep_copy() const;

  void print_stats() const override;

  // The families whose devices are numbered through, in that order, by the compiled arrays and by the results.
  // `device_families.cpp` names them in the help.
  auto branch_lists() const {
    return std::tie(lines, dc_lines, transformers, windings, upfcs, series_reactances, switches);
  }
  auto load_like_lists() const { return std::tie(loads, static_generators, external_grids, current_injections); }
  auto shunt_like_lists() const { return std::tie(shunts, controllable_shunts); }

  std::size_t get_branch_number() const;
  std::size_t get_load_like_number() const;
  std::size_t get_shunt_like_number() const;

  // A new device with default values, already listed. Its name counts the devices of its kind.
  std::shared_ptr<Bus> create_bus();
  std::shared_ptr<BusBar> create_bus_bar();
  std::shared_ptr<Winding> create_winding();
  std::shared_ptr<Battery> create_battery();
  std::shared_ptr<ControllableShunt> create_controllable_shunt();
  std::shared_ptr<ContingencyGroup> create_contingency_group();
  std::shared_ptr<InvestmentGroup> create_investment_group();
  std::shared_ptr<DcLine> create_dc_line();
};

/// Calls f(device, position) for each device of a family. Who wants one kind alone asks for its class: positions within
/// a list are those within the family only as long as no other list comes before it.
template <typename... Lists, typename F>
void for_each_device(const std::tuple<const Lists&...>& family, F&& f) {
  std::size_t position = 0;
  const auto visit = [&](const auto& devices) {
    for (const auto& device : devices) f(*device, position++);
  };
  std::apply([&](const auto&... lists) { (visit(lists), ...); }, family);
}

}  // namespace zelk

/*
 * Turns a choice of investment groups into a grid with the matching devices switched.
 * InvestmentGroupTable sorts investments and their costs by group, and find_targets pairs the
 * device idtags they name with functions that set and restore service. PlannedGrid holds these
 * functions for its own copy of the grid, and build applies one combination after another to that
 * copy. check_investments runs the same search beforehand to report what build would pass over.
 */
#include "engine/simulations/investments/planned_grid.hpp"

#include <stdexcept>
#include <unordered_set>

#include "engine/compiler/check_grid.hpp"
#include "engine/compiler/numerical_circuit.hpp"
#include "engine/core/format.hpp"
#include "engine/grid/device_classes.hpp"

namespace zelk {

namespace {

PlannedGrid::Target make_target(Profile<bool>& active) {
  // The reference reaches into the device, which must outlive the target. The copy in given is
  // taken now, so targets have to be made before anything is switched.
  return {[&active](bool status) { active.fill(status); }, [&active, given = active] { active = given; }};
}

PlannedGrid::Target make_target(bool& active) {
  return {[&active](bool status) { active = status; }, [&active, given = active] { active = given; }};
}

PlannedGrid::Targets find_targets(const MultiCircuit& grid, const InvestmentGroupTable& groups) {
  std::unordered_set<std::string> wanted;
  for (const auto& investments : groups.group_investments) {
    for (const auto& investment : investments) wanted.insert(investment->device_idtag);
  }
  PlannedGrid::Targets targets;
  const auto search = [&](const auto& list) {
    for (const auto& device : list) {
      // Empty entries are skipped, and try_emplace leaves an idtag that is already there
      // untouched, which lets the first device win.
      if (device && wanted.contains(device->idtag)) targets.try_emplace(device->idtag, make_target(device->active));
    }
  };
  // Of several devices with one idtag the first counts.
  for_each_record([&]<typename Data, typename Devices>(const Record<Data, Devices>& record) {
    // Kinds of device without an active member drop out at compile time, so investments in them
    // find no target.
    if constexpr (requires(Data data) { data.active; }) {
      std::apply([&](const auto&... lists) { (search(lists), ...); }, device_lists(grid, record));
    }
  });
  // Searched last, so a device found in the records above takes precedence if it shares the idtag.
  search(grid.transformer_3ws);
  return targets;
}

}  // namespace

Combination to_combination(const arma::rowvec& x) {
  Combination combination(x.n_elem);
  // A value of 0.5 builds the group and 0.49 does not; NaN fails the comparison and counts as not
  // built.
  for (arma::uword i = 0; i < x.n_elem; ++i) combination[i] = x[i] >= 0.5;
  return combination;
}

InvestmentGroupTable::InvestmentGroupTable(const MultiCircuit& grid)
    : group_investments(grid.investment_groups.size()), group_capex(grid.investment_groups.size()) {
  std::unordered_map<std::string, std::size_t> positions;
  for (const auto& group : grid.investment_groups) {
    // The size before the push is the index of this group. If two groups share an idtag, the later
    // one gets the investments and the earlier stays empty.
    positions[group->idtag] = group_names.size();
    group_names.push_back(group->name);
  }
  for (const auto& investment : grid.investments) {
    const auto position = investment->group ? positions.find(investment->group->idtag) : positions.end();
    // Investments without a group, or with one that the grid does not list, are left out and add
    // no cost.
    if (position == positions.end()) continue;
    group_investments[position->second].push_back(investment);
    group_capex[position->second] += investment->CAPEX;
  }
}

double InvestmentGroupTable::capex(const Combination& combination) const {
  double sum = 0.0;
  // The combination needs at least size() entries, as its length is not checked.
  for (std::size_t i = 0; i < size(); ++i) {
    if (combination[i]) sum += group_capex[i];
  }
  return sum;
}

std::string InvestmentGroupTable::describe(const Combination& combination) const {
  std::string names;
  for (std::size_t i = 0; i < size(); ++i) {
    if (!combination[i]) continue;
    // Line A and an unnamed group at index 3 read as "Line A + group 3".
    names += (names.empty() ? "" : " + ") + (group_names[i].empty() ? zelk::format("group {}", i) : group_names[i]);
  }
  return names.empty() ? "the grid as it is" : names;
}

PlannedGrid::PlannedGrid(const MultiCircuit& grid, const InvestmentGroupTable& groups, std::size_t nt)
    : grid_(grid.deep_copy()), groups_(groups), targets_(find_targets(grid_, groups)) {
  // Cuts the step count and the time axis of the copy only; targets_ likewise point into the copy,
  // so the given grid is not switched.
  grid_.nt = nt;
  grid_.time_array.resize(nt);
}

void check_investments(const MultiCircuit& grid, const InvestmentGroupTable& groups, Logger& logger) {
  std::unordered_map<std::string, std::string> names;
  for (const auto& bus : grid.buses) {
    const auto [known, is_new] = names.try_emplace(bus->idtag, bus->name);
    if (!is_new) {
      throw std::invalid_argument(zelk::format("The buses {} and {} have the same idtag", known->second, bus->name));
    }
  }
  check_idtags(grid, logger);
  const PlannedGrid::Targets targets = find_targets(grid, groups);
  for (const auto& investments : groups.group_investments) {
    for (const auto& investment : investments) {
      if (targets.contains(investment->device_idtag)) continue;
      logger.add_warning("An investment changes nothing: the grid has no such device to switch", investment->name,
                         investment->device_idtag);
    }
  }
}

const MultiCircuit& PlannedGrid::build(const Combination& combination) {
  // Without this, devices switched for the previous combination would stay so. The reference
  // returned below shows the new state after each call.
  for (const auto& [idtag, target] : targets_) target.restore();
  for (std::size_t i = 0; i < combination.size(); ++i) {
    if (!combination[i]) continue;
    for (const auto& investment : groups_.group_investments[i]) {
      const auto target = targets_.find(investment->device_idtag);
      // Groups are applied in ascending order: if group 0 switches a device off and group 2
      // switches it on, it ends on.
      if (target != targets_.end()) target->second.set(investment->status);
    }
  }
  return grid_;
}

}  // namespace zelk

/*
 * Splits a circuit into islands, each a complete circuit with its own positions. An `IslandPlan`
 * first assigns every bus and element to an island or to none; an `IslandCutter` then slices each
 * record by those lists and translates the references. `plan_islands` keeps the last plan and
 * reuses it, or parts of it, while references and service states stay the same. `islands` hands
 * the circuits out one by one, `split_into_islands` collects them, and `get_island` cuts a single
 * one from buses that the caller names.
 */
#include <cmath>
#include <optional>
#include <ranges>
#include <stdexcept>

#include "engine/compiler/bus_types.hpp"
#include "engine/compiler/field_operations.hpp"
#include "engine/core/format.hpp"
#include "engine/core/logger.hpp"

namespace zelk {

constexpr arma::sword no_island = -1;

/// The elements of one record, gathered by island.
struct ElementsByIsland {
  // Island i owns `elements` from `first[i]` up to, but not including, `first[i + 1]`; hence one
  // entry more than there are islands.
  std::vector<std::size_t> first;
  std::vector<arma::uword> elements;

  /// `island_of` gives the island of an element, or `no_island`.
  template <typename IslandOf>
  ElementsByIsland(std::size_t n_islands, std::size_t nelm, IslandOf&& island_of) : first(n_islands + 1) {
    std::vector<arma::sword> island(nelm);
    for (std::size_t k = 0; k < nelm; ++k) {
      island[k] = island_of(k);
      // Counts one place further on, so that the running sum turns counts into starts. Islands 0,
      // 1, none, 0 of four elements give 0, 2, 1, then 0, 2, 3, and `elements` becomes 0, 3, 1.
      if (island[k] != no_island) ++first[island[k] + 1];
    }
    for (std::size_t i = 0; i < n_islands; ++i) first[i + 1] += first[i];
    elements.resize(first.back());
    std::vector<std::size_t> next = first;
    // Going through k upwards keeps each island's elements ascending, which the binary search in
    // `position_among` relies on.
    for (std::size_t k = 0; k < nelm; ++k) {
      if (island[k] != no_island) elements[next[island[k]]++] = k;
    }
  }

  arma::uvec operator[](std::size_t island) const {
    return {elements.data() + first[island], first[island + 1] - first[island]};
  }
};

namespace {

enum class Connections { BetweenBuses, AtBuses };

/// What the islands of a circuit depend on: all references, and what is in service.
std::vector<arma::sword> connections_of(const NumericalCircuit& circuit, Connections wanted) {
  std::vector<arma::sword> connections;
  for_each_record([&]<typename Data, typename Devices>(const Record<Data, Devices>& record) {
    // Buses and branches shape the islands; the other records only hang on them. Kept apart, a
    // change in the latter doesn't force a new search.
    constexpr bool makes_islands = std::is_base_of_v<BranchParentData, Data> || std::is_same_v<Data, BusData>;
    if (wanted != (makes_islands ? Connections::BetweenBuses : Connections::AtBuses)) return;
    const Data& data = circuit.*record.data;
    if constexpr (requires { data.active; }) {
      connections.insert(connections.end(), data.active.begin(), data.active.end());
    }
    for_each_field<Data>([&]<typename F>(const F& field) {
      if constexpr (refers(F::holds)) {
        const auto& column = data.*field.column;
        connections.insert(connections.end(), column.begin(), column.end());
      }
    });
  });
  return connections;
}

}  // namespace

/// Where the buses and elements of a circuit go. Every record is read once, however many islands there are.
struct IslandPlan {
  std::vector<arma::uvec> islands;
  bool ignores_single_buses = false;
  bool joined_by_hvdc = false;
  std::vector<std::shared_ptr<IslandStructure>> structures;  // of each island, none for a single bus
  // Snapshots from when the plan was made; `plan_islands` compares them with the circuit to see
  // whether the plan still fits.
  std::vector<arma::sword> between_buses;
  std::vector<arma::sword> at_buses;
  arma::ivec island_of_bus;
  arma::ivec new_bus;                      // position of each bus in its island
  std::vector<ElementsByIsland> elements;  // of each record

  IslandPlan(const NumericalCircuit& whole, std::vector<arma::uvec> buses)
      : islands(std::move(buses)),
        between_buses(connections_of(whole, Connections::BetweenBuses)),
        at_buses(connections_of(whole, Connections::AtBuses)),
        island_of_bus(whole.bus_data.nbus, arma::fill::value(no_island)),
        new_bus(whole.bus_data.nbus, arma::fill::value(arma::sword{-1})) {
    // Has to come before the records are read, since every `island_of` looks up `island_of_bus`.
    locate_buses();
    for (const arma::uvec& island : islands) {
      structures.push_back(island.n_elem > 1 ? std::make_shared<IslandStructure>() : nullptr);
    }
    for_each_record([&](const auto& record) {
      const auto& data = whole.*record.data;
      elements.emplace_back(islands.size(), element_count(data),
                            [&](std::size_t k) { return island_of(whole, data, k); });
    });
  }

  /// Whether the one island is the circuit itself, with all that it holds in its place.
  bool is_whole(const NumericalCircuit& circuit) const {
    // One island isn't enough: each record must keep all its elements, and origins must count 0,
    // 1, 2 and so on. A circuit that was itself cut from another may have other origins, which a
    // cut would renumber. Fluid nodes belong to no island, so a circuit with any is cut too.
    bool has_all = islands.size() == 1;
    auto inside = elements.begin();
    for_each_record([&](const auto& record) {
      const auto& data = circuit.*record.data;
      // `inside` stops advancing once `has_all` is false, but it isn't read after that either.
      has_all = has_all && (inside++)->elements.size() == element_count(data);
      if constexpr (requires { data.original_idx; }) {
        for (std::size_t k = 0; has_all && k < data.original_idx.n_elem; ++k) has_all = data.original_idx[k] == k;
      }
    });
    return has_all;
  }

  arma::sword island_of(arma::sword bus) const { return bus < 0 ? no_island : island_of_bus[bus]; }

  /// Links, unlike branches, need two buses.
  arma::sword island_of(const BranchParentData& links, std::size_t k) const {
    // Equal ends also cover a link whose two ends are both -1.
    return links.F[k] == links.T[k] ? no_island : island_of_both_ends(links, k);
  }

 private:
  void locate_buses() {
    for (std::size_t i = 0; i < islands.size(); ++i) {
      for (std::size_t b = 0; b < islands[i].n_elem; ++b) {
        const arma::uword bus = islands[i][b];
        if (island_of_bus(bus) != no_island) {
          // Holds across islands as well as within one: a bus has room for just one island and one
          // new position.
          throw std::invalid_argument(zelk::format("Bus {} cannot stand in an island twice", bus));
        }
        island_of_bus[bus] = i;
        new_bus[bus] = b;
      }
    }
  }

  arma::sword island_of_both_ends(const BranchParentData& elements, std::size_t k) const {
    const arma::sword island = island_of(elements.F[k]);
    // With both ends outside all islands the comparison holds, yet the result is still
    // `no_island`.
    return elements.active[k] && island == island_of(elements.T[k]) ? island : no_island;
  }

  // The island of element k of each record.

  arma::sword island_of(const NumericalCircuit&, const BusData&, std::size_t k) const { return island_of_bus[k]; }

  arma::sword island_of(const NumericalCircuit&, const BranchParentData& elements, std::size_t k) const {
    return island_of(elements, k);
  }

  arma::sword island_of(const NumericalCircuit&, const PassiveBranchData& branches, std::size_t k) const {
    // Unlike a link, a branch with both ends at one bus stays in that bus's island.
    return branches.is_closed_switch(k) ? no_island : island_of_both_ends(branches, k);
  }

  arma::sword island_of(const NumericalCircuit& whole, const ActiveBranchData&, std::size_t k) const {
    // Both records describe the same branches by position, so they must be cut alike.
    return island_of(whole, whole.passive_branch_data, k);
  }

  template <typename Injections>
    requires requires(const Injections& elements) { elements.bus_idx; }
  arma::sword island_of(const NumericalCircuit&, const Injections& elements, std::size_t k) const {
    return elements.active[k] ? island_of(elements.bus_idx[k]) : no_island;
  }

  arma::sword island_of(const NumericalCircuit& whole, const FluidInjectionData& plants, std::size_t k) const {
    // The plant shares its generator's fate: if the unit is out of service or its bus in no
    // island, the plant is dropped too.
    return plants.generator_idx[k] < 0 ? no_island : island_of(whole, whole.generator_data, plants.generator_idx[k]);
  }

  // Nodes and paths are sliced to nothing here; `cut` copies them whole where an island has
  // plants.
  arma::sword island_of(const NumericalCircuit&, const FluidNodeData&, std::size_t) const { return no_island; }
  arma::sword island_of(const NumericalCircuit&, const FluidPathData&, std::size_t) const { return no_island; }
};

/// Cuts one circuit as a plan says.
class IslandCutter {
 public:
  IslandCutter(const NumericalCircuit& whole, const IslandPlan& plan, Logger& logger)
      : whole_(whole), plan_(plan), logger_(logger) {
    const bool regulates = regulates_other_island(whole.generator_data) || regulates_other_island(whole.battery_data) ||
                           regulates_other_island(whole.shunt_data);
    const Flags lines = lines_of_no_island();
    // Without a value in `parted_buses_`, `cut` reads the buses of the whole, which saves the
    // copy.
    if (!regulates && !arma::any(lines)) return;
    parted_buses_ = whole.bus_data;
    if (regulates) {
      const auto are_together = [&](std::size_t own, std::size_t target) {
        // A unit can hold the voltage of another bus only if the cut leaves both in one island.
        return plan.island_of_bus[own] == plan.island_of_bus[target];
      };
      find_bus_control(whole, whole.bus_data.given_types, nullptr, are_together).apply_to(*parted_buses_);
    }
    keep_voltages_of(whole.hvdc_data, lines, *parted_buses_);
  }

  NumericalCircuit cut(std::size_t i) const {
    NumericalCircuit island;
    // These members are in no record, so the walk below doesn't bring them along.
    island.Sbase = whole_.Sbase;
    island.t_idx = whole_.t_idx;
    island.group_data = whole_.group_data;
    island.active_branch_data.any_pf_control = whole_.active_branch_data.any_pf_control;
    const auto new_position = [&](Holds holds, arma::sword old) -> arma::sword {
      // For an island of the buses 4, 2 and 7, bus 2 becomes 1, and a bus of another island
      // becomes -1.
      if (holds == Holds::Buses)
        return plan_.island_of_bus[old] == static_cast<arma::sword>(i) ? plan_.new_bus[old] : -1;
      // The generators are cut before the plants that name them.
      return holds == Holds::Generators ? position_among(island.generator_data.original_idx, old) : old;
    };
    // Taken from the plan and not from `elements`, whose buses ascend, because `new_bus` counts in
    // this order.
    const arma::uvec& buses = plan_.islands[i];
    auto elements = plan_.elements.begin();
    for_each_record([&]<typename Data, typename Devices>(const Record<Data, Devices>& record) {
      Data& part = island.*record.data;
      // `slice` sets only the element count where a record has both, so the bus count is set here,
      // for records without elements too.
      if constexpr (requires { part.nbus; }) part.nbus = buses.n_elem;
      if constexpr (std::is_same_v<Data, BusData>) {
        slice(parted_buses_ ? *parted_buses_ : whole_.bus_data, buses, new_position, part);  // in the order given
      } else {
        slice(whole_.*record.data, (*elements)[i], new_position, part);
      }
      ++elements;
    });
    // Rivers end at no island's border: where there are plants, all waters stay.
    if (island.fluid_turbine_data.nelm + island.fluid_pump_data.nelm + island.fluid_p2x_data.nelm > 0) {
      // The plants kept their old node positions, which fit only the complete record.
      island.fluid_node_data = whole_.fluid_node_data;
      island.fluid_path_data = whole_.fluid_path_data;
    }
    report_lost_buses(island.vsc_data);
    island.structure_ = plan_.structures[i];
    return island;
  }

 private:
  template <typename Units>
  bool regulates_other_island(const Units& units) const {
    for (std::size_t k = 0; k < units.nelm; ++k) {
      const arma::sword target = units.controllable_bus_idx[k];
      // A target of -1 means the unit's own bus, which no cut can part from it.
      const bool holds = units.active[k] && units.controllable[k] && target >= 0;
      if (holds && plan_.island_of(units.bus_idx[k]) != plan_.island_of(target)) return true;
    }
    return false;
  }

  /// Those between islands, and those whose ends closed switches have made one bus.
  Flags lines_of_no_island() const {
    const HvdcData& lines = whole_.hvdc_data;
    Flags outside = lines.active;
    for (std::size_t k = 0; k < lines.nelm; ++k) {
      // Starting from `active`, this clears the lines that an island keeps. What remains is in
      // service but carried by no island.
      if (plan_.island_of(lines, k) != no_island) outside[k] = 0;
    }
    return outside;
  }

  void report_lost_buses(const VscData& vsc) const {
    for (const auto bus : {&VscData::F_dcn, &VscData::control1_bus_idx, &VscData::control2_bus_idx}) {
      for (std::size_t k = 0; k < vsc.nelm; ++k) {
        // Only references that the cut itself has lost count; one that was -1 before isn't
        // reported. `F` and `T` need no look, as a converter is kept only with both in the island.
        if ((vsc.*bus)[k] < 0 && (whole_.vsc_data.*bus)[vsc.original_idx[k]] >= 0) {
          logger_.add_error(zelk::format("Branch {} is connected to a disconnected node", k), "-1");
        }
      }
    }
  }

  const NumericalCircuit& whole_;
  const IslandPlan& plan_;
  Logger& logger_;
  std::optional<BusData> parted_buses_;  // where devices hold other voltages than in the whole
};

NumericalCircuit NumericalCircuit::get_island(const arma::uvec& bus_idx, Logger& logger) const {
  // The plan uses positions as indices, so lengths and ranges have to be checked first.
  check();
  // The temporary plan lives until the end of this statement, long enough for the cutter that
  // refers to it.
  return IslandCutter(*this, IslandPlan(*this, {bus_idx}), logger).cut(0);
}

namespace {

// The plan is held by value, so it survives a newer one being stored meanwhile. `whole` and
// `logger` are references and must outlive the generator.
std::generator<const NumericalCircuit&> cut_one_by_one(const NumericalCircuit& whole,
                                                       std::shared_ptr<const IslandPlan> plan, Logger& logger) {
  if (plan->is_whole(whole)) {
    // Hands out the circuit itself, without a copy.
    co_yield whole;
    co_return;
  }
  const IslandCutter cutter(whole, *plan, logger);
  // Each island is a temporary that is gone once the caller asks for the next.
  for (std::size_t i = 0; i < plan->islands.size(); ++i) co_yield cutter.cut(i);
}

}  // namespace

std::shared_ptr<const IslandPlan> NumericalCircuit::plan_islands(bool ignore_single_node_islands,
                                                                 bool consider_hvdc_as_island_links) const {
  auto found = found_islands_ ? found_islands_->load() : nullptr;
  // A plan made with other options is dropped altogether, its structures included.
  if (found && (found->ignores_single_buses != ignore_single_node_islands ||
                found->joined_by_hvdc != consider_hvdc_as_island_links)) {
    found = nullptr;
  }
  const bool has_islands = found && found->between_buses == connections_of(*this, Connections::BetweenBuses);
  if (has_islands && found->at_buses == connections_of(*this, Connections::AtBuses)) return found;
  // If only devices at the buses changed, the known islands are taken over without a search; just
  // the element lists are made anew.
  auto buses =
      has_islands ? found->islands : find_islands(get_adjacency(consider_hvdc_as_island_links), bus_data.active);
  if (ignore_single_node_islands) std::erase_if(buses, [](const arma::uvec& island) { return island.n_elem == 1; });
  const auto plan = std::make_shared<IslandPlan>(*this, std::move(buses));
  // Needed because `==` on Armadillo vectors compares entry by entry and gives no single truth
  // value.
  const auto same_buses = [](const arma::uvec& a, const arma::uvec& b) { return std::ranges::equal(a, b); };
  // The same buses in the same order keep their structures, even if connections among them have
  // changed.
  if (found && std::ranges::equal(found->islands, plan->islands, same_buses)) plan->structures = found->structures;
  plan->ignores_single_buses = ignore_single_node_islands;
  plan->joined_by_hvdc = consider_hvdc_as_island_links;
  // Stored last, when the plan is complete, since from here on other callers may read it.
  if (found_islands_) found_islands_->store(plan);
  return plan;
}

std::generator<const NumericalCircuit&> NumericalCircuit::islands(Logger& logger, bool ignore_single_node_islands,
                                                                  bool consider_hvdc_as_island_links) const {
  check();
  // Not a coroutine itself, so checking and planning happen at the call, and their exceptions
  // surface there rather than at the first island.
  return cut_one_by_one(*this, plan_islands(ignore_single_node_islands, consider_hvdc_as_island_links), logger);
}

std::vector<NumericalCircuit> NumericalCircuit::split_into_islands(Logger& logger, bool ignore_single_node_islands,
                                                                   bool consider_hvdc_as_island_links) const {
  std::vector<NumericalCircuit> circuits;
  for (const NumericalCircuit& island : islands(logger, ignore_single_node_islands, consider_hvdc_as_island_links)) {
    // Has to copy, as the reference is valid only until the loop moves on.
    circuits.push_back(island);
  }
  return circuits;
}

}  // namespace zelk

// Which buses belong together, by closed switches and by connection.
// Usual term: topology processing.

#include <algorithm>
#include <numeric>
#include <ranges>
#include <unordered_map>

#include "engine/compiler/bus_types.hpp"
#include "engine/compiler/field_operations.hpp"

namespace zelk {

namespace {

/// The adjacency A = Cᵀ C of elements with the incidence C: each adds 1 at (F, F), (F, T), (T, F) and (T, T).
class Links {
 public:
  void add(const BranchParentData& elements, const Flags& joining) {
    for (std::size_t k = 0; k < elements.nelm; ++k) {
      if (!joining[k]) continue;
      F_.push_back(elements.F[k]);
      T_.push_back(elements.T[k]);
    }
  }

  /// The negative poles of converters belong to the grid of their other buses.
  void add_negative_poles(const VscData& converters, const Flags& joining) {
    for (std::size_t k = 0; k < converters.nelm; ++k) {
      // A negative position means that the converter has no negative pole. `add` has already
      // linked its other two buses.
      if (!joining[k] || converters.F_dcn[k] < 0) continue;
      F_.push_back(converters.F[k]);
      T_.push_back(converters.F_dcn[k]);
    }
  }

  // The matrix is symmetric, so the column of a bus lists its neighbours. A bus without links has
  // an empty column.
  arma::SpMat<std::int32_t> adjacency(std::uint64_t nbus) const {
    const Flags one(F_.size(), arma::fill::ones);
    return build_bus_matrix<std::int32_t>(nbus, {.F = F_, .T = T_}, one, one, one, one);
  }

 private:
  std::vector<arma::uword> F_;
  std::vector<arma::uword> T_;
};

/// Among buses that become one, the one with the most control counts, and the highest voltage where that is held.
std::size_t leading_bus(const BusData& buses, const arma::uvec& group) {
  return *std::ranges::max_element(group, {}, [&](arma::uword i) {
    const bool holds_angle = buses.is_va_controlled[i];
    const bool holds_voltage = buses.is_vm_controlled[i];
    const bool frees_Q = !holds_angle && !buses.is_q_controlled[i] && (holds_voltage || buses.is_p_controlled[i]);
    // Compared from left to right, so the angle outranks the voltage, and the magnitude decides
    // only between equals. Of a PQ bus, a PV bus at 1.02 and a PV bus at 1.05, the last one leads.
    // On a full tie the first bus of the group does.
    return std::tuple(holds_angle, holds_voltage, frees_Q, holds_voltage ? std::abs(buses.Vbus[i]) : 0.0);
  });
}

/// Lets the first bus of the group stand for all of them.
void merge_group(BusData& buses, const arma::uvec& group) {
  const std::size_t first = group[0];
  // Has to be chosen before anything is copied, since the choice reads the voltages that are
  // overwritten next.
  const std::size_t leader = leading_bus(buses, group);
  // The given type is copied because process_reducible_branches determines the control anew from
  // it.
  buses.given_types[first] = buses.given_types[leader];
  buses.Vbus[first] = buses.Vbus[leader];
  buses.set_points[first] = buses.set_points[leader];
  for (std::size_t i = 1; i < group.n_elem; ++i) {
    const std::size_t bus = group[i];
    buses.active[bus] = 0;
    for_each_field<BusData>([&]<typename F>(const F& field) {
      if constexpr (F::holds == Holds::BusTotals) {
        auto& totals = buses.*field.column;
        // Moves the totals to the remaining bus, so the sum over the circuit stays the same: 3 and
        // 2 become 5 and 0.
        totals[first] += totals[bus];
        totals[bus] = 0.0;
      }
    });
  }
}

/// Taps between two ends of one bus could hold a voltage or a power only by the current that they drive around there.
void hold_bypassed_taps(NumericalCircuit& circuit) {
  const PassiveBranchData& branches = circuit.passive_branch_data;
  ActiveBranchData& taps = circuit.active_branch_data;
  for (std::size_t k = 0; k < branches.nelm; ++k) {
    // True of merged branches only once their ends have been renumbered, so this runs after the
    // remapping.
    if (branches.F[k] != branches.T[k]) continue;
    taps.tap_module_control_mode[k] = TapModuleControl::fixed;
    taps.tap_phase_control_mode[k] = TapPhaseControl::fixed;
  }
}

}  // namespace

arma::SpMat<std::int32_t> NumericalCircuit::get_adjacency(bool consider_hvdc_as_island_links) const {
  check();
  Links links;
  links.add(passive_branch_data, get_joining_elements(passive_branch_data));
  const Flags converting = get_joining_elements(vsc_data);
  links.add(vsc_data, converting);
  links.add_negative_poles(vsc_data, converting);
  // Without this, two grids that only an HVDC line joins count as separate islands.
  if (consider_hvdc_as_island_links) links.add(hvdc_data, get_joining_elements(hvdc_data));
  return links.adjacency(bus_data.nbus);
}

// Converters and HVDC lines are left out, so the grids on their two sides are separate areas.
std::vector<arma::uvec> NumericalCircuit::get_areas() const {
  Links links;
  links.add(passive_branch_data, get_joining_elements(passive_branch_data));
  return find_islands(links.adjacency(bus_data.nbus), bus_data.active);
}

// Searches outwards from each bus not yet visited. Inactive buses belong to no island and do not
// connect others, while an active bus without neighbours is an island by itself. Each island is
// ascending, and the islands follow one another by their lowest bus.
std::vector<arma::uvec> find_islands(const arma::SpMat<std::int32_t>& adjacency, const Flags& bus_active) {
  std::vector<arma::uvec> islands;
  Bits visited(bus_active.n_elem);
  std::vector<arma::uword> island;
  for (arma::uword start = 0; start < bus_active.n_elem; ++start) {
    if (visited[start] || !bus_active[start]) continue;
    island.assign(1, start);
    visited[start] = true;
    // The island is also the queue of the search. It grows inside the loop, which is why it is
    // walked by index: an iterator could be invalidated by `push_back`.
    for (std::size_t i = 0; i < island.size(); ++i) {
      const arma::uword bus = island[i];
      for (arma::uword entry = adjacency.col_ptrs[bus]; entry < adjacency.col_ptrs[bus + 1]; ++entry) {
        const arma::uword neighbour = adjacency.row_indices[entry];
        if (visited[neighbour] || !bus_active[neighbour]) continue;
        visited[neighbour] = true;
        island.push_back(neighbour);
      }
    }
    std::ranges::sort(island);
    islands.emplace_back(island);
  }
  return islands;
}

// Joins the buses at the two ends of reducible branches in service and renumbers whatever refers
// to them. Returns the number of such branches, not of buses that vanished: two in parallel
// between the same buses count as 2.
int merge_buses(NumericalCircuit& circuit) {
  const PassiveBranchData& branches = circuit.passive_branch_data;
  BusData& buses = circuit.bus_data;
  Flags closed = circuit.get_joining_elements(branches);
  for (std::size_t k = 0; k < closed.n_elem; ++k) closed[k] *= branches.reducible[k];
  const int n_closed = arma::accu(closed);
  if (n_closed == 0) return 0;

  Links links;
  links.add(branches, closed);
  std::vector<std::int64_t> merged_into(buses.nbus);
  // Each bus starts as its own target, so those outside any group keep their number.
  std::iota(merged_into.begin(), merged_into.end(), 0);
  std::unordered_map<arma::sword, arma::sword> whole_circuit;
  for (const arma::uvec& group : find_islands(links.adjacency(buses.nbus), buses.active)) {
    if (group.n_elem < 2) continue;
    for (const arma::uword bus : group) {
      merged_into[bus] = group[0];
      // Also recorded in the numbering of the whole circuit, which the buses controlled by taps
      // are looked up in. If originals 10 and 12 merge, a tap that controls 12 then controls 10.
      whole_circuit[buses.original_idx[bus]] = buses.original_idx[group[0]];
    }
    merge_group(buses, group);
  }
  // Follows the loop because the records are renumbered in one pass, with the targets of all
  // groups known.
  for_each_record([&](const auto& record) { remap_buses(circuit.*record.data, merged_into); });
  translate_positions(circuit.active_branch_data.tap_controlled_buses, [&](arma::sword bus) {
    const auto moved = whole_circuit.find(bus);
    return moved == whole_circuit.end() ? bus : moved->second;
  });
  hold_bypassed_taps(circuit);

  if (circuit.branches_reduced) {
    // After an earlier reduction the two maps are chained: if bus 5 went to 3 and 3 now goes to 1,
    // bus 5 maps to 1.
    for (auto& bus : circuit.bus_map) bus = merged_into[bus];
  } else {
    circuit.bus_map = std::move(merged_into);
  }
  circuit.branches_reduced = true;
  return n_closed;
}

int NumericalCircuit::process_reducible_branches() {
  check();
  const int n_closed = merge_buses(*this);
  // A merged bus has the units of its whole group, so its control is worked out again, after the
  // records point to it. Where nothing was merged, the control stays as it is.
  if (n_closed > 0) find_bus_control(*this, bus_data.given_types).apply_to(bus_data);
  return n_closed;
}

}  // namespace zelk
